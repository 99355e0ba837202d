/*
 * Brings the framework up in a fixed order. Create makes the object and calls Start, which readies
 * kernel services, the scratch registers, the pools and the interrupt managers, then takes one of
 * two ways. If platform.prepare() answers with memory, HostInit plays the host's part over fake
 * channels; if it answers nothing, TargetInit shakes hands with a real host. Both fill grant_,
 * pass its extra heap to ExtraHeapAdd and give ChannelMatching the functions that look channels
 * up. Start then takes the boot arguments and the platform's number from grant_, connects the
 * logger to the TERMINAL channel and prints the configuration.
 */
#include "platform/korvo/CPlatformEnvironment.h"

#include "arch/tag.h"
#include "kernel/boot/version.h"
#include "kernel/console/console.h"
#include "kernel/console/uart.h"
#include "kernel/devices/wrapper.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/diagnostics/crashlog_hook.h"
#include "kernel/interrupts/masking.h"
#include "kernel/memory/malloc.h"
#include "kernel/threads/time_slice.h"
#include "pellum/debug/CDebugAgent.h"
#include "pellum/link/CFakeChannel.h"
#include "pellum/link/CIPSynchro.h"
#include "pellum/link/CLoggerInterProcessor.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/link/CSharedMemoryHost.h"
#include "pellum/link/CTerminalOut.h"
#include "pellum/make.h"
#include "pellum/objects/CFSM.h"
#include "pellum/tasks/pools.h"
#include "pellum/version.h"
#include "platform/korvo/CPlatformGPIOManager.h"
#include "platform/korvo/CPlatformIPIManager.h"
#include "platform/korvo/CPlatformISRManager.h"
#include "platform/korvo/CPlatformTimerManager.h"
#include "platform/korvo/crash_report.h"
#include "platform/korvo/port.h"

#include <cstdio>
#include <cstdlib>
#include <new>

using korvo::platform;

namespace {

/// Objects that live as long as the firmware; the tree knows them.
template <typename Object, typename... Arguments>
Object* build(Arguments... arguments) {
    return pellum::create<Object>("object != 0", arguments...);
}

// With a host the console has no device, and what is written to it is lost.
void console_write(const char* text) {
    while (*text != '\0')
        _kor_putchar(*text++);
}

// A text longer than the buffer is cut to entrySize - 1 characters, but the result is still the
// length that the whole text would have had.
int console_vprint(const char* format, va_list arguments) {
    char text[CLoggerInterProcessor::entrySize];
    const int length = std::vsnprintf(text, sizeof(text), format, arguments);
    console_write(text);
    return length;
}

// Makes a variadic function out of one that takes a va_list. The output is a template argument, so
// each instance is a plain function without state and its address can be stored in
// korvo::exception_printer.
template <CLogger::VPrint_t output>
int print_to(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = output(format, arguments);
    va_end(arguments);
    return length;
}

/// Past the logger's switches, which keep it silent outside tasks.
int terminal_vprint(const char* format, va_list arguments) {
    return CLogger::PrintOutMethod(format, arguments);
}

// For host mode. The UART gets its address, is started and gets its rate before the console is
// bound to it. At the end the crash printer that InitPlatform has set is replaced, so that a crash
// report goes straight to the UART and not through the logger.
void start_console() {
    constexpr std::uint32_t baud = 115'200, window = 0x40;
    KOR_dev_configure_mmio(KOR_DEV_UART_0, platform.console_uart, window);
    KOR_dev_uart_dispatch(KOR_DEV_UART_0, KOR_DEV_START, 0, nullptr);
    KOR_dev_uart_dispatch(KOR_DEV_UART_0, KOR_UART_SET_BAUD_RATE, baud, nullptr);
    KOR_console_set_input_device(&KOR_console_default, KOR_DEV_UART_0);
    KOR_console_add_output_device(&KOR_console_default, KOR_DEV_UART_0);
    CTerminalOut::console = console_write;
    korvo::exception_printer = print_to<console_vprint>;
}

// Both ways of starting use this, and the debug agent's counterpart below, once ChannelMatching
// has been called, because the arguments are looked up by the channel's name.
void build_shared_memory(CObject* parent) {
    build<CSharedMemory>("SharedMemoryManager", parent,
                         CEnvironment::ChannelManagerGet("SHAREDMALLOC"),
                         CEnvironment::ChannelIndexGet("SHAREDMALLOC"));
}

void build_debug_agent(CObject* parent) {
    build<CDebugAgent>("DEBUG AGENT", parent, platform.priorities.debug_agent,
                       CEnvironment::ChannelManagerGet("DEBUG"),
                       CEnvironment::ChannelIndexGet("DEBUG"));
}

} // namespace

