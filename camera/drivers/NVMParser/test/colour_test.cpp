// Identity, colours, focus limits, shading and single pixels.

#include "camera/drivers/NVMParser/test/rig.h"

namespace camera::test {

// Gets the values under test through the parser and compares them with the module that the image
// was written from. The helpers need a parser, so parse must come first.
struct ModuleColours : Calibration {
    // The parser takes both blue ratios before both red ones. All four are of one type, so a
    // mix-up here would compile and show only as wrong colours.
    Colours colours() {
        Colours it;
        EXPECT_EQ(parser->GetABSColorCal(&it.a.blue, &it.d50.blue, &it.a.red, &it.d50.red), 0u);
        return it;
    }
    // The expected status is a parameter, so that a test can also ask for a refusal.
    std::array<std::uint16_t, 2> limits(std::uint32_t status = 0) {
        std::array<std::uint16_t, 2> ends = {};
        EXPECT_EQ(parser->GetAFLimits(&ends[0], &ends[1]), status);
        return ends;
    }
    // The sensor is passed separately, because the legacy parsers do not report the one in the
    // module.
    void expect_identity(unsigned sensor) {
        const Identity& it = module.identity;
        std::vector<std::uint32_t> found;
        // Walks the items by number up to count, so the list below must follow the order of
        // BuildItem. A new item makes the lengths differ and the test fail.
        for (unsigned item = 0; item < static_cast<unsigned>(nvm::BuildItem::count); ++item)
            found.push_back(parser->GetBuildInfo(static_cast<nvm::BuildItem>(item)));
        EXPECT_THAT(found, ElementsAre(it.project, it.version, it.plant, it.build, it.config,
                                       it.ir_filter, it.substrate, sensor, it.actuator, it.lens,
                                       it.driver, it.stabiliser_sensor, it.focus_sensor, it.flex,
                                       it.stiffener, it.serial[0], it.serial[1], it.serial[2]));
    }
};

TEST_F(ModuleColours, TheIdentityComesBackFromEveryLayout) {
    const Identity kind = {.project = 26, .version = 14, .plant = 31, .build = 0x50, .config = 97};
    // Each row pairs a header revision with a build section revision; the project and version stay
    // the same throughout.
    const struct {
        Family family;
        unsigned header, build;
    } cases[] = {{legacy, 1, 1},    {legacy, 1, 2},    {legacy, 1, 3},   {sectioned, 1, 2},
                 {sectioned, 2, 1}, {sectioned, 2, 2}, {sectioned, 3, 1}};
    check([&] {
        for (const auto& [family, header, build] : cases) {
            SCOPED_TRACE(case_name(family, kind, header, build));
            invent(kind, {.header = header, .build = build});
            parse(family);
            // The legacy family is expected to answer 1, whatever sensor was invented.
            expect_identity(family == legacy ? 1 : module.identity.sensor);
        }
        // This layout has its own parser, which is made directly here instead of by parse. Fits is
        // asked first, since the parser is only meant for an image of its shape.
        image = y37_image(module, true, distinct_values());
        ASSERT_TRUE(CNVMParserY37V1::Fits(std::span(image)));
        parser = std::make_unique<CNVMParserY37V1>("NVM", nullptr, image);
        expect_identity(module.identity.sensor);

        sCImageSensorModuleInfo info = {};
        const Identity& it = module.identity;
        // The record starts zeroed, so a field that the parser leaves out shows up against the
        // module's values.
        parser->UpdateModuleBuildInfo(&info);
        EXPECT_THAT((std::array{info.IntegratorId, info.ActuatorId, info.LensId, info.IRCFId,
                                info.DriverId, info.CameraBuild}),
                    ElementsAre(it.plant, it.actuator, it.lens, it.ir_filter, it.driver, it.build));
    });
}

TEST_F(ModuleColours, RatiosLimitsAndResonanceComeBackFromEveryRevision) {
    const struct {
        Family family;
        unsigned header, colour, project;
        // False for projects 27, 13 and 53, whose modules have no peak limits to give.
        bool has_peaks = true;
    } cases[] = {{legacy, 1, 1, 23},    {legacy, 1, 1, 26},    {legacy, 1, 1, 27, false},
                 {legacy, 1, 2, 24},    {legacy, 1, 3, 36},    {sectioned, 1, 3, 26},
                 {sectioned, 1, 4, 44}, {sectioned, 1, 5, 35}, {sectioned, 1, 5, 13, false},
                 {sectioned, 2, 1, 54}, {sectioned, 3, 2, 44}, {sectioned, 2, 1, 53, false}};
    check([&] {
        for (const auto& [family, header, colour, project, has_peaks] : cases) {
            SCOPED_TRACE(case_name(family, {project}, header, colour));
            // The sections are numbered separately under each header: build revision 2 goes with
            // header 1 here, and build revision 1 with the later headers.
            invent({project}, {.header = header, .build = header == 1 ? 2u : 1u, .colour = colour});
            parse(family);
            const auto& focus = module.focus;
            EXPECT_EQ(colours(), module.colours);
            EXPECT_EQ(limits(), focus.ends);
            // Starts at ones, so that the comparison below proves that a refused call clears all
            // three values and does not just leave them alone.
            std::array<std::uint16_t, 3> peaks = {1, 1, 1};
            // The status is 0 on success and 1 on refusal, hence the negated flag.
            EXPECT_EQ(parser->GetAFPeakLimits(&peaks[0], &peaks[1], &peaks[2]), !has_peaks);
            EXPECT_EQ(peaks, has_peaks ? focus.peaks : decltype(peaks){});
            // The resonance is compared for the sectioned family only.
            if (family == legacy) continue;
            const sOisCalData record = ois();
            EXPECT_THAT(record.apsResFreq, ElementsAreArray(focus.resonance_hertz));
            EXPECT_THAT(record.apsResQ, ElementsAreArray(focus.resonance_quality));
        }
    });
}

TEST_F(ModuleColours, SomeProjectsStoreTheirLimitsAroundZero) {
    check([&] {
        // Project 25 stores a limit less 1024: 320 - 1024 = -704, which is 0xFD40 in 16 bits.
        // Project 26 stores the 320 as it is.
        for (const auto& [project, stored] : {std::pair(25u, 0xFD40), {26u, 320}}) {
            module = {.identity = {project}, .focus = {.ends = {320, 620}}};
            write({.build = 2, .colour = 3});
            // Checks the written bytes themselves, low byte first. Without this, a writer and a
            // parser that both forgot the offset would still agree.
            EXPECT_EQ(image[88 + 10] | image[88 + 11] << 8, stored);
            for (const Family family : {legacy, sectioned}) {
                parse(family);
                EXPECT_THAT(limits(), ElementsAre(320, 620));
            }
        }
    });
}

TEST_F(ModuleColours, AnOverrideWinsWhereItsGenerationKnowsIt) {
    // The two sets share no value, so a result shows which of them was used.
    constexpr Colours own = {{8000, 6000}, {7000, 9000}}, other = {{8, 16}, {24, 32}};
    const struct {
        Family family;
        unsigned project;
        Revisions revisions;
        // False where the image holds an override that the parser must pass over. Project 27 is
        // there twice: with dual header 2 its override is ignored, without it the override wins.
        bool wins = true;
    } cases[] = {
        {legacy, 23, {.build = 1, .colour = 1}},
        {legacy, 23, {.build = 2, .colour = 2}, false},
        {legacy, 25, {.dual_header = 2, .build = 2, .colour = 3, .colour_override = 2}},
        {legacy, 27, {.dual_header = 2, .build = 2, .colour = 3, .colour_override = 2}, false},
        {legacy, 27, {.build = 2, .colour = 3, .colour_override = 2}},
        {sectioned, 26, {.build = 2, .colour = 3, .colour_override = 2}},
        {sectioned, 54, {.header = 2, .build = 1, .colour = 1, .colour_override = 1}},
        {sectioned, 54, {.header = 3, .build = 1, .colour = 1, .colour_override = 1}}};
    check([&] {
        // The inactive pass shows that a module without override values keeps its own colours,
        // even with a section of that kind in the image.
        for (const auto& [family, project, revisions, wins] : cases)
            for (const bool active : {false, true}) {
                SCOPED_TRACE(case_name(family, {project}, revisions.header, revisions.colour));
                module = {.identity = {project}, .colours = own, .focus = {.ends = {320, 620}}};
                // Both overrides are set together, so that one pass can test the colours and the
                // limits.
                if (active) module.colour_override = other, module.focus_override = {300, 700};
                write(revisions);
                parse(family);
                EXPECT_EQ(colours(), active && wins ? other : own);
                // The limits follow a rule of their own: 700 comes back only from the legacy
                // parser with colour revision 1. Elsewhere 620 stays, even where the colours are
                // overridden.
                EXPECT_EQ(limits()[1],
                          active && revisions.colour == 1 && family == legacy ? 700 : 620);
            }
    });
}

TEST_F(ModuleColours, OnePlantsRatiosAreCorrected) {
    check([&] {
        // Plant 2 is the control: project, version and build are the same, and its ratios must
        // come back unchanged.
        for (const unsigned plant : {1, 2}) {
            module = {.identity = {25, 14, plant, 0x30}, .colours = {{8000, 8000}, {8000, 8000}}};
            write({.build = 2, .colour = 3});
            parse(legacy);
            // All four ratios start at 8000 and end up different, so each is shown to get its own
            // factor: 8134 / 8000 is about 1.017, while 7995 is slightly below 1.
            EXPECT_EQ(colours(),
                      plant == 1 ? (Colours{{8134, 7995}, {8125, 7990}}) : module.colours);
        }
    });
}

TEST_F(ModuleColours, ThePairsMatchComesBack) {
    const std::pair<Family, Revisions> cases[] = {
        {legacy, {.dual_header = 2, .build = 2, .colour_match = 2}},
        {legacy, {.build = 2, .colour_match = 3}},
        {sectioned, {.build = 2, .colour_match = 3}},
        {sectioned, {.header = 3, .build = 1, .colour_match = 1}}};
    check([&] {
        for (const auto& [family, revisions] : cases) {
            invent({25}, revisions);
            parse(family);
            const auto it = get(&CNVMParserBase::GetDualColorReCalData);
            const auto &first = module.match_d50, &second = module.match_second;
            // The mode is 2 for match revision 2 and 1 for the other revisions. The ratios are
            // expected unchanged for all of them.
            EXPECT_EQ(std::tuple(it.Mode, it.D50RG, it.D50BG, it.D50AERatio),
                      std::tuple(revisions.colour_match == 2 ? 2u : 1u, first.ratios.red,
                                 first.ratios.blue, first.exposure));
            EXPECT_EQ(std::tuple(it.SecondRG, it.SecondBG, it.SecondAERatio),
                      std::tuple(second.ratios.red, second.ratios.blue, second.exposure));
        }
    });
}

TEST_F(ModuleColours, AShadingGridIsValidOnlyWithItsChecksumAndWhereItFits) {
    const struct {
        Family family;
        unsigned header, shading;
        // The usual size; rows with another grid state their own.
        std::uint8_t columns = 15, rows = 11;
        Identity identity = {26};
    } cases[] = {{legacy, 1, 1},
                 {sectioned, 1, 33},
                 {sectioned, 1, 34, 17, 13},
                 {sectioned, 2, 1},
                 {sectioned, 2, 2, 17, 13},
                 {sectioned, 3, 3, 9, 7},
                 {sectioned, 3, 3, 17, 13, {.project = 0x35, .build = 0x50}}};
    check([&] {
        for (const auto& [family, header, shading, columns, rows, identity] : cases) {
            SCOPED_TRACE(case_name(family, identity, header, shading));
            // Four bytes for each point: 15 by 11 points make 660 bytes, 17 by 13 make 884.
            std::vector<std::uint8_t> grid(4u * columns * rows);
            module = {.identity = identity, .shading = {columns, rows, grid}};
            write({.header = header, .build = header == 1 ? 2u : 1u, .shading = shading},
                  distinct_values());
            // Must happen before parse, because the parser reads this image later on and growing
            // it may move its bytes. The last byte changed below is at 2560 + 3 + 884 + 640 =
            // 4087, which 4200 covers.
            if (identity.project == 0x35) image.resize(4200); // its checksum covers 640 bytes more
            parse(family);
            // One byte too few and one too many are both refused, and nothing of the grid may end
            // up in the buffer.
            for (const int more : {-1, 1}) {
                std::vector<std::uint8_t> other(grid.size() + more);
                EXPECT_EQ(parser->GetLSC(other), 0u);
                EXPECT_THAT(other, testing::Each(0));
            }
            EXPECT_EQ(parser->GetLSC(grid), 1u);
            EXPECT_EQ(grid, module.shading.grid);

            // The section starts at 1984 under header 1 and at 2560 under the others. The parser
            // is not made again after these changes, so GetLSC has to look at the image on each
            // call.
            std::uint8_t* const block = &image[header == 1 ? 1984 : 2560];
            std::uint8_t& last = block[3 + grid.size() + (identity.project == 0x35 ? 640 : 0)];
            // One changed bit at the end of what the checksum covers must be enough for a refusal.
            last ^= 1;
            EXPECT_EQ(parser->GetLSC(grid), 0u);
            // Puts the bit back, so that the next refusal can only come from the first byte.
            last ^= 1;
            // Clears the two lowest bits of the section's first byte, with the grid itself intact.
            block[0] &= ~3;
            EXPECT_EQ(parser->GetLSC(grid), 0u);
        }
    });
}

TEST_F(ModuleColours, WhatIsKnownOfSinglePixelsComesBack) {
    check([&] {
        for (const unsigned header : {1, 2, 3}) {
            invent({54}, {.header = header, .focus_pixel_correction = 1, .defects = 1});
            // Neither 0 nor 1, so a result that the parser does not write is noticed.
            std::uint32_t revision = 9, intact = 9;
            uCIspFPDCCoeff all;
            EXPECT_EQ(parse(sectioned).GetFPDCCoeffs(&revision, &all, &intact), 0u);
            // Header 2 has no such section, so both values must be 0; otherwise revision 1 and an
            // intact flag of 1 add up to 2.
            EXPECT_EQ(revision + intact, header == 2 ? 0u : 2u);
            if (header != 2) {
                EXPECT_THAT(all.values, ElementsAreArray(module.focus_pixel_correction));
                // One coefficient byte is changed without its checksum. The call below then
                // returns 1 and clears the flag, and it accepts null for the results that are not
                // wanted.
                ++image[(header == 1 ? 1480 : 1024) + 57];
                EXPECT_EQ(parser->GetFPDCCoeffs(nullptr, nullptr, &intact), 1u);
                EXPECT_EQ(intact, 0u);
            }
            std::array<std::uint8_t, 19> d50 = {}, dark = {};
            // The lists are reported as present under header 1 only, but their counts and bytes
            // are compared under every header.
            EXPECT_EQ(parser->GetD50HermitDefecList(d50), header == 1);
            EXPECT_EQ(parser->GetDarkHermitDefecList(dark), header == 1);
            EXPECT_EQ(std::tuple(parser->GetD50HermitDefectCount(), d50,
                                 parser->GetDarkHermitDefectCount(), dark),
                      std::tuple(module.defects_d50.count, module.defects_d50.packed,
                                 module.defects_dark.count, module.defects_dark.packed));
        }
    });
}

TEST_F(ModuleColours, TheTablesOfFocusPixelsAreWhereTheHeaderSays) {
    using Tables = chip::calibration::FocusPixelTables;
    check([&] {
        for (const unsigned header : {1, 2}) {
            invent({54}, {.header = header});
            Tables& tables = module.focus_pixels;
            // Replaces what invent chose, so that the entries set below are the only ones that are
            // not zero. The image has to be written again afterwards.
            tables = {.pairs = Tables::across};
            tables.gains[Tables::h1][0] = 0x1FFF; // of 13 bits
            tables.crosstalk[Tables::h1][Tables::left][0] = -128;
            write({.header = header});
            parse(sectioned);
            // Thirteen ones fill the first byte and the top five bits of the second: 0xFF, 0xF8.
            // The zero after them shows that the neighbouring gain is not touched.
            EXPECT_THAT(parser->GetFocusPixelGainMap().first(3), ElementsAre(0xFF, 0xF8, 0));
            // Four runs of 48 bytes come before this value, so it is byte 192. Starting one byte
            // earlier also checks that nothing spills over on either side; 0x80 is -128 in eight
            // bits.
            EXPECT_THAT(parser->GetFocusPixelXtalk().subspan(4 * 48 - 1, 3),
                        ElementsAre(0, 0x80, 0));

            tables = {.pairs = Tables::both_ways};
            tables.gains[Tables::v0][0] = 0xABC;
            tables.gains[Tables::v1][0] = 0x123;
            tables.crosstalk[Tables::h0][Tables::left][0] = -16; // of five bits, from the fifth on
            write({.header = header});
            parse(sectioned);
            // In this layout gains have 12 bits, so two of them share three bytes: 0xABC and 0x123
            // become AB C1 23.
            EXPECT_THAT(parser->GetFocusPixelGainMap().subspan(288, 3),
                        ElementsAre(0xAB, 0xC1, 0x23));
            // -16 is 10000 in five bits. It starts at the fifth bit of byte 37, which is bit 300,
            // after 60 such values; four of its bits give 0x08 and the last falls into the next
            // byte.
            EXPECT_THAT(parser->GetFocusPixelXtalk().subspan(37, 2), ElementsAre(0x08, 0));
        }
    });
}

TEST_F(ModuleColours, EachKnownMistakeIsCorrectedInItsOwnBuildOnly) {
    // Reads the image after parsing. The parser corrects some mistakes in the image itself, so the
    // bytes there show whether it did.
    const auto word = [&](std::size_t at) { return image[at] | image[at + 1] << 8; };
    // 2 is the factor that the loop below gives to the later station's section, so it comes back
    // only if that section was read.
    const auto has_later_factor = [&] { return ois().calFudgeFactor == 2; };
    using Field = unsigned Identity::*;
    const struct {
        Identity build;
        // The fields that the correction depends on. Each is changed by one in turn, and the
        // correction must then not happen.
        std::vector<Field> deciding;
        Revisions revisions;
        // Offsets into the image and the bytes to put there. The row without any tests a section
        // that is left out for one project.
        std::vector<std::pair<std::size_t, std::uint8_t>> mistake;
        std::function<bool()> is_corrected;
    } cases[] = {
        {{35, 27, 2, 80, 82},
         {&Identity::project, &Identity::version, &Identity::plant, &Identity::build,
          &Identity::config},
         {.build = 2, .colour = 4},
         {{88, 1}, {89, 0x23}},
         [&, limit = std::uint16_t()]() mutable {
             // Both limits go to the same place, since only the status matters: with the wrong
             // revision in place, the call succeeds only after the correction.
             return parser->GetAFLimits(&limit, &limit) == 0;
         }},
        {{40, 16, 2, 0x4F},
         {&Identity::project, &Identity::version, &Identity::plant, &Identity::build},
         {.header = 2, .build = 1, .distortion = 1},
         {{26, 0}, {27, 0}},
         [&] { return distortion().version == DISTORTION_H2 && word(26) == 0x826; }},
        {{44, 0, 0, 80},
         {&Identity::build},
         {.header = 2, .build = 1, .stabiliser = 5, .later_stabiliser = 4},
         {{512, 0x04}},
         has_later_factor},
        {{40},
         {&Identity::project},
         {.header = 2, .build = 1, .later_stabiliser = 4},
         {},
         [&] { return info_of(*parser).find("pGaldrinReCal") == std::string::npos; }},
        {{44, 16, 11, 48, 114},
         {&Identity::project, &Identity::version, &Identity::plant, &Identity::build,
          &Identity::config},
         {.header = 3, .build = 1},
         {{40, 0x10}, {41, 0x0C}},
         [&] { return word(40) == 0x0CC0; }},
    };
    check([&] {
        for (const auto& it : cases)
            for (std::size_t changed = 0; changed <= it.deciding.size(); ++changed) {
                const bool is_own = changed == it.deciding.size();
                module = {.identity = it.build};
                module.stabiliser.later_fudge_factor = 2;
                if (!is_own) ++(module.identity.*it.deciding[changed]);
                write(it.revisions);
                // Has to come after write, which would replace these bytes, and before parse,
                // which is when the corrections are made.
                for (const auto& [at, value] : it.mistake)
                    image[at] = value;
                parse(sectioned);
                // The message names the row and the field, because the loops set no other trace.
                EXPECT_EQ(it.is_corrected(), is_own) << &it - cases << ", field " << changed;
            }
    });
}

TEST_F(ModuleColours, TheSectionedParserServesSomeSensorsOnSomeBoardsOnly) {
    offer.platform = 180;
    check([&] {
        invent({54}, {.header = 2, .build = 1, .focus_sensor = 17});
        // The same image and name are offered twice, and only the last argument differs: null
        // means that the parser does not serve it.
        EXPECT_EQ(CNVMParserDualCamera::IsSupported("RearSensorNVMV2", nullptr, image, 0x353),
                  nullptr);
        // IsSupported returns a new object, which the test's pointer takes over.
        parser.reset(CNVMParserDualCamera::IsSupported("RearSensorNVMV2", nullptr, image, 0x337));
        EXPECT_STREQ(parser->NameGet(), "RearNVM");
        // Focus sensor revision 17 shows up as 0x11 in the log, along with the name of the row
        // that reads it and the version that this row extends.
        EXPECT_THAT(said(), testing::ContainsRegex(
                                "APSCal Revision 0x11\nCNVMParserAPSComCal_H2V3 pAPSCommonCal = .*"
                                "_H2V17 .* version = 0x11, NOTE extends on version 0x3\n"));
    });
}

} // namespace camera::test
