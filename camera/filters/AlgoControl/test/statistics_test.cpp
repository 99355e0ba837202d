// One frame, measured by the statistics filter as it arrives and by the engine from memory.

#include "camera/filters/AlgoControl/CAlgoControlFEStat.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/filters/FESTAT/test/rig.h"

namespace camera::test {
namespace {

// Takes one raw frame through both ways of measuring and turns each result into a list in the same
// order, so the lists can be compared entry by entry.
struct TwoEngines : Statistics {
    using Means = std::vector<std::array<double, 3>>;
    // Both count from the sensor's first pixel. The window begins 196 columns and 180 rows inside
    // the part and ends at 496 and 380, well within its 1024 by 768.
    static constexpr sBTRect part = {1504, 1120, 1024, 768}, window = {1700, 1300, 300, 200};

    /// The means of all tiles, and then of the two windows.
    static Means means_of(const Meter::Reading& it) {
        Means all;
        const auto add = [&](const Meter::Colour& mean) {
            all.push_back({mean.red, mean.green, mean.blue});
        };
        for (unsigned y = 0; y < it->numTilesY; ++y)
            for (unsigned x = 0; x < it->numTilesX; ++x)
                add(it.tile(x, y));
        add(it.window(0));
        add(it.window(1));
        return all;
    }
};

TEST_F(TwoEngines, GiveTheSameMeansOfOneFrame) {
    scene.light.lux = quarter_lux;
    scene.surfaces = chip::subjects::grey_card() + chip::subjects::colour_chart();
    with_camera([&](RawCamera& camera) {
        configurator->CreateISPEngine(42);
        const auto filters = std::make_unique<Filters>();
        filters->Run([&] {
            const auto channel = std::make_unique<AlgoChannel>(*filters, 0);
            Meter meter(camera, 0);
            CAlgoControlFEStat both("Both", nullptr, 255, 1, 0);
            both.InitHandle(&filters->algo, nullptr, &meter.filter, 0, 1);
            // Both engines take their settings from this one object, so their tiles and windows
            // agree. It is set before Configure.
            meter.settings = &both;
            meter.Configure();
            expose(meter, 10'000);
            sZoomParam zoom = {};
            zoom.valid.sensorReadOutCrop = zoom.valid.rawDMASrcCrop = zoom.valid.fes = true;
            zoom.valid.outputs = true;
            zoom.sensorReadOutCropRect = part;
            // These crops count from the first pixel that the sensor's crop left, so they begin at
            // 0 and keep the whole part.
            zoom.rawDMASrcCropRect = zoom.windows.fes.rect =
                zoom.windows.outputCrop[0] = {0, 0, part.width, part.height};
            zoom.windows.fes.size = {part.width, part.height};
            ASSERT_EQ(camera.filter.ZoomUpdate(0, &zoom), 0);
            meter.Cover(part);
            both.AWBWindowSet(1, window, true);
            both.AWBWindowEnable(1, true, true);
            channel->algo.StatEnable(0, 1, true);
            CPipelineDecimationService::instance->TableSelect(0, 30);
            CPipelineDecimationService::instance->AddOrModifyOneConfig(
                std::uint16_t(algo::Slot::exposure), 1, 1);

            Means arriving;
            RawCamera::Frame frame;
            ASSERT_EQ(meter.Start(), 0);
            ASSERT_EQ(camera.Start(), 0);
            meter.After(2);
            meter.keepsFrames = true;
            // The exact simulation is switched on only now, for the frame that is compared.
            interface().detail = board.statistics().detail = chip::Detail::exact;
            if (const Meter::Reading reading = meter.Next()) {
                frame = camera.Next();
                // Means of two different frames would say nothing about the engines, so the
                // numbers have to match.
                ASSERT_EQ(reading.frame->frameCount, frame->frameCount);
                arriving = means_of(reading);
            }
            EXPECT_EQ(camera.Stop(), 0);
            EXPECT_EQ(meter.Stop(), 0);
            // Without a reading there is no frame. This is checked after both have been stopped,
            // so that a failure here doesn't leave them running.
            ASSERT_TRUE(frame);

            // The engine gets the very buffers that were measured on arrival, with the frame's own
            // metadata.
            channel->Send({frame.raw.get(), frame.metadata.get(), frame.host.get(), nullptr,
                           nullptr, frame.raw.get()},
                          frame.info);
            const std::vector<Message> sent = channel->Sent(CALGOCONTROL_OUTPUT_AE);
            ASSERT_EQ(sent.size(), 1u) << said();
            Meter::Reading reading;
            // The record lies in the message's buffer, so sent has to outlive the reading.
            reading.record = sent[0].buffers[0].as<_FE_3A_Stats_Fiske>();
            const Means stored = means_of(reading);
            // Equal lengths are required first, as the loop uses one index for both lists.
            ASSERT_EQ(stored.size(), arriving.size());
            for (std::size_t i = 0; i < stored.size(); ++i)
                for (std::size_t colour = 0; colour < 3; ++colour)
                    EXPECT_NEAR(stored[i][colour], arriving[i][colour], 1) << i << "." << colour;
        });
    });
}

} // namespace
} // namespace camera::test
