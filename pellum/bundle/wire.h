#pragma once
// A bundle as the host finds it in a block of shared memory: the header, the records of
// directories, those of files, then the files' data. Offsets count from the block's start.

#include <cstddef>
#include <cstdint>

/// The tag with which the firmware asks for the block: "DUMP".
inline constexpr std::uint32_t pellum_bundle_tag = 0x44554d50;
/// The identifier of a record that is free. One in use has its index.
inline constexpr std::uint32_t pellum_bundle_no_id = 0xffffffff;

struct sBundleName {
    char text[32]; ///< without a NUL
    std::uint32_t length;
};

struct sBundleHeader {
    sBundleName name;
    std::uint32_t size; ///< of the block
    std::uint32_t unused;
    std::uint32_t directories; ///< in use
    std::uint32_t files;
    std::uint32_t reserved[16];
    std::uint32_t directoryRecords;
    std::uint32_t fileRecords;
};
static_assert(sizeof(sBundleHeader) == 124);
static_assert(offsetof(sBundleHeader, size) == 36);
static_assert(offsetof(sBundleHeader, directories) == 44);
static_assert(offsetof(sBundleHeader, directoryRecords) == 116);

struct sBundleDirectory {
    sBundleName name;
    std::uint32_t unused;
    std::uint32_t value; ///< its creator's
    std::uint32_t id;
};
static_assert(sizeof(sBundleDirectory) == 48);
static_assert(offsetof(sBundleDirectory, value) == 40);

struct sBundleFile {
    sBundleName name;
    std::uint32_t maxSize;
    std::uint32_t size; ///< where the last write has ended
    std::uint32_t offset;
    std::uint32_t directory;
    std::uint32_t id;
    std::uint32_t value; ///< its creator's
    std::uint32_t unused;
    std::uint32_t clean; ///< not 0: the last write was cleaned from the cache at once
    std::uint32_t tags[16];
};
static_assert(sizeof(sBundleFile) == 132);
static_assert(offsetof(sBundleFile, maxSize) == 36);
static_assert(offsetof(sBundleFile, offset) == 44);
static_assert(offsetof(sBundleFile, id) == 52);
static_assert(offsetof(sBundleFile, clean) == 64);
static_assert(offsetof(sBundleFile, tags) == 68);
