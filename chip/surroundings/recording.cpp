#include "chip/surroundings/recording.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace chip {

Recording Recording::load(const char* path) {
    Recording recording;
    std::FILE* const file = std::fopen(path, "r");
    if (!file) return recording;
    char line[256];
    for (bool is_header = true; std::fgets(line, sizeof line, file); is_header = false) {
        char* rest = line;
        const auto next = [&rest] {
            const double value = std::strtod(rest, &rest);
            if (*rest == ',') ++rest;
            return value;
        };
        const auto vector = [&next] { return Vector3{next(), next(), next()}; };
        if (!is_header) recording.rows.push_back({next(), {vector(), vector() * -1, vector()}});
    }
    std::fclose(file);
    return recording;
}

Felt Recording::at(double time) const {
    const auto after = std::ranges::upper_bound(rows, time, {}, &Row::time);
    if (after == rows.begin()) return after->felt;
    const Row& before = after[-1];
    if (after == rows.end()) return before.felt;
    const double share = (time - before.time) / (after->time - before.time);
    const auto between = [&](Vector3 Felt::*part) {
        return before.felt.*part + (after->felt.*part - before.felt.*part) * share;
    };
    return {between(&Felt::rotation_rate), between(&Felt::acceleration), between(&Felt::field)};
}

} // namespace chip
