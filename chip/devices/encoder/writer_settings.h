#pragma once
// The pipe counts bits with the writers of the transcode stages, from words of the same layout.

#include "chip/devices/encoder/coding/h264_writer.h"
#include "chip/devices/encoder/coding/hevc_writer.h"
#include "chip/devices/encoder/fabric.h"

namespace chip::video {

/// From the pipe words at `base`.
inline H264Writer::Settings h264_writer_settings(Fabric& fabric, std::uint32_t base) {
    using namespace reg::avc;
    const std::uint32_t header = fabric[base + SliceHeader];
    return {.width = reg::size::width.of(fabric[base + PicSizeInMbs]),
            .kind = std::min(static_cast<SliceKind>(slice::type.of(header)), SliceKind::i),
            .qp = static_cast<int>(slice::qp.of(header)),
            .references = {slice::l0Minus1.of(header) + 1, slice::l1Minus1.of(header) + 1},
            .transform_8x8_mode = pps::transform8x8.of(fabric[base + PPS]) != 0};
}

/// From the registers with the size, the two parameter sets and the counts of references. What the
/// slice decides is left to the caller.
inline HevcWriter::Settings hevc_writer_settings(Fabric& fabric, std::uint32_t size,
                                                 std::uint32_t sequence, std::uint32_t picture,
                                                 std::uint32_t counts, Fault& fault) {
    using namespace reg::hevc;
    const std::uint32_t s = fabric[sequence], p = fabric[picture];
    fault.require(sps::chromaFormat.of(s) == 1 && sps::minBlock.of(s) == 0 &&
                      sps::blockDepth.of(s) == 2 && sps::minTransform.of(s) == 0 &&
                      sps::transformDepth.of(s) > 0,
                  sequence);
    fault.require(pps::wavefronts.of(p), picture);
    return {.width = reg::size::width.of(fabric[size]),
            .references = {l0Minus1.of(fabric[counts]) + 1, l1Minus1.of(fabric[counts]) + 1},
            .pcm = sps::pcm.of(s) != 0,
            .transform_skip = pps::transformSkip.of(p) != 0,
            .transquant_bypass = pps::transquantBypass.of(p) != 0,
            .qp_delta = pps::qpDelta.of(p) != 0,
            .qp_delta_depth = pps::qpDeltaDepth.of(p),
            .intra_transform_splits = sps::intraHierarchy.of(s) > 0,
            .inter_transform_splits = sps::interHierarchy.of(s) > 0};
}

} // namespace chip::video
