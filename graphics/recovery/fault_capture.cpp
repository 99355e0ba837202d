/*
 * Turns the GPU's fault registers into a data master and, for page faults, a slot in the firmware
 * status. A page fault names a requestor and an address space: the table tells which data masters
 * the requestor may work for, and their slots are then searched for that address space. Each
 * capture first clears what the status said before, so a fault that can't be assigned leaves no
 * old culprit behind.
 */
#include "graphics/recovery/fault_capture.h"

#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/recovery/pending_work.h"

#include <array>

namespace graphics {

namespace {

void forget_failure() {
    wire::FirmwareStatus& status = firmware_status();
    status.hang_valid = 0;
    status.slot_valid = 0;
    status.fault_valid = 0;
}

// --- faults of the GPU itself --------------------------------------------------------------------

void capture_gpu_fault() {
    // This comes before the early returns, which would otherwise leave the findings of an earlier
    // failure valid.
    forget_failure();
    const std::uint64_t fault = read(gpu::fault);
    if (!(fault & 1)) return;
    constexpr std::uint32_t none = ~0u;
    constexpr std::uint32_t classes[] = {1, 1, 1, none, 0, 0, 2, none}; // by the fault's code
    // Bit 0 says that there is a fault and bits 2 to 4 hold its code. A fault of 0x19 has code 6
    // and so class 2. No slot is named.
    const std::uint32_t fault_class = classes[fault >> 2 & 7];
    if (fault_class == none) return;
    firmware_status().fault_valid = 1;
    firmware_status().data_master = fault_class;
}

// --- page faults ---------------------------------------------------------------------------------

/// Whose memory accesses a requestor makes.
enum class Owner : std::uint8_t { unexpected, any, vertex, pixel, compute };

constexpr std::size_t requestor_count = 143;
constexpr std::array<Owner, requestor_count> owners = [] {
    struct Range {
        std::uint8_t first, last;
        Owner owner;
    };
    constexpr Range ranges[] = {
        {1, 1, Owner::any},       {2, 2, Owner::vertex},   {3, 3, Owner::compute},
        {4, 4, Owner::pixel},     {5, 5, Owner::any},      {14, 14, Owner::any},
        {16, 17, Owner::any},     {18, 19, Owner::pixel},  {22, 25, Owner::vertex},
        {26, 30, Owner::pixel},   {32, 33, Owner::any},    {34, 35, Owner::pixel},
        {38, 41, Owner::vertex},  {42, 46, Owner::pixel},  {48, 49, Owner::any},
        {50, 51, Owner::pixel},   {54, 57, Owner::vertex}, {58, 62, Owner::pixel},
        {64, 65, Owner::any},     {66, 67, Owner::pixel},  {70, 73, Owner::vertex},
        {74, 78, Owner::pixel},   {80, 81, Owner::any},    {82, 83, Owner::pixel},
        {90, 94, Owner::pixel},   {96, 97, Owner::any},    {98, 99, Owner::pixel},
        {106, 110, Owner::pixel}, {112, 113, Owner::any},  {114, 115, Owner::pixel},
        {122, 126, Owner::pixel}, {128, 129, Owner::any},  {130, 131, Owner::pixel},
        {138, 142, Owner::pixel},
    };
    // Value initialisation makes every entry zero, which is Owner::unexpected. Requestors in the
    // gaps between the ranges, such as 6 to 13, keep that.
    std::array<Owner, requestor_count> table{};
    // Both ends of a range belong to it. The table is built at compile time, where a range beyond
    // the last requestor would be an error.
    for (const auto& [first, last, owner] : ranges)
        for (std::size_t requestor = first; requestor <= last; ++requestor)
            table[requestor] = owner;
    return table;
}();

/// The address space that a slot works in.
std::uint32_t context_of(DataMaster kind, std::uint32_t slot) {
    constexpr unsigned shift = 8;
    constexpr std::uint32_t number = 0x3f;
    switch (kind) {
    case DataMaster::vertex:
        write(gpu::vertex_slot, slot);
        return read(gpu::vertex_context) >> shift & number;
    case DataMaster::pixel:
        write(gpu::pixel_slot, slot);
        return read(gpu::pixel_context) >> shift & number;
    case DataMaster::compute:
        break;
    }
    return read(gpu::compute_context) >> shift & number;
}

/// True when one of the data master's slots works in that address space.
bool blame(DataMaster kind, std::uint32_t context) {
    for (std::uint32_t slot = 0; slot < slot_count(kind); ++slot) {
        // Idle slots are passed over before their context is read. The lowest slot that matches
        // gets the blame.
        if (!is_slot_in_use(kind, slot) || context_of(kind, slot) != context) continue;
        wire::FirmwareStatus& status = firmware_status();
        status.fault_valid = 1;
        status.data_master = static_cast<std::uint32_t>(kind);
        status.slot_valid = 1;
        status.slot = slot;
        return true;
    }
    return false;
}

void capture_page_fault() {
    forget_failure();
    const std::uint64_t fault = read(gpu::page_fault);
    if (!(fault & 1)) return;
    constexpr std::uint32_t anybody = 0xff;
    // A fault of 0x51201 has bit 0 set, requestor 0x12 and address space 5; requestor 18 belongs
    // to pixel work.
    const std::uint32_t requestor = fault >> 8 & 0xff, context = fault >> 16 & 0x3f;
    // Numbers from 143 to 254 lie outside the table and are dropped without a word; 0xff stands
    // for any data master and is dealt with before the table is indexed.
    if (requestor >= requestor_count && requestor != anybody) return;
    const Owner owner = requestor == anybody ? Owner::any : owners[requestor];
    if (owner == Owner::unexpected) {
        kqoLogPrintf("Unexpected page fault requestor (%u)", requestor);
        return;
    }
    // The search goes through vertex, pixel and compute and ends at the first slot found. If
    // nobody works in that address space, the status stays without a valid fault.
    const auto is_suspect = [owner](Owner other) { return owner == Owner::any || owner == other; };
    (is_suspect(Owner::vertex) && blame(DataMaster::vertex, context)) ||
        (is_suspect(Owner::pixel) && blame(DataMaster::pixel, context)) ||
        (is_suspect(Owner::compute) && blame(DataMaster::compute, context));
}

} // namespace

void capture_faults(std::uint32_t interrupts) {
    // When both interrupts are set, the page fault has the last word, since its capture clears
    // what this one has found.
    if (kqoHostConfig.second_fault_bit && (interrupts & gpu::interrupt::second_fault))
        capture_gpu_fault();
    if (interrupts & gpu::interrupt::fault) capture_page_fault();
}

} // namespace graphics
