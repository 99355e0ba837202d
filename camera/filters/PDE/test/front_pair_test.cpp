/*
 * Tests a depth filter that is given infrared frames and colour frames in turn. An infrared frame
 * costs the engine one pass; the colour frame after it adds two, one that scales it and one that
 * compares it with the infrared picture, and a second message with maps goes to the sink.
 * FrontPair writes made-up maps into the outputs and checks passes, messages and buffers.
 * FrontPairOfAScene draws both pictures from one scene and checks the distances in millimetres.
 * Both run their bodies inside streaming(), since frames need a running filter and a configured
 * output.
 */
#include "camera/common/test/client.h"
#include "camera/filters/PDE/test/depth_pairs.h"
#include "camera/filters/PDE/test/depth_scene.h"
#include "camera/system/CSystemConfigurator.h"
#include "chip/host/camera/projector_solver.h"

namespace camera::test {
namespace {

using testing::IsEmpty, testing::SizeIs;

// The three values differ so that a word in a map tells its origin: a hole, the projector's pass
// or the comparison of both cameras.
struct FrontPair : FrontPairOf<DepthRig> {
    static constexpr std::uint16_t hole = 0x1FFF, by_dots = 100, by_both = 200;

    void pairing(const std::function<void()>& body) {
        streaming([&] {
            ready();
            configure(480, 512, DepthRequest::AS_COLOR); // whose picture lies on its side
            body();
        });
    }
    /// The projector's map is half a hole.
    void measure() {
        // Which pass is running is told by the registers the filter loaded last. The comparison
        // fills its map with by_both throughout, the scaling of the colour picture writes nothing,
        // and other passes write the projector's map.
        engine.check = [this](const ScriptedEngine::Pass&) {
            const DepthOutputs& out = filter->useCaseOut[CPDEPROC_UC_FRONT_STEREO];
            const auto fill = [](const HeldBuffer& map, auto value) {
                // An output that the pass doesn't have is passed over.
                if (!map) return;
                const std::span words(static_cast<std::uint16_t*>(map->DataPointer()),
                                      map->Size() / 2);
                // The value depends on the word's index alone: words 0, 2, 4 become holes and
                // words 1, 3, 5 become by_dots.
                for (std::size_t i = 0; i < words.size(); ++i)
                    words[i] = value(i);
            };
            if (filter->currRegsType == PDE_REGS_FRONT)
                fill(out.outBuf6, [](std::size_t) { return by_both; });
            else if (filter->currRegsType != PDE_REGS_FRONT_COLOR)
                fill(out.outBuf[DepthOutputs::NORMALISED],
                     [](std::size_t i) { return i % 2 == 0 ? hole : by_dots; });
        };
    }
};

// Runs the same pair twice, with the maps apart and then fused. Fusing may change only the holes:
// word 0 turns from hole into by_both, while word 1 stays by_dots although the comparison has a
// value there too.
TEST_F(FrontPair, BothCamerasFillTheHolesThatTheProjectorLeaves) {
    pairing([&] {
        infrared_frame(), color_frame(); // the configurator wants the engine's power on
        // Takes away the messages of the first pair, so that the counts below begin at none.
        sent(*to_sink);
        for (const bool fused : {false, true}) {
            CSystemConfigurator system("System", nullptr, false);
            // Mode 2 fuses the comparison into the projector's map, mode 1 sends it as a map of
            // its own.
            system.IrRgbStereoDepthSet(fused ? 2 : 1);
            measure();
            engine.passes.clear();
            infrared_frame();
            ASSERT_THAT(engine.passes, SizeIs(1));
            EXPECT_THAT(sent(*to_sink), SizeIs(1));
            // Kept before the colour frame comes, because the pair's report is read from the block
            // of the infrared frame.
            const HostBlock block = last_block;
            color_frame();
            ASSERT_THAT(engine.passes, SizeIs(3));
            const auto& [scaled, compared] = std::tie(engine.passes[1], engine.passes[2]);
            // The scaled colour picture has to be the very buffer that the comparison takes as its
            // reference, and the other side has to be the infrared picture of the first pass.
            EXPECT_EQ(scaled.outputs.at(4).address, compared.reference.address);
            EXPECT_EQ(compared.frame.address, engine.passes[0].frame.address);
            const auto maps = sent(*to_sink);
            ASSERT_THAT(maps, SizeIs(1));
            // Apart, the comparison's map is the seventh buffer, at index 6. Fused, it has gone
            // into index 4 and the message ends at index 5.
            ASSERT_THAT(maps[0].buffers, SizeIs(fused ? 6 : 7));
            const auto map = values(maps[0].buffers[4]);
            EXPECT_EQ(map[0], fused ? by_both : hole);
            EXPECT_EQ(map[1], by_dots);
            // The order of the operands matters: a fused message has no buffer 6, so fused must
            // end the expression before it is indexed.
            EXPECT_TRUE(fused || values(maps[0].buffers[6])[1] == by_both);
            const auto& report = *block.section<sCIspMetaDataSharedDepth>();
            EXPECT_EQ(report.pair.measured, 1u);
            EXPECT_EQ(report.pair.matches, engine.matches);
            EXPECT_EQ(report.pair.shiftX, filter->driver.GetShiftParams().shiftX);
        }
    });
}

// Fusing is asked for throughout, yet seven buffers must come, which means that the comparison was
// sent apart.
TEST_F(FrontPair, MapsInDifferentUnitsOrViewsStayApart) {
    constexpr std::uint32_t as_color = DepthRequest::AS_COLOR;
    // The first case takes the dense pattern, the second adds HALF_FLOAT and the third leaves out
    // AS_COLOR. One such difference is enough to prevent fusing.
    constexpr std::pair<std::uint32_t, std::uint32_t> cases[] = {
        {as_color, dense}, {as_color | DepthRequest::HALF_FLOAT, sparse}, {0, sparse}};
    pairing([&] {
        infrared_frame(), color_frame(); // the configurator wants the engine's power on
        CSystemConfigurator system("System", nullptr, false);
        system.IrRgbStereoDepthSet(2);
        for (const auto& [options, pattern] : cases) {
            configure(480, 512, options);
            infrared_frame(0, pattern);
            // Drops the infrared frame's own message, so that the single one counted below is the
            // colour frame's.
            sent(*to_sink);
            color_frame();
            const auto maps = sent(*to_sink);
            ASSERT_THAT(maps, SizeIs(1));
            EXPECT_THAT(maps[0].buffers, SizeIs(7)) << options;
        }
    });
}

// A colour frame needs an infrared frame before it, and each infrared frame serves one colour
// frame at most.
TEST_F(FrontPair, AColourFrameAloneIsNothing) {
    pairing([&] {
        color_frame();
        infrared_frame();
        color_frame();
        // One pass for the infrared frame and two for the colour frame after it. The colour frame
        // that came first added none.
        EXPECT_THAT(engine.passes, SizeIs(3));
        color_frame();
        EXPECT_THAT(engine.passes, SizeIs(3)) << "its partner was the former's";
        // The pair is now stuck in the engine while the colour channel stops, and stopping must
        // still succeed.
        engine.hangs = true;
        infrared_frame(), color_frame();
        EXPECT_EQ(filter->ChannelStop(RGB_CAM_CH, 1500), 0);
        // The engine is let go only after the stop, so that its work ends with the channel already
        // down.
        engine.hangs = false;
        engine.finish();
    });
}

/// The host still reads the first one's maps.
TEST_F(FrontPair, AnInfraredFrameWhoseColourFrameIsLostKeepsItsMaps) {
    // Uses streaming() without the configuration of pairing(), because no colour frame comes here.
    streaming([&] {
        ready();
        infrared_frame(), infrared_frame();
        ASSERT_THAT(engine.passes, SizeIs(2));
        // The second frame mustn't write into the map of the first, neither in the engine's output
        // nor in the buffer that is sent on.
        EXPECT_NE(engine.passes[0].outputs.at(1).address, engine.passes[1].outputs.at(1).address);
        const auto maps = sent(*to_sink);
        ASSERT_THAT(maps, SizeIs(2));
        EXPECT_NE(maps[0].buffers[5].get(), maps[1].buffers[5].get());
    });
}

// An infrared frame is kept for a colour frame that may follow, but not for good: if only infrared
// frames come, its buffer returns to the pool.
TEST_F(FrontPair, NoInfraredFrameWaitsForAColourCameraThatRests) {
    streaming([&] {
        ready();
        infrared_frame();
        // After the first ten frames one buffer is still kept for a colour frame. After ten more
        // the pool is full again.
        for (const std::size_t waiting : {1, 0}) {
            for (int alone = 0; alone < 10; ++alone)
                frame(sparse);
            // Both queues are emptied before the pool is counted, so that the count shows what the
            // filter itself keeps.
            sent(*to_sink), sent(*to_faces);
            EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers - waiting);
        }
    });
}

TEST_F(FrontPair, WithoutASecondMapTheColourFrameIsntLookedAt) {
    // Set before streaming begins. The single pass expected below is the infrared frame's.
    has_second_map = false;
    pairing([&] {
        infrared_frame(), color_frame();
        EXPECT_THAT(engine.passes, SizeIs(1));
    });
}

TEST_F(FrontPair, TheSecondMapComesAlsoToAHostThatOnlyWantsDisparitiesBesideIt) {
    constexpr std::uint32_t disparities = 0, second_map = 5;
    pairing([&] {
        // Replaces the request made by pairing(), so that outputs 5 and 0 are the only ones the
        // host has asked for.
        filter->requests = {};
        for (const std::uint32_t output : {second_map, disparities})
            EXPECT_EQ(filter->OutputConfig(infrared, {output, 480, 512, 0}), 0);
        infrared_frame();
        sent(*to_sink);
        color_frame();
        EXPECT_THAT(sent(*to_sink), SizeIs(1));
    });
}

// Counts the calls to the host. A change of temperature must lead to exactly one more, even with a
// frame marked for a face in between.
TEST_F(FrontPair, AWarmerProjectorIsCalibratedAnewAlsoAfterAFaceWasLookedFor) {
    chip::RpcServer server{host};
    int calls = 0;
    server.serve(sGMCParams::procedure, [&calls](chip::RpcServer::Buffers buffers) {
        constexpr double mended = 0;
        // Answers with status 0 by copying bytes to the field's offset, as the buffer is raw bytes
        // and not an sGMCParams object.
        std::memcpy(buffers[sGMCParams::PARAMS].data() + offsetof(sGMCParams, results.status),
                    &mended, sizeof(mended));
        ++calls;
        return EXE_STATUS_OK;
    });
    pairing([&] {
        const Client client;
        const auto pair = [this] {
            infrared_frame(), color_frame();
            // Leaves time for the host's answer to arrive before the next frame or the check of
            // the count.
            pellum::port::sleep(20);
        };
        pair();
        EXPECT_EQ(calls, 1);
        frame(sparse, 0, [](sMetaData& meta) { meta.ae.irMarker = KVZ_FLOW_ATTENTION; });
        temperature = 9;
        // Two pairs, but one new call: the first calibrates for the new temperature and the second
        // finds that done.
        pair(), pair();
        EXPECT_EQ(calls, 2);
    });
}

/// The preview would stand still for as long, though the face was looked for before it began.
TEST_F(FrontPair, HoldsNoFrameWhileTheHostHasTheCallForAFacesCapture) {
    chip::RpcServer server{host};
    pairing([&] {
        const Client client;
        frame(flood, 0, [](sMetaData& meta) { meta.ae.irMarker = KVZ_FLOW_ENROLLMENT; });
        // From here a call stays with the host unanswered until stall(false), so the whole loop
        // runs while the calibration is waiting.
        server.stall(true);
        // The request for calibration comes once, followed by two captures with the enumeration's
        // zero value.
        for (const std::uint8_t request : {REQUEST_CALIBRATION, eFrameRequest{}, eFrameRequest{}}) {
            post(*infrared_frames, [=](sMetaData& meta) {
                meta.projector.evaluation = sparse;
                meta.ae.irMarker = KVZ_FLOW_ENROLLMENT;
                meta.ae.bracketMode = request;
            });
            color_frame();
            // The calibration does hold a frame, yet the pool below is full. What it holds must
            // therefore not be one of the stream's buffers.
            EXPECT_TRUE(filter->calibration.HoldsFrame());
            EXPECT_THAT(sent(*to_sink), SizeIs(2)) << "the projector's maps, and the pair's";
            sent(*to_faces);
            EXPECT_EQ(pools[0]->pool.BufferInPoolGet(), buffers);
        }
        server.stall(false);
        // Lets the released call end before streaming does.
        pellum::port::sleep(20);
    });
}

// Mixes frames, settings, stops, stuck passes and bad answers at random. The seed is fixed, so
// that a failing step, named by SCOPED_TRACE, can be run again.
TEST_F(FrontPair, EveryBufferComesBackWhateverComes) {
    std::mt19937 random(1);
    // Gives 0 to most - 1, so any(10) == 0 holds about once in ten. It must not be called with 0,
    // which would divide by zero.
    const auto any = [&](std::uint32_t most) { return std::uint32_t(random() % most); };
    chip::RpcServer server{host};
    std::size_t calls = 0;
    server.serve(sGMCParams::procedure, [&](chip::RpcServer::Buffers buffers) {
        ++calls;
        constexpr double mended = 0;
        std::memcpy(buffers[sGMCParams::PARAMS].data() + offsetof(sGMCParams, results.status),
                    &mended, sizeof(mended));
        // Writes three random bytes into buffers 1 and 2 of the answer, so the filter also gets
        // numbers that make no sense.
        for (int i = 0; i < 3; ++i) {
            const std::span<std::byte> it = buffers[1 + any(2)];
            it[any(std::uint32_t(it.size()))] = std::byte(random());
        }
        // About a third of the calls report an error.
        return any(3) == 0 ? EXE_STATUS_RUN_ERROR_OTHERS : EXE_STATUS_OK;
    });
    pairing([&] {
        const Client client;
        engine.check = [&](const ScriptedEngine::Pass&) {
            // Each pass leaves a random number in this register, so what the filter reads back
            // from the engine is arbitrary too.
            engine.registers.at(0x1A0D0 + 8 * PDE_WRITE_GMS) = std::uint32_t(random());
        };
        std::size_t measured = 0;
        for (int step = 0; step < 1500; ++step) {
            SCOPED_TRACE(step);
            if (any(10) == 0)
                filter->PropertyWrite(infrared, any(2) != 0 ? 0x4016 : 0x400F, any(4));
            // Sizes from 0 to 799, thus also empty and odd ones. The next line goes back to 480 by
            // 512 twice as often, so that usable maps keep coming.
            if (any(40) == 0) configure(std::uint16_t(any(800)), std::uint16_t(any(800)), any(4));
            if (any(20) == 0) configure(480, 512, any(4));
            if (any(100) == 0) filter->TarsaSetCalib(infrared, {});
            if (any(50) == 0) calibrate();
            // Once in eight steps the engine gets stuck, and it stays so until a later step draws
            // otherwise and finishes the work. Stops and new settings thus also meet passes under
            // way.
            engine.hangs = any(8) == 0;
            if (!engine.hangs) engine.finish();
            if (any(200) == 0) {
                const std::size_t front = any(2) != 0 ? infrared : RGB_CAM_CH;
                EXPECT_EQ(filter->ChannelStop(front, 1500), 0);
                EXPECT_EQ(filter->ChannelStart(front), 0);
            }
            if (any(2) != 0)
                infrared_frame();
            else
                color_frame();
            measured += sent(*to_sink).size();
            sent(*to_faces);
            // Empties the queue without looking at the messages.
            for (pellumMsg message; to_capture->Pend(&message, 0) == 0;) {
            }
        }
        // These two bounds make sure that the run really produced maps and calls, since a filter
        // that refused everything would also lose no buffer.
        EXPECT_GT(measured, 100u);
        EXPECT_GT(calls, 20u);
        engine.hangs = false;
        engine.finish();
    });
}

/// Both cameras before a scene, 8 mm apart; and the engine's model.
struct FrontPairOfAScene : FrontPairOf<DepthOfAScene> {
    static constexpr int columns = 360, rows = 640; ///< of the maps, as the colour camera sees it

