/*
 * Runs a gated recurrent unit over a picture, with one set of weights for all its cells. start()
 * checks that the gates fit each other and the scratch memory, then lays four state matrices out
 * in that memory; process() relies on this layout and on the weights staying in place. Each step
 * reads the same input and the state of the step before, blends a new state and copies it to that
 * step's output. Activate() computes what goes into the function of each gate.
 */
#include "camera/filters/DCN/modules/fd/recurrent_stage.h"

#include "camera/filters/DCN/modules/fd/matrices.h"
#include "camera/filters/DCN/modules/fd/refuse.h"
#include "camera/numerics/exponential.h"

#include <cstring>

namespace {

bool is_same_size(const FwDetectorBuffer& a, const FwDetectorBuffer& b) {
    return a.height == b.height && a.width == b.width;
}

// Widened before the product, so that large sizes don't overflow 32 bits.
std::size_t count_of(const FwDetectorBuffer& it) { return std::size_t{it.height} * it.width; }
// Ignores rowBytes, so it suits packed matrices only.
float* values_of(const FwDetectorBuffer& it) { return static_cast<float*>(it.data); }

} // namespace

bool FwDetectorGru::start(const FwDetectorGruConfigInternal& cfg, const Gate (&gates)[gate_count],
                          const FwDetectorBuffer& scratch) {
    for (const Gate& it : gates)
        if (!is_same_size(it.W, gates[0].W) || !is_same_size(it.U, gates[0].U) ||
            it.W.width != it.U.width)
            return fwDetectorRefuse("%s\n", "Weight sizes mismatch!");
    for (const Gate& it : gates)
        if (!is_same_size(it.b, gates[0].b))
            return fwDetectorRefuse("%s\n", "Bias sizes mismatch!");
    const std::uint32_t inputs = gates[0].W.height, hidden = gates[0].W.width;
    // Usually the states decide: 8 by 8 cells with 32 hidden values take 64 * 32 * 16 = 32768
    // bytes, for four matrices of floats.
    const std::uint32_t needed = minScratchBufferBytes(cfg.imgHeight, cfg.imgWidth, inputs, hidden);
    if (scratch.Size() < needed)
        return fwDetectorRefuse("GRU scratch buffer too small (%d < %d)!\n",
                                static_cast<int>(scratch.Size()), static_cast<int>(needed));

    // Members change from here on, so a refused start leaves the earlier setup as it was.
    m_numInputChannels = inputs;
    m_imgWidth = cfg.imgWidth, m_imgHeight = cfg.imgHeight, numSteps = cfg.numSteps;
    auto* next = static_cast<float*>(scratch.data);
    for (FwDetectorBuffer* const state : {&h_, &r_, &z_, &c_}) {
        *state = FwDetectorBuffer::Floats(next, cfg.imgWidth * cfg.imgHeight, hidden);
        next += count_of(*state);
    }
    for (int gate = 0; gate < gate_count; ++gate)
        gates_[gate] = gates[gate];
    return true;
}

/// Before the gate's function. Without a state only the input counts.
void FwDetectorGru::Activate(GateIndex index, const FwDetectorBuffer& input,
                             const FwDetectorBuffer* state, const FwDetectorBuffer& out) const {
    const Gate& gate = gates_[index];
    // The input is viewed below as one row per cell, which holds only while the picture's rows
    // follow each other directly.
    PELLUM_CHECK_TEXT(ASSERT, "Input buffer must not have paddings after each row!",
                      input.rowBytes == sizeof(float) * input.width);
    // The bias goes in first, as both products are added to what `out` holds.
    for (std::uint32_t cell = 0; cell < out.height; ++cell)
        std::memcpy(out.Row<float>(cell), gate.b.data, out.rowBytes);
    fwDetectorMatrixGemmA1B1(
        gate.W, FwDetectorBuffer::Floats(values_of(input), out.height, m_numInputChannels), out);
    if (state != nullptr) fwDetectorMatrixGemmA1B1(gate.U, *state, out);
}

bool FwDetectorGru::process(const FwDetectorBuffer& input, const FwDetectorBuffer* outputs) {
    using numerics::Four, numerics::logistic, numerics::hyperbolic_tangent;
    if (input.width != m_imgWidth * m_numInputChannels || input.height != m_imgHeight)
        return fwDetectorRefuse("%s\n", "Incorrect input size!");
    float *const h = values_of(h_), *const r = values_of(r_), *const z = values_of(z_),
                 *const c = values_of(c_);
    const std::size_t count = count_of(h_);
    // The blend of the first step reads h, too, and it still holds the last call's state.
    std::memset(h, 0, count * sizeof(float));

    for (std::uint32_t step = 0; step < numSteps; ++step) {
        const FwDetectorBuffer& output = outputs[step];
        // Checked step by step, so the outputs of earlier steps are already written when a later
        // one is refused.
        if (output.width != m_imgWidth * h_.width || output.height != m_imgHeight)
            return fwDetectorRefuse("%s\n", "Incorrect output size!");
        // The first step has nothing to reset.
        const bool hasState = step != 0;
        if (hasState) {
            Activate(reset, input, &h_, r_);
            // r becomes the part of the state that the gate lets through, for the candidate to
            // read. h itself has to stay whole for the blend.
            numerics::by_fours(
                count, r, [](Four gate, Four state) { return logistic(gate) * state; }, r, h);
        }
        Activate(update, input, hasState ? &h_ : nullptr, z_);
        Activate(candidate, input, hasState ? &r_ : nullptr, c_);
        numerics::by_fours(
            count, h,
            [](Four state, Four gate, Four next) {
                // For z = 0 half is kept: a state of 0.5 and a large next give 0.5 * 0.5 + 0.5 * 1
                // = 0.75.
                const Four kept = logistic(gate);
                return kept * state + (1.0f - kept) * hyperbolic_tangent(next);
            },
            h, z, c);

        const std::size_t row = std::size_t{m_imgWidth} * h_.width;
        for (std::uint32_t y = 0; y < m_imgHeight; ++y)
            std::memcpy(output.Row<float>(y), h + y * row, row * sizeof(float));
    }
    return true;
}
