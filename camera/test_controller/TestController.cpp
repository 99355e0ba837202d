#include "camera/test_controller/TestController.h"
#include "camera/application.h"
#include "pellum/objects/CRoot.h"

#include "arch/mmio.h"
#include "arch/processor.h"
#include "camera/test_controller/TestBoard.h"
#include "pellum/check.h"
#include "pellum/hardware/CTimerManager.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTaskPool.h"

#include <algorithm>
#include <new>

namespace camera {

namespace {

constexpr int task_priority = 56;
constexpr std::size_t task_stack = 2048;

/// In a task whose stack lies in the host's memory: only there is room for so much.
void shut_down() {
    constexpr std::size_t more_than_the_image = 17 << 20;
    auto* const stack = new (std::nothrow) std::byte[more_than_the_image];
    PELLUM_CHECK(ASSERT, stack != 0);
    CTaskPool::Instance()->SpawnPrivate(
        "GOODBYE", 1, stack, 16384, [] { CEnvironment::instance->Shutdown(); }, nullptr, true);
}

void read_nothing(unsigned long, void*) { arch::read32(0x10); }

} // namespace

CObject* create_controller() {
    return new (std::nothrow) TestController(
        "ISP", CRoot::Instance(), CEnvironment::ChannelManagerGet("IO"),
        CEnvironment::ChannelIndexGet("IO"), CEnvironment::ChannelManagerGet("IO_T2H"),
        CEnvironment::ChannelIndexGet("IO_T2H"));
}

TestController::TestController(const char* name, CObject* parent, CChannelManager* io,
                               std::size_t ioIndex, CChannelManager* toHost,
                               std::size_t toHostIndex)
    : CController(name, parent, task_priority, false, io, ioIndex, nullptr, 0),
      services_(this, task_priority, toHost, toHostIndex) {
    Spawn(task_stack, {}, true);
}

int TestController::CmdProcessor(void* message, std::uint32_t insize, std::uint32_t* outsize) {
    ++count_;
    const bool is_command = insize >= sizeof(TestCommand) && *outsize >= sizeof(TestCommand);
    *outsize =
        is_command ? Run(*static_cast<TestCommand*>(message), std::min(insize, *outsize)) : insize;
    return 0;
}

std::uint32_t TestController::Run(TestCommand& command, std::uint32_t size) {
    const std::uint32_t value = command.value;
    auto* const bytes = reinterpret_cast<std::byte*>(&command);
    switch (command.opcode) {
    case TestOpcode::count:
        command.value = count_;
        return sizeof(command);
    case TestOpcode::reverse:
        std::reverse(bytes + sizeof(command.opcode), bytes + size);
        return size;
    case TestOpcode::suspend: {
        const double kept = value * 1.5; // in a register that sleep must not change
        services_.BeforeSleep();
        CEnvironment::instance->Suspend();
        services_.AfterSleep();
        command.value = static_cast<std::uint32_t>(kept * 2);
        return sizeof(command);
    }
    case TestOpcode::shut_down:
        shut_down();
        return 0;
    case TestOpcode::power_on:
    case TestOpcode::show_board:
    case TestOpcode::power_off:
        command.value = run_board_command(command, *this);
        return sizeof(command);
    case TestOpcode::fault:
        read_nothing(0, nullptr);
        return 0;
    case TestOpcode::late_fault:
        CEnvironment::instance->GpTimer(0)->Start(1'000'000, 1, read_nothing, nullptr);
        return 0;
    case TestOpcode::fill_log:
        for (std::uint32_t line = 1; line <= value; ++line)
            CLogger::Print("line %u of %u\n", line, value);
        return sizeof(command);
    case TestOpcode::cadence:
        command.value = static_cast<std::uint32_t>(
            CEnvironment::ChannelManagerGet("IO")->DoorBellCadenceSet(value));
        return sizeof(command);
    case TestOpcode::lending:
        return lending_.Run({bytes, size});
    case TestOpcode::networks:
        return networks_.Run({bytes, size});
    case TestOpcode::dump:
        dump_.Write(value);
        return sizeof(command);
    default:
        services_.Run(command); // unknown ones come back as they are
        return sizeof(command);
    }
}

} // namespace camera
