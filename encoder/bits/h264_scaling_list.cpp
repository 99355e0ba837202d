#include "encoder/bits/h264_scaling_list.h"

#include <algorithm>

namespace {

constexpr std::uint8_t kDefault4x4[2][16] = {
    {6, 13, 13, 20, 20, 20, 28, 28, 28, 28, 32, 32, 32, 37, 37, 42},
    {10, 14, 14, 20, 20, 20, 24, 24, 24, 24, 27, 27, 27, 30, 30, 34},
};
constexpr std::uint8_t kDefault8x8[2][64] = {
    {6,  10, 10, 13, 11, 13, 16, 16, 16, 16, 18, 18, 18, 18, 18, 23, 23, 23, 23, 23, 23, 25,
     25, 25, 25, 25, 25, 25, 27, 27, 27, 27, 27, 27, 27, 27, 29, 29, 29, 29, 29, 29, 29, 31,
     31, 31, 31, 31, 31, 33, 33, 33, 33, 33, 36, 36, 36, 36, 38, 38, 38, 40, 40, 42},
    {9,  13, 13, 15, 13, 15, 17, 17, 17, 17, 19, 19, 19, 19, 19, 21, 21, 21, 21, 21, 21, 22,
     22, 22, 22, 22, 22, 22, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 27,
     27, 27, 27, 27, 27, 28, 28, 28, 28, 28, 30, 30, 30, 30, 32, 32, 32, 33, 33, 35},
};

void writeList(WriteBits& writer, std::span<std::int16_t> list,
               std::span<const std::uint8_t> defaults, bool useDefault) {
    // A scale of 0 means "as before"; in the first place, where nothing was before, "the default".
    if (useDefault || std::uint8_t(list[0]) == 0) {
        writer.write_se(-8);
        std::ranges::copy(defaults, list.begin());
        return;
    }
    std::uint8_t last = 8;
    bool repeat = false;
    for (std::int16_t& entry : list) {
        if (!repeat) {
            const std::uint8_t next = std::uint8_t(entry);
            writer.write_se(std::int8_t(next - last));
            repeat = next == 0;
            if (!repeat) last = next;
        }
        entry = last;
    }
}

} // namespace

void H264ScalingLists::write(WriteBits& writer, std::uint32_t count) const {
    for (std::uint32_t i = 0; i < count; ++i) {
        writer.write_flag(present[i]);
        if (!present[i]) continue;
        // 4x4 lists come as three for intra and three for inter blocks, 8x8 lists take turns.
        if (i < 6)
            writeList(writer, lists4x4[i], kDefault4x4[i / 3], useDefault[i]);
        else
            writeList(writer, lists8x8[i - 6], kDefault8x8[i % 2], useDefault[i]);
    }
}

void H264ScalingLists::inferAbsent(bool hasLists) const {
    constexpr std::int16_t kFlat = 16;
    const auto take = [](std::span<std::int16_t> list, const auto& from) {
        std::ranges::copy(from, list.begin());
    };
    for (std::uint32_t i = 0; i < 6; ++i) {
        if (!hasLists) {
            std::ranges::fill(lists4x4[i], kFlat);
            std::ranges::fill(lists8x8[i], kFlat);
            continue;
        }
        // The first list of a kind falls back to the default, the next to the one before.
        if (!present[i])
            i % 3 == 0 ? take(lists4x4[i], kDefault4x4[i / 3]) : take(lists4x4[i], lists4x4[i - 1]);
        if (!present[6 + i])
            i < 2 ? take(lists8x8[i], kDefault8x8[i]) : take(lists8x8[i], lists8x8[i - 2]);
    }
}
