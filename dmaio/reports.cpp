/*
 * Writes the firmware's state as text into its own log, mostly while a crash log is being made.
 * crashlog_dump is the entry for that: it picks the dumps that suit the kind of crash, adds the
 * endpoints and the shims' states, and then copies the log out. Before registers are read, the
 * block must be up or the device mapped, since another fault at this point could cost the whole
 * report. The dumps go through dma_log_printf, so without a buffer they leave nothing.
 */
#include "dmaio/reports.h"

#include "dmaio/endpoint.h"
#include "dmaio/log.h"
#include "dmaio/shim.h"
#include "kernel/diagnostics/crashlog.h"

#include <algorithm>
#include <cstring>

namespace dmaio {

namespace {

// std::uint64_t may be unsigned long, which %llx doesn't match in a variadic call, so both
// overloads return the exact type.
unsigned long long value(std::uint64_t number) { return number; }
unsigned long long value(const void* pointer) { return reinterpret_cast<std::uintptr_t>(pointer); }

} // namespace

void print_shim_errors(const ShimErrors& errors) {
    const auto print = [](const char* format, const auto& bits) {
        dma_log_printf(format, value(bits[+Direction::to_device]),
                       value(bits[+Direction::from_device]));
    };
    // Three calls, because one text holds 63 characters at most. The longest, MASKED with two
    // values of 16 digits, comes to 60.
    print("MASK tx: 0x%08llx MASK rx: 0x%08llx ", errors.masks);
    print("RAW tx: 0x%08llx RAW rx: 0x%08llx ", errors.raw);
    print("MASKED tx: 0x%08llx MASKED rx: 0x%08llx\n", errors.masked);
}

void print_page(const dma_page& page) {
    dma_log_printf("\tStyle: %d\n", static_cast<int>(page.style));
    dma_log_printf("\tData VA: 0x%08llx\n", value(page.data));
    dma_log_printf("\tData PA: 0x%016llx\n", value(page.physical));
    dma_log_printf("\tLength: 0x%08x\n", page.length);
    dma_log_printf("\tCompTime: 0x%016llx\n", value(page.completion_time));
    dma_log_printf("\tOwner: 0x%08llx\n", value(page.buffer));
}

void shim_axi_machine_check() {
    print_shim_errors(read_shim_errors());
    const BlockDevice& block = blocks.back();
    // The bus error registers are read from the last block, which the host may have switched off.
    if (!is_up(block)) return;
    const auto read = [&](std::uint32_t offset) { return arch::read32(block.registers + offset); };
    const std::uint32_t status = read(bus_error::status);
    // A status of 0 counts as no bus error and leaves no entry in the log.
    if (status == 0) return;
    dma_log_printf("Shim machine check: AXI_Error_Status 0x%08x  ", status);
    dma_log_printf("AWADDR 0x%08x AWID 0x%08x ", read(bus_error::write_address),
                   read(bus_error::write_id));
    dma_log_printf("ARADDR 0x%08x ARID 0x%08x\n", read(bus_error::read_address),
                   read(bus_error::read_id));
}

void pmgr_aon_dump() {
    // The number printed is the place in devices, not in blocks: 3 is blocks[0], and 7 is the
    // power manager.
    for (std::size_t i = 0; i < devices.size(); ++i)
        if (!KOR_dev_is_mapped(devices[i]))
            dma_log_printf("WARNING: device %d is not mapped, pbase=%p\n", static_cast<int>(i),
                           reinterpret_cast<void*>(devices[i]->registers));
    // The loop above has only warned; the reads below would go to an address without a mapping.
    if (!KOR_dev_is_mapped(&power_manager_device)) {
        dma_log_printf("PMGR_AON not mapped; skipping PS reg dump\n");
        return;
    }
    for (const std::uint32_t offset : power_registers)
        dma_log_printf("PMGR_AON[0x%x] = 0x%x\n", offset,
                       arch::read32(power_manager_device.registers + offset));
}

void shim_states_dump() {
    dma_log_printf("Shim states:\n");
    for (std::uint32_t index = 0; index < shim_count; ++index)
        for (const Direction direction : {Direction::to_device, Direction::from_device}) {
            // An index can have a shim for each direction, one or none, and empty places are
            // skipped.
            const shim* const found = shims[+direction][index];
            if (!found) continue;
            dma_log_printf("Index %d: %s\n", static_cast<int>(index),
                           direction == Direction::to_device ? "M2D" : "D2M");
            shim_state_print(*found);
        }
}

std::size_t crashlog_dump(void*, std::byte* out, std::size_t room) {
    using Type = kor_crash_type;
    const Type type = KOR_crashlog_get_crashlog_type();
    // A data abort brings both this dump and the next, an instruction abort just this one, a
    // system error just the next. When the log is nearly full, it is the later texts that get
    // lost.
    if (type == Type::instruction_abort || type == Type::data_abort) shim_axi_machine_check();
    if (type == Type::data_abort || type == Type::system_error) pmgr_aon_dump();
    ep_list_dump();
    shim_states_dump();
    if (log.buffer.data == nullptr) return 0;
    // The text with the zero at its end.
    const std::size_t size = std::min<std::size_t>({log.position + 1, log.buffer.size, room});
    // At position 100 this copies 101 bytes, with the host's first word among them. If there is
    // room for only 64, the text is cut and has no zero at its end.
    std::memcpy(out, log.buffer.data, size);
    return size;
}

// --- shims ------------------------------------------------------------------------------------

void shim_timeout_report(const shim& self) {
    KOR_abort("Shim %s(%d) Timeout!\n", self.name, self.index);
}

// This one only logs, so that shim_dma_error_handler can name all the shims concerned before it
// aborts.
void shim_unavailable_report(const shim& self) {
    dma_log_printf("Shim %s(%d) Unavailable\n", self.name, self.index);
}

void shim_state_print(const shim& self) {
    dma_log_printf("%s : %s\n", self.name, self.running ? "Enabled" : "Disabled");
    dma_log_printf("Current Page:\n");
    // print_page follows the pointer, so a shim without a page has to be dealt with first.
    if (!self.current) {
        dma_log_printf("None\n\n");
        return;
    }
    dma_log_printf("\n");
    print_page(*self.current);
    dma_log_printf("\tOffset: 0x%08x\n\n", self.current->done);
}

} // namespace dmaio
