/*
 * Tests the engine's register images, those in memory as well as the hardware's banks. Values go
 * in by one way, such as single registers, table ports, table calls, copies or generated packets,
 * and must come out the same by another. The defaults are compared with reset values overlaid by
 * tunables, and a random run is compared with plain arrays. A table's version tells whether two
 * images hold the same contents, so two of the tests watch it as well. The last ones expect wrong
 * calls to stop.
 */
#include "camera/IspEngine/Fiske/CIspFDRegConfigFiske.h"
#include "camera/IspEngine/driver/ImageRegisters.h"
#include "camera/IspEngine/registers/default_list.h"
#include "camera/IspEngine/registers/face_detector.h"
#include "camera/IspEngine/registers/sections.h"
#include "camera/IspEngine/test/engine_rig.h"
#include "camera/system/tunables/fiske_tables.h"

#include <random>

namespace camera::test {
namespace {

struct IspImages : EngineRig {
    static CIspHWRegConfigFiske& bank(unsigned number) {
        return CIspHWRegConfigFiske::Bank(number);
    }
    // Joins the components one after another, so entry i of component c lies at c * compSize + i,
    // with c counted from 0. AccessTable is given components counted from 1, hence the + 1.
    static std::vector<std::uint32_t> table_of(CIspHWRegConfigFiske& image, unsigned id) {
        const isp::TableInfo& info = isp::map.tables[id];
        std::vector<std::uint32_t> entries(info.entries());
        for (unsigned component = 0; component < info.compNbr; ++component)
            image.AccessTable(id, &entries[component * info.compSize], info.compSize, 0,
                              component + 1, false);
        return entries;
    }
    /// In all registers that the hardware has, but the first section's and the tables' ports.
    static void expect_default(const std::vector<TunableTriplet>& tunables) {
        for (const isp::SegmentInfo& segment : std::span(isp::map.segments).subspan(1))
            for (std::uint32_t at = segment.range.first; at <= segment.range.last; at += 4) {
                // Tunables count only in DMA segments, on top of the reset value and in list
                // order. Where two share an offset, the later one works on the earlier one's
                // result, so a caller has to append its tables in the order in which they are
                // applied.
                std::uint32_t expected = reset_value(isp::all_sections[segment.section], at);
                if (segment.isDma)
                    for (const TunableTriplet& it : tunables)
                        if (it.offset == at) expected = it.AppliedTo(expected);
                // A configurator has side-band drivers, and each has set one word by now.
                for (const std::uint32_t side_band : {0x181bc, 0x1825c, 0x182fc, 0x1839c})
                    if (at == side_band && CSystemConfigurator::Instance() != nullptr) expected = 1;
                if (isp::map.table_at(at) >= 0) continue;
                ASSERT_EQ(CIspHWRegConfigFiske::Default().Word(at), expected) << std::hex << at;
            }
    }
};

TEST_F(IspImages, TheDefaultIsResetValuesAndTheManagersTunables) {
    with_engine([&] {
        std::vector<TunableTriplet> tunables;
        for (const TunableTable table :
             {fiske::isp_table(1).tunables, fiske::tables_of(0)->tunables})
            tunables.insert(tunables.end(), table.begin(), table.end());
        expect_default(tunables);
        Image fresh;
        for (unsigned section = 0; section < ISPHWFISKESectionId_MaxNbr; ++section)
            EXPECT_TRUE(fresh.CmpSectionFrom(CIspHWRegConfig::pDefaultHWRegValue, section, true));
        EXPECT_EQ(fresh.pipeSel[15], 0x1Au) << "what the configuration driver has chosen";

        system->IspHPerfBlockInit(0, false, false, false);
        // Starting the block puts one more table on top of what the default already holds, so the
        // list is extended and not begun again.
        const TunableTable from_memory = fiske::tables_of(TUNABLE_MODE_M2M)->tunables;
        tunables.insert(tunables.end(), from_memory.begin(), from_memory.end());
        expect_default(tunables);
    });
}

TEST_F(IspImages, WithoutAManagerTheBuiltInTunablesApply) {
    // The body makes no Configurator, unlike with_engine, so it has to call Init by hand and undo
    // it with Destroy before it ends.
    run([&] {
        CIspHWRegConfigFiske::Init(20, 20);
        std::vector<TunableTriplet> tunables;
        for (const isp::Triplet& it : isp::map.defaultTunables)
            tunables.push_back({it.offset, it.mask, it.value});
        expect_default(tunables);
        CIspHWRegConfigFiske::Destroy();
    });
}

TEST_F(IspImages, TheBanksTablesPassTheirSelfTestUnlessTheyHaveNoPower) {
    with_engine([&] {
        // Takes away what was said during the start, so that the comparison below sees the words
        // of the two self-tests alone.
        said();
        bank(0).CheckTableInfo();
        bank(1).CheckTableInfo();
        EXPECT_EQ(said(), "");
        // After the self-tests entry 3 holds a 9. Switching the back end's power off and on must
        // lose it from table 103, while table 56 keeps its own, so the two tables don't depend on
        // the same power.
        EXPECT_EQ(model.bank(1).table(103, 2)[3], 9u);
        model.back_end_power().set(false);
        model.back_end_power().set(true);
        EXPECT_NE(model.bank(1).table(103, 2)[3], 9u);
        EXPECT_EQ(model.bank(1).table(56)[3], 9u);
    });
}

TEST_F(IspImages, PortsWorkAlikeInMemoryAndInTheHardware) {
    with_engine([&] {
        Image memory;
        for (CIspHWRegConfigFiske* const image :
             {static_cast<CIspHWRegConfigFiske*>(&memory), &bank(1)}) {
            constexpr std::uint32_t port = 0x1C088, data = port + 4;
            // The top byte of a port word picks the component, with 0 for all of them, and the low
            // bits hold the index. Here bit 16 is set as well, and the index moves on with each
            // data write. It wraps after the last of 257 entries: 11 goes to index 256 and 12 to
            // index 0.
            constexpr _sRegActionPair settings[] = {{port, 0x0010100}, {data, 11}, {data, 12},
                                                    {port, 0x2010005}, {data, 13}, {data, 99}};
            image->LoadRegisterSettings(settings, sizeof(settings) - 4); // ends in half a pair
            std::uint32_t state = 0;
            image->ReadRegValue(port, state);
            // The data word 13 has moved the index of component 2 from 5 to 6. Had the half pair
            // at the end been written too, the index would have gone on to 7.
            EXPECT_EQ(state, 0x2010006u);
            const std::vector<std::uint32_t> entries = table_of(*image, 0);
            EXPECT_THAT((std::array{entries[256], entries[3 * 257], entries[257 + 5]}),
                        ElementsAre(11, 12, 13));
            // The 13 was meant for component 2 alone, so the same index of component 1 must not
            // show it.
            EXPECT_NE(entries[5], 13u);
            EXPECT_NE(entries[257 + 6], 99u);
        }
    });
}

TEST_F(IspImages, ProgramsForTheRegisterDmaWriteEitherBankAndStayAsTheyWere) {
    with_engine([&] {
        Image image;
        image.WriteRegValue(0x60, 0); // no part of the section
        image.WriteRegValue(0x5F0, 0x1234);
        const std::vector<std::uint16_t> ramp = {5, 6, 7};
        image.WriteTable(57, ramp.data(), 3, 4);

        const RawPicture buffer(256, 8);
        auto* const words = reinterpret_cast<std::uint32_t*>(buffer.bytes);
        unsigned packets = 0, more = 0;
        // Section 17 makes one packet of 19 words. Table 57 makes eight packets, for four
        // components of 2 + 34 words each, so the whole takes 4 * (19 + 144) = 652 bytes. The
        // table's program is put right behind the section's, so that both can run as one list of 9
        // packets.
        unsigned size = image.GenSectionPIOCfg(17, packets, words, buffer.size());
        size += image.GenTablePIOCfg(57, more, buffer.bytes + size, buffer.size() - size);
        EXPECT_THAT((std::array{packets, more, size}), ElementsAre(1, 8, 4 * (19 + 4 * (2 + 34))));

        const std::vector before(words, words + size / 4);
        // Packets change the table without a table call, and still the version has to change.
        // Otherwise a later copy could take the bank's new contents for the old ones and skip the
        // table.
        const std::uint32_t version = bank(1).TableVersion(57);
        bank(1).WriteRegisterFromPIOPackets(words, size / 4, packets + more, 0);
        EXPECT_EQ(std::vector(words, words + size / 4), before);
        EXPECT_EQ(model.bank(1).read(0x5F0), 0x1234u);
        EXPECT_EQ(model.bank(0).read(0x5F0), 0u);
        EXPECT_EQ(table_of(bank(1), 57), table_of(image, 57));
        EXPECT_NE(bank(1).TableVersion(57), version);
    });
}

TEST_F(IspImages, DriversWidenTheFirstDirtyRangeAndNeedASection) {
    EXPECT_THAT(stop_with_engine([&] {
                    Image image;
                    // Stage(0x2C) moves the base, so its register 4 is 0x38030. Replacing the bits
                    // 0xF0 of 0xFFFF by 0x50 gives 0xFF5F. The flag at 0x38008 comes later but
                    // lies below the first write, so the range has to grow downwards too.
                    const ImageRegisters block = ImageRegisters::At(&image, 0x38000);
                    block.Stage(0x2C).WriteReg(4, 0xFFFF);
                    block.UpdateRegField(0x30, 0xF0, 0x50);
                    set(block, isp::Flag{0x8, 3}(true));
                    EXPECT_EQ(image[0x38030], 0xFF5Fu);
                    EXPECT_EQ(image.DirtyRange(0), (isp::Range{0x38008, 0x38030}));
                    // No section covers this offset, so the write stops the engine and has to be
                    // the last step of the body.
                    ImageRegisters::At(&image, 0x52000).WriteReg(0, 0);
                }),
                EndsWith("section_id < maxNbrSection"));
}

TEST_F(IspImages, TheFaceDetectorsPreProcessingStartsFromZerosAndGoesOutApart) {
    namespace block = isp::face_detector;
    with_engine([&] {
        // The hardware gets a value before the image is made, so the 0 expected below shows that
        // the image doesn't start from what the hardware holds.
        arch::write32(block::pre_processing, 0xBAD);
        CIspFDRegConfigFiske image("FD", nullptr, 0, false);
        EXPECT_EQ(image.Word(0x200), 0u);
        image.Word(0x104) = 1;
        image.Word(0x224) = 2;
        image.Word(0x284) = 3;
        const auto hardware = [] {
            return std::array{arch::read32(block::outputs(1) + 4), arch::read32(0x22BF17034),
                              arch::read32(0x22BF1F108), arch::read32(0x22BF17030),
                              arch::read32(0x22BF1E108)};
        };
        // The last argument decides about the word at 0x224. With false, only the 1 and the 3
        // reach the hardware; with true, the 2 goes out as well and is then read at two addresses.
        // The fifth address stays 0 both times.
        CIspFDRegConfig::pHWBank[1]->CopySectionFrom(&image, image.QHFD_PRE, true, true, false);
        EXPECT_THAT(hardware(), ElementsAre(1, 0, 3, 0, 0));
        CIspFDRegConfig::pHWBank[1]->CopySectionFrom(&image, image.QHFD_PRE, true, true, true);
        EXPECT_THAT(hardware(), ElementsAre(1, 2, 3, 2, 0));
    });
}

/// Section 20, kept in plain arrays beside its image.
struct Shadowed {
    static constexpr unsigned section = 20;
    static constexpr std::uint32_t offsets[] = {0x38000, 0x3802C, 0x386C0, 0x783F0};
    static constexpr unsigned tables[] = {56, 57, 58};
    struct Contents {
        std::map<std::uint32_t, std::uint32_t> words;
        std::map<unsigned, std::vector<std::uint32_t>> tables;
        bool operator==(const Contents&) const = default;
    };
    static Contents contents_of(CIspHWRegConfigFiske& image) {
        Contents it;
        for (const std::uint32_t offset : offsets)
            image.ReadRegValue(offset, it.words[offset]);
        for (const unsigned id : tables)
            it.tables[id] = IspImages::table_of(image, id);
        return it;
    }

