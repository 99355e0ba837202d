/*
 * Turns a channel mask into two look-up tables, one for each direction, and moves audio frames
 * through them. init() fills both tables, and move() serves either direction with the sizes and
 * the table it is given.
 */
#include "alwayson/audio/capture/VemraZEPHAudioChannelExtractor.h"

#include "alwayson/audio/dsp/lanes.h"

#include <bit>

namespace audio {

OSPRYResult VemraZEPHAudioChannelExtractor::init(std::uint32_t fullSize, std::uint32_t compactSize,
                                                 std::uint32_t channelMask,
                                                 std::uint32_t bytesPerChannel) {
    if (fullSize == 0 || fullSize < compactSize || fullSize > lanes || bytesPerChannel == 0)
        return OSPRY_ERR_BAD_ARGUMENT;
    fullSize_ = fullSize;
    compactSize_ = compactSize;
    std::ranges::fill(gather_, none);
    std::ranges::fill(scatter_, none);
    for (std::uint32_t frame = 0; frame < lanes / fullSize; ++frame)
        for (std::uint32_t byte = 0, kept = 0; byte < fullSize && kept < compactSize; ++byte) {
            // With frames of 8 and 4 bytes, mask 0b0101 and 2 bytes per channel, bytes 0, 1, 4 and
            // 5 are kept. gather_ begins 0, 1, 4, 5, then 8, 9, 12, 13 for the second frame, and
            // the rest stays none.
            if (!(channelMask >> byte / bytesPerChannel & 1)) continue;
            const std::uint8_t full = frame * fullSize + byte,
                               compact = frame * compactSize + kept++;
            gather_[compact] = full;
            scatter_[full] = compact;
        }
    return OSPRY_OK;
}

VemraZEPHAudioChannelExtractor::Moved
VemraZEPHAudioChannelExtractor::move(OSPRYBytes from, std::size_t fromSize, std::span<std::byte> to,
                                     std::size_t toSize, const Table& table) const {
    // Also the case before init(), and it keeps the divisions below from dividing by 0.
    if (compactSize_ == 0) return {0, 0};
    const std::size_t frames = std::min(from.size() / fromSize, to.size() / toSize);
    if (fromSize == toSize) {
        dsp::copy(to.data(), from.data(), frames * toSize);
        return {frames * fromSize, frames * toSize};
    }

    // A group reads and writes a whole vector, so the last frames go byte by byte.
    using Vector = std::uint8_t __attribute__((vector_size(lanes)));
    // From 8 bytes to 4, a group is 2 frames and the margin 15 / 4 + 1 = 4. Of 100 frames, 48
    // groups move 96, and the last 4 go singly.
    const std::size_t group = lanes / fullSize_, margin = (lanes - 1) / compactSize_ + 1;
    const std::size_t groups = frames > margin ? (frames - margin) / group : 0;
    const auto indices = dsp::load<Vector>(table);
    // The shuffle takes an index modulo 16, so none would fetch byte 0. This mask turns those
    // bytes into 0.
    const auto used = std::bit_cast<Vector>(indices != none);
    const std::byte* in = from.data();
    std::byte* out = to.data();
#pragma GCC unroll 4
    for (std::size_t i = 0; i < groups; ++i, in += group * fromSize, out += group * toSize)
        dsp::store(out, __builtin_shuffle(dsp::load<Vector>(in), indices) & used);
    for (std::size_t frame = groups * group; frame < frames; ++frame, in += fromSize)
        for (std::size_t k = 0; k < toSize; ++k)
            *out++ = table[k] == none ? std::byte{} : in[table[k]];
    return {frames * fromSize, frames * toSize};
}

} // namespace audio
