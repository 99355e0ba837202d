/*
 * Supplies what the base class leaves to the image and the board. The constructor looks up the
 * channels "IO" and "IO_T2H" by name, so they have to exist before it runs. The overrides then
 * give the base a controller for a codec and switch the pipe's clocks.
 */
#include "encoder/target/CFlowController.h"

#include "arch/mmio.h"
#include "encoder/avc/CAVCController.h"
#include "encoder/hevc/CHEVCController.h"
#include "encoder/print.h"
#include "pellum/link/CEnvironment.h"

CFlowController::CFlowController(const char* name, CObject* parent, int taskPriority)
    : CFlowControllerBase(name, parent, taskPriority, Named("IO"), Named("IO_T2H")) {
    PatienceSet({.timeout = 5000, .waits = 500});
    Begin(0x30000);
}

CFlowController::Channel CFlowController::Named(const char* name) {
    return {CEnvironment::ChannelManagerGet(name), CEnvironment::ChannelIndexGet(name)};
}

// An unknown codec gives nullptr and allocates nothing.
CMIRELControllerBase* CFlowController::ControllerCreate(const char* name, int taskPriority,
                                                        std::uint32_t codec) {
    constexpr std::size_t stackSize = 0x3000;
    if (codec == MIREL_CODEC_AVC) return new CAVCController(name, this, taskPriority, stackSize);
    if (codec == MIREL_CODEC_HEVC) return new CHEVCController(name, this, taskPriority, stackSize);
    return nullptr;
}

// Writes nothing if gating is disabled or the pipe is already in the wanted state, which
// bClockGated remembers. The registers are written in another order for gating than for opening.
void CFlowController::SetPipeClockGating(std::uint32_t regAddr, bool gate) {
    constexpr std::uint32_t gating[] = {16, 24, 0, 8}, opening[] = {0, 8, 16, 24};
    if (!bClockGatingEnable || gate == bClockGated) return;
    const std::uint32_t value = gate ? 0x304 : 0x3FF;
    for (const std::uint32_t offset : gate ? gating : opening)
        arch::write32(std::uintptr_t{regAddr} + offset, value);
    encoderDebug("CFlowController::SetPipeClockGating 0x%X\n", value);
    bClockGated = gate;
}