    Image image;
    // Filled from the image above, which therefore has to be declared first: members are
    // initialised in the order of their declaration.
    Contents plain = contents_of(image);
};

// Each step makes one random change to an image and the same change to its plain arrays, or sends
// an image through bank 1. Then all three images are compared and not just the changed one, so a
// write that leaks into another image through a shared table is noticed at once.
TEST_F(IspImages, RandomChangesAgreeWithPlainArraysAndEqualVersionsMeanEqualTables) {
    with_engine([&] {
        std::mt19937 random(1);
        const auto below = [&](std::size_t end) {
            return static_cast<std::uint32_t>(random() % end);
        };
        const auto images = std::make_unique<std::array<Shadowed, 3>>();
        const Shadowed::Contents fresh = images->front().plain;
        // The generator has a fixed seed, so a longer run repeats the shorter one's steps before
        // it adds its own.
        for (unsigned step = count_from("ISP_IMAGE_STEPS", 1000); step != 0; --step) {
            // Both may be the same image, so copies of an image to itself are tried too.
            Shadowed &it = (*images)[below(3)], &other = (*images)[below(3)];
            const unsigned id = Shadowed::tables[below(3)];
            const isp::TableInfo& info = isp::map.tables[id];
            // 0 chooses all components, and 1 to compNbr choose a single one.
            const std::uint32_t value = below(1000), chosen = below(info.compNbr + 1);
            const auto change = [&](std::uint32_t index) {
                for (std::uint32_t component = 0; component < info.compNbr; ++component)
                    if (chosen == 0 || chosen == component + 1)
                        it.plain.tables[id][component * info.compSize + index] = value;
            };
            switch (below(8)) {
            case 0: {
                const std::uint32_t offset = Shadowed::offsets[below(4)];
                it.image.WriteRegValue(offset, it.plain.words[offset] = value);
                break;
            }
            case 1: {
                const std::uint32_t index = below(info.compSize);
                // The component goes to the top byte: component 2 and index 5 make 0x2000005. The
                // data port is the next word.
                it.image.WriteRegValue(info.port, chosen << 24 | index);
                it.image.WriteRegValue(info.port + 4, value);
                change(index);
                break;
            }
            case 2:
                it.image.WriteTable(id, &value, 1, chosen);
                change(0);
                break;
            case 3:
                it.image.CopySectionFrom(&other.image, Shadowed::section, true, true, true);
                it.plain = other.plain;
                break;
            case 4:
                it.image.CopyTableFrom(&other.image, id, false);
                it.plain.tables[id] = other.plain.tables[id];
                break;
            case 5: {
                it.image.ResetSection(Shadowed::section);
                // Resetting the section leaves this register alone, although copying the section
                // carries it along, so its plain value has to survive the reset.
                const std::uint32_t of_a_channel = it.plain.words[0x783F0];
                it.plain = fresh;
                it.plain.words[0x783F0] = of_a_channel;
                break;
            }
            default: // through the bank, which skips the tables that it believes to have
                bank(1).CopySectionFrom(&other.image, Shadowed::section, true, true, true);
                ASSERT_EQ(Shadowed::contents_of(bank(1)), other.plain) << step;
                // About one time in four the bank's contents also go back into an image, which
                // mixes tables that came from the hardware with those made in memory.
                if (value % 4 != 0) break;
                it.image.CopySectionFrom(&bank(1), Shadowed::section, true, true, true);
                it.plain = other.plain;
            }
            for (Shadowed& each : *images) {
                ASSERT_EQ(Shadowed::contents_of(each.image), each.plain) << step;
                // Equal versions promise equal contents, as a copy may be skipped because of them.
                // Different versions promise nothing, so such pairs aren't compared.
                if (each.image.TableVersion(id) != it.image.TableVersion(id)) continue;
                ASSERT_EQ(each.plain.tables[id], it.plain.tables[id]) << step;
            }
        }
    });
}

// One wrong call, and the words with which the resulting stop has to end.
struct ImageMisuse {
    const char* name;
    const char* text;
    void (*commit)(Image& it);
};
// GoogleTest finds this function by its argument's type and prints the name in place of the
// struct's bytes.
void PrintTo(const ImageMisuse& misuse, std::ostream* stream) { *stream << misuse.name; }
// Long enough for the 258 entries that one case offers. The cases pass their limits by just one:
// table 0 has 257 entries in 4 components, and the program of section 17 needs 19 words but gets
// room for 18.
std::uint32_t scratch_words[300];

// clang-format off
const ImageMisuse image_misuses[] = {
    {"SecondInit", "0 == staticInit", [](Image& it) { it.Init(20, 20); }},
    {"BehindTheLastRegister", "offset < sizeof(qispRegs_t)", [](Image& it) { it.WriteRegValue(0x7CC90, 0); }},
    {"TableTooLong", "tableLen <= pTableInfo->compSize", [](Image& it) { it.WriteTable(0, scratch_words, 258); }},
    {"FifthComponent", "compIndex <= pTableInfo->compNbr", [](Image& it) { it.WriteTable(0, scratch_words, 1, 5); }},
    {"IndexBehindTheTable", "tableCurIndex < pTableInfo->compSize", [](Image& it) { it.WriteRegValue(0x1C088, 257); }},
    {"ProgramTooLong", "pioSize <= cfgSize", [](Image& it) { unsigned n; it.GenSectionPIOCfg(17, n, scratch_words, 4 * 18); }},
    {"BankToBank", "0", [](Image& it) { it.Bank(0).CopySectionFrom(&it.Bank(1), 20, true, true, true); }},
};
// clang-format on

struct MisusedImage : EngineRig, testing::WithParamInterface<ImageMisuse> {};
INSTANTIATE_TEST_SUITE_P(Isp, MisusedImage, testing::ValuesIn(image_misuses));

TEST_P(MisusedImage, Stops) {
    // The calls are made inside a started engine. SecondInit depends on that, since it is the
    // engine's start that has made the first call of Init.
    EXPECT_THAT(stop_with_engine([&] {
                    Image image;
                    GetParam().commit(image);
                }),
                EndsWith(GetParam().text));
}

} // namespace
} // namespace camera::test
