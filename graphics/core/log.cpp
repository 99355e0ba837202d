#include "graphics/core/reports.h"

#include "arch/processor.h"
#include "graphics/core/threads.h"
#include "kernel/abort.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace graphics {

namespace {

using Text = std::array<char, sizeof(wire::LogPayload::text)>;

/// Threads that aren't the firmware's share a log, and any may be interrupted: a line is written in
/// one piece. False without room.
bool write_line(std::size_t context, const Text& text) {
    wire::InitRecord& record = *kqoInitRecord;
    wire::RingControl& control = record.log.control[context];
    const arch::IrqMask masked;
    const std::uint32_t serial = record.log_serials[context];
    record.log_serials[context] = serial + 1;
    // The index is the firmware's own, but anybody could have written there.
    const std::uint32_t write = control.write % wire::ring_size;
    if (control.read == wire::next_index(write)) return false;

    const std::uint32_t sequence = record.log_sequences[context] % wire::ring_size;
    record.log_sequences[context] = record.log_sequences[context] + 1;
    const std::size_t first = context * wire::ring_size;
    wire::LogDescriptor& descriptor = record.log.records[first + write];
    descriptor.kind = wire::LogDescriptor::log_line;
    descriptor.extra_payloads = 0;
    descriptor.sequence = sequence;

    wire::LogPayload& payload = record.log_payloads[first + sequence];
    payload.kind = wire::LogPayload::log_text;
    payload.serial = serial;
    payload.time = firmware_time();
    payload.text = text;
    arch::barrier();
    control.write = wire::next_index(write);
    return true;
}

} // namespace

void kqoLogPrintf(const char* format, ...) {
    Text text{};
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text.data(), text.size(), format, arguments);
    va_end(arguments);
    if (write_line(static_cast<std::size_t>(current_context()), text)) notify_host();
}

void fatal_error(const char* function, const char* reason) {
    KOR_abort("%s: !!! Fatal Error: %s", function, reason);
}

} // namespace graphics
