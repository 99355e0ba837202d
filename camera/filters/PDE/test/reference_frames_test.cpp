/*
 * Checks how reference frames are stored, chosen by mode and temperature, and unpacked. The
 * helpers build files in memory: the data first, then a trailer that tells index, mode and
 * temperature. Load() files them, Select() finds the nearest one, and Unpack() returns its
 * picture, doing the work again only when the frame has changed.
 */
#include "camera/filters/PDE/ReferenceFrames.h"

#include <cstring>

namespace {

using Bytes = std::vector<std::byte>;

template <class Value>
void append(Bytes& file, Value value) {
    const auto bytes = std::as_bytes(std::span(&value, 1));
    file.insert(file.end(), bytes.begin(), bytes.end());
}

// The trailer has 20 bytes: index, mode, the temperature as a double, and a 3.
Bytes file(Bytes data, std::uint32_t mode, std::uint32_t index, double temperature) {
    append(data, index);
    append(data, mode);
    append(data, temperature);
    append(data, std::uint32_t{3});
    return data;
}

/// So many literals of the same value.
Bytes packed(std::uint8_t literals, std::uint8_t value) {
    // Four words padded to 64 bytes, then one byte with the number of literals in its upper half,
    // then the literals. The upper half holds 15 at most; the tests use 7 to 9.
    Bytes data;
    for (const std::uint32_t word : {0x765A7249u, 1u, std::uint32_t{literals}, literals + 1u})
        append(data, word);
    data.resize(64);
    append(data, static_cast<std::uint8_t>(literals << 4));
    data.resize(data.size() + literals, std::byte{value});
    return data;
}

} // namespace

TEST(ReferenceFrames, TheNearestTemperatureIsChosen) {
    ReferenceFrames frames;
    std::vector<Bytes> files;
    // Temperatures of 20, 25, 30, 30 and 45. The second file with index 2 adds no entry, hence a
    // count of 4.
    for (const std::uint32_t index : {0, 1, 2, 2, 5})
        files.push_back(file(Bytes(600), 1, index, 20 + 5.0 * index));
    EXPECT_EQ(frames.Select(1, 20), nullptr);
    for (const Bytes& one : files)
        ASSERT_NE(frames.Load(0x100, one), nullptr);
    EXPECT_EQ(frames.Count(1), 4);

    // 27.4 is nearer to 25 than to 30, and 27.5 is as near to both, where the warmer one wins.
    // Temperatures outside the range get the first or the last frame.
    const std::pair<float, int> choices[] = {{10, 0},    {27.4f, 1}, {27.5f, 2},
                                             {27.6f, 2}, {36, 2},    {60, 5}};
    for (const auto& [temperature, index] : choices)
        EXPECT_EQ(frames.Select(1, temperature)->index, index) << temperature;
    EXPECT_EQ(frames.Select(2, 20), nullptr);
    EXPECT_EQ(frames.Select(0x1000, 20), nullptr);

    // One byte too few for a trailer, a mode of 5, and an index of 27.
    const Bytes wrong[] = {Bytes(19), file({}, 5, 0, 20), file({}, 0, 27, 20)};
    for (const Bytes& one : wrong)
        EXPECT_EQ(frames.Load(0x100, one), nullptr);
}

TEST(ReferenceFrames, EachIsUnpackedOnceInARow) {
    std::array<std::byte, 16> room;
    ReferenceFrames frames(room);
    const Bytes cold = file(packed(9, 1), 0, 0, 20), hot = file(packed(8, 2), 0, 1, 40);
    // Gives the result, the size and the first byte, or 0 for an empty picture.
    const auto use = [&frames](float temperature) {
        const ReferenceFrames::Picture picture = frames.Unpack(*frames.Select(0, temperature));
        return std::tuple(picture.result, picture.data.size(),
                          picture.data.empty() ? 0 : std::to_integer<int>(picture.data[0]));
    };
    frames.Load(0x100, cold);
    frames.Load(0x101, hot);
    EXPECT_EQ(use(20), std::tuple(9, 9, 1));
    // 0 tells that the picture is still there from the call before. There is room for one only, so
    // after the hot frame the cold one is unpacked again.
    EXPECT_EQ(use(20), std::tuple(0, 9, 1));
    EXPECT_EQ(use(40), std::tuple(8, 8, 2));
    EXPECT_EQ(use(20), std::tuple(9, 9, 1));

    const Bytes other = file(packed(7, 3), 0, 0, 20);
    frames.Load(0x100, other);
    // Loading into the same place has to make the unpacked picture invalid, or this would still be
    // 9 bytes of 1.
    EXPECT_EQ(use(20), std::tuple(7, 7, 3));

    // As it is, and behind a signature.
    Bytes plain(600, std::byte{5}), behind(600, std::byte{6});
    std::memcpy(behind.data(), "RefFrame\0\0\0\0\0\0\0\0", 16);
    plain = file(plain, 0, 0, 20), behind = file(behind, 0, 0, 20);
    frames.Load(0x100, plain);
    // Data that can't be unpacked gives -4 but is handed on as it is, without the trailer.
    EXPECT_EQ(use(20), std::tuple(-4, 600, 5));
    frames.Load(0x100, behind);
    // The signature takes up 512 bytes, which leaves 88 of the 600.
    EXPECT_EQ(use(20), std::tuple(-4, 88, 6));

    const Bytes broken = file(Bytes(100), 0, 0, 20);
    frames.Load(0x100, broken);
    // 100 bytes are neither packed nor enough for a plain picture, so it is empty.
    EXPECT_EQ(use(20), std::tuple(-4, 0, 0));
}
