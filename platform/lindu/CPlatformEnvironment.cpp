#include "platform/lindu/CPlatformEnvironment.h"

#include "arch/change.h"
#include "arch/mmio.h"
#include "arch/tag.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/debug/CDebugAgent.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/CFakeChannel.h"
#include "pellum/link/CIPSynchro.h"
#include "pellum/link/CLoggerInterProcessor.h"
#include "pellum/link/CLoggerSharedBuffer.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/link/CSharedMemoryHost.h"
#include "pellum/link/CTerminalOut.h"
#include "pellum/link/channel_table.h"
#include "pellum/link/handshake.h"
#include "pellum/make.h"
#include "pellum/memory/heap.h"
#include "pellum/objects/CFSM.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/pools.h"
#include "platform/lindu/CPlatformGPIOManager.h"
#include "platform/lindu/CPlatformIPIManager.h"
#include "platform/lindu/CPlatformISRManager.h"
#include "platform/lindu/CPlatformTimerManager.h"
#include "platform/lindu/CSerialHx.h"
#include "platform/lindu/debug_commands.h"
#include "platform/lindu/early_log.h"
#include "platform/lindu/memory.h"
#include "rtxc/arm.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

namespace port = pellum::port;
namespace scratch = pellum::scratch;

namespace {

constexpr int channel_priority = 30;

// What the timers can do, in nanoseconds.
constexpr std::uint32_t shortest_period = 100, longest_period = 1'000'000'000;
constexpr std::uint32_t tick_period = 1'000'000;

/// Objects that live as long as the firmware; the tree knows them.
template <typename Object, typename... Arguments>
Object* build(Arguments... arguments) {
    return pellum::create<Object>("object != 0", arguments...);
}

void build_debug_agent(CObject* parent) {
    constexpr int priority = 35;
    build<CDebugAgent>("DEBUG AGENT", parent, priority, CEnvironment::ChannelManagerGet("DEBUG"),
                       CEnvironment::ChannelIndexGet("DEBUG"), lindu::debug_commands);
}

} // namespace

CPlatformEnvironment* CPlatformEnvironment::Create(std::size_t bootArguments, bool pageWiring,
                                                   bool published, bool mmuLogger,
                                                   std::span<std::byte> instead) {
    auto* const environment =
        new (std::nothrow) CPlatformEnvironment(bootArguments, pageWiring, mmuLogger);
    PELLUM_CHECK_TEXT(ASSERT, "instance != 0", environment != nullptr);
    environment->Start(published, instead);
    return environment;
}

CPlatformEnvironment::CPlatformEnvironment(std::size_t bootArguments, bool pageWiring,
                                           bool mmuLogger)
    : CEnvironment("LINDU", bootArguments) {
    BSP_init();
    build<CMMU>("MMUManager", nullptr, pageWiring, mmuLogger);
    std::srand(1);
    build<CLoggerInterProcessor>(lindu::print_early, std::vsnprintf);
    infoOutputterDefault = CLogger::Print;
}

void CPlatformEnvironment::Start(bool published, std::span<std::byte> instead) {
    isAlone_ = !instead.empty();
    arch::change32(lindu::wrapper_enable, 0, 1);
    CMMU::Instance()->InitLogger();
    build<CPlatformGPIOManager>("GPIO", this);
    build<CPlatformISRManager>("ISRManager", this);
    OSInit();
    build<CPlatformIPIManager>("IPIManager", this, isAlone_);
    TimersInit();
    if (isAlone_)
        AloneInit(instead);
    else
        HostInit(published);
    LoggerInit();
    build<CFSM>("FSMMan", this);
    rtosTimer_->Start();

    Configuration(CLogger::Print, true);
    BSP_exception_register(PlatformExceptionPrinter);
    const auto on_or_off = [](bool on) { return on ? "enabled" : "disabled"; };
    CLogger::Print("ExtraHeapAdd():%ld\n", static_cast<long>(lindu::extra_heap.size >> 20));
    CLogger::Print("page wiring: %s\n", on_or_off(CMMU::Instance()->PageWiring()));
    CLogger::Print("mmu logger : %s\n", on_or_off(CMMU::Instance()->MMULoggerOn()));
}

void CPlatformEnvironment::OSInit() {
    pellum::start_pools(this);
    const PELLUMMUTEX heap_resource = CResourcePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, heap_resource != (PELLUMMUTEX)0);
    BSP_heap_multitasking(port::lock, port::unlock, heap_resource);
}

