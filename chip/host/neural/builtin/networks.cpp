/*
 * Turns the hand-written network descriptions into programs of a fixed size. A table ties each
 * slot to the function that describes its steps and to the room it has. procedure_of gives the
 * bare steps of one procedure. program_of collects all procedures of a slot, pads them with idle
 * steps and fills up the kernel, or returns nothing when one of them is too large.
 */
#include "chip/host/neural/builtin/networks.h"

#include <algorithm>

namespace chip::builtin {

namespace {

struct Budget {
    eNexoNet slot;
    Procedure (*describe)(std::uint32_t objects);
    std::uint32_t procedures;
    std::uint32_t tds, more_tds; ///< of procedure 0, and how many each has more than the one before
    std::uint32_t kernel_bytes;
};
constexpr Budget budgets[] = {
    {NEXO_NET_Z415_FD2D, face_detector, 1, 76, 0, 517'136},
    {NEXO_NET_Z415_AD, attention_network, 1, 31, 0, 423'056},
    {NEXO_NET_Z415_LO, landmark_network, 1, 21, 0, 1'175'568},
    {NEXO_NET_AICAM_SSD, scene_detector, 1, 52, 0, 380'772},
    {NEXO_NET_KESTO_TRK_EXEMPLAR, template_network, 9, 12, 0, 565'712},
    {NEXO_NET_KESTO_TRK_XCORR, correlation_network, 9, 9, 1, 565'712},
    {NEXO_NET_KESTO_ATTR, attribute_network, 10, 44, 0, 679'688},
    {NEXO_NET_Z415_OD, obstruction_network, 1, 19, 0, 1'265'696},
};

const Budget& budget_of(std::uint32_t slot) {
    return *std::ranges::find(budgets, slot, &Budget::slot);
}

/// The camera gives the four networks of its scene analysis one scratch buffer: the correlation's.
std::uint32_t shared_scratch() {
    std::uint32_t size = 0;
    // The last procedure of each slot stands for the slot, as it handles the most objects.
    for (const eNexoNet slot : {NEXO_NET_AICAM_SSD, NEXO_NET_KESTO_TRK_EXEMPLAR,
                                NEXO_NET_KESTO_TRK_XCORR, NEXO_NET_KESTO_ATTR})
        size = std::max(size, procedure_of(slot, budget_of(slot).procedures - 1).scratch);
    return size;
}

} // namespace

// Procedures count from 0 and objects from 1, so number 8 is described for nine objects.
Procedure procedure_of(std::uint32_t slot, std::uint32_t number) {
    return budget_of(slot).describe(number + 1);
}

std::optional<NeuralProgram> program_of(std::uint32_t slot) {
    const Budget& budget = budget_of(slot);
    std::vector<Procedure> procedures;
    for (std::uint32_t number = 0; number < budget.procedures; ++number) {
        std::vector<Step>& steps = procedures.emplace_back(procedure_of(slot, number)).steps;
        // Procedure 8 of the correlation gets 9 + 8 * 1 = 17 TDs.
        const std::uint32_t tds = budget.tds + number * budget.more_tds;
        // This must come before the resize, which would otherwise cut off real steps.
        if (steps.size() > tds) return std::nullopt;
        steps.resize(tds);
    }
    if (slot == NEXO_NET_KESTO_TRK_XCORR) procedures[0].scratch = shared_scratch();

    NeuralProgram program = write_procedures(procedures, {.operation_alignment = 16 << 10});
    if (program.kernel.size() > budget.kernel_bytes) return std::nullopt;
    program.kernel.resize(budget.kernel_bytes);
    return program;
}

} // namespace chip::builtin
