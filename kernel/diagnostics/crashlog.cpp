/*
 * Writes crash reports into a buffer for the host and copes with further crashes on the way.
 * _kor_crashlog_write masks interrupts and calls write, which goes by the number of crashes: the
 * first opens the header, stores its message and runs the registered handlers, the second just
 * completes the header, and later ones leave the buffer alone. The header is kept in
 * mCrashlogState and copied out after each step. A snapshot that nothing disturbed resets the
 * count, so the next report is a first one again.
 */
#include "kernel/diagnostics/crashlog.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/diagnostics/crashlog_hook.h"
#include "kernel/diagnostics/crashlog_sections.h"
#include "kernel/diagnostics/crashlog_wire.h"
#include "kernel/link/crashlog_endpoint.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/mc.h"
#include "kernel/port.h"
#include "kernel/sync/lock.h"

#include <cstring>

kor_crash _kor_first_crash;
constinit kor_crashlog_hook _kor_crashlog_complete = nullptr;

namespace {

using Header = kor_crashlog_header;
using Section = kor_crashlog_section;

struct State {
    kor_lock lock{}; ///< for registrations
    kor_list<kor_crashlog_handler, &kor_crashlog_handler::link> logCallbacks;

    std::byte* buffer = nullptr;
    std::size_t size = 0;
    Header header{}; ///< what stands in the buffer, where others could change it

