#pragma once
// The ISP's register map as the engine and the model use it. map.cpp computes it at compile time
// from the description in blocks/.

#include "camera/IspEngine/registers/description.h"

inline constexpr unsigned int ISPHWFISKESectionId_MaxNbr = 42;
inline constexpr unsigned int ISPHWFISKESegmentId_MaxNbr = 397;
inline constexpr unsigned int ISPHWFISKEPartId_MaxNbr = 43;
inline constexpr unsigned int ISPHWFISKETableId_MaxNbr = 128;
inline constexpr unsigned int ISPHWFISKEPipeSel_MaxNbr = 28;
inline constexpr unsigned int ISPHWFiskeDMAId_MaxNbr = 208;
inline constexpr unsigned int ISPHWSECTIONCOPY_MAX_ITEM = 8;

/// Bank 2 is where the two end.
constexpr std::uintptr_t QISP_BASE_ADDR(unsigned int bank) {
    return 0x22B800000 + 0x100000ul * bank;
}

struct _sRegActionPair {
    std::uint32_t offset;
    std::uint32_t value;
};

struct qispRegs_t {
    std::uint32_t words[0x7CC90 / 4];
};

namespace isp {

inline constexpr unsigned int bank_count = 2;
inline constexpr std::uint32_t register_space = 0x80000; ///< bytes of a bank, and of an image
inline constexpr std::uint32_t no_section = ~0u;

/// A table's two registers. The index advances with every access to the second, and wraps.
namespace port {
inline constexpr Field<> index = {0, 0, 16};
inline constexpr Flag auto_increment = {0, 16};
inline constexpr Field<> component = {0, 24, 8}; ///< from 1; 0 writes all and reads the first
inline constexpr std::uint32_t data = 4;

/// The word that goes to the first entry of a component, counted from 0.
constexpr std::uint32_t start(std::uint32_t of, std::uint32_t components) {
    return auto_increment(true).bits | component(components == 1 ? 0 : of + 1).bits;
}
} // namespace port

/// Segments are numbered in the order of their addresses.
struct SegmentInfo {
    Range range;
    std::uint8_t section;
    bool isDma; ///< comparisons and resets of a section leave it out
};

struct TableInfo {
    std::uint32_t section;
    std::uint32_t segment;
    std::uint32_t port;
    std::uint32_t compSize;
    std::uint32_t compNbr;
    bool isResult;
    std::uint32_t pageEntries;
    std::uint32_t (*initial)(std::uint32_t component, std::uint32_t index);

    constexpr std::uint32_t entries() const { return compSize * compNbr; }
    constexpr std::uint32_t bytes() const { return 4 * entries(); }
};

using Ranges = List<Range, ISPHWSECTIONCOPY_MAX_ITEM>;

/// Registers that share a version.
struct PartInfo {
    std::uint32_t section;
    Ranges ranges;
};

struct SectionInfo {
    List<std::uint16_t, 40> segments;
    List<std::uint8_t, 2> parts;
    List<std::uint8_t, 21> tables;
    Ranges copyItems;   ///< may span holes between segments
    Ranges hwCopyItems; ///< the same without what must never be written in bulk
    List<Range, 23> results;
    List<std::uint8_t, 2> pipeSelects;
    List<std::uint8_t, 34> channels; ///< those that are programmed with it
    std::uint32_t base;
    std::span<const Reset> resets;
};

struct Triplet {
    std::uint32_t offset, mask, value;
};

struct Map {
    std::array<SectionInfo, ISPHWFISKESectionId_MaxNbr> sections;
    std::array<SegmentInfo, ISPHWFISKESegmentId_MaxNbr> segments;
    std::array<PartInfo, ISPHWFISKEPartId_MaxNbr> parts;
    std::array<TableInfo, ISPHWFISKETableId_MaxNbr> tables;
    /// With the blocks behind channels, which have only identifier, direction, offset and size.
    std::array<Channel, ISPHWFiskeDMAId_MaxNbr> channels;
    std::array<std::uint8_t, ISPHWFISKETableId_MaxNbr> tablesByPort;
    /// For a firmware that has no tunable manager.
    std::array<Triplet, 313> defaultTunables;

    std::uint32_t section_at(std::uint32_t offset) const;
    /// The table with one of its two registers there, or -1.
    int table_at(std::uint32_t offset) const;
    /// The index of the pipe select there, or -1.
    static int pipe_select_at(std::uint32_t offset);
};
extern const Map map;

} // namespace isp
