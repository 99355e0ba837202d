#include "camera/bases/post.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/common/services/test/services.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/filters/DPCPROC/CDPCVemraDorn.h"
#include "pellum/buffers/CBufferPoolStatic.h"

#include <numeric>

namespace camera::test {
namespace {

using testing::Each, testing::ElementsAre, testing::ElementsAreArray;

sRawProcDPCStats frame_at(std::uint16_t lux, std::uint16_t analog = 256,
                          std::uint16_t digital = 256) {
    sRawProcDPCStats stats = {};
    stats.frame = {lux, 0, 0, 10'000, 0, analog, digital, 256, 256};
    stats.whiteBalance = {256, 256, 256, 256};
    stats.hdrRatio = 256;
    return stats;
}

TEST(DefectKernels, GoFromSharpToAPlainMeanAsTheLightFades) {
    const dpc::Kernel mean = {32, 0,  32, 0, 32, 0, 0, 0,  0, 0,  32, 0,
                              0,  32, 0,  0, 0,  0, 0, 32, 0, 32, 0,  32};
    EXPECT_THAT(dpc::kernels_for(frame_at(0), 5), Each(mean));
    EXPECT_THAT(dpc::kernels_for(frame_at(100, 256, 512), 5), Each(mean));
    EXPECT_THAT(dpc::kernels_for(frame_at(100, 16384), 5), Each(mean));
    EXPECT_EQ(dpc::kernels_for(frame_at(5), 5)[0][6], 107);
    EXPECT_EQ(dpc::kernels_for(frame_at(5, 2048), 5)[0][6], 85);
    EXPECT_EQ(dpc::kernels_for(frame_at(5, 256, 257), 5)[0][6], 85);
}

// Whatever the kernel, a grey surface must come out as the pixel's own colour would see it.
TEST(DefectKernels, RebuildAGreySurfaceUnderAnyWhiteBalance) {
    const double seen[] = {1, 256 / 400.0, 256 / 600.0, 1}; // green beside red, red, blue, green
    for (const std::uint16_t analog : {256, 700, 2048, 12000})
        for (const bool binned : {false, true})
            for (const auto first : {FE_FIRST_PIXEL_GR, FE_FIRST_PIXEL_R}) {
                sRawProcDPCStats stats = frame_at(100, analog);
                stats.whiteBalance = {400, 256, 256, 600};
                stats.binned = binned;
                stats.firstPixel = first;
                for (int colour = 0; const dpc::Kernel& kernel : dpc::kernels_for(stats, 5)) {
                    double sum = 0;
                    for (int tap = 0; tap < 24; ++tap) {
                        const int place = tap + (tap >= 12);
                        sum += kernel[tap] * seen[colour ^ (place % 5 & 1) ^ 2 * (place / 5 & 1)];
                    }
                    EXPECT_NEAR(sum / 256, seen[colour], 0.03) << analog << binned << colour;
                    ++colour;
                }
            }
}

struct DefectFilter : WithServices {
    template <typename Filter, typename Params>
    struct Parts {
        Parts() {
            out.AttachFilter(&outputs);
            filter.BindInput(0, &in);
            filter.BindOutput(CDPCVEMRA_OUTPUT_PIN_DPC_SETTINGS, &out);
            filter.BindBufferPool(CDPCVEMRA_BUFFPOOL_PARAMS, &outputs);
            filter.Start();
        }
        ~Parts() {
            filter.Stop();
            out.AttachFilter(nullptr);
        }
        Params answer(const sRawProcDPCStats& stats) {
            HeldBuffer input = HeldBuffer::From(&inputs, 10);
            *input.as<sRawProcDPCStats>() = stats;
            post_buffers(&in, sent, {input.get(), nullptr});
            pellumMsg message;
            EXPECT_EQ(out.Pend(&message, 10), 0);
            const HeldBuffer output(message.buffers()[0]);
            EXPECT_EQ(output->Payload(), sizeof(Params));
            return *output.as<Params>();
        }

        const std::size_t input_size = sizeof(sRawProcDPCStats), size = sizeof(Params),
                          alignment = 64;
        CBufferPoolStatic inputs{"Stats", nullptr, 1, 1, &input_size, &alignment};
        CBufferPoolStatic outputs{"DpcPool", nullptr, 1, 1, &size, &alignment};
        CPipe in{"In", nullptr, 1}, out{"Out", nullptr, 1};
        Filter filter{"DPC", nullptr, 60, 0};
        std::size_t sent = 0;
    };
    /// A deviation of sqrt(4 + level) at unit gain.
    static constexpr sSensorNoiseModel noise = {{0, 1 << 16, 2 << 16, 2 << 16}};
};

TEST_F(DefectFilter, ThresholdsFollowTheNoiseAndALongListSparesTheSettings) {
    serve([] {
        CSensorTuningParam tuning("Default", nullptr);
        CTuningParamService::instance->DefaultTuningParamRegister(&tuning);
        CNoiseModel::instance->SensorNoiseModelSet(0, 0, &noise, 0, false);
        Parts<CDPCVemraDorn, sRawProcDPCCreskParams> it;

        sRawProcDPCStats stats = frame_at(100);
        stats.frameCount = -2;
        auto params = it.answer(stats);
        const sRawProcDPCCreskSettings& settings = params.dpcSettings;
        EXPECT_EQ(params.frameCount, 0);
        EXPECT_EQ(settings.config.flags, 0x21578);
        EXPECT_THAT(settings.curves[1][3], Each(1536));
        EXPECT_EQ(settings.curves[2][1][0], 4 * 64 * 2);
        EXPECT_NEAR(settings.curves[5][2][16], 5 * 64 * std::sqrt(516), 1);
        EXPECT_NEAR(settings.lastCurve[0][4], 5 * 64 * (2 + std::sqrt(260)) / 2, 1);

        std::uint32_t defects[DPC_MAX_STATIC_DEFECTS], off = 0;
        std::iota(defects, std::end(defects), 1000);
        it.filter.StaticDefectsTableSet(defects, std::size(defects));
        params = it.answer(frame_at(0));
        EXPECT_THAT(params.staticList, ElementsAreArray(defects, 513));
        EXPECT_EQ(settings.count, 513);
        EXPECT_EQ(settings.config.flags, 0x2157E);
        EXPECT_THAT(settings.mode, Each(2));
        EXPECT_THAT(std::span(settings.curves[1][0] + 8, 2), ElementsAre(1536, 1664));
        EXPECT_EQ(settings.curves[1][0][32], 2560);
        EXPECT_EQ(settings.kernels[3][23], 32);

        it.filter.PropertyWrite(CDPCVemra::PROPERTY_CORRECTION_OFF, 7);
        it.filter.PropertyRead(CDPCVemra::PROPERTY_CORRECTION_OFF, &off);
        EXPECT_EQ(off, 1);
        EXPECT_EQ(it.answer(stats).dpcSettings.config.flags, 0x21540);
    });
}

TEST_F(DefectFilter, TheFirstGenerationInterpolatesAndTakesOverrides) {
    serve([] {
        Parts<CDPCVemra, sRawProcDPCParams> it;
        const sDPCKnobTable table = {2, {0, 200}, {10, 30}, {}};
        it.filter.Send(dpc_command::Lux2KnobTableSet, &table);
        it.filter.Send(dpc_command::SensorNoiseModelParamSet[0], noise);
        it.filter.DynThreshold1Override({{1, 2, 3}, 0b0100});
        it.filter.MaxEdgeOverride({0b0011, {9, 8, 7, 6}});

        auto params = it.answer(frame_at(100));
        const sRawProcDPCSettings& settings = params.dpcSettings;
        EXPECT_EQ(params.knob, 20);
        EXPECT_EQ(settings.control, 0xE38);
        EXPECT_NEAR(settings.thresholds[0][3][0], 512, 1);
        EXPECT_NEAR(settings.thresholds[2][3][0], 640, 1);
        EXPECT_THAT(settings.thresholds[1][1], Each(1536));
        EXPECT_THAT(settings.thresholds[1][2], ElementsAre(1, 2, 3, 1536, 1536));
        EXPECT_THAT(settings.maxima[1], ElementsAre(9, 8, 0, 0));
        EXPECT_THAT(settings.kernels, ElementsAreArray(dpc::OldKernelPair{.gain_cap = 0}.sharp));

        it.filter.CtrlValueOverride(0x55, true);
        params = it.answer(frame_at(100, 4096));
        EXPECT_EQ(settings.control, 0x55);
        EXPECT_THAT(settings.kernels, ElementsAreArray(dpc::OldKernelPair{.gain_cap = 0}.soft));
    });
}

} // namespace
} // namespace camera::test