CPlatformEnvironment* CPlatformEnvironment::Create(std::size_t bootArguments, bool pageWiring,
                                                   bool hostOption, bool mmuLogger) {
    // The nothrow form gives a null pointer when memory is short, which the check below can
    // report; the ordinary form would throw.
    auto* const environment =
        new (std::nothrow) CPlatformEnvironment(bootArguments, pageWiring, mmuLogger);
    PELLUM_CHECK_TEXT(ASSERT, "instance != 0", environment != nullptr);
    environment->Start(hostOption);
    return environment;
}

// The memory manager comes first, since InitPlatform already reaches for CMMU::Instance(). The
// logger follows and writes to the kernel's console, so that there is an output before the
// TERMINAL channel exists.
CPlatformEnvironment::CPlatformEnvironment(std::size_t bootArguments, bool pageWiring,
                                           bool mmuLogger)
    : CEnvironment(platform.name, bootArguments) {
    build<CMMU>("MMUManager", nullptr, pageWiring, mmuLogger);
    // A fixed seed: rand() gives the same sequence after every start.
    std::srand(1);
    build<CLoggerInterProcessor>(console_vprint, std::vsnprintf);
    infoOutputterDefault = CLogger::Print;
}

// The heap grows first where the platform wires it, because the lists for threads and semaphores
// further down are taken from it. The crash hook is in place before interrupts are enabled.
void CPlatformEnvironment::InitPlatform() {
    constexpr std::uint64_t quantum_us = 10'000;
    if (platform.wires_heap) {
        const korvo::Range ram = korvo::ram_behind_image(platform.ram_size);
        CMMU::Instance()->WireHeap(ram.base, ram.size);
    }
    // Set before the hook on the next line, which prints nothing while the printer is null.
    korvo::exception_printer = print_to<terminal_vprint>;
    _kor_crashlog_complete = KOR_platform_crashlog_complete;
    KOR_crashlog_init(nullptr, 0);
    KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr);
    // 10'000 microseconds make a time slice of 10 ms.
    _kor_scheduler_init_quantum(0, quantum_us);
    KOR_enable_all_interrupts();
    KOR_enable_fiq(true);
    KOR_thread_preallocate_thread_lists(platform.threads);
    KOR_semaphore_preallocate(platform.semaphores, 1);
}

void CPlatformEnvironment::Start(bool hostOption) {
    constexpr std::uint32_t shortest_period = 100;
    InitPlatform();
    CMMU::Instance()->InitLogger();
    build<CPlatformGPIOManager>("GPIO", this);
    OSInit();
    build<CPlatformISRManager>("ISRManager", nullptr);
    // prepare() may use scratch registers and pools, so the GPIO manager and OSInit come before
    // it. Its answer decides hostMode_, by which the IPI manager picks its registers, so that
    // manager comes after it.
    const std::span<std::byte> own_memory = platform.prepare();
    hostMode_ = !own_memory.empty();
    build<CPlatformIPIManager>("IPIManager", this, hostMode_);
    if (platform.has_rtos_timer)
        build<CPlatformTimerManager>("RTOSTimer", nullptr, shortest_period, platform.longest_period,
                                     true);
    // Kept in a member because Shutdown stops it.
    gpTimer_ = build<CPlatformTimerManager>("GPTimer0", nullptr, shortest_period,
                                            platform.longest_period, false);
    if (hostMode_)
        HostInit(own_memory);
    else
        TargetInit(hostOption);
    // The count must not exceed the size of the span. HostInit leaves grant_.words and
    // grant_.platform_id at 0, so without a host the arguments end up empty.
    bootArgs_ = bootArgs_.first(grant_.words);
    platformId_ = grant_.platform_id;
    CLoggerInterProcessor::Channel(ChannelManagerGet("TERMINAL"), ChannelIndexGet("TERMINAL"));
    build<CFSM>("FSMMan", this);

    const auto on_or_off = [](bool on) { return on ? "enabled" : "disabled"; };
    Configuration(CLogger::Print, true);
    CLogger::Print("%s %s Korvo Version: %u.%u.%u\n", GetLinkDate(), GetLinkTime(),
                   KOR_VERSION_MAJOR, KOR_VERSION_MINOR, KOR_VERSION_PATCH);
    CLogger::Print("page wiring: %s\n", on_or_off(CMMU::Instance()->PageWiring()));
    CLogger::Print("mmu logger : %s\n", on_or_off(CMMU::Instance()->MMULoggerOn()));
}

