#include "pellum/version.h"

#include <cstring>

namespace {

/// Entry `index` of texts that stand one behind the other; empty behind the last.
template <std::size_t size>
const char* entry(const char (&list)[size], std::size_t index) {
    const char* at = list;
    for (; index > 0 && *at != '\0'; --index) {
        at += strnlen(at, static_cast<std::size_t>(list + size - at)) + 1;
        if (at >= list + size) return "";
    }
    return at;
}

} // namespace

int GetRepositoryInfo(std::size_t index, const char** name, const char** version) {
    *name = entry(version_record.repository_names, index);
    *version = entry(version_record.repository_versions, index);
    return **name != '\0' && **version != '\0' ? 0 : -1;
}
