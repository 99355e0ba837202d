#pragma once

#include "encoder/records/h264_parameter_sets.h"

#include <array>
#include <cstdint>

/// What the quantisers of the three pipe units that transform blocks are programmed with, made once
/// a session: intra estimation, luma and chroma reconstruction.
struct H264QuantiserRegisters {
    struct Write {
        std::uint32_t address; ///< offset in the encoder's register window
        std::uint32_t value;
    };
    struct Cancellation {
        bool luma, chroma, dc;
        bool wideCosts; ///< costs reach further into a block
    };

    /// Controls, then the costs of 4x4 and of 8x8 blocks for each unit.
    std::array<Write, 14 + 3 * 16 + 3 * 64> coefficientCancellation;
    std::array<Write, 15> roundingI;
    std::array<Write, 15> roundingOthers;
    /// Seven lists: the units take one, two and four of them.
    std::array<Write, 7 * 16> scaling4x4;
    std::array<Write, 7 * 64> scaling8x8;

    void InitCoeffCancelCostRegs(const Cancellation& cancel);
    void SetRoundingOffsetRegs(std::uint32_t mode);
    void InitScalingListRegs(const H264_SEQUENCE_HEADER_PARAMS& sps);
};

/// Which blocks with few coefficients are coded as empty. skip_coeff_cancel of 0xFFFF leaves it to
/// the skip mode: only the normal one cancels.
H264QuantiserRegisters::Cancellation cancellation(std::uint32_t skip_mode,
                                                  std::uint32_t skip_coeff_cancel,
                                                  std::uint32_t qcoeff_cancel, bool wideCosts);

/// Quantiser step relative to QP 12, in whole steps.
std::uint32_t nQuant(std::uint32_t qp);