    struct Faint final : chip::Lamp {
        // The dose is the same whatever interval is asked for.
        Dose dose(std::uint64_t, std::uint64_t) const override { return {2, 2300}; }
    } faint;

    FrontPairOfAScene() {
        // In metres, thus the 8 mm that distances() has to allow for.
        scene.optics[2].place = {.x = 0.008f};
        scene.dots.groups[0] = &faint;
        server.serve(sGMCParams::procedure, [this](chip::RpcServer::Buffers buffers) {
            // Copied before the solver gets the same buffers, so that the tests see what was asked
            // and not what was answered.
            calls.push_back(load<sGMCParams>(buffers[sGMCParams::PARAMS].data()));
            return chip::mend_projector(buffers);
        });
    }
    /// The colour camera lies on its side.
    sCIspCmdChTarsaCalibration module() const {
        sCIspCmdChTarsaCalibration module = chip::calibration::measured_depth_module(scene);
        // Row by row, a quarter turn: the first column (0, 1, 0) is where the x axis goes, the
        // second (-1, 0, 0) where the y axis goes.
        std::ranges::copy(std::to_array<double>({0, -1, 0, 1, 0, 0, 0, 0, 1}), module.colorR);
        return module;
    }
    // Prepares the filter and sets pair, which exposes one infrared and one colour frame and
    // returns the messages of the latter. As pair refers to variables of this method, it may be
    // called only from within body.
    void measuring(const std::function<void()>& body) {
        const auto infrared_picture = expose;
        streaming([&] {
            const Client client;
            load_all();
            calibrate(module());
            configure(columns, rows, DepthRequest::AS_COLOR);
            pair = [&] {
                still_picture.clear();
                expose = infrared_picture;
                infrared_frame();
                // Taken before the colour frame, because report() reads the infrared frame's
                // block.
                infrared_block = last_block;
                // The infrared frame's messages have to be there before they are dropped, or they
                // would be counted with those of the colour frame.
                pellum::port::sleep(20);
                sent(*to_sink), sent(*to_faces);
                expose = [this](CBuffer& image) { draw_color(image); };
                color_frame();
                pellum::port::sleep(20);
                return sent(*to_sink);
            };
            body();
        });
    }
    /// Ten bits a pixel, without gaps. The middle of what the sensor sees, three of its pixels in
    /// one.
    void draw_color(CBuffer& image) const {
        constexpr chip::calibration::DepthModule module;
        chip::Scene seen = scene;
        // 360 columns of three sensor pixels cover 1080 of the sensor's color_width, and the field
        // shrinks in that proportion.
        seen.optics[2].field *= 3.0f * columns / module.color_width;
        seen.optics[2].is_monochrome = true;
        chip::SensorFrame sensor;
        sensor.camera = 2;
        sensor.start = 24'000'000;
        sensor.end = sensor.start + 100'000;
        sensor.width = sensor.array_width = columns;
        sensor.height = sensor.array_height = rows;
        sensor.exposure.seconds = 0.002;
        chip::Shot shot(seen, sensor);
        auto* const first = static_cast<std::uint8_t*>(image.DataPointer());
        // The pixels are added with OR below, so the buffer has to start at zero.
        std::memset(first, 0, image.Size());
        // The buffer is 640 pixels wide and 360 high, while the shot is upright. Its pixel (0, 0)
        // comes from column 359, row 0 of the shot, which makes the quarter turn that module()
        // describes.
        for (int x = 0; x < rows; ++x)
            for (int y = 0; y < columns; ++y) {
                // Pixel 3 starts at bit 30, that is byte 3 with a shift of 6. Its low two bits go
                // there and the other eight into byte 4. The shift is 0, 2, 4 or 6, so two bytes
                // are always enough.
                std::uint8_t* const at = first + y * image.Stride() + x * 10 / 8;
                const unsigned pixel = unsigned{shot.raw(columns - 1 - y, x)} << x * 10 % 8;
                at[0] |= static_cast<std::uint8_t>(pixel);
                at[1] |= static_cast<std::uint8_t>(pixel >> 8);
            }
    }
    /// Paper cuttings in the sun, of this size on average.
    static chip::Surfaces cuttings(const chip::Area& on, float size, float metres) {
        // The fixed seed gives the same cuttings in each run.
        std::mt19937 random(5);
        const auto any = [&random](float from, float to) {
            return std::uniform_real_distribution(from, to)(random);
        };
        // A sheet over the whole area comes first, so that no gap between the cuttings shows what
        // lies behind.
        chip::Surfaces all = {{.area = on, .metres = metres}};
        // Enough cuttings to cover the area about five times. An area of 0.4 by 0.5 with size
        // 0.035 gives 816.3, thus 817 surfaces with the sheet.
        const float count = 5 * (on.right - on.left) * (on.bottom - on.top) / (size * size);
        while (static_cast<float>(all.size()) < count) {
            const float x = any(on.left, on.right), y = any(on.top, on.bottom);
            // The factor from 0.3 to 1.7 is 1 on average. Cuttings that would reach over the right
            // or lower edge are cut off there.
            all.push_back({.area = {x, y, std::min(x + any(0.3f, 1.7f) * size, on.right),
                                    std::min(y + any(0.3f, 1.7f) * size, on.bottom)},
                           .colour = chip::grey(any(0.05f, 0.4f)),
                           .metres = metres});
        }
        for (chip::Surface& it : all)
            it.daylight_lux = 30'000;
        return all;
    }
    /// What a map says of a part of the view, in millimetres and from near to far. There is
    /// something at `distance`.
    std::vector<double> distances(const HeldBuffer& map, const chip::Area& part,
                                  double distance) const {
        // Areas are slopes, sideways per distance, so they hold at any depth. One map pixel is
        // 0.00223 wide. The map is seen from the colour camera, and 8 mm at 600 mm shift it by
        // 0.0133, about six columns.
        const double pitch = 2 * 0.75 / 2016 * 3, aside = 8 / distance;
        std::vector<double> all;
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < columns; ++x) {
                const double at_x = (x + 0.5 - columns / 2) * pitch + aside,
                             at_y = (y + 0.5 - rows / 2) * pitch;
                if (at_x < part.left || at_x > part.right || at_y < part.top || at_y > part.bottom)
                    continue;
                // The stride is in bytes and the values have two, hence the half.
                const auto at = y * map->Stride() / 2 + static_cast<std::size_t>(x);
                const std::uint16_t value = values(map)[at];
                // The report's offset and scale turn a value into nearness per metre; 1000 divided
                // by that is millimetres. A hole counts as 0, so it sorts to the front and pulls
                // the median down.
                const double nearness = report().disparityOffset + report().disparityScale * value;
                all.push_back(value == FrontPair::hole ? 0 : 1000 / nearness);
            }
        std::ranges::sort(all);
        return all;
    }
    /// What the host hears of the pair: it stands in the infrared frame's block.
    const sCIspMetaDataSharedDepth& report() const {
        // Valid only after pair() has run, which sets the block.
        return *infrared_block.section<sCIspMetaDataSharedDepth>();
    }
    // Needs a sorted list that isn't empty. With an even count it takes the upper of the two in
    // the middle.
    static double median(const std::vector<double>& all) { return all[all.size() / 2]; }
    /// Within 3 %.
    static double near(const std::vector<double>& all, double distance) {
        // At 600 mm this counts 582 to 618. Holes aren't near but belong to the total, so the
        // share also says how full the map is. An empty list gives NaN, which fails any comparison
        // in the tests.
        const auto count = std::ranges::count_if(
            all, [=](double it) { return std::abs(it - distance) <= 0.03 * distance; });
        return static_cast<double>(count) / static_cast<double>(all.size());
    }

