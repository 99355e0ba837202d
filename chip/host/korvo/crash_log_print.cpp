/*
 * Prints a crash log as text: a headline from the header, then its sections in the order of the
 * log. A table maps a section's tag to a function that knows its layout; an unknown tag gets its
 * letters and a size. The functions decode through a Reader that moves forward only, so the order
 * of their reads is the layout, and fields that aren't printed still have to be taken.
 */
#include "arch/tag.h"
#include "chip/host/korvo/crash_log.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>

namespace chip {

namespace {

/// Takes one value after the other. What isn't there any more counts as zero.
class Reader {
  public:
    explicit Reader(std::span<const std::byte> data) : data_(data) {}

    std::size_t left() const { return data_.size(); }
    // Gives fewer bytes than asked for when the data ends early, so a damaged size can't lead
    // beyond the section.
    std::span<const std::byte> take_bytes(std::size_t size) {
        const auto taken = data_.first(std::min(size, data_.size()));
        data_ = data_.subspan(taken.size());
        return taken;
    }
    template <typename T>
    T take() {
        // Zeroed first, because a value that is cut off gets just the bytes that are left: with 3
        // left, a uint64_t has its other 5 bytes zero.
        T value{};
        const auto bytes = take_bytes(sizeof value);
        std::memcpy(&value, bytes.data(), bytes.size());
        return value;
    }
    // Uses up the whole field even if the text ends sooner, so the next read starts behind the
    // field. Text that fills it needs no zero.
    std::string_view take_text(std::size_t size) {
        const auto bytes = take_bytes(size);
        const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        return text.substr(0, text.find('\0'));
    }