// The boot context becomes "System Thread" here.
void CPlatformEnvironment::OSInit() { pellum::start_pools(this); }

void CPlatformEnvironment::TargetInit(bool hostOption) {
    grant_ = platform.meet_host(this, bootArgs_, hostOption);
    ExtraHeapAdd();
    CGPIOManager& registers = *CGPIOManager::Instance();
    // Nothing below is built until the host has written its word into the scratch register.
    while (registers.Read(pellum::scratch::ready) != pellum_handshake_word)
        arch::relax();

    ChannelMatching(RealChannelManagerTargetGet, RealChannelIndexTargetGet);
    build_shared_memory(this);
    build_debug_agent(this);
    if (platform.passes_token) build<CIPSynchroReal>("IPSynchro", this, true);
    // The word is taken back when the shared memory manager and the debug agent exist, and the
    // source that stands for the doorbells is opened last.
    registers.Write(pellum::scratch::ready, 0);
    CISRManager::Instance()->Unmask(platform.doorbell_source);
}

void CPlatformEnvironment::HostInit(std::span<std::byte> memory) {
    constexpr std::uint32_t heap_tag = arch::tag("MISC");
    const korvo::Platform::Priorities& priority = platform.priorities;
    start_console();
    CLogger::Print("This is my first UART test, ShMem %p with size 0x%x\n",
                   static_cast<void*>(memory.data()), static_cast<unsigned>(memory.size()));
    // No handshake fills the grant here, so the window that prepare() has lent is entered by hand.
    grant_.shared_base = reinterpret_cast<std::uintptr_t>(memory.data());
    grant_.shared_size = memory.size();
    CMMU::Instance()->WireShared(memory.data(), memory.size(), pellum::wire_kind::top, __LINE__);
    sm_init(memory.data(), memory.size());

    FakeChannelCreate(this, priority.host_side, priority.terminal);
    ChannelMatching(FakeChannelManagerTargetGet, FakeChannelIndexTargetGet);
    // The host's end of SHAREDMALLOC is built before the target's end, and both before the Malloc
    // further down, which needs them to answer each other.
    build<CSharedMemoryHost>("SharedMemoryHost", this, priority.host_side,
                             FakeChannelManagerHostGet("SHAREDMALLOC"),
                             FakeChannelIndexHostGet("SHAREDMALLOC"));
    build_shared_memory(this);
    if (platform.debugs_without_host) build_debug_agent(this);
    build<CTerminalOut>("TERMINAL", this, priority.terminal, false, false,
                        FakeChannelManagerHostGet("TERMINAL"), FakeChannelIndexHostGet("TERMINAL"));
    if (platform.passes_token) build<CIPSynchroFake>("IPSynchro", this, true);

    const std::size_t size = platform.extra_heap_size_min;
    void* const block = CSharedMemory::Malloc(size + CMMU::WiringPageSize() - 1, heap_tag);
    grant_.extra_heap_base = reinterpret_cast<std::uintptr_t>(block);
    // Without a block the size is 0, and ExtraHeapAdd then leaves the heap as it is.
    grant_.extra_heap_size = block != nullptr ? size : 0;
    ExtraHeapAdd();
}

// Stores the range in korvo::extra_heap under the address that the grant names, even if it is
// empty. With wires_heap that address is physical and WireHeap maps it elsewhere; otherwise it is
// already usable as a pointer and goes to the heap directly.
void CPlatformEnvironment::ExtraHeapAdd() {
    const korvo::Range heap = korvo::extra_heap = {grant_.extra_heap_base, grant_.extra_heap_size};
    if (heap.size == 0) return;
    if (platform.wires_heap)
        CMMU::Instance()->WireHeap(heap.base, heap.size);
    else
        KOR_heap_add_pool(reinterpret_cast<void*>(heap.base), heap.size);
}

std::size_t CPlatformEnvironment::HeapUsed() { return KOR_heap_size() - KOR_heap_free(); }
