// The stabiliser's record, from what a lens of known travel shows its Hall sensors.

#include "camera/drivers/NVMParser/test/rig.h"

#include <numbers>

namespace camera::test {

using chip::calibration::Stabiliser;

// Works from the answer backwards: mount() takes the travel and computes the readings that such a
// lens would give, and a test then expects the parser to find that travel again.
struct ModuleStabiliser : Calibration {
    /// A lens that travels so many µm each way, and 10 less to its contacts. Of a sensor's 4 counts
    /// a µm the share `ratio` is movement, and the rest its coil's field.
    void mount(Identity identity, float h0, float h1, double travel, float ratio = 1) {
        module = {.identity = identity};
        Stabiliser& it = module.stabiliser;
        // Pairs are a gain and an angle in degrees. With these gains a coil needs 8 units of drive
        // for a µm, and a sensor shows 4 counts for it. The two centres differ in size and sign,
        // so a swapped or mirrored axis can't go unnoticed.
        it = {.coil = {{8, 0}, {8, 90}},
              .hall = {{4, h0}, {4, h1}},
              .centre = {12, -20},
              .ratio = {{ratio, ratio}, {ratio, ratio}}};
        // The stops come in opposite pairs, first along x and then along y, which is why
        // are_stops_at() expects alternating signs.
        constexpr double directions[] = {0, 180, 90, 270};
        for (unsigned stop = 0; stop < 4; ++stop)
            for (unsigned h = 0; h < 2; ++h) {
                // The share of a movement towards this stop that something at `angle` sees: 1 when
                // it points there, -1 when it points away, and 0 across. The tiny remainder of a
                // cosine at 90 degrees vanishes in the rounding.
                const auto along = [&](double angle) {
                    return std::cos((angle - directions[stop]) * std::numbers::pi / 180);
                };
                const auto reading = [&](double microns, double drive) {
                    // Dividing the drive by the coil's gain of 8 puts it in µm. With ratio 1, 120
                    // µm give 480 counts, or 492 with the centre of 12. With ratio 0.75 they give
                    // 4 * (90 + 0.25 * 127.875) = 487.875, and 500 after centre and rounding.
                    const double counts = 4 * (ratio * microns + (1 - ratio) * drive / 8);
                    return std::lround(it.centre[h] + counts * along(it.hall[h].angle));
                };
                it.at_stops[stop][h] = reading(travel, 1023);
                it.at_contacts[stop][h] = reading(travel - 10, 800);
                // The drive of 800 is split by the coils' angles: coil 0 gets 800, -800, 0 and 0
                // over the four stops, coil 1 gets 0, 0, 800 and -800.
                it.contact_drives[stop][h] = std::lround(800 * along(it.coil[h].angle));
            }
        // The fine descriptions repeat the plain gains and angles, so a revision that reads either
        // kind finds the same geometry.
        for (unsigned i = 0; i < 2; ++i) {
            it.fine_coil[i] = {it.coil[i]};
            it.fine_hall[i] = {it.hall[i]};
        }
    }
    // The record counts in 1/256 µm, so 120 µm is 30720. `within` is in those units and not in µm:
    // 64 allows a quarter of a µm.
    static auto are_stops_at(double microns, double within = 0) {
        const auto near = [&](double at) { return testing::DoubleNear(256 * at, within); };
        return ElementsAre(near(microns), near(-microns), near(microns), near(-microns));
    }
    static std::vector<double> stops(const std::int32_t (&all)[4]) { return {all, all + 4}; }
};

TEST_F(ModuleStabiliser, TheStopsAreFoundInAllEightMountings) {
    // One sensor lies along x and the other along y, in both orders and with both signs of each.
    constexpr std::pair<float, float> mountings[] = {{0, 90}, {180, 90}, {0, 270},  {180, 270},
                                                     {90, 0}, {270, 0},  {90, 180}, {270, 180}};
    check([&] {
        for (const auto& [h0, h1] : mountings) {
            SCOPED_TRACE(std::to_string(h0) + " and " + std::to_string(h1));
            const auto read = [&](double travel, float ratio) {
                mount({54}, h0, h1, travel, ratio);
                write({.header = 2, .build = 1, .stabiliser = 5});
                parse(sectioned);
                return ois();
            };
            const sOisCalData it = read(120, 1);
            EXPECT_THAT(stops(it.hardStop), are_stops_at(120));
            EXPECT_THAT(stops(it.contactHardStop), are_stops_at(110));
            // A lens that travels only 60 µm is expected to be reported with stops at 90.
            EXPECT_THAT(stops(read(60, 1).hardStop), are_stops_at(90));
            // The coil's share has to be taken out again. From the reading of 500, (500 - 12) / 4
            // = 122, less 31.97 is 90.03, and over 0.75 that is 120.04 µm. Rounding to whole
            // counts costs the rest, hence the tolerance.
            EXPECT_THAT(stops(read(120, 0.75f).hardStop), are_stops_at(120, 64));
            EXPECT_THAT(stops(read(120, 0.75f).contactHardStop), are_stops_at(110, 64));

            // When sensor 0 lies along y, the record must swap the sensors. Its values go by axis,
            // so x then takes the sign and centre of sensor 1. Mounted at 270 and 0, the signs are
            // 1 and -1, and the neutral position is -20 * 256 and -12 * 256.
            const bool crossed = h0 == 90 || h0 == 270;
            const int x = (crossed ? h1 : h0) == 0 ? 1 : -1, y = (crossed ? h0 : h1) == 90 ? 1 : -1;
            EXPECT_EQ((it.flags & OIS_CAL_HALL_SWAP) != 0, crossed);
            EXPECT_THAT(it.signHx, ElementsAre(x, y));
            EXPECT_THAT(it.neutralHallPosition, ElementsAre(256 * x * (crossed ? -20 : 12),
                                                            256 * y * (crossed ? 12 : -20)));
        }
    });
}

TEST_F(ModuleStabiliser, EverySectionRevisionBringsItsGainsStopsAndGel) {
    // `gain` is the factor by which a project's stops grow: 120 µm at 1.22 become 146.4. `inner`
    // is the expected controllerVersionIL, and `gel_terms` the expected order of the gel model,
    // where 0 means that the gel isn't checked.
    const struct {
        unsigned header, revision, project;
        double gain;
        unsigned controller, inner, gel_terms;
    } cases[] = {{1, 4, 23, 1.22, 13, 26, 0}, {1, 4, 24, 1, 17, 26, 0},  {1, 4, 25, 1.22, 9, 26, 0},
                 {1, 5, 35, 1.4, 13, 20, 0},  {1, 6, 36, 1, 17, 21, 0},  {2, 5, 44, 1.4, 22, 22, 0},
                 {3, 6, 54, 1, 23, 23, 0},    {3, 7, 54, 1, 23, 23, 1},  {3, 8, 54, 1, 23, 23, 1},
                 {3, 9, 44, 1.4, 24, 24, 2},  {2, 10, 54, 1, 25, 25, 2}, {3, 16, 54, 1, 25, 25, 2},
                 {2, 17, 44, 1.4, 24, 24, 2}};
    check([&] {
        for (const auto& it : cases) {
            SCOPED_TRACE(case_name(sectioned, {it.project}, it.header, it.revision));
            // Header 1 goes with revision 2 of the build block, the other headers with revision 1.
            const Revisions revisions = {
                .header = it.header, .build = it.header == 1 ? 2u : 1u, .stabiliser = it.revision};
            mount({it.project}, 0, 90, 120);
            write(revisions);
            parse(sectioned);
            sOisCalData read = ois();
            EXPECT_THAT(stops(read.hardStop), are_stops_at(120 * it.gain, 3));
            // Contact stops are compared from revision 5 on.
            if (it.revision > 4) {
                EXPECT_THAT(stops(read.contactHardStop), are_stops_at(110 * it.gain, 3));
            }
            EXPECT_EQ(std::pair(read.controllerVersion, read.controllerVersionIL),
                      std::pair(it.controller, it.inner));

            // The second half checks single fields, so it needs distinct values instead of a plain
            // geometry. The invented values stay in `module`, where some are changed before the
            // image is written again.
            invent({it.project}, revisions);
            module.identity.actuator = 0;
            Stabiliser& own = module.stabiliser;
            // With the sensors at 0 and 90 nothing is swapped or mirrored, so index 0 is x and
            // index 1 is y both in the module and in the record.
            own.hall[0].angle = own.coil[0].angle = 0;
            own.hall[1].angle = own.coil[1].angle = 90;
            write(revisions);
            parse(sectioned);
            read = ois();
            EXPECT_THAT(read.hallOffsetTrim, ElementsAreArray(own.trim));
            EXPECT_THAT(read.oisResFreq, ElementsAreArray(own.resonance_hertz));
            EXPECT_THAT(read.oisResQ, ElementsAreArray(own.resonance_quality));
            // The module keeps a negative and a positive coupling together for each sensor; the
            // record has one array for each sign.
            EXPECT_THAT(read.gld_BzH_emCoupling_n,
                        ElementsAre(own.focus_coupling[0][0], own.focus_coupling[1][0]));
            EXPECT_THAT(read.gld_BzH_emCoupling_p,
                        ElementsAre(own.focus_coupling[0][1], own.focus_coupling[1][1]));
            // The bias belongs to the stabiliser here but is delivered in the focus sensor's
            // record.
            EXPECT_EQ(std::pair(read.gld_Hall_Spin_Mode, aps().oisBiasReg),
                      std::pair(own.spin_mode, own.bias));
            const float fudge = own.fudge_factor;
            for (unsigned axis = 0; axis < 2; ++axis) {
                const auto &coil = own.fine_coil[axis], &hall = own.fine_hall[axis];
                const float ratio = own.ratio[axis][axis];
                // Factors that lengthen a travel divide here and multiply in the next line,
                // because one converts from µm and the other to µm. With gains of 8 and 4 and all
                // factors 1, the results are 2048 and 16384.
                EXPECT_NEAR(read.micronsToB[axis], 256 * coil.gain / fudge / it.gain, 1);
                EXPECT_NEAR(read.hToMicrons[axis], 65536 * it.gain * fudge / hall.gain / ratio, 1);
                // What the coil adds to the sensor without movement. Gains of 4 and 8 with a ratio
                // of 0.75 give 65536 / 2 * 0.25 = 8192, and a ratio of 1 gives zero.
                EXPECT_NEAR(read.emCoupling[axis], 65536.0 * hall.gain / coil.gain * (1 - ratio),
                            1);
                EXPECT_FLOAT_EQ(read.radiansFromXtoH[axis], hall.angle * std::numbers::pi / 180);
                // The terms across an axis are named for the other one: those of axis 0 end in y,
                // those of axis 1 in x.
                EXPECT_FLOAT_EQ((axis ? read.gld_B2_quad_x : read.gld_B1_quad_y)[0],
                                256 * fudge * coil.across[0]);
                EXPECT_FLOAT_EQ((axis ? read.gld_H1_quad_x : read.gld_H0_quad_y)[1],
                                256 * fudge * hall.across[1] / it.gain / ratio);
                // The terms along the axis are expected for project 54 alone, and as zero for the
                // others.
                EXPECT_FLOAT_EQ((axis ? read.gld_H1_quad_y : read.gld_H0_quad_x)[1],
                                it.project == 54 ? 256 * fudge * hall.along[1] / ratio : 0);
                if (it.gel_terms == 0) continue;
                const auto& gel = own.gel[axis];
                // Compared as bytes, since these values must arrive unconverted. A failure lists
                // the offsets that differ.
                EXPECT_SAME_BYTES(read.viscoElastic[axis],
                                  (sOisViscoElastic{gel.tau[0], gel.tau[1], gel.rho[0], gel.rho[1],
                                                    gel.hertz, gel.quality, own.gel_temperature}));
                EXPECT_EQ(read.viscoElasticOrder, it.gel_terms);
            }
        }
        // The table has project 25 with revision 4; with revision 5 the getter must refuse and
        // leave the record as it was.
        invent({25}, {.build = 2, .stabiliser = 5});
        parse(sectioned);
        EXPECT_SAME_BYTES(ois(1), filled<sOisCalData>());
    });
}

TEST_F(ModuleStabiliser, ALaterStationMovesTheCentreAndScalesTheGains) {
    check([&] {
        for (const unsigned header : {1, 2, 3}) {
            mount({header == 1 ? 36u : 54u}, 90, 180, 120);
            // Sensor 0 at 90 degrees supplies y unchanged, and sensor 1 at 180 supplies x with its
            // sign turned, hence -6.5 and 5. The centres from mount() must no longer show, and 120
            // µm times 1.25 are 150.
            module.stabiliser.later_centre = {5, 6.5f};
            module.stabiliser.later_fudge_factor = 1.25f;
            write({.header = header,
                   .build = header == 1 ? 2u : 1u,
                   .stabiliser = 5,
                   .later_stabiliser = 4});
            parse(sectioned);
            EXPECT_THAT(ois().neutralHallPosition, ElementsAre(-6.5 * 256, 5 * 256));
            EXPECT_THAT(stops(ois().hardStop), are_stops_at(150));
        }
    });
}

TEST_F(ModuleStabiliser, EachLegacyGenerationKnowsHowItsProjectsAreMounted) {
    // The angles are those that the parser is expected to assume for the project. `centre` follows
    // from them: at 270 and 0, x takes sensor 1's -20 and y takes sensor 0's 12 with its sign
    // turned.
    const struct {
        unsigned revision, project;
        float h0, h1;
        double gain;
        unsigned controller;
        std::array<int, 2> centre, coupling_sign;
    } cases[] = {{1, 23, 270, 0, 1.22, 7, {-20, -12}, {1, -1}},
                 {1, 24, 180, 90, 1.22, 8, {-12, -20}, {-1, 1}},
                 {3, 23, 270, 0, 1.22, 11, {-20, -12}, {1, 1}},
                 {3, 24, 180, 90, 1, 16, {-12, -20}, {1, 1}},
                 {3, 25, 0, 90, 1.22, 9, {12, -20}, {-1, 1}},
                 {4, 35, 270, 0, 1.22, 13, {-20, -12}, {1, 1}},
                 {4, 36, 180, 90, 1, 17, {-12, -20}, {1, 1}},
                 {4, 25, 0, 90, 1.22, 9, {12, -20}, {-1, 1}}};
    check([&] {
        for (const auto& it : cases)
            for (const float ratio : {1.0f, 0.75f}) {
                SCOPED_TRACE(case_name(legacy, {it.project}, 1, it.revision));
                mount({it.project}, it.h0, it.h1, 120, ratio);
                // A later factor of 1 keeps the gains as mounted, whichever factor the revision
                // uses.
                module.stabiliser.later_fudge_factor = 1;
                write({.build = it.revision == 1 ? 1u : 2u,
                       .stabiliser = it.revision,
                       .later_stabiliser = it.revision});
                parse(legacy);
                const sOisCalData read = ois();
                // The stops are compared only without coil coupling; the gains and the coupling
                // itself are checked for both ratios.
                if (ratio == 1) {
                    EXPECT_THAT(stops(read.hardStop), are_stops_at(120 * it.gain, 3));
                }
                for (unsigned axis = 0; axis < 2; ++axis) {
                    EXPECT_EQ(read.neutralHallPosition[axis], 256 * it.centre[axis]);
                    // 32768 is 65536 * 4 / 8, from the two gains. The sign depends on generation
                    // and project, as the table says.
                    EXPECT_EQ(read.emCoupling[axis], 32768 * (1 - ratio) * it.coupling_sign[axis]);
                    EXPECT_NEAR(read.hToMicrons[axis], 16384 / ratio * it.gain, 1);
                    EXPECT_NEAR(read.micronsToB[axis], 2048 / it.gain, 1);
                }
                EXPECT_EQ(read.controllerVersion, it.controller);
                EXPECT_EQ((read.flags & OIS_CAL_STOP_DETECTION) != 0, it.project != 25);
                // Still the fill pattern: the legacy parser is expected to leave the contact stops
                // alone.
                EXPECT_EQ(read.contactHardStop[0], filled<int>());
            }
    });
}

TEST_F(ModuleStabiliser, TheLegacyGenerationsTakeALaterStationsValuesEachInItsWay) {
    check([&] {
        // The parser's class is passed as an empty tag, because template arguments are awkward to
        // name in a lambda's call.
        const auto with_later = [&]<typename Parser>(Identity identity, unsigned revision,
                                                     unsigned later, std::type_identity<Parser>,
                                                     std::optional<float> factor = 2) {
            mount(identity, 180, 90, 120);
            Stabiliser& it = module.stabiliser;
            it.fudge_factor = 0.5f;
            // The values are chosen to give away their source: the own centre would give -5120,
            // the later one 3264, or 3072 without its fraction. A fine gain of 16 against the
            // plain 8 doubles the last number.
            it.later_centre = {3, 12.75f};
            it.later_fudge_factor = factor;
            it.is_fine = true;
            it.fine_coil[1].gain = 16;
            write({.dual_header = 2,
                   .build = revision == 1 ? 1u : 2u,
                   .stabiliser = revision,
                   .later_stabiliser = later});
            parser = std::make_unique<Parser>("NVM", nullptr, image);
            const sOisCalData read = ois();
            return std::tuple(read.neutralHallPosition[1], read.calFudgeFactor,
                              int{read.micronsToB[1]});
        };
        constexpr std::type_identity<CNVMParserV2> second;
        constexpr std::type_identity<CNVMParserV6> newest;
        // 256 * 8 / 1.22 / 2 = 839.3, cut to 839. The next identity ignores the later station, so
        // it keeps the own centre and gets factor 1, which gives 1678.
        EXPECT_EQ(with_later({24}, 1, 1, newest), std::tuple(3264, 2, 839));
        EXPECT_EQ(with_later({24, 0, 2, 0x50}, 1, 1, newest), std::tuple(-5120, 1, 1678));
        // A fixed factor stands in for the later station's 2: 2048 / 1.22 / 0.9794 is just under
        // 1714.
        EXPECT_EQ(with_later({25}, 3, 2, second), std::tuple(3072, 0.9794f, 1713));
        // Just the identity's last value differs between these two. 'A' uses the plain gain, 256 *
        // 8 / 2, and 'B' the fine one, 256 * 16 / 2.
        EXPECT_EQ(with_later({24, 0, 0, 'A'}, 3, 3, newest), std::tuple(3072, 2, 1024));
        EXPECT_EQ(with_later({24, 0, 0, 'B'}, 3, 3, newest), std::tuple(3072, 2, 2048));
        EXPECT_EQ(with_later({36}, 4, 4, newest), std::tuple(3072, 2, 2048));
        // Without a later factor the module's own 0.5 counts, so 4096 / 0.5 = 8192, while the
        // later centre is still taken.
        EXPECT_EQ(with_later({36}, 4, 4, newest, std::nullopt), std::tuple(3072, 0.5f, 8192));
        EXPECT_EQ(std::get<1>(with_later({35, 0, 0, 'P'}, 4, 4, newest)), 1);
    });
}

} // namespace camera::test
