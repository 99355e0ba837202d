#pragma once
// What real sensors have felt.

#include "chip/surroundings/surroundings.h"

#include <span>

namespace chip {

struct Recording {
    struct Row {
        double time;
        Felt felt;
    };

    /// A header line, then rows of ten numbers between commas: seconds, rotation rate, acceleration
    /// with gravity's sign reversed (as most sensors have it), and the field.
    static Recording parse(std::span<const std::byte> file);

    /// Between its rows; before the first and after the last, as those.
    Felt at(double time) const;

    std::vector<Row> rows;
};

} // namespace chip
