/*
 * Compares the register map that is computed from the description with expected rows and literal
 * strings. The helpers turn sections, channels and ranges into short texts, so that a mismatch
 * shows the whole row instead of one number. The later tests leave the map: they check the routes
 * from sections to destinations, how fields are packed into registers, and the list of defaults
 * that a driver gets for a small made-up section.
 */
#include "camera/IspEngine/registers/default_list.h"
#include "camera/IspEngine/registers/routes.h"

#include <gmock/gmock.h>
#include <set>

namespace {

#include "camera/IspEngine/test/register_map.inc"

// The buffer cuts a text after 63 characters, so longer rows have to be put together from several
// calls.
std::string text_of(const char* format, auto... arguments) {
    char text[64];
    std::snprintf(text, sizeof(text), format, arguments...);
    return text;
}

std::string joined(const auto& items, auto describe) {
    std::string text;
    for (const auto& item : items)
        text += (text.empty() ? "" : " ") + describe(item);
    return text;
}
std::string numbers(const auto& items) {
    return joined(items, [](int item) { return std::to_string(item); });
}
// Offsets are printed in hexadecimal without a prefix, and the last one is that of the last
// register inside the range.
std::string ranges(const auto& items) {
    return joined(items, [](isp::Range it) { return text_of("%X-%X", it.first, it.last); });
}

// Gives identifier, offset, direction with bytes, and a mark for the kind. A channel that is both
// compressible and a companion would show only the c.
std::string channel_text(const isp::Channel& it) {
    return text_of("%d %X %c%d%s, ", it.id, it.offset, it.writes ? 'W' : 'R', it.bytes,
                   it.is_compressible ? "c"
                   : it.is_companion  ? "k"
                                      : "");
}

TEST(IspDescription, HasTheHardwaresSections) {
    for (std::size_t id = 0; id < isp::map.sections.size(); ++id) {
        const isp::SectionInfo& it = isp::map.sections[id];
        // DMA segments are counted apart, in parentheses, because they are also part of the total
        // before them.
        const auto of_channels = std::ranges::count_if(
            it.segments, [](int segment) { return isp::map.segments[segment].isDma; });
        EXPECT_EQ(text_of("%d (%ld) | ", it.segments.size(), of_channels) + ranges(it.copyItems) +
                      " | " + numbers(it.parts) + " | " + numbers(it.tables),
                  section_rows[id])
            << "section " << id;
    }
}

TEST(IspDescription, HasTheHardwaresChannels) {
    std::set<int> listed;
    for (std::size_t id = 0; id < isp::map.sections.size(); ++id) {
        std::string text;
        for (const int channel : isp::map.sections[id].channels) {
            text += channel_text(isp::map.channels[channel]);
            listed.insert(channel);
        }
        EXPECT_EQ(text, channel_rows[id]) << "section " << id;
    }
    // Channels that no section programs have a row of their own, behind those of the sections.
    std::string others;
    std::vector<int> by_unit[4];
    for (const isp::Channel& it : isp::map.channels) {
        if (!listed.contains(it.id)) others += channel_text(it);
        // Groups the channels by the shift of their size unit, which has to stay below 4 to fit
        // the array. Channel 31, for instance, has a shift of 2.
        by_unit[it.unit_shift].push_back(it.id);
    }
    EXPECT_EQ(others, channel_rows[isp::map.sections.size()]);
    EXPECT_EQ(numbers(by_unit[1]), "52 67 83 134");
    EXPECT_EQ(numbers(by_unit[2]), "31 32 39 40 49 50 64 65 102 106 109 112 118 122 125 128");
    EXPECT_EQ(numbers(by_unit[3]), "99 115");
}

TEST(IspDescription, HasTheHardwaresSegmentsPartsAndTables) {
    const auto table = [](int id) {
        const isp::TableInfo& it = isp::map.tables[id];
        return text_of("%d %d %X %d %d", it.section, it.segment, it.port, it.compSize, it.compNbr);
    };
    // Section, segment, port, entries for each component, components: table 0 holds 257 x 4 = 1028
    // entries.
    EXPECT_EQ(table(0), "18 26 1C088 257 4");
    EXPECT_EQ(table(2), "18 32 1C3C8 64 1");
    EXPECT_EQ(table(123), "36 176 7401C 8192 1");
    std::vector<int> results;
    for (std::size_t id = 0; id < isp::map.tables.size(); ++id)
        if (isp::map.tables[id].isResult) results.push_back(static_cast<int>(id));
    EXPECT_EQ(numbers(results), "2 6 9 10 14 18 21 22 84 85 102 106 107 117");

    EXPECT_EQ(isp::map.segments[1].range, (isp::Range{0x5EC, 0x630}));
    EXPECT_EQ(isp::map.segments[177].range, (isp::Range{0x78000, 0x78020}));
    EXPECT_EQ(ranges(isp::map.parts[1].ranges), "8000-8070 C000-C154 785F8-786B4");
    for (const isp::PartInfo& part : isp::map.parts)
        for (const isp::Range& range : part.ranges)
            EXPECT_LT(range.words(), 4096u) << "it has to fit into one packet";
    EXPECT_EQ(isp::map.section_at(0x7C288), 26u);
    // The offset lies in a hole between sections, which must not be credited to a neighbour.
    EXPECT_EQ(isp::map.section_at(0x52000), isp::no_section);
}

TEST(IspDescription, KeepsContextsAndTheCriticalPathOutOfBulkWrites) {
    std::vector<isp::Range> left_out;
    // Walks the copy items register by register and gathers what the bulk items lack into runs.
    // Sections are visited by number, so the runs are not sorted by address: 7C4D4 comes before
    // 7C180.
    for (const isp::SectionInfo& section : isp::map.sections)
        for (const isp::Range& item : section.copyItems)
            for (std::uint32_t at = item.first; at <= item.last; at += 4) {
                const auto has = [at](isp::Range it) { return it.contains(at); };
                if (std::ranges::any_of(section.hwCopyItems, has)) continue;
                // A register that doesn't directly follow the last run opens a new one. 5F0
                // follows 5EC and extends its run, which goes on to 630.
                if (left_out.empty() || left_out.back().last + 4 != at)
                    left_out.push_back({at, at});
                left_out.back().last = at;
            }
    EXPECT_EQ(ranges(left_out),
              "5EC-630 7C4D4-7C4E4 7C610-7C620 7C654-7C664 7C690-7C6A0 7C6CC-7C6DC 7C708-7C718 "
              "7C180-7C190 7C1C0-7C1D0 7C1FC-7C20C 7C238-7C248 7C274-7C284 7C3F0-7C400");
}

TEST(IspDescription, RoutesEachSectionToItsDestination) {
    std::string routed;
    for (std::uint32_t section = 0; section < isp::map.sections.size(); ++section)
        if (isp::destination_of(section) != DATA_DST_NONE)
            routed += text_of("%d:%x ", section, isp::destination_of(section));
    // destination_of looks only at the first section of a pair. Section 17 is second for both 240
    // and 241, so it is missing here.
    EXPECT_EQ(routed, "2:230 4:231 6:232 8:233 15:240 16:241 18:234 19:235 20:242 21:243 22:246 "
                      "23:244 24:245 25:247 26:248 27:249 28:24d 29:23a 30:23b 31:23e 32:23f "
                      "34:238 35:239 36:24a 37:24c 39:236 40:237 ");
}

// Offers the read and write that fields need, and counts the writes. The registers start with all
// bits set, so that a neighbouring bit cleared by mistake would show, and an offset beyond the
// third register throws.
struct CountedWords {
    std::uint32_t read(std::uint32_t offset) const { return words.at(offset / 4); }
    void write(std::uint32_t offset, std::uint32_t value) {
        words.at(offset / 4) = value;
        ++stores;
    }
    std::array<std::uint32_t, 3> words = {~0u, ~0u, ~0u};
    int stores = 0;
};

TEST(IspFields, ChangeOnlyTheirBitsWithOneStoreForEachRegister) {
    constexpr isp::Field<> width = {0, 0, 13}, height = {0, 16, 13};
    constexpr isp::Field<std::int32_t> offset = {4, 0, 17};
    CountedWords registers;
    set(registers, width(0x2280), height(480), offset[1](-8448));
    // 0x2280 is cut to 13 bits, 0x280, and 480 goes in as 1E0 from bit 16, while the bits between
    // and above stay set. offset[1] is the register after offset, so the middle one is untouched.
    EXPECT_THAT(registers.words, testing::ElementsAre(0xE1E0E280, ~0u, 0xFFFFDF00));
    // width and height share a register and therefore one store.
    EXPECT_EQ(registers.stores, 2);
    EXPECT_EQ(get(registers, width), 0x280u);
    // Reading extends the sign from the field's top bit: the 17 bits 1DF00 come back as -8448.
    EXPECT_EQ(get(registers, offset.in(4)), -8448);
}

// The value 7 goes to two registers that lie 0x10 apart, 100 and 110 once the base is added.
constexpr isp::Reset sample_resets[] = {{0x0, 7, 2, 0x10}};
constexpr isp::Section sample_section = {
    .base = 0x100,
    .pieces = isp::Pieces().stages(0x100, {0}, 0x10),
    .tables = {{.id = 3,
                .port = 0x8,
                .entries = 1,
                .components = 2,
                .initial = [](std::uint32_t component, std::uint32_t) { return 5 + component; }}},
    .resets = sample_resets,
};

TEST(IspDescription, GivesADriverItsDefaults) {
    // Three registers and, for each of two components, an index and one entry make seven pairs.
    constexpr auto defaults = isp::default_list<7>([](auto& list) {
        list.registers(sample_section, {0x100, 0x120});
        list.table(sample_section, 3);
    });
    EXPECT_EQ(
        joined(defaults, [](_sRegActionPair it) { return text_of("%X=%X", it.offset, it.value); }),
        "100=7 104=0 110=7 108=1010000 10C=5 108=2010000 10C=6");
}

} // namespace
