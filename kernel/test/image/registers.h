#pragma once

#include <cstdint>

extern "C" {
/// Writes the pattern into every register that a call may change.
void fill_registers(std::uint64_t pattern);
/// Fills nearly all registers, lets time pass, and answers 1 when any of them has changed.
int registers_change_in(std::uint64_t loops);
}
