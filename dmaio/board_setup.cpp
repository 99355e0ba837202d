/*
 * Turns what the host describes in memory into the firmware's own state: endpoints, places of
 * register blocks and settings of registers. Each record is copied out before it is looked at. A
 * device count or setting that can't be right aborts, whereas an unusable window is merely left
 * out. The settings can be applied again from the same lists, which the power callback does after
 * registers have lost their values.
 */
#include "dmaio/board_setup.h"

#include "dmaio/channels.h"
#include "dmaio/dma_endpoint.h"
#include "dmaio/power.h"
#include "kernel/devices/wrapper.h"

#include <cstring>

namespace dmaio {

constinit host_region device_table;
constinit host_region register_windows;

namespace {

// A copy, so that the bytes needn't be aligned for the record, and so that checks and use see the
// same values even if the host writes to them meanwhile.
template <typename Record>
Record read(const std::byte* from) {
    Record record;
    std::memcpy(&record, from, sizeof record);
    return record;
}

// The device is counted within its group: device 2 of a group whose first shim is 5 gets shim 7,
// in each direction that the group has.
void create_endpoints(const Channels& group, std::uint32_t device) {
    for (const Direction direction : {Direction::to_device, Direction::from_device}) {
        if (!group.has(direction)) continue;
        const std::uint8_t index = group.endpoint(device, direction);
        endpoints[index] =
            new dma_endpoint(index, direction, group.first_shim + device, group.device_type);
    }
}

std::uint32_t most_devices(std::uint32_t type) {
    std::uint32_t sum = 0;
    for (const Channels& group : channels)
        if (group.device_type == type) sum += group.devices;
    return sum;
}

// Fills the groups of the type in the order of their table. With groups of 4 and 6 devices, a
// count of 5 takes all of the first and one of the second.
void create_devices(std::uint32_t type, std::uint32_t count) {
    constexpr std::uint32_t most_of_any = 30;
    if (count == 0) return;
    const std::uint32_t most = most_devices(type);
    // This only picks the message. A count above 30 for an unknown type goes on to the next check
    // and aborts there, since most is 0.
    if (most == 0 && count <= most_of_any)
        KOR_abort("Unknown device type: %d\n", static_cast<int>(type));
    if (count > most)
        KOR_abort("Device count for type %d is too large: %d\n", static_cast<int>(type),
                  static_cast<int>(count));
    for (const Channels& group : channels)
        for (std::uint32_t device = 0; device < group.devices && count != 0; ++device) {
            if (group.device_type != type) break;
            create_endpoints(group, device);
            --count;
        }
}

/// One that isn't there, or too small for the registers that are read, stays unknown.
void place(kor_device& device, const dma_register_window& window, std::uint32_t needed) {
    if (window.address != 0 && window.size >= needed)
        KOR_dev_configure_mmio(&device, window.address, window.size);
}

// Changes only the bits of the mask: an old 0xf0 with mask 0x0f and value 0x35 becomes 0xf5. A
// register that already holds the result isn't written.
template <typename Word>
void write_masked(std::uintptr_t address, std::uint64_t mask, std::uint64_t value) {
    const Word old = arch::read<Word>(address);
    const auto wanted = static_cast<Word>((value & mask) | (old & ~mask));
    if (wanted != old) arch::write<Word>(address, wanted);
}

void apply(const dma_tunable& record, const kor_device& device) {
    if (record.size == 0) return;
    if (record.size != 4 && record.size != 8) KOR_abort("Invalid tunable size: %u\n", record.size);
    // The sum is made in 64 bits, as an offset of 0xfffffffc and a size of 4 would wrap to 0 in 32
    // and pass.
    if (record.offset % record.size != 0 ||
        std::uint64_t{record.offset} + record.size > device.size)
        KOR_abort("Invalid tunable offset: 0x%x\n", record.offset);
    const std::uintptr_t address = KOR_DEV_REGISTER("tunables", &device, record.offset);
    if (record.size == 4)
        write_masked<std::uint32_t>(address, record.mask, record.value);
    else
        write_masked<std::uint64_t>(address, record.mask, record.value);
}

} // namespace

void device_table_load() {
    const auto table = read<dma_device_table>(device_table.data);
    for (std::uint32_t type = 0; type < table.counts.size(); ++type)
        create_devices(type, table.counts[type]);
}

void mmio_windows_apply() {
    const auto windows = read<dma_register_windows>(register_windows.data);
    // Up to the end of the last register of the timeouts pair, 0xfd2a0. Block E's offset serves
    // for D too, as both have their interrupt registers at the same place.
    constexpr std::uint32_t block_size =
        shim_blocks.back().interrupts + shim_interrupt::timeouts + from_device_pair + 4;
    place(power_manager_device, windows.power_manager, power_registers.back() + 4);
    place(blocks[3], windows.block_d, block_size);
    place(blocks[4], windows.block_e, block_size);
    if (is_given(power_manager_device)) KOR_dev_map_registers(&power_manager_device);
}

// Holds the address of the device pointer, which is followed only when the list is applied.
constinit Tunables wrapper_tunables{{}, &KOR_DEV_WISPWRAP};
constinit Tunables shim_tunables{{}, &devices[0]};

void tunables_apply(const Tunables& tunables) {
    const host_region& list = tunables.list;
    if (list.data == nullptr) return;
    if (list.size % sizeof(dma_tunable) != 0)
        KOR_abort("Invalid tunable buffer size: %lu\n", static_cast<unsigned long>(list.size));
    // In the order of the list, so a later record for the same register works on what an earlier
    // one has left.
    for (std::uint64_t offset = 0; offset < list.size; offset += sizeof(dma_tunable))
        apply(read<dma_tunable>(list.data + offset), **tunables.device);
}

void tunables_reapply() {
    tunables_apply(wrapper_tunables);
    tunables_apply(shim_tunables);
}

void tunables_power_callback(void*, std::uint32_t previous, std::uint32_t) {
    if (has_lost_registers(previous))
        tunables_reapply();
    else if (previous == KOR_POWER_IDLE && !_kor_arch_has_retention())
        tunables_apply(wrapper_tunables); // the wrapper sleeps with the core
}

} // namespace dmaio
