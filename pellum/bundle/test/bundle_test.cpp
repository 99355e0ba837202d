#include "pellum/bundle/CBundle.h"

#include "chip/host/pellum/bundle_reader.h"
#include "pellum/bundle/CFile.h"
#include "pellum/profile.h"
#include "pellum/test/loopback.h"

#include <algorithm>
#include <cstring>
#include <gmock/gmock.h>

using namespace pellum::test;

namespace {

/// The block, as a host would find it without being told: by the bundle's name.
std::span<std::byte> block_of(std::string_view name) {
    const auto end = Loopback::host_memory().data();
    auto* at = reinterpret_cast<std::byte*>(std::uintptr_t{Loopback::kept_address()});
    while (at != end && std::memcmp(at, name.data(), name.size()) != 0)
        at += 64;
    return {at, end};
}

std::uint32_t word(std::span<const std::byte> block, std::size_t offset) {
    std::uint32_t value;
    std::memcpy(&value, &block[offset], sizeof(value));
    return value;
}

constexpr std::uint32_t none = CBundle::INVALID_ID;
const char data[200] = "0123456789";

} // namespace

TEST(Bundle, LiesInItsBlockAsTheHostExpects) {
    run([] {
        const Loopback firmware;
        CBundle bundle(6, 500, 0x100000, "PipeDump", 8);
        const auto block = block_of("PipeDump");
        const char long_name[] = "a name that has more than 32 bytes";
        EXPECT_EQ(bundle.CreateDir("A", 1, 7), 0u);
        EXPECT_EQ(bundle.CreateFile("Bank", 4, 10, 0, 8), 0u);
        EXPECT_EQ(bundle.CreateFile(long_name, sizeof(long_name), 150, 0, 9), 1u);
        EXPECT_EQ(bundle.WriteFile(1, 50, data, 0, 0), 0);
        EXPECT_EQ(bundle.WriteFile(1, 50, data, 100, 3), 0);
        bundle.SetTag(1, 15, 77);

        constexpr std::size_t second = 412 + 132;
        const std::pair<std::size_t, std::uint32_t> words[] = {{32, 8},
                                                               {36, 1115008},
                                                               {44, 1},
                                                               {48, 2},
                                                               {116, 124},
                                                               {120, 412},
                                                               {124 + 40, 7},
                                                               {124 + 44, 0},
                                                               {172 + 44, none},
                                                               {412 + 44, 66412},
                                                               {second + 32, 32},
                                                               {second + 36, 150},
                                                               {second + 40, 150},
                                                               {second + 44, 66422},
                                                               {second + 52, 1},
                                                               {second + 56, 9},
                                                               {second + 64, 3},
                                                               {second + 128, 77},
                                                               {412 + 499 * 132 + 52, none}};
        for (const auto& [offset, value] : words)
            EXPECT_EQ(word(block, offset), value) << "at " << offset;

        bundle.WriteFile(1, 10, data, 0, 0); // the last write counts, not the longest
        const auto read = chip::read_bundle(block);
        ASSERT_TRUE(read.has_value());
        EXPECT_EQ(read->files[1].name, std::string(long_name, 32));
        EXPECT_TRUE(std::ranges::equal(read->files[1].data, std::as_bytes(std::span(data, 10))));
    });
}

TEST(Bundle, RunsOutOfRecords) {
    run([] {
        const Loopback firmware;
        CBundle one(1, 1, 0, "One", 3), nothing(0, 0, 0, "Nothing", 7);
        EXPECT_EQ(nothing.CreateDir("D", 1, 0), none);
        EXPECT_EQ(nothing.CreateFile("F", 1, 0, 0, 0), none);
        EXPECT_EQ(one.CreateDir("D", 1, 0), 0u);
        EXPECT_EQ(one.CreateDir("E", 1, 0), none);
        EXPECT_EQ(one.CreateFile("F", 1, 0, 0, 0), 0u);
        EXPECT_EQ(one.CreateFile("G", 1, ~0u, 0, 0), none);
    });
}

TEST(Bundle, KeepsToItsOwnBounds) {
    const std::pair<const char*, void (*)(CBundle&)> cases[] = {
        {"curFileOffset + maxFileSize <= maxTotBundleSize",
         [](CBundle& it) { EXPECT_EQ(it.CreateFile("G", 1, 164, 0, 0), none); }},
        {"curFileOffset + maxFileSize <= maxTotBundleSize",
         [](CBundle& it) { EXPECT_EQ(it.CreateFile("G", 1, ~0u, 0, 0), none); }},
        {"id < maxFileNbr", [](CBundle& it) { EXPECT_EQ(it.WriteFile(none, 1, data, 0, 0), -1); }},
        {"pFile->id != INVALID_ID", [](CBundle& it) { it.SetTag(1, 0, 0); }},
        {"tagId < MAX_TAG_ID", [](CBundle& it) { it.SetTag(0, 16, 0); }},
        {"offset + size <= pFile->maxSize",
         [](CBundle& it) { EXPECT_EQ(it.WriteFile(0, 2, data, ~0u, 0), -1); }},
        {"offset + size <= pFile->maxSize",
         [](CBundle& it) { EXPECT_EQ(it.WriteFile(0, 101, data, 0, 0), -1); }},
    };
    for (const auto& [text, commit] : cases) {
        const auto body = [commit = commit] {
            const Loopback firmware;
            CBundle bundle(0, 2, 100, "Small", 5);
            bundle.CreateFile("F", 1, 100, 0, 0);
            const auto block = block_of("Small");
            std::ranges::fill(block.first(388), std::byte{0x7f}); // whatever the host does to it
            EXPECT_FALSE(chip::read_bundle(block).has_value());
            EXPECT_EQ(bundle.WriteFile(0, 100, data, 0, 0), 0);
            EXPECT_EQ(std::memcmp(&block[388], data, 100), 0);
            commit(bundle);
        };
        EXPECT_EQ(stop_of(body), pellum::profile.strict ? text : "");
    }
}

TEST(Bundle, WhoseSizeWouldWrapGetsNoMemory) {
    EXPECT_EQ(stop_of([] {
                  const Loopback firmware;
                  const CBundle bundle(0x10000000, 0, 0, "Huge", 4);
              }),
              "NULL != pSharedMemory");
}

TEST(File, PrintsBackToBackWhileThereIsRoom) {
    EXPECT_EQ(stop_of([] {
                  char area[8];
                  CFile file(area, sizeof(area));
                  EXPECT_EQ(file.Print("%d,", 12), 3);
                  EXPECT_EQ(file.Print("%s", "abc"), 3);
                  EXPECT_STREQ(area, "12,abc");
                  EXPECT_EQ(file.Size(), 6u);
                  file.Print("%s", "def");
                  EXPECT_EQ(file.Print("%s", "more"), 0);
              }),
              pellum::profile.strict ? "size <= logSpaceLetf" : "");
}
