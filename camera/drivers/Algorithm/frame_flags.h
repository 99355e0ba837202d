#pragma once

#include "camera/records/metadata.h"

/// Says of a result which frame it has been made from: the low byte of its number, and its place in
/// a bracket and in a flash.
constexpr std::uint16_t frame_flags_of(const sMetaData& meta) {
    return std::uint16_t((meta.frameCount & 0xFF) | (meta.ae.bracketingCapture & 1) << 8 |
                         (meta.ae.bracketIndex & 7) << 9 | (meta.flash.flashState & 1) << 12 |
                         (meta.flash.mainFlashFired & 7) << 13);
}

enum class ExposurePhase : std::uint32_t {
    before_main = 0,
    off = 1,
    first_preflash = 2,
    second_preflash = 4,
    main = 6
};

/// Until a stream's first flash the record is all zeros.
constexpr ExposurePhase exposure_phase_of(const sMetaData& meta) {
    const ExposurePhase phase{meta.flash.exposurePhase};
    return phase == ExposurePhase::before_main && !meta.flash.active ? ExposurePhase::off : phase;
}
