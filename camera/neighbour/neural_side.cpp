// Stands for the neural accelerator's firmware: its profile on Korvo, with as much of a platform as
// it takes to meet a host, borrow its memory, and be interrupted.

#include "camera/neighbour/neural_side.h"

#include "arch/mmio.h"
#include "arch/processor.h"
#include "camera/neighbour/Station.h"
#include "camera/neighbour/places.h"
#include "kernel/devices/wrapper.h"
#include "kernel/image.h"
#include "kernel/interrupts/handlers.h"
#include "kernel/interrupts/masking.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"
#include "pellum/board.h"
#include "pellum/hardware/CGPIOManager.h"
#include "pellum/hardware/CIPIManager.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/CLoggerInterProcessor.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/link/channel_table.h"
#include "pellum/link/handshake.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/pools.h"
#include "pellum/version.h"

#include <cstdio>
#include <new>

using namespace neighbour;

namespace {

constexpr kor_image image{
    .client_version = "the camera's neighbour",
    .layout = {.init_stack_size = 0x8000,
               .irq_stack_size = 0x4000,
               .page_shift = 14,
               .lower_bits = 36,
               .upper_bits = 0,
               .heap_size = 4 << 20},
    .platform = {.wrapper = neural_doorbell.wrapper,
                 .core = neural::core,
                 .devices = kor_standard_devices},
};

constexpr pellum::ChannelRow channels[] = {
    {"TERMINAL", CHANNEL_TERMINAL, 0, 256},
    {"IO", CHANNEL_HOST_TO_TARGET, 1, 8},
    {"SHAREDMALLOC", CHANNEL_TARGET_TO_HOST, 2, 8},
};
constexpr int channel_priority = 30;

void map_at_own_address(std::uintptr_t address, std::size_t size, std::uint32_t flags) {
    const std::uintptr_t page = KOR_mmu_page_for_address(address);
    KOR_mmu_map(page, page, KOR_mmu_pages_for_size(size), flags);
}

struct Scratch final : CGPIOManager {
    Scratch() : CGPIOManager("GPIO", CRoot::Instance(), pellum::scratch::total) {}
    std::uint32_t Read(std::size_t index) const override { return arch::read32(base + 4 * index); }
    void Write(std::size_t index, std::uint32_t value) override {
        arch::write32(base + 4 * index, value);
    }
    const std::uintptr_t base = KOR_vm_map_device(neural::scratch_registers, 4 * tot_);
};

struct Doorbells final : CIPIManager {
    static constexpr std::uintptr_t clear = 4, set = 8, size = 16;
    Doorbells() : CIPIManager("IPIManager", CRoot::Instance()) {}
    void Set(unsigned doorbell) override { arch::write32(base + set, 1u << doorbell); }
    void Clear(unsigned doorbell) override { arch::write32(base + clear, 1u << doorbell); }
    int Pending(unsigned) const override { return 0; }
    const std::uintptr_t base = KOR_vm_map_device(neural::doorbells, size);
};

/// A source is the kernel's external line of the same number.
struct Interrupts final : CISRManager {
    Interrupts() : CISRManager("ISRManager", CRoot::Instance(), 4) {}
    void Mask(unsigned source) override { KOR_interrupt_disable(kor_interrupt::external + source); }
    void Unmask(unsigned source) override {
        KOR_interrupt_attach(kor_interrupt::external + source, Serve,
                             reinterpret_cast<void*>(std::uintptr_t{source}));
        KOR_interrupt_enable(kor_interrupt::external + source);
    }
    void ServiceRoutine() override {}
    static void Serve(void* source) {
        static_cast<Interrupts*>(instance)->HandleSource(
            static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(source)));
    }
};

void meet_host(CGPIOManager& scratch) {
    RealChannelCreateTarget(CRoot::Instance(), channel_priority, 0, {}, false);
    while (scratch.Read(pellum::scratch::ready) != pellum_handshake_word)
        arch::relax();
    scratch.Write(pellum::scratch::ready, 0);
}

} // namespace

KOR_IMAGE(image)

extern "C" constinit const sVersionRecord version_record = {};

constinit const pellum::Board pellum::board = {
    .address_of =
        [](const void* it) {
            return static_cast<std::uint32_t>(reinterpret_cast<std::size_t>(it));
        },
    .pointer_to = [](std::uint32_t it) { return reinterpret_cast<void*>(std::size_t{it}); },
    .shared_base = neural::shared_base,
    .shared_size = neural::shared_size,
    .cached_alias = [](std::uint64_t it) { return it; },
    .keeps = [](std::uint64_t, std::uint64_t) { return false; },
    .channels = channels,
    .first_doorbell = neural::first_doorbell,
};

// All shared memory is mapped from the start.
void BSP_mmu_init(bool) {
    map_at_own_address(neural::shared_base, neural::shared_size,
                       kor_map::read_write | kor_map::outer_write_back);
    map_at_own_address(camera_doorbell.window(), 1, kor_vm::device_flags);
}
int MMUReconfigure(const sMMURegion&) { return 0; }
std::uint64_t MMUPhysicalAddress(std::uint64_t address) { return address; }

void neighbour::neural_main() {
    KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr);
    KOR_enable_all_interrupts();
    CObject* const root = CRoot::Instance();
    pellum::start_pools(root);
    CMMU mmu("MMUManager", root, false, false);
    mmu.InitLogger();
    Scratch scratch;
    Doorbells doorbells;
    Interrupts interrupts;
    meet_host(scratch);

    CSharedMemory memory("SharedMemoryManager", root, RealChannelManagerTargetGet("SHAREDMALLOC"),
                         RealChannelIndexTargetGet("SHAREDMALLOC"));
    const CLoggerInterProcessor logger([](const char*, va_list) { return 0; }, std::vsnprintf);
    CLoggerInterProcessor::Channel(RealChannelManagerTargetGet("TERMINAL"),
                                   RealChannelIndexTargetGet("TERMINAL"));
    const Station::Site site = {true, neural_doorbell.interrupt,
                                KOR_vm_map_device(neural_doorbell.clear(), 4)};
    new (std::nothrow)
        Station(root, site, RealChannelManagerTargetGet("IO"), RealChannelIndexTargetGet("IO"));
    for (;;)
        arch::wait_for_interrupt();
}