    std::function<std::vector<Sent>()> pair;
    HostBlock infrared_block;
    chip::RpcServer server{host};
    std::vector<sGMCParams> calls; ///< to the host
};

TEST_F(FrontPairOfAScene, MeasuresACardOnWhichSunlightDrownsTheDots) {
    constexpr double card = 600, wall = 1000;
    // The first part lies inside the cuttings with a margin, the second above them, where only the
    // wall is seen.
    constexpr chip::Area on_card = {-0.16f, -0.2f, 0.16f, 0.2f},
                         on_wall = {-0.3f, -0.6f, 0.3f, -0.3f};
    scene.surfaces = chip::subjects::grey_card(wall / 1000) +
                     cuttings({-0.2f, -0.25f, 0.2f, 0.25f}, 0.035f, card / 1000);
    measuring([&] {
        auto maps = pair();
        ASSERT_THAT(maps, SizeIs(1));
        // A median of 0 means that at least half of the card consists of holes in the projector's
        // map.
        EXPECT_EQ(median(distances(maps[0].buffers[4], on_card, card)), 0) << "by its dots";
        EXPECT_NEAR(median(distances(maps[0].buffers[6], on_card, card)), card, 0.01 * card);

        CSystemConfigurator system("System", nullptr, false);
        system.IrRgbStereoDepthSet(2);
        // Lets go of the first pair's maps now; the assignment alone would keep them until the
        // next pair was finished.
        maps.clear();
        maps = pair();
        ASSERT_THAT(maps, SizeIs(1));
        const auto card_reads = distances(maps[0].buffers[4], on_card, card);
        EXPECT_NEAR(median(card_reads), card, 0.01 * card);
        EXPECT_GT(near(card_reads, card), 0.65);
        // The wall could be measured by its dots, and fusing mustn't spoil that.
        EXPECT_GT(near(distances(maps[0].buffers[4], on_wall, wall), wall), 0.98);
    });
}

