#pragma once

#include <utility>

/// The debug level that these bits ask for: the last one counts. Without any, it stays.
inline int debug_level_of(std::uint32_t bits, int level) {
    for (const auto& [bit, wanted] : {std::pair{0, 30}, std::pair{1, 40}, std::pair{10, 20}})
        if ((bits >> bit & 1) != 0) level = wanted;
    return level;
}
