/*
 * Checks DecodeLZ4 against the LZ4 library. Data go through packed(), which compresses them,
 * container(), which puts the header before them, and unpack(), which calls the decoder with a
 * target of a chosen size. Intact data must come back unchanged, damaged blocks must agree with
 * the library where both accept them, and faulty files must give their own error. The seeds are
 * fixed, so a failure can be repeated.
 */
#include "camera/drivers/PDE/reference_container.h"

#include <cstring>
#include <lz4.h>

namespace {

using Bytes = std::vector<std::uint8_t>;

// The compression runs as the argument of resize, while the block still has its worst-case size;
// then it shrinks to what was written.
Bytes packed(const Bytes& data) {
    Bytes block(static_cast<std::size_t>(LZ4_compressBound(int(data.size()))));
    block.resize(static_cast<std::size_t>(LZ4_compress_default(
        reinterpret_cast<const char*>(data.data()), reinterpret_cast<char*>(block.data()),
        int(data.size()), int(block.size()))));
    return block;
}

// `size` is written as given, even if the block holds another amount; the error tests need that.
// In the 64 bytes of the header it stands at byte 8 and the block's length at byte 12.
Bytes container(const Bytes& block, std::size_t size, bool prefix = false) {
    const std::uint32_t header[16] = {0x765A7249, 1, std::uint32_t(size),
                                      std::uint32_t(block.size())};
    Bytes result(prefix ? 512 : 0);
    if (prefix) std::memcpy(result.data(), "RefFrame", 8);
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(header);
    result.insert(result.end(), bytes, bytes + sizeof(header));
    result.insert(result.end(), block.begin(), block.end());
    return result;
}

/// On the heap, so that the sanitizer sees a byte too many.
std::pair<int, Bytes> unpack(const Bytes& source, std::size_t capacity) {
    Bytes target(capacity);
    const int size =
        DecodeLZ4(source.data(), unsigned(source.size()), target.data(), int(capacity));
    // After an error the target keeps its full capacity.
    if (size >= 0) target.resize(std::size_t(size));
    return {size, target};
}

/// Runs that repeat after 1 to 40 bytes, between others.
Bytes runs(std::mt19937& random, std::size_t size) {
    Bytes data;
    while (data.size() < size) {
        // Usually 1 to 40 bytes, but up to 39 * 50 + 1 = 1951 in one case of eight, so that
        // lengths also need LZ4's extra length bytes.
        const std::size_t literals = random() % 40 * (random() % 8 == 0 ? 50 : 1) + 1;
        for (std::size_t i = 0; i < literals; ++i)
            data.push_back(std::uint8_t(random()));
        // At least one literal came before, so the offset is never 0 and never reaches before the
        // start.
        const std::size_t offset = std::min(data.size(), random() % 40 + std::size_t{1});
        const std::size_t length = random() % (random() % 4 == 0 ? 3000 : 40);
        // Byte by byte, since a run may overlap itself: after "ab", offset 2 and length 5 append
        // "ababa".
        for (std::size_t i = 0; i < length; ++i)
            data.push_back(data[data.size() - offset]);
    }
    data.resize(size);
    return data;
}

} // namespace

TEST(References, UnpackWhatLz4HasPacked) {
    std::mt19937 random(1);
    for (const std::size_t size : {1, 60, 255, 256, 300, 1000, 5000, 70000, 797696})
        for (int round = 0; round < (size > 10000 ? 3 : 50); ++round) {
            const Bytes data = runs(random, size);
            const auto found = unpack(container(packed(data), size, round % 2 == 1), size);
            ASSERT_EQ(found.first, int(size));
            ASSERT_TRUE(found.second == data) << size;
        }
}

TEST(References, BrokenBlocksStayInTheirBuffers) {
    std::mt19937 random(2);
    int accepted = 0;
    for (int round = 0; round < 5000; ++round) {
        const std::size_t size = 200 + random() % 1500;
        Bytes block = packed(runs(random, size));
        // Flips up to two bits; about a third of the blocks stay intact.
        for (auto i = random() % 3; i != 0; --i)
            block[random() % block.size()] ^= std::uint8_t(1 << random() % 8);
        const auto [found, data] = unpack(container(block, size), size);
        Bytes expected(size);
        const int theirs = LZ4_decompress_safe(reinterpret_cast<const char*>(block.data()),
                                               reinterpret_cast<char*>(expected.data()),
                                               int(block.size()), int(size));
        // The library lets some offsets of 0 pass.
        if (theirs != int(size) || found != int(size)) continue;
        ++accepted;
        ASSERT_TRUE(data == expected);
    }
    // Without this, a decoder that refused everything would pass, as outputs are compared only
    // when both accept.
    EXPECT_GT(accepted, 500);
}

TEST(References, SayWhatIsWrongWithAFile) {
    const Bytes data(1000, 7), good = container(packed(data), 1000);
    const auto changed = [](Bytes file, std::size_t place, std::uint8_t value) {
        file[place] = value;
        return file;
    };
    Bytes prefix(600);
    std::memcpy(prefix.data(), "RefFrame", 8);
    // `prefix` has 88 zero bytes behind its first 512, enough for a header but without a
    // container's mark. Changing byte 12 of `good` makes the header promise another block length
    // than the file has.
    const std::pair<Bytes, int> files[] = {
        {Bytes(63), LZ4_TOO_SHORT},
        {Bytes(prefix.begin(), prefix.begin() + 64), LZ4_PREFIX_TOO_SHORT},
        {changed(prefix, 12, 1), LZ4_UNKNOWN_PREFIX},
        {prefix, LZ4_NO_CONTAINER},
        {changed(good, 4, 2), LZ4_NO_CONTAINER},
        {changed(good, 12, std::uint8_t(good[12] + 1)), LZ4_NO_CONTAINER},
        {container(packed(data), 1001), LZ4_NO_ROOM},
        {container(packed(data), 0xFFFFFFFF), LZ4_NO_ROOM},
        {container(packed(data), 999), LZ4_WRONG_SIZE},
        {container(Bytes(300, 0), 1000), LZ4_WRONG_SIZE}, // begins with an offset of 0
        {container({0xF0}, 1000), LZ4_BROKEN},            // ends within its literals
    };
    for (const auto& [file, error] : files)
        EXPECT_EQ(unpack(file, 1000).first, error);
}
