#include "camera/filters/PDE/test/depth_rig.h"
#include "camera/system/CSystemConfigurator.h"

namespace camera::test {
namespace {

using testing::IsEmpty, testing::SizeIs;

struct FrontPair : DepthRig {
    static constexpr std::uint16_t hole = 0x1FFF, by_dots = 100, by_both = 200;

    CPipe *infrared_frames = nullptr, *color_frames = nullptr;
    bool has_second_map = true;

    void pair_streaming(const std::function<void()>& body) {
        streaming([&] {
            Pool maps("Second", 24, 1152 * map_rows, 1152);
            CPipe infrareds("Infrared", nullptr, 32), colors("Colour", nullptr, 32);
            infrared_frames = &infrareds, color_frames = &colors;
            filter->BindInput(infrared, 0, CPDEPROC_INPUT_STEREO, &infrareds);
            filter->BindInput(RGB_CAM_CH, 0, CPDEPROC_INPUT_STEREO, &colors);
            if (has_second_map) filter->BindBufferPool(infrared, 0, CPDEPROC_POOL_6, &maps.pool);
            filter->ChannelStart(RGB_CAM_CH);
            ready();
            configure(480, 512); // the colour picture lies on its side
            body();
            for (const std::size_t channel : {infrared, RGB_CAM_CH})
                EXPECT_EQ(filter->ChannelStop(channel, 1500), 0);
            sent(*to_sink), sent(*to_faces);
            filter->ChannelStart(infrared);
            filter->BindInput(infrared, 0, CPDEPROC_INPUT_STEREO, nullptr);
            filter->BindInput(RGB_CAM_CH, 0, CPDEPROC_INPUT_STEREO, nullptr);
            filter->BindBufferPool(infrared, 0, CPDEPROC_POOL_6, nullptr);
        });
    }
    void infrared_frame() {
        post(*infrared_frames, [](sMetaData& meta) { meta.projector.evaluation = sparse; });
    }
    void color_frame() {
        post(*color_frames, [](sMetaData&) {});
    }
    /// The projector's map is half a hole.
    void measure() {
        engine.check = [this](const ScriptedEngine::Pass&) {
            const DepthOutputs& out = filter->useCaseOut[CPDEPROC_UC_FRONT_STEREO];
            const auto fill = [](const HeldBuffer& map, auto value) {
                if (!map) return;
                const std::span words(static_cast<std::uint16_t*>(map->DataPointer()),
                                      map->Size() / 2);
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
    static std::span<const std::uint16_t> values(const HeldBuffer& map) {
        return {static_cast<const std::uint16_t*>(map->DataPointer()), map->Size() / 2};
    }
};

TEST_F(FrontPair, BothCamerasFillTheHolesThatTheProjectorLeaves) {
    pair_streaming([&] {
        infrared_frame(), color_frame(); // the configurator wants the engine's power on
        sent(*to_sink);
        for (const bool fused : {false, true}) {
            CSystemConfigurator system("System", nullptr, false);
            system.IrRgbStereoDepthSet(fused ? 2 : 1);
            measure();
            engine.passes.clear();
            infrared_frame();
            ASSERT_THAT(engine.passes, SizeIs(1));
            EXPECT_THAT(sent(*to_sink), SizeIs(1));
            const HostBlock block = last_block;
            color_frame();
            ASSERT_THAT(engine.passes, SizeIs(3));
            const auto& [scaled, compared] = std::tie(engine.passes[1], engine.passes[2]);
            EXPECT_EQ(scaled.outputs.at(4).address, compared.reference.address);
            EXPECT_EQ(compared.frame.address, engine.passes[0].frame.address);
            const auto maps = sent(*to_sink);
            ASSERT_THAT(maps, SizeIs(1));
            ASSERT_THAT(maps[0].buffers, SizeIs(fused ? 6 : 7));
            const auto map = values(maps[0].buffers[4]);
            EXPECT_EQ(map[0], fused ? by_both : hole);
            EXPECT_EQ(map[1], by_dots);
            EXPECT_TRUE(fused || values(maps[0].buffers[6])[1] == by_both);
            const auto& report = *block.section<sCIspMetaDataSharedDepth>();
            EXPECT_EQ(report.pair.measured, 1u);
            EXPECT_EQ(report.pair.matches, engine.matches);
            EXPECT_EQ(report.pair.shiftX, filter->driver.GetShiftParams().shiftX);
        }
    });
}

TEST_F(FrontPair, AColourFrameAloneIsNothing) {
    pair_streaming([&] {
        color_frame();
        infrared_frame();
        color_frame();
        EXPECT_THAT(engine.passes, SizeIs(3));
        color_frame();
        EXPECT_THAT(engine.passes, SizeIs(3)) << "its partner was the former's";
        engine.hangs = true;
        infrared_frame(), color_frame();
        EXPECT_EQ(filter->ChannelStop(RGB_CAM_CH, 1500), 0);
        engine.hangs = false;
        engine.finish();
    });
}

TEST_F(FrontPair, WithoutASecondMapTheColourFrameIsntLookedAt) {
    has_second_map = false;
    pair_streaming([&] {
        infrared_frame(), color_frame();
        EXPECT_THAT(engine.passes, SizeIs(1));
    });
}

} // namespace
} // namespace camera::test
