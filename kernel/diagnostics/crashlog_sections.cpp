/*
 * Fills the built-in sections of a crash log. Each callback writes into the room it is given,
 * answers with its number of bytes and finds the crash at hand through _kor_crash_being_reported.
 * Sections with parts of fixed size ask has_room first, which records a cut when they do not fit.
 * The memory map stands apart from the table at the end: it is registered on request like an
 * outside handler and so follows the built-in sections.
 */
#include "kernel/diagnostics/crashlog_sections.h"

#include "arch/tag.h"
#include "kernel/boot/patchbay.h"
#include "kernel/boot/version.h"
#include "kernel/devices/timebase.h"
#include "kernel/diagnostics/backtrace.h"
#include "kernel/image.h"
#include "kernel/memory/memory_map.h"
#include "kernel/memory/vm.h"
#include "kernel/port.h"

#include <cstdio>
#include <cstring>

// Callbacks use this without a check, so they must run only while a log is being written.
const kor_crash_report* _kor_crash_being_reported = nullptr;

std::size_t kor_crash_report::print(char* out, std::size_t room) const {
    // Ends the text first, so that a report without a format leaves an empty string and not old
    // bytes.
    if (room) *out = '\0';
    if (!format) return 0;
    std::va_list copy; // the message is printed more than once
    va_copy(copy, *arguments);
    const int length = std::vsnprintf(out, room, format, copy);
    va_end(copy);
    // Answers with the full length even when the text was cut: 25 characters into a room of 10
    // give 25, with 9 of them and the terminator written. A formatting error counts as 0.
    return length > 0 ? static_cast<std::size_t>(length) : 0;
}

namespace {

/// False when the section has no room for what it must hold.
bool has_room(std::size_t room, std::size_t needed) {
    if (room >= needed) return true;
    _kor_crashlog_mark_truncated();
    return false;
}

std::size_t message(void*, std::byte* out, std::size_t room) {
    constexpr std::uint32_t mark = 1;
    if (room <= sizeof mark) return 0;
    std::memcpy(out, &mark, sizeof mark);
    const std::size_t length = _kor_crash_being_reported->print(
        reinterpret_cast<char*>(out + sizeof mark), room - sizeof mark);
    // The 1 is the terminator. A text that was cut makes the sum larger than the room, which is
    // how write_section notices.
    return length ? sizeof mark + length + 1 : 0;
}

std::size_t version(void*, std::byte* out, std::size_t room) {
    constexpr std::size_t uuid_size = 16;
    // The identifier needs its 16 bytes and the text at least its terminator; a longer text may be
    // cut like the message.
    if (!has_room(room, uuid_size + 1)) return 0;
    std::memcpy(out, _kor_arch_image_uuid(), uuid_size);
    const int length =
        std::snprintf(reinterpret_cast<char*>(out + uuid_size), room - uuid_size,
                      "Korvo: %s - Client: %s", _kor_version_string, KOR_image.client_version);
    return uuid_size + static_cast<std::size_t>(length) + 1;
}

std::size_t time(void*, std::byte* out, std::size_t room) {
    const std::uint64_t ticks = KOR_DEV_CALL("crashlog", kor_time::get_ticks, KOR_DEV_TIMEBASE);
    if (!has_room(room, sizeof ticks)) return 0;
    std::memcpy(out, &ticks, sizeof ticks);
    return sizeof ticks;
}

std::size_t registers(void*, std::byte* out, std::size_t room) {
    const kor_crash_report& report = *_kor_crash_being_reported;
    const std::span<const std::byte> frame = _kor_frame_registers(report.frame);
    const std::uint32_t head[] = {static_cast<std::uint32_t>(report.type),
                                  static_cast<std::uint32_t>(frame.size())};
    // The empty frame is tested first, so a log without an exception leaves this section out
    // without being marked as cut.
    if (frame.empty() || !has_room(room, sizeof head + frame.size())) return 0;
    std::memcpy(out, head, sizeof head);
    std::memcpy(out + sizeof head, frame.data(), frame.size());
    return sizeof head + frame.size();
}

std::size_t call_chain(void*, std::byte* out, std::size_t room) {
    constexpr std::uint32_t always = 1u << 31, in_kernel = 1u << 30;
    const kor_frame* const frame = _kor_crash_being_reported->frame;
    // The second word is 0xc0000000 for a frame in the kernel and 0x80000000 otherwise.
    const std::uint32_t head[] = {0, always | (_kor_frame_is_in_kernel(frame) ? in_kernel : 0)};
    if (!has_room(room, sizeof head)) return 0;
    std::memcpy(out, head, sizeof head);
    // Only whole entries are asked for: a room of 100 bytes leaves 92 behind the head, enough for
    // 11 addresses.
    const std::size_t entries =
        _kor_arch_backtrace(frame, reinterpret_cast<std::uint64_t*>(out + sizeof head),
                            (room - sizeof head) / sizeof(std::uint64_t));
    return sizeof head + entries * sizeof(std::uint64_t);
}

// --- the address space ------------------------------------------------------------------------

struct [[gnu::packed]] MapRecord {
    std::uint64_t address;
    std::uint64_t physical;
    std::uint32_t size;
};
// Records follow each other without gaps. Unpacked, the two 8-byte fields would pad each one to 24
// bytes.
static_assert(sizeof(MapRecord) == 20);

struct MapWriter {
    std::byte* out;
    std::size_t room;
    std::size_t used = 0;

    void add(std::uintptr_t address, std::uint64_t physical, std::size_t size) {
        const MapRecord record{address, physical, static_cast<std::uint32_t>(size)};
        // A record goes in whole or not at all, so used never passes room and the subtraction
        // cannot wrap.
        if (!has_room(room - used, sizeof record)) return;
        std::memcpy(out + used, &record, sizeof record);
        used += sizeof record;
    }
    /// The first page may be missing, so that null pointers fault.
    void add_image(std::uintptr_t start, std::uintptr_t end) {
        std::uint64_t last = 0;
        // Translates the last byte and counts back, which needs an image that is contiguous in
        // physical memory. From 0 to 0x3000, a last byte at 0x82fff gives a start of 0x80000.
        KOR_vm_virt_to_phys(end - 1, &last);
        add(start, last - (end - 1 - start), end - start);
    }
};

std::size_t memory_map(void*, std::byte* out, std::size_t room) {
    MapWriter writer{out, room};
    const kor_image_extent image = _kor_port_image_extent();
    writer.add_image(image.text_start, image.text_end);
    writer.add_image(image.data_start, image.data_end);
    // The function captures nothing, so it can be passed as a plain pointer; the writer travels in
    // the argument.
    _kor_vm_visit_mappings(
        [](void* argument, std::uintptr_t address, std::uint64_t physical, std::size_t size) {
            static_cast<MapWriter*>(argument)->add(address, physical, size);
        },
        &writer);
    return writer.used;
}

} // namespace

// The order here is the order in the log. The entries are not const because registration links
// them into the list through their last field.
constinit kor_crashlog_handler _kor_crashlog_own_sections[] = {
    {arch::tag("Cstr"), 257, message, nullptr, {}},
    {arch::tag("Cver"), 512, version, nullptr, {}},
    {arch::tag("Ctim"), 256, time, nullptr, {}},
    {arch::tag("Crg8"), 1024, registers, nullptr, {}},
    {arch::tag("Ccst"), 1024, call_chain, nullptr, {}},
};

kor_status _kor_crashlog_add_memory_map() {
    return KOR_crashlog_register_handler(arch::tag("Ccdp"), 512, memory_map, nullptr);
}
