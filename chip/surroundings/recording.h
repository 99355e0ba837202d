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

    /// A modelled hand in the phases of the recorded one, for a checkout without that: at rest;
    /// held tilted to each side, and turned; spun off centre; at rest beside a magnet.
    static Recording modelled();

    /// Between its rows; before the first and after the last, as those.
    Felt at(double time) const;

    std::vector<Row> rows;
};

} // namespace chip
