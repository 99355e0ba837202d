#pragma once

#include "camera/records/exposure/plans.h"
#include "camera/records/metadata.h"

#include <algorithm>

/// How much darker than it is to be shown a frame has been exposed: what local tone mapping has to
/// make up for. A factor of 0 counts as none, since a replayed frame may bring any.
inline float computeExposureRatio(const sMetaData& meta) {
    const sAEMetaData& ae = meta.ae;
    const auto factor = [](std::uint32_t value) { return value != 0 ? float(value) / 256 : 1; };
    float ratio =
        factor(ae.hdrRatio) * factor(ae.gainDigi) * factor(ae.ev0Ratio) * factor(ae.aeLockRatio);
    const std::uint8_t mode = ae.bracketMode;
    if (meta.proc.hithUseCase && (is_hdr_bracket(mode) || is_unified_bracket(mode)))
        ratio *= factor(ae.bracketingExpRatio);
    return meta.hr.on ? ratio * std::clamp(meta.hr.gain / 4096.0f, 1.0f, 15.999f) : ratio;
}
