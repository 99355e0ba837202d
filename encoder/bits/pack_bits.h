#pragma once

#include <cstdint>

// Packs fields for the encoder hardware's bit buffers, which are filled from the least significant
// bit of 32-bit words.

/// The Exp-Golomb code of a value below 2^32 - 1. Returns its length in bits.
std::uint32_t numtoue(std::uint32_t value, std::uint32_t& code);

std::uint32_t bitReverse(std::uint32_t word);

/// Puts the first n bits of the source at the position in the destination. Bits behind them, up to
/// the end of the word that the last one falls in, are undefined.
void insertBitsLsb(std::uint32_t* destination, std::uint32_t position, const std::uint32_t* source,
                   std::uint32_t n);
