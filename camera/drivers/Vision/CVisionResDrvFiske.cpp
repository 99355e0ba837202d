/*
 * Programs a resizer stage by writing fields into the register block at baseAddr_. Callers that
 * think in pixels use the float SetupRes, which checks its ranges, converts to fixed point and
 * hands over to the integer overload; that one writes the geometry as given. Bypass, enlarging
 * directions and source size are separate writes, so a full setup takes several calls, and a new
 * source size doesn't recompute the steps.
 */
#include "camera/drivers/Vision/CVisionResDrvFiske.h"

#include "arch/saturate.h"
#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/drivers/RegisterBlock.h"
#include "pellum/check.h"

namespace resizer = isp::vision::resizer;

void CVisionResDrvFiske::Enable(bool on) { set(RegisterBlock(baseAddr_), resizer::bypass(!on)); }

void CVisionResDrvFiske::SetResMode(bool x, bool y) {
    set(RegisterBlock(baseAddr_), resizer::enlarges_x(x), resizer::enlarges_y(y));
}

void CVisionResDrvFiske::SetSrcSize(std::uint32_t width, std::uint32_t height) {
    set(RegisterBlock(baseAddr_), resizer::source_size(width, height));
}

// The step is how many source pixels one output pixel advances: 1920 pixels into 640 give 3,
// written as 196608, with the inverse 65536 / 3 rounded to 21845. A start of 10.25 becomes 82
// eighths.
void CVisionResDrvFiske::SetupRes(float initXin, float initYin, float inW, float inH,
                                  std::uint32_t outW, std::uint32_t outH) {
    const float reSizeStepX = inW / static_cast<float>(outW);
    const float reSizeStepY = inH / static_cast<float>(outH);
    PELLUM_CHECK(PRE, initXin < RES_SIZE_MAXIMUM);
    PELLUM_CHECK(PRE, initYin < RES_SIZE_MAXIMUM);
    // An output size of zero ends here too: the division gives infinity or NaN, and neither is
    // less than the limit.
    PELLUM_CHECK(PRE, reSizeStepX < RES_STEP_MAXIMUM);
    PELLUM_CHECK(PRE, reSizeStepY < RES_STEP_MAXIMUM);
    const auto rounded = [](float value) { return arch::saturate<std::uint32_t>(value + 0.5f); };
    SetupRes(rounded(initXin * 8), rounded(initYin * 8), rounded(reSizeStepX * 65536),
             rounded(reSizeStepY * 65536), rounded(65536 / reSizeStepX),
             rounded(65536 / reSizeStepY), outW, outH);
}

void CVisionResDrvFiske::SetupRes(std::uint32_t initX, std::uint32_t initY, std::uint32_t stepX,
                                  std::uint32_t stepY, std::uint32_t invStepX,
                                  std::uint32_t invStepY, std::uint32_t outW, std::uint32_t outH) {
    set(RegisterBlock(baseAddr_), resizer::output_size(outW, outH), resizer::start_x(initX),
        resizer::start_y(initY), resizer::step_x(stepX), resizer::step_y(stepY),
        resizer::inverse_step_x(invStepX), resizer::inverse_step_y(invStepY));
}
