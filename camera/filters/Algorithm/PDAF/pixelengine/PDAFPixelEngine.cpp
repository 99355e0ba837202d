/*
 * Sorts the planes of an input mode into FPC and AFE pairs, resets the context's output and runs
 * the steps that fill it. The three entry points share begin() and, but for a shift map,
 * RunKernel(). There only accumulate() and correlate() get the rows of the planes; the later steps
 * work from the context alone. The context has to be set up beforehand, with SetupBuffers() run on
 * it where it lies.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/PDAFPixelEngine.h"

#include "camera/filters/Algorithm/PDAF/pixelengine/steps.h"
#include "pellum/check.h"

#include <algorithm>

namespace PDAF::PixelEngine {
namespace {

using Plane = const std::uint8_t*;

Output& begin(Context* pContext) {
    PELLUM_CHECK(ASSERT, pContext != nullptr);
    PELLUM_CHECK(ASSERT, pContext->geometry.tile.countX * pContext->geometry.tile.countY <= NTILES);
    // What other tiles have told of the flare stays: these few can't judge it alone.
    const Output::Flare& told = pContext->output.flare;
    // A copy is needed, because told refers into the output that is cleared below. Its count is
    // capped at NTILES before it says how many values to copy.
    Output::Flare known = {};
    known.count = std::min<std::uint16_t>(told.count, NTILES);
    std::copy_n(told.values, known.count, known.values);
    pContext->output = {};
    pContext->output.flare = known;
    pContext->output.lensPosition = pContext->lensPosition;
    return pContext->output;
}

void RunKernel(const Plane (&fpc)[2], const Plane (&afe)[2], Context& context) {
    PELLUM_CHECK_TEXT(ASSERT, "false", context.engineImpl <= 1);
    const Decoder& decoder = context.engineImpl == 1 ? vector_decoder : plain_decoder;
    const Rows rows(context, fpc, afe);
    // The packed bins lie in the same memory as the profile buffers, so this has to be finished
    // before the correlation starts.
    accumulate(rows, decoder, context);
    if (context.params.correlationEnabled != 0) correlate(rows, decoder, context);
    evaluate_bins(context);
    grade(context);
    weigh(context);
}

} // namespace

void SetupBuffers(Context* pContext) {
    std::uint32_t profile = 0, upsampled = 0;
    // Rounds up to 8 samples of two bytes: 265 samples become 272 and take 544 bytes. Every size
    // is thus a multiple of 16, which keeps all buffers aligned once the first one is.
    const auto bytes = [](std::uint32_t samples) { return (samples + 7) / 8 * 8 * 2; };
    for (const Geometry::Correlation& corr : pContext->geometry.corr) {
        if (corr.profileSize > 0) profile = std::max(profile, bytes(corr.profileSize + 264));
        if (corr.upsampledSize > 0)
            upsampled =
                std::max(upsampled, bytes(corr.upsampledSize + 4 * corr.profileUpsampling + 256));
    }
    // Vectors like them aligned.
    auto offset =
        static_cast<std::uint32_t>(16 - reinterpret_cast<std::uintptr_t>(pContext->mem) % 16);
    // Three buffers of the profile size come first, then two of the upsampled one. The offsets
    // depend on the address of mem, so a context copied to another alignment has to be laid out
    // again.
    for (int i = 0; i < 5; ++i) {
        const std::uint32_t size = i < 3 ? profile : upsampled;
        pContext->buffers[i] = size == 0 ? BufferDescr{} : BufferDescr{offset, size, size};
        offset += size;
    }
    PELLUM_CHECK(ASSERT, offset <= sizeof(pContext->mem));
}

void Process_x1(Plane pIn0, Context* pContext) {
    PELLUM_CHECK(ASSERT, pIn0 != nullptr);
    begin(pContext);
    if (pContext->inputMode == SHIFTMAP) {
        if (pContext->params.shiftMap.enabled == 0) return;
        evaluate_shift_map(pIn0, *pContext);
        return weigh(*pContext);
    }
    PELLUM_CHECK_TEXT(ASSERT, "false", pContext->inputMode == AFE);
    RunKernel({nullptr, nullptr}, {pIn0, nullptr}, *pContext);
}

void Process_x2(Plane pIn0, Plane pIn1, Context* pContext) {
    PELLUM_CHECK(ASSERT, pIn0 != nullptr);
    PELLUM_CHECK(ASSERT, pIn1 != nullptr);
    begin(pContext);
    if (pContext->inputMode == FPC_AFE)
        return RunKernel({pIn0, nullptr}, {pIn1, nullptr}, *pContext);
    PELLUM_CHECK_TEXT(ASSERT, "false", pContext->inputMode == AFE_DUAL);
    RunKernel({nullptr, nullptr}, {pIn0, pIn1}, *pContext);
}

void Process_x4(Plane pIn0, Plane pIn1, Plane pIn2, Plane pIn3, Context* pContext) {
    PELLUM_CHECK(ASSERT, pIn0 != nullptr);
    PELLUM_CHECK(ASSERT, pIn1 != nullptr);
    PELLUM_CHECK(ASSERT, pIn2 != nullptr);
    PELLUM_CHECK(ASSERT, pIn3 != nullptr);
    begin(pContext);
    PELLUM_CHECK_TEXT(ASSERT, "false", pContext->inputMode == FPC_AFE_DUAL);
    RunKernel({pIn0, pIn2}, {pIn1, pIn3}, *pContext);
}

} // namespace PDAF::PixelEngine
