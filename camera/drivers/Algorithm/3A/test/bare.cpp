// What a CObject needs of the framework where no kernel runs.

#include "camera/drivers/Algorithm/3A/test/bare.h"

#include "pellum/port/port.h"
#include "pellum/profile.h"

#include <cstdio>
#include <cstdlib>

constexpr pellum::Profile pellum::profile = [] {
    Profile bare = {};
    bare.debug_level = 20;
    bare.strict = bare.logs_in_interrupts = true;
    return bare;
}();

void pellum::port::halt(const char* text) {
    std::printf("stopped: %s\n", text);
    std::abort();
}

namespace aaa::test {

namespace {
// The logger's callback is a plain function without an object, so this leads it to the Log that
// exists.
Log* current_log = nullptr;
} // namespace

Log::Log() : logger_(Append, std::vsnprintf) { current_log = this; }
Log::~Log() { current_log = nullptr; }

int Log::Append(const char* format, va_list arguments) {
    if (current_log == nullptr) return 0;
    char* const end = current_log->text_ + current_log->size_;
    const std::size_t room = sizeof(text_) - current_log->size_;
    const int count = std::vsnprintf(end, room, format, arguments);
    // vsnprintf returns the uncut length even when the text didn't fit, so the step is held to
    // room - 1. size_ thus stays below 8192, and room is at least 1 on the next call.
    current_log->size_ += std::min<std::size_t>(count, room - 1);
    return count;
}

} // namespace aaa::test
