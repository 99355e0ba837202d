// The framework's records for this board, and the handshake with the host (records/boot.h).

#include "platform/korvo/platform.h"

#include "arch/processor.h"
#include "encoder/board.h"
#include "encoder/records/boot.h"
#include "encoder/window.h"
#include "kernel/interrupts/handlers.h"
#include "kernel/memory/mc.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/hardware/CGPIOManager.h"
#include "pellum/hardware/CIPIManager.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/channel_table.h"
#include "pellum/link/hooks.h"
#include "platform/korvo/port.h"

#include <cstring>

// prepare() compares with one of the two names, so both must stand for the same word.
static_assert(kEncoderHandshake == pellum_handshake_word);

namespace {

namespace doorbell = encoder_board::doorbell;

/// Memory of the host's that stays mapped while the firmware runs.
struct LentRegion {
    std::uintptr_t address = 0; ///< the firmware's
    std::uint64_t size = 0;
    // Stays invalid until Map() succeeds, which is how Unmap() knows that there is nothing to
    // undo.
    kor_mc_cookie cookie = KOR_MC_INVALID_COOKIE;

    // The size is stored last, after the mapping has been checked. Until then it is 0, and Holds()
    // refuses every range that isn't empty.
    void Map(std::uint64_t physical, std::uint64_t bytes, std::uint32_t flags) {
        const kor_status status = KOR_mc_register_remote(physical, bytes, &address, &cookie, flags);
        PELLUM_CHECK(ASSERT, status == KOR_ST_OK);
        KOR_mc_assume(cookie);
        size = bytes;
    }
    // Undoes Map() in reverse order, the reference before the registration. The cookie is left as
    // it was, so call this once for a mapping.
    void Unmap() const {
        if (cookie == KOR_MC_INVALID_COOKIE) return;
        KOR_mc_release(cookie);
        _kor_mc_unregister(cookie);
    }
    // Written with subtractions, as first + length could overflow. The first test keeps size -
    // length from wrapping, and a start below the region wraps to a huge offset that fails the
    // second. With address 0x04000000 and size 0x1000, 0x100 bytes at 0x04000F00 fit (0xF00 <=
    // 0xF00), but 0x101 bytes don't (0xF00 > 0xEFF).
    bool Holds(std::uint64_t first, std::uint64_t length) const {
        return length <= size && first - address <= size - length;
    }
};

// heapRegion stays empty if the host lends no extra heap.
LentRegion sharedRegion, heapRegion;

// Turns a board's interrupt source into the kernel's line; 0 stands for a source without one.
// Source 40 gives external + 40, 96 to 104 give 0, 105 and 106 share local + 9, and 107 to 110
// give internal plus the whole source number, not its distance from 107.
std::uint32_t kernelLine(unsigned source) {
    constexpr unsigned externalLines = 96, firstLocal = 105, firstInternal = 107, end = 111;
    if (source < externalLines) return kor_interrupt::external + source;
    if (source < firstLocal || source >= end) return 0;
    return source < firstInternal ? kor_interrupt::local + 9 : kor_interrupt::internal + source;
}

// An empty span means that a host is there and meetHost() will map the shared region. Otherwise
// the board's own memory takes its place. The handshake must be read before meetHost(), which
// writes over scratch register 0.
std::span<std::byte> prepare() {
    hw::window = CMMU::MapDevice(encoder_board::window, encoder_board::window_size);
    arch::write32(CMMU::MapDevice(encoder_board::start_up_control, 4), 0);
    if (CGPIOManager::Instance()->Read(0) == kEncoderHandshake) return {};

    sharedRegion.Map(korvo::usable({encoder_board::shared_base, encoder_board::shared_size}).base,
                     encoder_board::memory_without_host, kor_mc::shared);
    return {reinterpret_cast<std::byte*>(sharedRegion.address), sharedRegion.size};
}

/// Scratch registers 0 and 1.
std::uint64_t readAddress() {
    // Register 1 is widened before the shift, since shifting a 32-bit value by 32 is undefined.
    CGPIOManager& scratch = *CGPIOManager::Instance();
    return scratch.Read(0) | std::uint64_t{scratch.Read(1)} << 32;
}
void writeAddress(std::uint64_t address) {
    CGPIOManager::Instance()->Write(0, static_cast<std::uint32_t>(address));
    CGPIOManager::Instance()->Write(1, static_cast<std::uint32_t>(address >> 32));
}

// One round of the handshake: what the firmware wrote is announced, and the host's reply may be
// read after the return. The host's doorbell is cleared at the end, or the next round would take
// the old ring for a new answer. There is no time limit.
void ringAndWait() {
    CIPIManager& doorbells = *CIPIManager::Instance();
    doorbells.Set(0);
    while (!doorbells.Pending(0))
        arch::relax();
    doorbells.Clear(0);
}

// The host and the firmware speak through the scratch registers in three steps. The firmware
// states its channel needs and gets the shared memory's address and size; it returns the address
// at which it mapped that memory and gets the address of the boot arguments; last it tells where
// the channel table lies. From the second step on, addresses are the firmware's own.
korvo::Grant meetHost(CObject* parent, std::span<std::uint32_t>, bool) {
    CGPIOManager& scratch = *CGPIOManager::Instance();
    pellum::install_ring_hooks();
    std::size_t channelTotal;
    const std::size_t tableSize = ChannelTableSizeGet(&channelTotal);
    scratch.Write(0, static_cast<std::uint32_t>(channelTotal));
    scratch.Write(1, static_cast<std::uint32_t>(tableSize));
    scratch.Write(2, sizeof(pellumIOPChannelDescriptor));
    scratch.Write(3, encoder_board::extra_heap_size_min);
    ringAndWait();

    sharedRegion.Map(readAddress(), scratch.Read(2), kor_mc::direct);
    writeAddress(sharedRegion.address);
    ringAndWait();

    // Copied out of the shared memory once its whole range is known to lie there, so the fields
    // tested below are the ones used.
    EncoderBootArguments given;
    const std::uint64_t block = readAddress();
    PELLUM_CHECK(ASSERT, sharedRegion.Holds(block, sizeof(given)));
    std::memcpy(&given, reinterpret_cast<const void*>(block), sizeof(given));
    PELLUM_CHECK(ASSERT, sharedRegion.Holds(given.channelTable, tableSize));
    if (given.extraHeapSize != 0) heapRegion.Map(given.extraHeap, given.extraHeapSize, 0);

    std::byte* const table = ChannelTableCreate(reinterpret_cast<void*>(given.channelTable));
    // The channels are created before the table's address is written and the doorbell rung, so the
    // host hears of a finished table. Nobody waits for an answer to this last ring.
    RealChannelCreate(parent, table, false, korvo::platform.priorities.channels);
    writeAddress(reinterpret_cast<std::uintptr_t>(table));
    CIPIManager::Instance()->Set(0);
    return {.shared_base = sharedRegion.address,
            .shared_size = sharedRegion.size,
            .extra_heap_base = heapRegion.address,
            .extra_heap_size = heapRegion.size,
            .platform_id = given.platformId};
}

/// The extra heap stays mapped: the caller's stack may lie in it. Its caches are cleaned with all
/// others before the host is told.
void leaveHost() { sharedRegion.Unmap(); }

// CFlowController looks up "IO" and "IO_T2H" by these names, so a change here needs one there.
constexpr pellum::ChannelRow kChannels[] = {
    {"TERMINAL", CHANNEL_TERMINAL, doorbell::terminal, 512},
    {"IO", CHANNEL_HOST_TO_TARGET, doorbell::commands, MIREL_MAX_COMMANDS},
    {"DEBUG", CHANNEL_HOST_TO_TARGET, doorbell::commands, 8},
    {"BUF_H2T", CHANNEL_HOST_TO_TARGET, doorbell::commands, 64},
    {"BUF_T2H", CHANNEL_TARGET_TO_HOST, doorbell::memory, 64},
    {"SHAREDMALLOC", CHANNEL_TARGET_TO_HOST, doorbell::memory, 8},
    {"IO_T2H", CHANNEL_TARGET_TO_HOST, doorbell::notifications, 16},
};

} // namespace

