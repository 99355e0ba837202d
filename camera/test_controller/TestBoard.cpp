/*
 * Powers a camera board up or down for a test command, or prints what it consists of. All paths
 * share the one configurator instance: powering up leaves an existing one alone, and printing is
 * skipped without one. Powering down answers with the heap space still allocated after the
 * deletion, the other commands with the configurator's count.
 */
#include "camera/test_controller/TestBoard.h"

#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "pellum/make.h"
#include "pellum/memory/heap.h"
#include "pellum/objects/CLogger.h"

namespace camera {

namespace {

constexpr unsigned int register_images = 42;

void power_on(CObject& controller) {
    if (CSystemConfigurator::Instance() != nullptr) return;
    char name[CObject::nameSize];
    auto* const pSysConfigurator = pellum::create<CSystemConfiguratorFiske>(
        "pSysConfigurator != 0", controller.NameAppend(name, "SysConfigurator"), &controller,
        false);
    pSysConfigurator->CreateISPEngine(register_images);
    if (CPowerSupply::Instance() != nullptr) CPowerSupply::Instance()->WaitHWReady();
}

void show(CSystemConfigurator& board) {
    board.Info(CLogger::Print);
    // Goes from the last child to the first, and child 0 always ends its line. Of six children, 5
    // and 4 share a line and 3 to 0 the next.
    for (int child = board.ChildTot(); child-- > 0;)
        CLogger::Print("%s%s", board.Child(child)->NameGet(), child % 4 == 0 ? "\n" : ", ");
    board.GpioInfo();
}

} // namespace

std::uint32_t run_board_command(const TestCommand& command, CObject& controller) {
    if (command.opcode == TestOpcode::power_off) {
        delete CSystemConfigurator::Instance();
        return static_cast<std::uint32_t>(heap_space_allocated());
    }
    if (command.opcode == TestOpcode::power_on)
        power_on(controller);
    else if (CSystemConfigurator::Instance() != nullptr)
        show(*CSystemConfigurator::Instance());
    return static_cast<std::uint32_t>(CSystemConfigurator::totVCs);
}

} // namespace camera