void CPlatformEnvironment::TimersInit() {
    constexpr std::uint64_t mega = 1'000'000;
    CPlatformTimerManager::clock = arch::read32(lindu::system_clock_mhz) * mega;
    rtosTimer_ = build<CPlatformTimerManager>("RTOSTimer", nullptr, shortest_period, longest_period,
                                              lindu::source::physical_timer, true);
    rtosTimer_->PeriodSet(tick_period);
    gpTimer_ = build<CPlatformTimerManager>("GPTimer0", nullptr, shortest_period, longest_period,
                                            lindu::source::virtual_timer, false);
}

void CPlatformEnvironment::HostInit(bool published) {
    const pellum::BootGrant grant = RealChannelCreateTarget(
        this, channel_priority, lindu::extra_heap_size_min, bootArgs_, published);
    const sBootArgs& given = grant.arguments;
    bootArgs_ = bootArgs_.first(grant.words);
    bsp_physical_base_set(given.physical_base);
    platformId_ = given.platform_id;
    sharedBase_ = given.shared_base;
    sharedSize_ = given.shared_size;
    logBuffer_ = {given.log_buffer, given.log_buffer_size, given.log_entry_size};

    CGPIOManager& registers = *CGPIOManager::Instance();
    while (registers.Read(scratch::ready) != pellum_handshake_word)
        arch::relax();

    ExtraHeapAdd(given.extra_heap_base, given.extra_heap_size);
    ChannelMatching(RealChannelManagerTargetGet, RealChannelIndexTargetGet);
    build<CSharedMemory>("SharedMemoryManager", this, ChannelManagerGet("SHAREDMALLOC"),
                         ChannelIndexGet("SHAREDMALLOC"));
    build_debug_agent(this);
    build<CIPSynchroReal>("IPSynchro", this, true);
    registers.Write(scratch::ready, 0);
}

void CPlatformEnvironment::ExtraHeapAdd(std::uint64_t base, std::uint64_t size) {
    lindu::extra_heap = {base, size};
    if (size != 0)
        BSP_heap_append(reinterpret_cast<void*>(BSP_SHARED_CACHED_VIRTUAL_VP(base)), size);
}

void CPlatformEnvironment::AloneInit(std::span<std::byte> instead) {
    constexpr std::uint32_t uart_clock = 24'000'000, baud = 115'200;
    constexpr int host_priority = 30, target_priority = 25, terminal_priority = 28;
    constexpr std::uint32_t heap_tag = arch::tag("MISC");
    sharedBase_ = reinterpret_cast<std::uintptr_t>(instead.data());
    sharedSize_ = instead.size();
    sm_init(instead.data(), instead.size());
    FakeChannelCreate(this, host_priority, target_priority);
    ChannelMatching(FakeChannelManagerTargetGet, FakeChannelIndexTargetGet);

    static CSerialHx* console;
    console = build<CSerialHx>("PRINT_UART", this, lindu::console_uart, CSerialHx::no_interrupt,
                               CSerialHx::no_interrupt, CSerialHx::no_interrupt);
    console->Init(uart_clock, baud);
    CTerminalOut::console = [](const char* text) { console->Write(text, std::strlen(text)); };
    build<CTerminalOut>("TERMINAL", this, terminal_priority, false, false,
                        FakeChannelManagerHostGet("TERMINAL"), FakeChannelIndexHostGet("TERMINAL"));
    build<CSharedMemoryHost>("SharedMemoryHost", this, host_priority,
                             FakeChannelManagerHostGet("SHAREDMALLOC"),
                             FakeChannelIndexHostGet("SHAREDMALLOC"));
    build<CSharedMemory>("SharedMemoryManager", this, ChannelManagerGet("SHAREDMALLOC"),
                         ChannelIndexGet("SHAREDMALLOC"));
    build<CIPSynchroFake>("IPSynchro", this, true);

    void* const extra_heap_alloc = CSharedMemory::Malloc(lindu::extra_heap_size_min, heap_tag);
    PELLUM_CHECK(ASSERT, extra_heap_alloc != 0);
    ExtraHeapAdd(reinterpret_cast<std::uintptr_t>(extra_heap_alloc), lindu::extra_heap_size_min);
    build_debug_agent(this);
}

void CPlatformEnvironment::LoggerInit() {
    CLoggerInterProcessor::Channel(ChannelManagerGet("TERMINAL"), ChannelIndexGet("TERMINAL"));
    lindu::print_waiting_lines();
    ArmEnableInterrupts();
    const auto& [address, size, entrySize] = logBuffer_;
    if (address == 0 || size == 0) return;
    if (!CLoggerSharedBuffer::IsUsable(size, entrySize)) {
        PELLUM_WARNING(DbgLevelGet(), "a log buffer of %u bytes in entries of %u is of no use\n",
                       size, entrySize);
        return;
    }
    build<CLoggerSharedBuffer>(std::vsnprintf, pellum::board.pointer_to(address), size, entrySize);
}
