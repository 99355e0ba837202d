#pragma once
// The block of metadata that the host gets with each frame: a header with a directory, and those of
// 62 sections that are switched on. The capture filter lays it out; each filter fills its own rows
// of the sections (sections.h and its like).
//
// The block lies in the host's memory, so its directory is never trusted: reach sections through
// HostBlock.

#include "arch/round_up.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

/// Sections without a name here are known by their number.
enum eCIspMetaDataSection : std::uint32_t {
    CISP_META_DATA_INPUT = 0,
    CISP_META_DATA_OUTPUT = 1,
    CISP_META_DATA_AE = 2,
    CISP_META_DATA_AF = 3,
    CISP_META_DATA_AWB = 4,
    CISP_META_DATA_TONE_CURVE = 5,
    CISP_META_DATA_LTM_REGION = 6,
    CISP_META_DATA_RAWPROC = 7,
    CISP_META_DATA_RGBPROC = 8,
    CISP_META_DATA_LUX_ADAPTIVE = 9,
    CISP_META_DATA_STATS = 11,
    CISP_META_DATA_LENS_DEBUG = 12,
    CISP_META_DATA_OIS = 13,
    CISP_META_DATA_FOCUS_PIXELS = 14,
    CISP_META_DATA_LOCAL_HIST = 15,
    CISP_META_DATA_VIS_DEBUG = 16,
    CISP_META_DATA_SYSTEM = 18,
    CISP_META_DATA_LTM_LUTS = 19,
    CISP_META_DATA_VIS_TRANSFORM = 20,
    CISP_META_DATA_MOTION = 21,
    CISP_META_DATA_FOCUS_MAP = 22,
    CISP_META_DATA_DMA = 23,
    CISP_META_DATA_THUMBNAIL = 24,
    CISP_META_DATA_APS = 25,
    CISP_META_DATA_SIDEBAND = 26,
    CISP_META_DATA_KEYPOINTS = 27,
    CISP_META_DATA_PROJECTOR = 28,
    CISP_META_DATA_POWER = 33,
    CISP_META_DATA_SLAVE = 34,
    CISP_META_DATA_VISION = 35,
    CISP_META_DATA_BAYER_HIST = 37,
    CISP_META_DATA_MSAF = 43,
    CISP_META_DATA_CBAF_DEBUG = 45,
    CISP_META_DATA_CRC = 47,
    CISP_META_DATA_CALIBRATION = 48,
    CISP_META_DATA_MOTION_STATS = 49,
    CISP_META_DATA_APS_STATS = 50,
    CISP_META_DATA_OIS_STATS = 51,
    CISP_META_DATA_SIFR = 54,
    CISP_META_DATA_APS_REDUCED = 56,
    CISP_META_DATA_SPLIT_PD = 59,
    CISP_META_DATA_TONE_STATS = 60,
    CISP_META_DATA_BLUR_AF_DEBUG = 61,
    CISP_META_DATA_TOT = 62
};

inline constexpr std::uint16_t CISP_META_DATA_VERSION = 0x0920;

struct sHostSectionInfo {
    std::uint32_t size; ///< bytes; the statistics say their own
    bool byDefault = false;
};
// clang-format off
inline constexpr sHostSectionInfo host_sections[CISP_META_DATA_TOT] = {
    /*  0 */ {760, true}, {4276, true}, {5260, true}, {3652, true}, {876, true},
    /*  5 */ {24, true},  {24, true},   {396, true},  {772, true},  {188, true},
    /* 10 */ {4, true},   {0},          {2048},       {54888},      {32840},
    /* 15 */ {6156},      {65540},      {16388},      {64},         {35900},
    /* 20 */ {1736},      {11008},      {4144},       {644},        {9236},
    /* 25 */ {51008},     {786600},     {33012},      {84},         {456, true},
    /* 30 */ {96},        {1024},       {1453212},    {44},         {1216},
    /* 35 */ {10032},     {4212},       {1036},       {148024},     {695440},
    /* 40 */ {1788},      {246036},     {2945604},    {3848},       {452},
    /* 45 */ {129236},    {10033888},   {248},        {24},         {32},
    /* 50 */ {40},        {100},        {16},         {16},         {40},
    /* 55 */ {204},       {6124},       {2064},       {8232},       {64},
    /* 60 */ {1028},      {48268},
};
// clang-format on

/// 64 bits where only 32 are aligned.
struct sWordPair {
    std::uint32_t low, high;

