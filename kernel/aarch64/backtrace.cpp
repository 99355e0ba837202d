#include "kernel/diagnostics/backtrace.h"

#include "kernel/diagnostics/crashlog.h"
#include "kernel/memory/mmu.h"
#include "kernel/port.h"

namespace {

enum class End : std::uint64_t { full = 1, chain_ended = 2, invalid_frame = 3, not_code = 4 };
constexpr std::uint64_t terminator(End reason) {
    return 0xffffff00 | static_cast<std::uint64_t>(reason);
}

// Where a thread began, its frame pointer holds this, in all but the last byte.
constexpr bool is_stop_marker(std::uint64_t frame_pointer) {
    return frame_pointer >> 8 == 0x77777777777777;
}

/// What the compiler keeps where the frame pointer points.
struct Link {
    std::uint64_t frame_pointer;
    std::uint64_t return_address;
};

} // namespace

std::size_t _kor_arch_backtrace(const kor_frame* frame, std::uint64_t* entries,
                                std::size_t max_entries) {
    if (max_entries <= 1) {
        _kor_crashlog_mark_truncated();
        if (max_entries == 1) entries[0] = terminator(End::full);
        return max_entries;
    }
    std::size_t count = 0;
    std::uint64_t frame_pointer;
    if (frame) {
        entries[count++] = frame->pc;
        frame_pointer = frame->x[29];
    } else {
        frame_pointer = static_cast<const Link*>(__builtin_frame_address(0))->frame_pointer;
    }

    End reason = End::chain_ended;
    while (frame_pointer != 0) {
        if (is_stop_marker(frame_pointer)) return count;
        if (frame_pointer < 4 || !_kor_mmu_is_readable(frame_pointer) ||
            !_kor_mmu_is_readable(frame_pointer + sizeof(std::uint64_t))) {
            reason = End::invalid_frame;
            break;
        }
        const Link link = *reinterpret_cast<const Link*>(frame_pointer);
        if (is_stop_marker(link.frame_pointer)) return count;
        if (count == max_entries - 1) {
            _kor_crashlog_mark_truncated();
            reason = End::full;
            break;
        }
        // The call lies before the return address. An odd value stands for what can't be code.
        const bool is_code = _kor_mmu_is_executable(link.return_address);
        entries[count++] = link.return_address - (is_code ? 4 : 3);
        frame_pointer = link.frame_pointer;
        if (!is_code) {
            reason = End::not_code;
            break;
        }
    }
    entries[count++] = terminator(reason);
    return count;
}
