#include "camera/filters/AICam/nodes/results.h"
#include "pellum/version.h"

#include <cstdio>

/// The release's digits, which are hexadecimal.
const char* AcV1CommitHash() {
    static char text[9] = {};
    if (text[0] != '\0') return text;
    std::uint32_t digits = 0;
    for (const char* at = GetRelease(); *at != '\0'; ++at) {
        const char it = *at;
        if (it >= '0' && it <= '9') digits = digits << 4 | std::uint32_t(it - '0');
        if (it >= 'a' && it <= 'f') digits = digits << 4 | std::uint32_t(it - 'a' + 10);
    }
    std::snprintf(text, sizeof(text), "%08x", digits);
    return text;
}
