#pragma once

#include "encoder/avc/mcpu_blocks.h"

#include <cstdint>

/// Lowers the QP of flat macroblocks, where steps show, as far as the bitrate can afford. One for
/// each pass.
class FlatAreas {
  public:
    struct Picture {
        std::uint32_t macroblocks;
        std::uint32_t chroma_format_idc;
    };
    /// `step` is the lowering to begin with. Too few bits for each sample switch it off.
    void InitFlatMbLowQPParams(const MIREL_FW_RC_PARAMS& rc, const Picture& picture,
                               std::int32_t step);
    bool IsOn() const { return isOn; }

    /// At a frame's start.
    avc_block::FlatAreaWords Lowering(const QpLut& lut, std::int32_t qp, std::int32_t previousQp,
                                      bool isIntra);

    struct Frame {
        std::uint32_t number;
        std::uint32_t qp;
        std::uint32_t qpSum; ///< of its macroblocks
        std::uint32_t bits;
        std::uint32_t FlatMBCount;
        std::uint32_t FlatMBBits;
    };
    /// At its end.
    void Adapt(const Frame& frame);

    double avgQpDevThreshold = 51;
    std::int32_t maxFlatDeltaQpIntra = 0;
    std::int32_t maxFlatDeltaQpInter = 0;
    std::int32_t FlatAreasDeltaQP = 0;
    std::int32_t decFlatAreasDeltaQP = 0;

  private:
    /// Whether flat macroblocks took clearly less than their share of the last frame's bits.
    bool AreCheap() const;
    std::int32_t Decrease(double avgDeltaQps) const;

    bool isOn = false;
    std::uint32_t macroblocks = 1;
    Frame last = {};
    double countThreshold = 0;
    double deltaQpSums[3] = {};
    std::uint32_t frames = 0;
};