    std::uint32_t crashes = 0; ///< this one, and those that happened while it was reported
    std::uint32_t cuts = 0;
};
constinit State mCrashlogState;

constexpr std::size_t smallest_buffer = 1024;
constexpr std::uint32_t most_crashes = 5; ///< then reporting them is what crashes

// --- sections ---------------------------------------------------------------------------------

void add(kor_crashlog_handler* handler) {
    const arch::IrqMask masked; // a log may be written at any time
    mCrashlogState.logCallbacks.push_back(handler);
}

/// Writes the handler's section and answers with its size; 0: it has nothing to say.
std::size_t write_section(const kor_crashlog_handler& handler, std::byte* out, std::size_t room) {
    std::byte* const data = out + sizeof(Section);
    // The caller must have checked that room holds a section head; with less, this subtraction
    // would wrap around.
    const std::size_t data_room = room - sizeof(Section);
    std::size_t written = handler.callback(handler.argument, data, data_room);
    if (written == 0) return 0;
    // A callback may answer with more than it was given, as the message section does for a long
    // text. Cutting the answer to the room keeps the sizes below right; an exact fit counts as cut
    // too.
    if (written >= data_room) {
        _kor_crashlog_mark_truncated();
        written = data_room;
    }
    // Rounds the data up to the alignment, which must be a power of two: if it were 16, 21 bytes
    // would take 32.
    const std::size_t size = sizeof(Section) + ((written + Section::alignment - 1) &
                                                ~std::size_t{Section::alignment - 1});
    // Clears the padding, which could otherwise still show bytes of an earlier log.
    std::memset(data + written, 0, size - sizeof(Section) - written);
    const Section head{handler.tag, 0, handler.flags, static_cast<std::uint32_t>(size)};
    std::memcpy(out, &head, sizeof head);
    return size;
}

void publish_header() {
    std::memcpy(mCrashlogState.buffer, &mCrashlogState.header, sizeof(Header));
}

void write_sections() {
    State& state = mCrashlogState;
    // One header stands in front, and the space of a second is held back for the copy that
    // hand_over puts at the end.
    std::size_t room = (state.size - 2 * sizeof(Header)) & ~std::size_t{Section::alignment - 1};
    for (const kor_crashlog_handler* handler = state.logCallbacks.first(); handler;
         handler = state.logCallbacks.next(handler)) {
        // Ends the whole list, so the remaining handlers are left out and together count as one
        // cut.
        if (room < sizeof(Section)) return _kor_crashlog_mark_truncated();
        const std::size_t size = write_section(*handler, state.buffer + state.header.used, room);
        // A size of 0 leaves used where it was, and the next section overwrites whatever the
        // callback left there.
        state.header.used += static_cast<std::uint32_t>(size);
        room -= size;
        publish_header(); // a crash in the next section leaves this one readable
    }
}

// --- the log ----------------------------------------------------------------------------------

/// Puts the header's copy at the end and tells the host.
void hand_over(std::size_t bytes) {
    State& state = mCrashlogState;
    // One cut sets the first flag alone; two or more set both.
    if (state.cuts > 0) state.header.flags |= Header::cut;
    if (state.cuts > 1) state.header.flags |= Header::cut_further;
    publish_header();
    // The copy fills the last bytes below used, so finish must have added its size before.
    std::memcpy(state.buffer + state.header.used - sizeof(Header), &state.header, sizeof(Header));
    arm_do_whole_dcache(true, false);
    _kor_crashlog_buffer_flush(state.buffer, bytes);
}

void finish() {
    Header& header = mCrashlogState.header;
    // Counts the closing copy, so this may run just once for each log.
    header.used += sizeof(Header);
    header.flags &= ~Header::being_written;
    header.state = 0;
}

/// From here on a second crash can finish the log.
void begin_log(const kor_crash_report& report) {
    State& state = mCrashlogState;
    state.cuts = 0;
    // used starts behind the header, where the first section goes.
    state.header = {Header::expected_magic,
                    Header::current_format,
                    sizeof(Header),
                    static_cast<std::uint32_t>(report.type) | Header::being_written,
                    0,
                    0,
                    Header::unfinished};
    publish_header();
    _kor_mc_transient_enter();
}

void write_log(const kor_crash_report& report) {
    // The section callbacks get at the report through this pointer, which is valid only while they
    // run.
    _kor_crash_being_reported = &report;
    write_sections();
    _kor_crash_being_reported = nullptr;
    finish();
    hand_over(mCrashlogState.header.used);
    _kor_mc_transient_leave();
}

/// Something went wrong once more, while the log was written or after it.
void add_second_crash(const kor_crash_report& report) {
    Header& header = mCrashlogState.header;
    // There is no magic when the first crash came before the buffer was set; then there is no log
    // to complete.
    if (header.magic != Header::expected_magic) return;
    header.second_type = static_cast<std::uint32_t>(report.type);
    header.second_program_counter = report.frame ? _kor_frame_program_counter(report.frame) : 0;
    header.flags |= Header::crashed_again;
    // A log that was already finished has its closing copy counted. Finishing it again would move
    // the end.
    if (header.flags & Header::being_written) finish();
    hand_over(mCrashlogState.size);
}

void remember(const kor_crash_report& report) {
    // The type and the program counter are stored before the message is printed, so they survive a
    // fault in the printing.
    _kor_first_crash = {
        report.type, report.frame ? _kor_frame_program_counter(report.frame) : 0, {}};
    report.print(_kor_first_crash.message, sizeof _kor_first_crash.message);
}

kor_status write(const kor_crash_report& report) {
    State& state = mCrashlogState;
    // Five reports pass and raise the count to 5; the sixth stops here.
    if (state.crashes == most_crashes) _kor_halt();
    ++state.crashes;
    if (state.crashes == 1) {
        if (state.buffer) begin_log(report);
        remember(report); // a message of damaged objects may fault when it is printed
    }
    if (!state.buffer) return KOR_ST_NOT_PRESENT;
    // The third to fifth report change nothing in the buffer and still answer KOR_ST_OK.
    if (state.crashes == 1)
        write_log(report);
    else if (state.crashes == 2)
        add_second_crash(report);
    return KOR_ST_OK;
}

void forget() {
    mCrashlogState.crashes = 0;
    _kor_first_crash = {};
}

void write_with_message(kor_crash_type type, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    // The report holds a pointer to the arguments, so they must stay open until the log is
    // written.
    _kor_crashlog_write(type, nullptr, format, &arguments);
    va_end(arguments);
}

} // namespace

// --- for handlers -----------------------------------------------------------------------------

