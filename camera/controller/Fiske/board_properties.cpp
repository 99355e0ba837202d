// The properties of the board, and of the tools for debugging.

#include "camera/common/EventLogger.h"
#include "camera/common/TaskProfiler.h"
#include "camera/common/services/CPowerControlService.h"
#include "camera/controller/Fiske/property_access.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/system/tunables/TunableManager.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

namespace camera::property {

namespace {

constexpr std::uint32_t slowest_clock = 300, fastest_clock = 533; // MHz

int default_clock_set(Access& it, CSystemConfigurator& board) {
    const std::uint32_t level = it.bits(0, 8), MHz = it.value >> 8;
    if (MHz != 0 ? MHz < slowest_clock || MHz > fastest_clock : level > ISP_CLOCK_VNOM)
        return it.Refuse("the pipeline has no such clock");
    board.DefaultISPClkControlSet(eISPClock{level}, MHz);
    return 0;
}

/// At either end of its range the clock has no room to move.
int clock_dither_set(Access& it, CSystemConfigurator& board) {
    constexpr std::uint32_t periods[] = {0, 4000, 8000, 16000}; // µs
    if (std::ranges::count(periods, it.value) == 0) return it.Refuse("no such period of dither");
    const std::uint32_t MHz = board.DefaultISPClkInMHzGet(), was = board.FreqDitherModeGet();
    if (MHz <= slowest_clock || MHz >= fastest_clock || was == it.value) {
        PELLUM_MESSAGE(it.controller.DbgLevelGet(),
                       "Should not change current dither mode=0x%x with mode=0x%x, freqInMHz=%d\n",
                       was, it.value, MHz);
        return 0;
    }
    board.FreqDitherModeSet(static_cast<std::uint16_t>(it.value));
    board.DefaultISPClkControlSet(board.DefaultISPClkControlGet(), MHz);
    PELLUM_MESSAGE(it.controller.DbgLevelGet(),
                   "Set ISP Clock dither mode=0x%x, original mode=0x%x, freqInMHz=%d\n", it.value,
                   was, MHz);
    return 0;
}

void power_service_enable(Access& it) {
    const CDSControllerBase& controller = it.controller;
    if (CPowerControlService* const service = CPowerControlService::instance) {
        PELLUM_MESSAGE(controller.DbgLevelGet(), "[%s] set PowerService to %d\n",
                       controller.NameGet(), it.value);
        service->PowerServiceEnable(it.bits(0, 8) != 0);
    } else {
        PELLUM_MESSAGE(controller.DbgLevelGet(), "[%s] PowerService is not available\n",
                       controller.NameGet());
    }
    EventLogger::ReportAll();
}

} // namespace

int board_setting(Access& it) {
    CSystemConfigurator& board = *it.controller.pSysConfigurator;
    switch (it.id) {
    case 0x0002:
        board.SysConfigGet()->multiCamEnable = it.bits(16, 4) != 0;
        board.SysConfigGet()->multiCamMask = it.bits(0, 4);
        PELLUM_TRACE(board.DbgLevelGet(), " multiCamMask=%#x", it.bits(0, 4));
        return 0;
    case 0x0003:
        board.StaticTunablesCheck();
        return 0;
    case 0x000D:
        return default_clock_set(it, board);
    case 0x000E:
        if (it.value >= ISP_CAMERA_CHANNEL_TOT) return it.Refuse("no such channel");
        board.StatsMasterSet(static_cast<int>(it.value));
        return 0;
    case 0x000F:
        board.IrRgbStereoDepthSet(it.value);
        return 0;
    case 0x0010:
        return clock_dither_set(it, board);
    default:
        power_service_enable(it);
        return 0;
    }
}

int bus_setting(Access& it) {
    constexpr std::uint32_t speed = 0x0505, debug_guard = 0xCA1B;
    CSMBusController* const bus = it.controller.BusGet(it.channel.id);
    if (bus == nullptr) return -1;
    if (it.id == speed)
        bus->SetOutputClockFrequency(it.value);
    else
        bus->SpecialFn(0, it.value, 0, debug_guard);
    return 0;
}

int event_loggers(Access& it) {
    enum : std::uint32_t { list = 0x20, info, start, stop, resume, pause, report };
    constexpr int (EventLogger::*switches[])() = {&EventLogger::Start, &EventLogger::Stop,
                                                  &EventLogger::Resume, &EventLogger::Pause};
    if (it.id == list)
        EventLogger::ShowEventLoggerList();
    else if (it.id == info)
        EventLogger::ShowEventLoggerInfo(it.value);
    else if (it.id == report)
        EventLogger::ReportAll();
    else if (EventLogger* const logger = EventLogger::Listed(it.value))
        return (logger->*switches[it.id - start])();
    return 0;
}

int bandwidth_monitor(Access& it) {
    enum : std::uint32_t { start = 0xF00, stop, select, dump = 0xFFF };
    TunableManager& tunables = *TunableManager::GetInstance();
    if (it.id == start) tunables.Spawn(static_cast<std::uint32_t>(it.channel.id) | it.value << 16);
    if (it.id == stop) tunables.Abort();
    if (it.id == select) tunables.SelectDma(it.value);
    if (it.id == dump) tunables.DumpDmaInfo(it.value != 0);
    return 0;
}

int task_profiler(Access& it) {
    enum : std::uint32_t { run = 0x1000, window, period, task, report, verbose };
    TaskProfiler* const profiler = TaskProfiler::mInstance;
    if (it.id == run) {
        (it.value != 0 ? TaskProfiler::Start : TaskProfiler::Stop)();
        return 0;
    }
    if (profiler == nullptr) {
        CLogger::Print("TaskProfiler is not running\n");
        return 0;
    }
    if ((it.id == task && it.value >= profiler->MaxTasks()) || (it.id == period && it.value == 0))
        return it.Refuse("no such task, or no time between measurements");
    if (it.id == window) profiler->SetWindowSize(it.value);
    if (it.id == period) profiler->SetFrequency(it.value);
    if (it.id == task) profiler->SetTask2Monitor(it.value);
    if (it.id == report) profiler->Report();
    if (it.id == verbose) profiler->ToggleVerbose();
    return 0;
}

int memory_map(Access& it) {
    CMMU::Instance()->MmuLog(it.id % 2 != 0, CLogger::Print);
    return 0;
}

/// The host can stage faults, to try how it copes with them.
int test_condition(Access& it) {
    enum : std::uint32_t { disabled, assertion, command_timeout, suspend_fail };
    constexpr const char* texts[] = {"Disabled", "ASSERTION is set", "Cmd_Timeout is set",
                                     "TEST_SUSPEND_FAIL is set"};
    constexpr int too_long = 10000; // ticks
    const std::uint32_t condition = it.value;
    if (condition > suspend_fail) return 0;
    CLogger::Log("\033[34m[TestCond]\033[39m %s\n", texts[condition]);
    PELLUM_CHECK(ASSERT, condition != assertion);
    if (condition == command_timeout)
        pellum::port::sleep(too_long);
    else
        it.controller.suspendFails = condition == suspend_fail;
    return 0;
}

} // namespace camera::property
