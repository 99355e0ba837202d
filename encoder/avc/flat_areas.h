#pragma once

#include <cstdint>

#include "encoder/avc/mcpu_blocks.h"

// Lowers the QP of flat macroblocks, where steps show, as far as the bitrate can afford. One for
// each pass.
class FlatAreas {
  public:
    struct Picture {
        uint32_t macroblocks;
        uint32_t chroma_format_idc;
    };
    // `step` is the lowering to begin with. Too few bits for each sample switch it off.
    void InitFlatMbLowQPParams(const MIREL_FW_RC_PARAMS& rc, const Picture& picture, int32_t step);
    bool IsOn() const { return isOn; }

    // At a frame's start.
    avc_block::FlatAreaWords Lowering(const QpLut& lut, int32_t qp, int32_t previousQp,
                                      bool isIntra);

    struct Frame {
        uint32_t number;
        uint32_t qp;
        uint32_t qpSum; // of its macroblocks
        uint32_t bits;
        uint32_t FlatMBCount;
        uint32_t FlatMBBits;
    };
    // At its end.
    void Adapt(const Frame& frame);

    double avgQpDevThreshold = 51;
    int32_t maxFlatDeltaQpIntra = 0;
    int32_t maxFlatDeltaQpInter = 0;
    int32_t FlatAreasDeltaQP = 0;
    int32_t decFlatAreasDeltaQP = 0;

  private:
    // Whether flat macroblocks took clearly less than their share of the last frame's bits.
    bool AreCheap() const;
    int32_t Decrease(double avgDeltaQps) const;

    bool isOn = false;
    uint32_t macroblocks = 1;
    Frame last = {};
    double countThreshold = 0;
    double deltaQpSums[3] = {};
    uint32_t frames = 0;
};