// Gives the filter a calibration that is slightly turned against the scene, and expects the host's
// answer to turn it back.
TEST_F(FrontPairOfAScene, TheHostFindsHowTheColourCameraHasTurned) {
    constexpr double distance = 600;
    constexpr chip::Area middle = {-0.3f, -0.5f, 0.3f, 0.5f};
    scene.surfaces = cuttings({-0.5f, -0.8f, 0.5f, 0.8f}, 0.07f, distance / 1000);
    measuring([&] {
        pair();
        const sCIspCmdChTarsaCalibration before = module();
        sCIspCmdChTarsaCalibration knocked = before;
        const chip::Rotation turn = chip::Rotation::about(chip::x_axis, 0.012) *
                                    chip::Rotation::about(chip::z_axis, -0.010);
        // The matrix lies row by row, so elements 0, 3 and 6 form a column. Turning the three
        // columns puts the turn after the old rotation.
        for (int column = 0; column < 3; ++column) {
            double* const it = &knocked.colorR[column];
            const chip::Vector3 axis = turn({it[0], it[3], it[6]});
            it[0] = axis.x, it[3] = axis.y, it[6] = axis.z;
        }
        calibrate(knocked);
        filter->PropertyWrite(infrared, 0x4016, 0);
        // Forgets the calls made with the right calibration, so that the one counted below is due
        // to the turned one.
        calls.clear();
        // This map is still made with the wrong rotation, hence hardly any right distances. The
        // same pair makes the call whose answer the next pair uses.
        EXPECT_LT(near(distances(pair()[0].buffers[6], middle, distance), distance), 0.2);
        ASSERT_THAT(calls, SizeIs(1));
        EXPECT_EQ(calls[0].kind, sGMCParams::RGB_IR);
        EXPECT_EQ(calls[0].subMode, sparse);
        EXPECT_EQ(report().registers, std::int16_t{PDE_REGS_FRONT_GMC});

        const auto mended = distances(pair()[0].buffers[6], middle, distance);
        EXPECT_NEAR(median(mended), distance, 0.01 * distance);
        EXPECT_GT(near(mended, distance), 0.65);
        // The filter's own copy of the calibration has been mended, and it must agree with the
        // rotation from before the turn.
        for (std::size_t i = 0; i < std::size(before.colorR); ++i)
            EXPECT_NEAR(filter->tarsaCalib->colorR[i], before.colorR[i], 2e-4);
        EXPECT_EQ(report().pair.gmcStatus, 0);
        EXPECT_EQ(report().pair.gmcState, GMC_PASSED);
    });
}

} // namespace
} // namespace camera::test
