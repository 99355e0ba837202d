#include "chip/surroundings/recording.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace chip {

Recording Recording::parse(std::span<const std::byte> file) {
    std::vector<char> text(file.size() + 1);
    std::ranges::transform(file, text.begin(), std::to_integer<char>);
    Recording recording;
    for (char* rest = text.data(); (rest = std::strchr(rest, '\n')) && *++rest != 0;) {
        const auto next = [&rest] {
            const double value = std::strtod(rest, &rest);
            if (*rest == ',') ++rest;
            return value;
        };
        const auto vector = [&next] { return Vector3{next(), next(), next()}; };
        recording.rows.push_back({next(), {vector(), vector() * -1, vector()}});
    }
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