kor_status KOR_crashlog_register_handler(std::uint32_t tag, std::uint32_t flags,
                                         kor_crashlog_callback callback, void* argument) {
    if (!tag || !callback) return KOR_ST_INVALID_ARGUMENT;
    auto* const handler =
        static_cast<kor_crashlog_handler*>(_kor_malloc(sizeof(kor_crashlog_handler)));
    if (!handler) return KOR_ST_NO_MEMORY;
    *handler = {tag, flags, callback, argument, {}};
    const kor_lock_guard guard(mCrashlogState.lock);
    // The first registration puts the built-in sections in front of its own. Until then the list
    // is empty and a log consists of headers alone.
    if (mCrashlogState.logCallbacks.empty())
        for (kor_crashlog_handler& own : _kor_crashlog_own_sections)
            add(&own);
    add(handler);
    return KOR_ST_OK;
}

kor_crash_type KOR_crashlog_get_crashlog_type() {
    const kor_crash_type type = _kor_first_crash.type;
    return type == kor_crash_type::other_exception ? kor_crash_type::none : type;
}

void _kor_crashlog_mark_truncated() { ++mCrashlogState.cuts; }

// --- for who has a reason to write one --------------------------------------------------------

kor_status KOR_crashlog_init(void* buffer, std::size_t size) {
    if (!buffer && size != 0) return KOR_ST_INVALID_ARGUMENT;
    if (buffer && size < smallest_buffer) return KOR_ST_BUFFER_TOO_SMALL;
    // Null passes as 0, so that null with size 0 can take the buffer away.
    if (reinterpret_cast<std::uintptr_t>(buffer) % Section::alignment != 0)
        return KOR_ST_MISALIGNED;
    constexpr int never_written = 0xef;
    // Filled before the state points to it, so that a log written meanwhile does not land in
    // memory that is still being overwritten.
    if (buffer) std::memset(buffer, never_written, size);
    const arch::IrqMask masked;
    mCrashlogState.buffer = static_cast<std::byte*>(buffer);
    mCrashlogState.size = size;
    return KOR_ST_OK;
}

kor_status _kor_crashlog_write(kor_crash_type type, const kor_frame* frame, const char* format,
                               std::va_list* arguments) {
    const arch::IrqMask masked;
    const kor_status status = write({type, frame, format, arguments});
    // The count is 1 only for a first report that no other crash interrupted, so the hook is not
    // called for follow-up crashes.
    if (_kor_crashlog_complete && mCrashlogState.crashes == 1) _kor_crashlog_complete(frame);
    // A snapshot after a real crash finds a higher count and leaves that crash remembered.
    if (type >= kor_crash_type::snapshot && mCrashlogState.crashes == 1) forget();
    return status;
}

void _kor_crashlog_request(kor_crash_type type) {
    write_with_message(type, "Message Log");
    // Other types come back to the caller once the log is written.
    if (type == kor_crash_type::requested_by_host)
        _kor_abort_with_code(kor_abort_code::forced_by_host);
}

void _kor_crashlog_clear() {
    const arch::IrqMask masked;
    // The log of a crash that was not forgotten must stay; after a snapshot the count is 0 again.
    if (mCrashlogState.crashes != 0) return;
    mCrashlogState.cuts = 0;
    mCrashlogState.header = {};
    if (!mCrashlogState.buffer) return;
    publish_header();
    // Only the header is blanked, and cleaning the cache brings it to the memory that the host
    // reads.
    KOR_cache_clean(mCrashlogState.buffer, sizeof(Header));
}

void _kor_arch_unhandled_exception(const kor_frame* frame, kor_crash_type type) {
    // Without a format the message is empty, and its section is left out.
    _kor_crashlog_write(type, frame, nullptr, nullptr);
}

void _kor_fiq_crash() {
    _kor_crashlog_write(kor_crash_type::forced_by_host, nullptr, nullptr, nullptr);
    _kor_abort_with_code(kor_abort_code::forced_by_host);
}
