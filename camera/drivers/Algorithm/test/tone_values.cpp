// Prints results of the cores of shading and tone: both processors must agree on them, and
// tone_judge.py checks the tables among them.

#include "camera/drivers/Algorithm/3A/test/bare.h"
#include "camera/drivers/Algorithm/LTM/LTM51/CLTMCoreLTM51.h"
#include "camera/drivers/Algorithm/LTM/test/scenes.h"
#include "camera/drivers/Algorithm/LensShading/Shader.h"
#include "camera/drivers/Algorithm/LensShading/test/grids.h"
#include "camera/drivers/Algorithm/ToneCurve/CToneCurveDrv.h"

#include <cstdio>

namespace {

using aaa::test::Digest;

void print(const char* name, const auto* values, std::size_t count, std::size_t step = 1) {
    std::printf("%s", name);
    for (std::size_t i = 0; i < count; i += step)
        std::printf(" %d", int{values[i]});
    std::printf("\n");
}

void add_all(Digest& digest, const auto& values) {
    for (const auto value : values)
        digest.add(value);
}

void shading() {
    using namespace shading_test;
    static lsc::Shader shader;
    static sLensShadingMeta record;
    shader.SetCalibration(*calibration(9, 7));
    record.state.strength = LSC_FULL_STRENGTH;
    for (const auto& [name, crop] :
         {std::pair{"whole_grid", whole_sensor()}, {"zoomed_grid", zoomed()}}) {
        shader.SetCrop(crop);
        shader.Make(record, lsc::Shader::Light::now);
        const sLensShadingLayout& layout = record.profile.layout;
        print("intervals", std::array{layout.intervalX, layout.intervalY}.data(), 2);
        print(name, record.profile.gains[LS_PLANE_R], layout.nodes());
    }
    shader.SetCrop(whole_sensor());
    shader.als.ProfileSet(*profiles());
    shader.als.SetEnable(true, CISP_ALS_METHOD_PROFILES);
    record.state.als2 = {{2}, {}, CISP_ALS_METHOD_PROFILES};
    shader.Make(record, lsc::Shader::Light::recorded);
    print("lamp_grid", record.profile.gains[LS_PLANE_R], record.profile.layout.nodes());

    Digest digest;
    record.state.alsOn = 1;
    record.state.als2.method = CISP_ALS_METHOD_POLYNOMIALS;
    for (sLSCState& state = record.state; state.strength > 16;
         state.strength -= 16, state.cct += 600) {
        shader.SetMode(eLSMode{state.strength / 16 % 2});
        shader.Make(record, lsc::Shader::Light::now);
        add_all(digest, record.profile.gains[LS_PLANE_R]);
    }
    std::printf("shading_digest %u\n", digest.value());
}

void local_tones() {
    static CLTMCoreLTM51 core;
    static ltm_test::Gathered seen;
    static sLTMMetaDataBuffer out;
    static sImageMetaData frame;
    core.Init(1920, 1080, eLTMMode{4});
    Digest digest;
    for (int n = 0; n < 16; ++n) {
        frame.exposureRatio = 0.8f + 0.5f * float(n);
        frame.sceneBrightness = float(5 + 9 * n * n);
        frame.filterStrength = n > 0 ? 0.5f : 0;
        frame.genRGBToneCurve = n % 2;
        frame.hlg = n % 4 == 3;
        frame.rgbToneCurveState = n < 15 ? RGB_TONE_CURVE_RUNNING : RGB_TONE_CURVE_DEFAULT;
        seen.Of(ltm_test::room, frame.exposureRatio);
        core.Process(frame, {}, seen.statistics(), out);
        add_all(digest, out.luts), add_all(digest, out.ltmGlobalLUT),
            add_all(digest, out.rgbToneCurve);
    }
    std::printf("ltm_digest %u\n", digest.value());
    print("hlg", out.rgbToneCurve.data(), out.rgbToneCurve.size(), 4);
    const auto matrix = ltm::ccmWithNewWhitePoint(
        {1.7f, -0.5f, -0.2f, -0.3f, 1.6f, -0.3f, 0.05f, -0.75f, 1.7f}, 1.2f, 0.85f);
    print("white_point", matrix.data(), matrix.size());
}

void tone_curve() {
    static CToneCurveDrv generator;
    static sRGBHistStats stats;
    static sToneCurveMetaData record;
    Digest digest;
    for (std::uint32_t n = 0; n < 60; ++n) {
        for (auto& bins : stats.bins)
            for (std::uint32_t k = 0; k < 256; ++k)
                bins[k] = k >= n && k < 256 - 2 * n ? 1000 + k * n % 777 : 0;
        generator.BuildHistogram(stats, HIST_SEL_SRC_LUMA);
        generator.Process(std::uint16_t(10 + n * n * 9), std::uint16_t(256 + 31 * n));
        generator.GetMetaData(record);
        add_all(digest, record.curve);
    }
    std::printf("tone_curve_digest %u\n", digest.value());
}

} // namespace

int main() {
    shading();
    local_tones();
    tone_curve();
    return 0;
}