    static constexpr sWordPair of(std::uint64_t value) {
        return {static_cast<std::uint32_t>(value), static_cast<std::uint32_t>(value >> 32)};
    }
    constexpr std::uint64_t value() const { return std::uint64_t{high} << 32 | low; }
};

struct sCIspMetaDataShared {
    std::uint16_t version;
    std::uint16_t chipId;
    sWordPair timestamp; ///< time code of the frame's start
    std::uint32_t frameCount;
    std::uint32_t count;                       ///< of offsets; 0 without a sensor
    std::uint32_t offsets[CISP_META_DATA_TOT]; ///< from the block's start; 0: absent
};
static_assert(sizeof(sCIspMetaDataShared) == 268 && offsetof(sCIspMetaDataShared, offsets) == 20);

/// Which sections a channel's blocks have, and where.
class HostLayout {
  public:
    struct Entry {
        bool enabled;
        std::uint32_t offset, size;
    };

    /// The sections that are on by default.
    constexpr explicit HostLayout(std::uint32_t statisticsSize = 0) {
        for (std::size_t i = 0; i < entries_.size(); ++i)
            entries_[i] = {host_sections[i].byDefault, 0, host_sections[i].size};
        entries_[CISP_META_DATA_STATS].size = arch::round_up(statisticsSize, 4);
        arrange();
    }

    /// What lies behind the section moves. False, and no change: it has no size.
    constexpr bool enable(std::size_t section, bool on) {
        if (on && entries_[section].size == 0) return false;
        entries_[section].enabled = on;
        arrange();
        return true;
    }
    constexpr const Entry& operator[](std::size_t section) const { return entries_[section]; }
    constexpr std::uint32_t size() const { return size_; } ///< of a block

    constexpr void write_directory(sCIspMetaDataShared& header) const {
        header.count = CISP_META_DATA_TOT;
        for (std::size_t i = 0; i < entries_.size(); ++i)
            header.offsets[i] = entries_[i].offset;
    }

  private:
    constexpr void arrange() {
        size_ = sizeof(sCIspMetaDataShared);
        for (Entry& entry : entries_) {
            entry.offset = entry.enabled ? size_ : 0;
            size_ += entry.enabled ? entry.size : 0;
        }
    }

    std::array<Entry, CISP_META_DATA_TOT> entries_ = {};
    std::uint32_t size_ = 0;
};

/// A view of one block. Whatever is absent, misaligned or not wholly inside comes back null or
/// empty.
///
///     if (auto* ae = HostBlock(buffer).section<sCIspMetaDataSharedAE>()) ae->aeValid = 1;
class HostBlock {
  public:
    HostBlock() = default;
    HostBlock(void* data, std::size_t size) {
        if (data != nullptr && size >= sizeof(sCIspMetaDataShared) &&
            reinterpret_cast<std::uintptr_t>(data) % alignof(sCIspMetaDataShared) == 0)
            bytes_ = {static_cast<std::byte*>(data), size};
    }
    /// Reads the block in a CBuffer, which may be null.
    template <typename Buffer>
    explicit HostBlock(Buffer* buffer)
        : HostBlock(buffer ? buffer->DataPointer() : nullptr, buffer ? buffer->Size() : 0) {}

    explicit operator bool() const { return !bytes_.empty(); }
    sCIspMetaDataShared* header() const {
        return reinterpret_cast<sCIspMetaDataShared*>(bytes_.data());
    }

    template <typename Section>
    Section* section() const {
        static_assert(alignof(Section) <= 4);
        return reinterpret_cast<Section*>(bytes(Section::section, sizeof(Section)).data());
    }
    /// A whole section, of the size in the table.
    std::span<std::byte> bytes(std::size_t section) const {
        return bytes(section, section < CISP_META_DATA_TOT ? host_sections[section].size : 0);
    }
    /// The first `size` bytes of a section.
    std::span<std::byte> bytes(std::size_t section, std::size_t size) const {
        if (bytes_.empty() || size == 0 || section >= CISP_META_DATA_TOT) return {};
        const volatile sCIspMetaDataShared& shared = *header();
        if (section >= shared.count) return {};
        const std::size_t offset = shared.offsets[section];
        if (offset < sizeof(shared) || offset % 4 != 0 || offset > bytes_.size() ||
            size > bytes_.size() - offset)
            return {};
        return bytes_.subspan(offset, size);
    }

  private:
    std::span<std::byte> bytes_;
};
