#pragma once
// Checks and repair of data that modules keep in their own memory, and their serial numbers.

#include <cstddef>
#include <cstdint>

/// CRC-32 as in bzip2: polynomial 0x04C11DB7, most significant bit first.
std::uint32_t CRC32(const std::uint8_t* data, std::size_t length);

// A Hamming code that corrects one wrong bit and detects two. The check word has the overall parity
// in its top bit. 8 bits protect up to 15 bytes, 16 bits up to 4094.

/// 0: the data are right. Positive: where the one wrong bit is. -1: more than one are wrong.
std::int32_t eccCheck8(const std::uint8_t* data, std::size_t length, std::uint8_t check);
std::int32_t eccCheck16(const std::uint8_t* data, std::size_t length, std::uint16_t check);
/// Flips the bit there, in the data or in the check word: 1. 0: there is none.
int eccFix8(std::uint8_t* data, std::size_t length, std::uint8_t* check, std::int32_t position);
int eccFix16(std::uint8_t* data, std::size_t length, std::uint16_t* check, std::int32_t position);

/// Without I and O.
inline constexpr char base34_digits[] = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZ";
/// Writes a number of up to 16 bytes, the least significant first, in base 34. Its digits come out
/// in the same order, without a NUL. Returns how many, none for 0; -2: the number is too long.
std::int32_t stringDecodeBase34(const std::uint8_t* bytes, std::size_t count, char* text,
                                std::size_t capacity);
