#include "camera/IspEngine/driver/Fiske/CISPVisionResDrvFiske.h"

#include "arch/saturate.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/vision.h"

void CISPVisionResDrvFiske::Enable(bool on) { set(regs_, isp::vision::resizer::bypass(!on)); }

void CISPVisionResDrvFiske::SetResMode(_eVisionResMode x, _eVisionResMode y) {
    set(regs_, isp::vision::resizer::enlarges_x(x & 1), isp::vision::resizer::enlarges_y(y & 1));
}

void CISPVisionResDrvFiske::SetSrcSize(std::uint32_t width, std::uint16_t height) {
    set(regs_, isp::vision::resizer::source_size(width, height));
}

void CISPVisionResDrvFiske::SetupRes(float initXin, float initYin, float width, float height,
                                     std::uint32_t outWidth, std::uint32_t outHeight) {
    const float reSizeStepX = width / float(outWidth), reSizeStepY = height / float(outHeight);
    PELLUM_CHECK(ASSERT, initXin < RES_SIZE_MAXIMUM);
    PELLUM_CHECK(ASSERT, initYin < RES_SIZE_MAXIMUM);
    PELLUM_CHECK(ASSERT, reSizeStepX < RES_STEP_MAXIMUM);
    PELLUM_CHECK(ASSERT, reSizeStepY < RES_STEP_MAXIMUM);
    const auto fixed = [](float value, float unit) {
        return arch::saturate<std::uint32_t>(value * unit + 0.5f);
    };
    SetupRes(fixed(initXin, 8), fixed(initYin, 8), fixed(reSizeStepX, 65536),
             fixed(reSizeStepY, 65536), fixed(1 / reSizeStepX, 65536),
             fixed(1 / reSizeStepY, 65536), outWidth, outHeight);
}

void CISPVisionResDrvFiske::SetupRes(std::uint32_t initX, std::uint32_t initY, std::uint32_t stepX,
                                     std::uint32_t stepY, std::uint32_t invStepX,
                                     std::uint32_t invStepY, std::uint32_t outWidth,
                                     std::uint32_t outHeight) {
    using namespace isp::vision::resizer;
    set(regs_, whole(output_size(outWidth, outHeight)), whole(start_x(initX)),
        whole(start_y(initY)), whole(step_x(stepX)), whole(step_y(stepY)),
        whole(inverse_step_x(invStepX)), whole(inverse_step_y(invStepY)));
    PELLUM_MESSAGE(debugLevel_, "%d %d %d %d %d %d %d %d", initX, initY, stepX, stepY, invStepX,
                   invStepY, outWidth, outHeight);
}