  private:
    std::span<const std::byte> data_;
};

using std::uint32_t;
using std::uint64_t;

void print_text(std::string_view text) {
    // The view has no zero at its end, so the length has to go along.
    std::printf("%.*s", static_cast<int>(text.size()), text.data());
}

// --- call chains ------------------------------------------------------------------------------

const char* end_of_chain(uint64_t entry) {
    constexpr uint64_t first = 0xffffff01;
    constexpr std::array reasons = {"no room for more", "end of the chain", "not a frame",
                                    "not code"};
    // The subtraction is unsigned: 0xffffff03 gives 2, "not a frame", while an ordinary address
    // below `first` wraps to a huge number and gives a null pointer.
    return entry - first < reasons.size() ? reasons[entry - first] : nullptr;
}

// Takes the reader by reference, so the caller goes on behind the chain. The count may come from
// the log itself; the loop also ends when the data does.
void print_calls(Reader& reader, std::size_t entries) {
    for (; entries > 0 && reader.left() != 0; --entries) {
        const auto entry = reader.take<uint64_t>();
        if (const char* const reason = end_of_chain(entry))
            std::printf(" (%s)", reason);
        else if (entry != 0) // what fills the section
            std::printf(" %#lx", entry);
    }
    std::printf("\n");
}

void print_call_chain(Reader reader) {
    reader.take<uint32_t>();
    const bool in_kernel = reader.take<uint32_t>() >> 30 & 1;
    std::printf(in_kernel ? "calls, inside the kernel:" : "calls:");
    print_calls(reader, reader.left() / sizeof(uint64_t));
}

void print_threads(Reader reader) {
    // The fields add up to the head: four of 4 bytes, three of 8, one of 4 and the name, 16 + 24 +
    // 4 + 28 = 72. The thread's calls follow it, 8 bytes apiece.
    constexpr std::size_t head_size = 72, name_size = 28;
    constexpr std::array states = {"runnable", "suspended", "waits", "waits for a semaphore",
                                   "waits for a lock"};
    std::printf("threads:\n");
    while (reader.left() >= head_size) {
        const auto id = reader.take<uint32_t>();
        const auto base_priority = reader.take<uint32_t>();
        const auto priority = reader.take<uint32_t>();
        const auto state = reader.take<uint32_t>();
        const auto wait_object = reader.take<uint64_t>();
        const auto stack_size = reader.take<uint64_t>();
        const auto stack_used = reader.take<uint64_t>();
        const auto calls = reader.take<uint32_t>();
        const auto name = reader.take_text(name_size);
        if (name.empty() && stack_size == 0) return; // the end is filled with zeros
        // The top bit is a mark and not part of the number: 0x80000005 prints as *5.
        std::printf("  %c%u ", id >> 31 ? '*' : ' ', id & 0x7fffffff);
        print_text(name);
        std::printf(", priority %u", base_priority);
        if (priority != base_priority) std::printf(" raised to %u", priority);
        std::printf(", %s", state < states.size() ? states[state] : "?");
        if (wait_object != 0) std::printf(" (%#lx)", wait_object);
        std::printf(", stack %lu of %lu", stack_used, stack_size);
        if (calls != 0) std::printf(", calls:");
        // Called for a thread without calls too: it then takes nothing and just ends the line.
        print_calls(reader, calls);
    }
}

// --- the processor ----------------------------------------------------------------------------

void print_registers(Reader reader) {
    const auto type = reader.take<uint32_t>();
    reader.take<uint32_t>();
    std::printf("registers (%s):", crash_type_name(type));
    for (unsigned i = 0; i < 31; ++i)
        std::printf("%s x%-2u %016lx", i % 4 == 0 ? "\n " : "", i, reader.take<uint64_t>());
    // Values go into variables first, because C++ doesn't fix the order in which a call's
    // arguments are evaluated, and two reads in one printf() could swap.
    const auto stack_pointer = reader.take<uint64_t>();
    const auto program_counter = reader.take<uint64_t>();
    const auto program_status = reader.take<uint64_t>();
    // 24 + 512 = 536 bytes that aren't printed. Without this step the fault address would be read
    // from the middle of them.
    constexpr std::size_t floating_point = 3 * 8 + 32 * 16;
    reader.take_bytes(floating_point);
    const auto fault = reader.take<uint64_t>();
    const auto physical = reader.take<uint64_t>();
    const auto syndrome = reader.take<uint32_t>();
    std::printf(" sp  %016lx\n  at %#lx, status %#lx; fault at %#lx", stack_pointer,
                program_counter, program_status, fault);
    // All bits set stands for an address without a translation.
    if (physical == ~uint64_t{0})
        std::printf(", not mapped");
    else
        std::printf(", which is %#lx", physical);
    std::printf(", syndrome %#x\n", syndrome);
}

void print_core_status(Reader reader) {
    std::printf("core status:");
    // Ends for any length, since a take() with bytes left uses up at least one; a last partial
    // word is filled up with zeros.
    while (reader.left() != 0)
        std::printf(" %lx", reader.take<uint64_t>());
    std::printf("\n");
}

// --- the firmware -----------------------------------------------------------------------------

void print_message(Reader reader) {
    // The same four bytes that CrashLog::message() leaves out.
    reader.take<uint32_t>();
    std::printf("says: ");
    print_text(reader.take_text(reader.left()));
    std::printf("\n");
}

void print_version(Reader reader) {
    constexpr std::size_t uuid_size = 16;
    // The image's id comes first in the section but last in the line, so it is kept until the text
    // is out.
    const auto uuid = reader.take_bytes(uuid_size);
    print_text(reader.take_text(reader.left()));
    std::printf(", image ");
    for (const std::byte byte : uuid)
        std::printf("%02x", static_cast<unsigned>(byte));
    std::printf("\n");
}

void print_time(Reader reader) { std::printf("time: %lu ticks\n", reader.take<uint64_t>()); }

void print_mailbox(Reader reader) {
    const auto inbox = reader.take<uint32_t>();
    const auto masks = reader.take<uint32_t>();
    const auto outbox = reader.take<uint32_t>();
    // Two words are passed over here to reach the message count and the route.
    reader.take<uint32_t>();
    reader.take<uint32_t>();
    const auto messages = reader.take<uint32_t>();
    const auto route = reader.take<uint32_t>();
    std::printf("mailbox %u: inbox %#x, outbox %#x, masks %#x, %u messages so far\n", route, inbox,
                outbox, masks, messages);
    constexpr std::size_t entry_size = 24;
    while (reader.left() >= entry_size) {
        const auto endpoint = reader.take<uint64_t>();
        const auto payload = reader.take<uint64_t>();
        const auto time = reader.take<uint64_t>();
        // An entry without a time ends the list; what follows it isn't looked at.
        if (time == 0) return;
        // The time's low two bits tell the direction and are cleared for printing: 1002 shows as
        // 1000 with "<-", 1000 as 1000 with "->".
        std::printf("  %lu %s %016lx, endpoint %lu\n", time & ~uint64_t{3}, time & 3 ? "<-" : "->",
                    payload, endpoint);
    }
}

void print_memory_map(Reader reader) {
    // Two addresses of 8 bytes and a size of 4. A struct of these would usually be padded to 24,
    // so they are read one by one.
    constexpr std::size_t entry_size = 20;
    std::printf("memory:\n");
    while (reader.left() >= entry_size) {
        const auto address = reader.take<uint64_t>();
        const auto physical = reader.take<uint64_t>();
        const auto size = reader.take<uint32_t>();
        // An empty entry is skipped, and the ones behind it still count.
        if (size != 0) std::printf("  %#lx is %#lx, %#x bytes\n", address, physical, size);
    }
}

void print_statistics(Reader reader) {
    const auto slept = reader.take<uint64_t>();
    const auto woke = reader.take<uint64_t>();
    std::printf("slept %lu times, woke %lu times, awake %u%% of the time\n", slept, woke,
                reader.take<std::uint8_t>());
}

// ----------------------------------------------------------------------------------------------

struct Printer {
    uint32_t tag;
    void (*print)(Reader);
};
constexpr Printer printers[] = {
    {arch::tag("Cstr"), print_message},     {arch::tag("Cver"), print_version},
    {arch::tag("Ctim"), print_time},        {arch::tag("Crg8"), print_registers},
    {arch::tag("Ccst"), print_call_chain},  {arch::tag("CwsC"), print_core_status},
    {arch::tag("CasC"), print_core_status}, {arch::tag("Cmbx"), print_mailbox},
    {arch::tag("Ckor"), print_threads},     {arch::tag("Ccdp"), print_memory_map},
    {arch::tag("Csta"), print_statistics},
};

void print_section(const CrashLog::Section& section) {
    const auto* const known = std::ranges::find(printers, section.tag, &Printer::tag);
    // The Reader is a copy over the same bytes, so printing uses up nothing in the log.
    if (known != std::end(printers)) return known->print(Reader(section.data));
    // The top byte is the first letter: 0x41424344 prints as ABCD.
    for (int shift = 24; shift >= 0; shift -= 8)
        std::printf("%c", static_cast<char>(section.tag >> shift));
    std::printf(": %zu bytes\n", section.data.size());
}

} // namespace

void CrashLog::print() const {
    std::printf("crash log: %s", crash_type_name(type()));
    if (const auto second = second_type())
        std::printf(", then another crash: %s", crash_type_name(*second));
    std::printf("%s\n", is_cut() ? ", cut short" : "");
    for (const Section& section : sections_)
        print_section(section);
}

} // namespace chip
