#include "camera/filters/Algorithm/PDAF/control/lines.h"

#include "pellum/objects/CLogger.h"

#include <cstdarg>
#include <cstring>

namespace PDAF {

void Lines::operator()(const char* format, ...) const {
    if (!enabled_) return;
    char text[128];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    CLogger::Print("PDAF:CH%u%s%s\n", channel_, topic_, text);
}

void list(const Lines& lines, int section, std::initializer_list<Entry> entries) {
    for (const Entry& it : entries) {
        const bool conclusion = std::strchr(it.label, '>') != nullptr;
        lines("[%d] %-24s %c %15s%s", section, it.label, conclusion ? ' ' : '=', it.value, it.more);
    }
}

} // namespace PDAF