/// Addresses in messages are the firmware's own, and lie in the shared region wherever it is
/// mapped.
constinit const pellum::Board pellum::board = {
    .address_of =
        [](const void* pointer) {
            return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(pointer));
        },
    .pointer_to =
        [](std::uint32_t address) { return reinterpret_cast<void*>(std::uintptr_t{address}); },
    .shared_base = 0,
    .shared_size = std::uint64_t{1} << 32,
    .cached_alias = [](std::uint64_t address) { return address; },
    .keeps =
        [](std::uint64_t address, std::uint64_t length) {
            // A range that lies wholly in the shared region is lost with it in leaveHost(), unless
            // it touches the extra heap, which stays mapped. A range only partly in the shared
            // region counts as kept, because Holds() is false for it.
            return !sharedRegion.Holds(address, length) ||
                   korvo::extra_heap.overlaps(address, length);
        },
    .channels = kChannels,
    .first_doorbell = encoder_board::source::first_doorbell,
};

constinit const korvo::Platform korvo::platform = {
    .name = "vireo64",
    .scratch_registers = encoder_board::scratch_registers,
    .doorbells = {doorbell::firmware_sets, doorbell::firmware_clears},
    .doorbells_without_host = {encoder_board::window + 12, encoder_board::window + 16},
    .tells_pending = true,
    .console_uart = encoder_board::console_uart,
    .kernel_line = kernelLine,
    .doorbell_source = encoder_board::source::all_doorbells,
    .doorbell_count = doorbell::count,
    .timer_source = encoder_board::source::timer,
    .unmasks_after_dispatch = true,
    .threads = 512,
    .semaphores = 4096,
    .longest_period = 0xFFFFFFFF,
    .has_rtos_timer = false,
    .ram_size = encoder_board::ram_size,
    .wires_heap = false,
    .extra_heap_size_min = encoder_board::extra_heap_size_min,
    .priorities = {.channels = 18, .debug_agent = 15, .host_side = 18, .terminal = 21},
    .passes_token = false,
    .debugs_without_host = false,
    .prepare = prepare,
    .meet_host = meetHost,
    .leave_host = leaveHost,
};
