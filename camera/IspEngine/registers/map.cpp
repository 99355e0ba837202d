/*
 * Builds the ISP's register map from the section descriptions while compiling, and answers which
 * section, table or pipe select an offset belongs to. Each section's pieces are first split into
 * segments, and a segment's place in the order of offsets becomes its number. Sections, tables and
 * channels are then filled in by looking offsets up among the sorted segments, so nothing else can
 * be resolved before that step. Descriptions that break a rule, such as overlapping segments or a
 * table identifier used twice, stop the compilation. The lookups by section and table at the end
 * depend on the same sorted, disjoint order.
 */
#include "camera/IspEngine/registers/map.h"

#include "camera/IspEngine/registers/channel.h"
#include "camera/IspEngine/registers/sections.h"

#include <cstdlib>

namespace isp {

namespace {

/// A description that fails this doesn't compile.
constexpr void require(bool condition) {
    // Reaching std::abort isn't allowed in a constant expression, which is what turns a false
    // condition into a compile error.
    if (!condition) std::abort();
}

// The order of the rows is free, because computed() uses the section number as an index. Of two
// rows for one section the last would hold.
constexpr struct {
    int section;
    List<std::uint8_t, 2> indexes;
} pipe_selects_of_sections[] = {
    {2, {2}},      {4, {3}},   {6, {4}},   {8, {5}},     {15, {6}},      {16, {7}},  {17, {0, 0}},
    {18, {16}},    {19, {17}}, {20, {8}},  {21, {9}},    {22, {10}},     {23, {11}}, {26, {15}},
    {29, {18, 0}}, {27, {14}}, {31, {20}}, {32, {21}},   {25, {12, 13}}, {34, {24}}, {35, {25}},
    {30, {19, 1}}, {39, {26}}, {40, {27}}, {33, {0, 0}}, {37, {0, 0}},
};

/// A channel and the blocks behind it.
constexpr List<Channel, 4> with_its_blocks(const Channel& it) {
    List<Channel, 4> blocks = {it};
    // A block begins where the one before it ends and takes the next identifier: behind a 52-byte
    // channel 10 at 0x1000 comes block 11 at 0x1034. A size of 0 adds nothing and uses up no
    // identifier.
    const auto append = [&](std::uint8_t bytes) {
        const Channel& last = blocks.back();
        if (bytes != 0)
            blocks.push_back(channel(last.id + 1, last.offset + last.bytes, it.writes, bytes));
    };
    if (it.is_compressible) append(dma::compression_bytes);
    if (it.is_companion)
        for (const std::uint8_t bytes :
             {it.companion_compression_bytes, dma::companion_bytes, dma::context_bytes})
            append(bytes);
    return blocks;
}

// Pieces already carry absolute offsets, so the section's base isn't added here as it is for ports
// and results.
constexpr List<SegmentInfo, 40> segments_of(const Section& section) {
    const auto id = static_cast<std::uint8_t>(section.id);
    List<SegmentInfo, 40> segments;
    for (const Piece& piece : section.pieces) {
        if (piece.channel.id == no_channel)
            segments.push_back({piece.range, id, false});
        else
            for (const Channel& block : with_its_blocks(piece.channel))
                segments.push_back({Piece(block).range, id, true});
    }
    return segments;
}

// Finds the first segment that ends at or after the offset, which needs sorted and disjoint
// segments. An offset in a gap or past the end gives segments.size(), so callers must check that
// before they use it as an index.
constexpr std::uint16_t segment_at(const Map& it, std::uint32_t offset) {
    const auto found = std::ranges::lower_bound(
        it.segments, offset, {}, [](const SegmentInfo& segment) { return segment.range.last; });
    const bool inside = found != it.segments.end() && found->range.contains(offset);
    return static_cast<std::uint16_t>((inside ? found : it.segments.end()) - it.segments.begin());
}

constexpr void number_segments(Map& it) {
    std::size_t count = 0;
    for (const Section& section : all_sections)
        for (const SegmentInfo& segment : segments_of(section))
            it.segments[count++] = segment;
    // With too few segments, the unfilled ones would be sorted in at offset 0 and shift all
    // numbers.
    require(count == it.segments.size());
    std::ranges::sort(it.segments, {}, [](const SegmentInfo& each) { return each.range.first; });
    for (std::size_t id = 1; id < count; ++id)
        require(it.segments[id - 1].range.last < it.segments[id].range.first);
}

constexpr void place_channels(Map& it) {
    for (const Channel& each : all_channels())
        for (const Channel& block : with_its_blocks(each)) {
            // No two channels or blocks may share an identifier; the check in the next loop then
            // shows that none was left out.
            require(it.channels[block.id].id == no_channel);
            it.channels[block.id] = block;
        }
    for (const Channel& each : it.channels) {
        require(each.id != no_channel);
        // The measuring half of a statistics engine is programmed with its first half.
        const int owner = it.segments[segment_at(it, each.offset)].section;
        // Section 39 becomes 18, and 40 becomes 19.
        const int section = owner == 39 || owner == 40 ? owner - 39 + 18 : owner;
        // Blocks that only follow from a channel aren't pieces of the section, so this keeps them
        // out of its list of channels.
        const auto is_it = [&](const Piece& piece) { return piece.channel.id == each.id; };
        // Section 23 lists the blocks behind channel 125, too; they program nothing by themselves.
        if (std::ranges::any_of(all_sections[owner].pieces, is_it) || each.id == 126 ||
            each.id == 127)
            it.sections[section].channels.push_back(each.id);
    }
}

// Both ends of a range are inclusive, hence the steps of 4: cutting 0x104 to 0x108 out of 0x100 to
// 0x10C leaves the single registers 0x100 and 0x10C.
constexpr Ranges without(const Ranges& items, Range cut) {
    Ranges rest;
    for (const Range& item : items) {
        if (!item.overlaps(cut)) {
            rest.push_back(item);
            continue;
        }
        if (item.first < cut.first) rest.push_back({item.first, cut.first - 4});
        if (item.last > cut.last) rest.push_back({cut.last + 4, item.last});
    }
    return rest;
}

/// Two jobs hand a companion channel's context to each other: software must leave it alone.
constexpr Ranges for_the_hardware(const Section& section, Ranges items) {
    // The context is the last block that with_its_blocks() appends, so back() is the one to cut
    // out.
    for (const Piece& piece : section.pieces)
        if (piece.channel.is_companion)
            items = without(items, Piece(with_its_blocks(piece.channel).back()).range);
    return without(items, raw_scaler::critical_path);
}

/// Section 15's channels are a part of their own, numbered behind section 38's.
constexpr std::uint8_t part_of(const SegmentInfo& segment) {
    // Part 39 is taken by these channels, so sections from 39 on move up by one: section 39 is
    // part 40.
    constexpr std::uint8_t extra = 39;
    if (segment.section == 15 && segment.isDma) return extra;
    return segment.section < extra ? segment.section : segment.section + 1;
}

// Copy items and part ranges merge by different rules. Segments with successive numbers share a
// copy item even if unassigned offsets lie between them, while a part's range grows only when the
// next register follows directly. Segments 0x100 to 0x10C and 0x200 to 0x20C, if numbered in
// succession, give one copy item but two ranges.
constexpr void add_segment(Map& it, SectionInfo& info, const SegmentInfo& segment) {
    const std::uint16_t id = segment_at(it, segment.range.first);
    if (!info.segments.empty() && info.segments.back() + 1 == id)
        info.copyItems.back().last = segment.range.last;
    else
        info.copyItems.push_back(segment.range);
    info.segments.push_back(id);

    const std::uint8_t part = part_of(segment);
    if (info.parts.back() != part) info.parts.push_back(part);
    it.parts[part].section = segment.section;
    Ranges& ranges = it.parts[part].ranges;
    if (!ranges.empty() && ranges.back().last + 4 == segment.range.first)
        ranges.back().last = segment.range.last;
    else
        ranges.push_back(segment.range);
}

constexpr void add_table(Map& it, const Section& section, const Table& table) {
    const auto id = static_cast<std::uint32_t>(section.id);
    const std::uint32_t port = section.base + table.port;
    const std::uint16_t segment = segment_at(it, port);
    // Both the port and its data register must lie in one segment of the table's own section.
    require(it.segments[segment].section == id && segment_at(it, port + port::data) == segment);
    // A compSize of 0 marks a slot that isn't filled yet, so an identifier used twice fails here.
    require(it.tables[table.id].compSize == 0);
    it.tables[table.id] = {id,
                           segment,
                           port,
                           table.entries,
                           table.components,
                           table.is_result,
                           table.page_entries,
                           table.initial};
    it.sections[id].tables.push_back(static_cast<std::uint8_t>(table.id));
}

constexpr void add_section(Map& it, const Section& section) {
    // A section's id must be its index in all_sections, since place_channels() looks sections up
    // that way.
    require(&section == &all_sections[section.id]);
    SectionInfo& info = it.sections[section.id];
    // The section's own part is entered before its segments, because add_segment() compares with
    // parts.back() and needs one to be there.
    const std::uint8_t part = part_of({{}, static_cast<std::uint8_t>(section.id), false});
    info.parts = {part};
    it.parts[part].section = section.id;
    for (const SegmentInfo& segment : segments_of(section))
        add_segment(it, info, segment);
    info.hwCopyItems = for_the_hardware(section, info.copyItems);
    for (const Table& table : section.tables)
        add_table(it, section, table);
    for (const Range& result : section.results)
        info.results.push_back(result.in(section.base));
    info.base = section.base;
    info.resets = section.resets;
}

constexpr void sort_ports(Map& it) {
    for (std::size_t id = 0; id < it.tables.size(); ++id) {
        // Every table identifier must have been described, without gaps.
        require(it.tables[id].compSize != 0);
        it.tablesByPort[id] = static_cast<std::uint8_t>(id);
    }
    const auto port_of = [&](std::uint8_t id) { return it.tables[id].port; };
    std::ranges::sort(it.tablesByPort, {}, port_of);
    // No port may fall on or before the data register of the table below it, or table_at() could
    // pick the wrong table.
    for (std::size_t place = 1; place < it.tables.size(); ++place)
        require(port_of(it.tablesByPort[place - 1]) + port::data < port_of(it.tablesByPort[place]));
}

/// Placeholders: a low priority for every channel, then water marks as far as the table reaches.
constexpr void tune(Map& it) {
    constexpr Triplet settings[] = {{0x0, 0x0F0000F0, 0x02000020}, {0x4, 0x07FF07FF, 0x00C00040}};
    std::size_t count = 0;
    // Settings are the outer loop, so all channels get their first word before one gets its
    // second. The table may be shorter than two words per channel, but not longer.
    for (const Triplet& setting : settings)
        for (const Channel& each : all_channels())
            if (count < it.defaultTunables.size())
                it.defaultTunables[count++] = {each.offset + setting.offset, setting.mask,
                                               setting.value};
    require(count == it.defaultTunables.size());
}

// The order matters: add_section() needs numbered segments, sort_ports() needs all tables, and
// place_channels() needs the segments to find each owner.
consteval Map computed() {
    Map it = {};
    number_segments(it);
    for (const Section& section : all_sections)
        add_section(it, section);
    for (const auto& row : pipe_selects_of_sections)
        it.sections[row.section].pipeSelects = row.indexes;
    sort_ports(it);
    place_channels(it);
    tune(it);
    return it;
}

} // namespace

// The map is constant-initialized, so initializers of other static objects can already read it.
constinit const Map map = computed();

std::uint32_t Map::section_at(std::uint32_t offset) const {
    const std::uint16_t id = segment_at(*this, offset);
    return id < segments.size() ? segments[id].section : no_section;
}

int Map::table_at(std::uint32_t offset) const {
    const auto data_port = [this](std::uint8_t id) { return tables[id].port + port::data; };
    // This also guards the search below, which would otherwise return the end and be dereferenced.
    if (offset > data_port(tablesByPort.back())) return -1; // the channels, and most writes
    // The first table whose data register isn't below the offset is the only candidate; an offset
    // under its port lies between two tables.
    const std::uint8_t id = *std::ranges::lower_bound(tablesByPort, offset, {}, data_port);
    return offset >= tables[id].port ? id : -1;
}

int Map::pipe_select_at(std::uint32_t offset) {
    using configuration::pipe_selects;
    // An offset of 0 never counts as a pipe select, even if the list holds a 0.
    if (offset == 0 || offset >= raw_scaler::critical_path.first) return -1;
    const auto found = std::ranges::find(pipe_selects, offset);
    return found == pipe_selects.end() ? -1 : static_cast<int>(found - pipe_selects.begin());
}

} // namespace isp
