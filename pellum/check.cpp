#include "pellum/check.h"

#include "pellum/last_act.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <cctype>
#include <iterator>

namespace pellum {

namespace {

/// Members end in an underscore that the texts don't show.
struct Text {
    char text[128] = {};
    explicit Text(const char* expression) {
        char* to = text;
        for (const char* at = expression; *at != '\0' && to != std::end(text) - 1; ++at)
            if (*at != '_' || std::isalnum(at[1]) || at[1] == '_') *to++ = *at;
    }
};

} // namespace

void check_failed(Check kind, const char* file, std::size_t line, const char* expression) {
    act_last();
    const Text shown(expression);
    const char* const text = shown.text;
    switch (kind) {
    case Check::ASSERT:
        CLogger::Assert("ASSERT: ", file, line, "%s\n", text);
        break;
    case Check::PRE:
        CLogger::Assert("PRE CONDITION: ", file, line, "%s \n", text);
        break;
    case Check::POST:
        CLogger::Assert("POST CONDITION: ", file, line, "%s \n", text);
        break;
    }
    port::halt(text);
}

} // namespace pellum
