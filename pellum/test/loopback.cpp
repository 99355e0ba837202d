/*
 * Builds a firmware's board out of ordinary memory, so that both ends of each channel run in one
 * program. A static window stands for the shared memory, and its addresses are plain pointers cut
 * to 32 bits, which the board turns back into pointers. Loopback puts the managers and channels on
 * top of it, and HostEnd then sends and receives on the host's side of the same channels.
 */
#include "pellum/test/loopback.h"

#include "pellum/board.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/link/CSharedMemoryHost.h"
#include "pellum/objects/CLogger.h"

#include <cstdlib>

namespace {

// Static, since programs are linked low: its addresses have 32 bits.
alignas(16384) struct {
    // Offsets: this part starts at 0, on_request at 0x4000, hosts at 0x204000. The end, 0x404000,
    // is a multiple of the alignment, so no padding follows the host's part.
    std::byte kept[16384];
    std::byte on_request[2 << 20];
    std::byte hosts[2 << 20];
} window;

std::uint32_t address_of(const void* pointer) {
    return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(pointer));
}

constexpr pellum::ChannelRow channels[] = {
    {"TERMINAL", CHANNEL_TERMINAL, 0, 8},           {"DEBUG", CHANNEL_HOST_TO_TARGET, 1, 8},
    {"BUF_H2T", CHANNEL_HOST_TO_TARGET, 2, 64},     {"BUF_T2H", CHANNEL_TARGET_TO_HOST, 3, 64},
    {"SHAREDMALLOC", CHANNEL_TARGET_TO_HOST, 3, 8},
};

struct NoInterrupts final : CISRManager {
    explicit NoInterrupts(CObject* parent) : CISRManager("ISRManager", parent, 1) {}
    void Mask(unsigned) override {}
    void Unmask(unsigned) override {}
    void ServiceRoutine() override {}
};

} // namespace

const pellum::Board pellum::board = {
    .address_of = address_of,
    .pointer_to =
        [](std::uint32_t address) { return reinterpret_cast<void*>(std::uintptr_t{address}); },
    .shared_base = address_of(&window),
    .shared_size = sizeof(window),
    .cached_alias = [](std::uint64_t shared) { return shared; },
    .keeps = [](std::uint64_t address,
                std::uint64_t) { return address < address_of(window.on_request); },
    .channels = channels,
};

namespace pellum::test {

// GoogleTest finds this by its name and the argument's namespace. A slot of {16, 32, 1} is shown
// as {10, 20, 1}.
void PrintTo(const Slot& slot, std::ostream* stream) {
    *stream << std::hex << "{" << slot.address << ", " << slot.size << ", " << slot.argument << "}";
}

Loopback::Loopback(bool pageWiring)
    : CEnvironment("LOOP", 0), heap_(sm_init(window.on_request, sizeof(window.on_request))) {
    constexpr int priority = 30;
    (new CMMU("MMUManager", this, pageWiring, pageWiring))->InitLogger();
    new NoInterrupts(this);
    // The channels have to exist before the two ends of SHAREDMALLOC are looked up below, and
    // ChannelMatching() comes before the target's lookup by name.
    FakeChannelCreate(this, priority, priority);
    ChannelMatching(FakeChannelManagerTargetGet, FakeChannelIndexTargetGet);
    new CSharedMemoryHost("SharedMemoryHost", this, priority,
                          FakeChannelManagerHostGet("SHAREDMALLOC"),
                          FakeChannelIndexHostGet("SHAREDMALLOC"));
    new CSharedMemory("SharedMemoryManager", this, ChannelManagerGet("SHAREDMALLOC"),
                      ChannelIndexGet("SHAREDMALLOC"));
}

Loopback::~Loopback() { std::free(heap_); }

std::span<std::byte> Loopback::host_memory() { return window.hosts; }
std::uint32_t Loopback::host_address(std::size_t offset) {
    return address_of(window.hosts + offset);
}
std::uint32_t Loopback::kept_address() { return address_of(window.kept); }

// Searches the MMU manager's own log for text such as "vir = 0x12340000", so it needs the address
// at which an entry begins.
bool Loopback::is_wired(std::uint32_t address) {
    char entry[32];
    std::snprintf(entry, sizeof(entry), "vir = %#x", address);
    return printed([](PellumPrinter print) { CMMU::Instance()->Log(print); }).find(entry) !=
           std::string::npos;
}

// The ring is registered with the manager found just before, so manager_ has to stay declared
// ahead of ring_.
HostEnd::HostEnd(const char* channel)
    : manager_(FakeChannelManagerHostGet(channel)),
      ring_(manager_->RegisterByIndex(FakeChannelIndexHostGet(channel), nullptr, nullptr)) {}

bool HostEnd::send(const Slot& slot) {
    return IOProcessorChannelSend(ring_, slot.address, slot.size, slot.argument) == 0;
}

std::optional<Slot> HostEnd::receive() {
    Slot slot;
    std::uint64_t address;
    if (IOProcessorChannelReceive(ring_, &address, &slot.size, &slot.argument) != 0)
        return std::nullopt;
    // Nothing is lost for addresses in the window, which fit in 32 bits.
    slot.address = static_cast<std::uint32_t>(address);
    return slot;
}

// Returns what the log has gained and leaves the earlier text in place. The function mustn't clear
// the log: substr() throws if the log has become shorter than before.
std::string printed(const std::function<void(PellumPrinter)>& function) {
    const std::size_t before = log().size();
    function(CLogger::Print);
    return log().substr(before);
}

} // namespace pellum::test
