/*
 * Keeps one bank's registers as an array of words, each with a byte of traits that decides what an
 * access does. The traits come from the register map at construction, and watch() adds to them
 * later. The firmware's accesses go through load() and store(), which may step a table's index, be
 * dropped or reach a watcher. Models and resets use read() and write() instead, which look at no
 * traits and check no offset.
 */
#include "chip/devices/isp/bank.h"

#include "camera/IspEngine/registers/blocks/vision.h"
#include "chip/devices/core/refuse.h"

namespace chip::isp {

Bank::Bank(unsigned number, Device* first_page)
    : number_(number), first_page_(first_page), words_(register_space / 4),
      traits_(register_space / 4), port_of_(register_space / 4) {
    // The order matters: whole copied ranges become holes first, then each segment clears the mark
    // from what it covers, so that only the gaps between segments stay holes.
    for (const SectionInfo& section : map.sections)
        for (const Range& item : section.copyItems)
            mark(item, is_hole);
    for (const SegmentInfo& segment : map.segments) {
        mark(segment.range, is_hole, false);
        if (is_back_end(segment.section)) mark(segment.range, in_back_end);
    }
    // The firmware writes these, but nothing is there.
    mark({0, 0}, is_hole);
    mark({vision::patch_control, vision::patch_control + 4}, is_hole);
    for (std::size_t id = 0; id < tables_.size(); ++id) {
        tables_[id].entries.resize(map.tables[id].entries());
        mark({map.tables[id].port + port::data, map.tables[id].port + port::data}, is_port);
        port_of_[(map.tables[id].port + port::data) / 4] =
            static_cast<std::uint8_t>(map.table_at(map.tables[id].port + port::data));
    }
    reset();
}

void Bank::mark(Range registers, Trait trait, bool on) {
    for (std::uint8_t& it : std::span(traits_).subspan(registers.first / 4, registers.words()))
        it = on ? it | trait : it & ~trait;
}

std::uint8_t Bank::traits_at(std::uint32_t offset) const {
    if (offset % 4 != 0 || offset >= register_space) refuse("ISP", offset, "no register is there");
    return traits_[offset / 4];
}

std::uint32_t Bank::read(std::uint32_t offset) const {
    if (is_foreign(offset)) return static_cast<std::uint32_t>(first_page_->read(offset, 4));
    return words_[offset / 4];
}

void Bank::write(std::uint32_t offset, std::uint32_t value) {
    if (is_foreign(offset)) return first_page_->write(offset, 4, value);
    words_[offset / 4] = value;
}

std::span<std::uint32_t> Bank::table(std::uint32_t id, std::uint32_t component) {
    const std::uint32_t size = map.tables[id].compSize;
    return std::span(tables_[id].entries).subspan(component * size, size);
}

std::uint32_t Bank::load(std::uint32_t offset) {
    const std::uint8_t traits = traits_at(offset);
    // Tested before the port, so that a read without power leaves the table's index where it was.
    if ((traits & in_back_end) != 0 && !back_end_on_) return 0;
    return (traits & is_port) != 0 ? through_port(port_of_[offset / 4], nullptr) : read(offset);
}

void Bank::store(std::uint32_t offset, std::uint32_t value) {
    const std::uint8_t traits = traits_at(offset);
    // Counted before the drop below, so stores into holes or an unpowered back end are included.
    stores_ += offset >= page;
    if ((traits & is_hole) != 0 || ((traits & in_back_end) != 0 && !back_end_on_)) return;
    if ((traits & is_port) != 0)
        through_port(port_of_[offset / 4], &value);
    else
        write(offset, value);
    if ((traits & is_watched) == 0) return;
    // The trait only tells that somebody watches this word; the ranges tell who. A watcher runs
    // after the write, and not at all for a dropped one.
    for (const Watch& it : watches_)
        if (it.registers.contains(offset)) it.watcher->written(*this, offset, value);
}

void Bank::watch(Range registers, Watcher& watcher) {
    mark(registers, is_watched);
    watches_.push_back({registers, &watcher});
}

/// Writes the value, if there is one, and answers the entry.
std::uint32_t Bank::through_port(std::uint32_t id, const std::uint32_t* value) {
    constexpr std::uint32_t page_size = 1024;
    const TableInfo& info = map.tables[id];
    const std::uint32_t per_page = info.pageEntries != 0 ? info.pageEntries : page_size;
    const std::uint32_t index = get(*this, port::index.in(info.port));
    // The index sets 1024 places aside for each page, though a page may hold fewer entries. With
    // 256 entries to a page, index 1029 is place 5 of page 1, so entry 261; the step at the end
    // turns the next entry, 262, back into index 1030.
    const std::uint32_t entry = index / page_size * per_page + index % page_size;
    const std::uint32_t chosen = get(*this, port::component.in(info.port));
    if (entry >= info.compSize || chosen > info.compNbr)
        refuse("ISP", info.port, "the table has no such entry");

    // Component 0 selects all of them: a write goes to each, a read answers from the first. Other
    // numbers count from 1, so 3 is component 2 of table().
    const std::uint32_t first = chosen == 0 ? 0 : chosen - 1;
    const std::uint32_t end = chosen == 0 ? info.compNbr : chosen;
    const std::uint32_t next = (entry + 1) % info.compSize;
    if (value != nullptr) {
        for (std::uint32_t component = first; component < end; ++component)
            table(id, component)[entry] = *value;
        // With components loaded one by one, only the last entry of the last one counts.
        tables_[id].loads += next == 0 && end == info.compNbr;
    }
    set(*this, port::index.in(info.port)(next / per_page * page_size + next % per_page));
    return table(id, first)[entry];
}

void Bank::reset(const SectionInfo& section) {
    for (const Range& item : section.copyItems)
        std::ranges::fill(std::span(words_).subspan(item.first / 4, item.words()), 0);
    for (const Reset& row : section.resets)
        for (std::uint32_t unit = 0; unit < row.count; ++unit)
            write(section.base + row.offset + unit * row.stride, row.value);
    for (const std::uint8_t id : section.tables) {
        const TableInfo& info = map.tables[id];
        std::ranges::fill(tables_[id].entries, 0);
        // Entries lie component after component: with a compSize of 256, entry 300 is place 44 of
        // component 1.
        for (std::uint32_t at = 0; info.initial != nullptr && at < info.entries(); ++at)
            tables_[id].entries[at] = info.initial(at / info.compSize, at % info.compSize);
    }
}

void Bank::reset() {
    std::ranges::fill(words_, 0);
    for (const SectionInfo& section : map.sections)
        reset(section);
}

void Bank::power_back_end(bool on) {
    // The reset happens on the way down, and only if power was on, so raw reads see reset values
    // in the meantime too.
    if (back_end_on_ && !on)
        for (const std::uint32_t section : back_end_sections)
            reset(map.sections[section]);
    back_end_on_ = on;
}

} // namespace chip::isp
