/*
 * Carries out a layout: each row's numbers are read from the block, turned into the bits of the
 * field's type and copied into the record. Block bytes beyond the end count as 0, so a short block
 * gives zeros or incomplete numbers and no error.
 */
#include "camera/drivers/NVMParser/layout/rows.h"

#include "arch/saturate.h"
#include "pellum/check.h"

#include <bit>
#include <cstring>

namespace nvm {

namespace {

/// The bits of a value as the field holds it.
std::uint64_t stored(double value, const Encoding& encoding, const Field& field) {
    if (field.type == Field::real)
        return field.bytes == sizeof(float)
                   ? std::bit_cast<std::uint32_t>(static_cast<float>(value))
                   : std::bit_cast<std::uint64_t>(value);
    // An integer of these encodings is exact in a double, so nothing is lost, and -1 becomes all
    // ones, which is right at any field width.
    if (encoding.is_integer()) return static_cast<std::uint64_t>(static_cast<std::int64_t>(value));
    // Values from 2^31 up fit this type but not the signed one below.
    if (field.type == Field::unsigned_ && field.bytes == sizeof(std::uint32_t))
        return arch::saturate<std::uint32_t>(value);
    return static_cast<std::uint64_t>(arch::saturate<std::int32_t>(value));
}

} // namespace

void decode_into(Layout layout, Bytes block, std::span<std::byte> record) {
    for (const Row& row : layout) {
        const Field& field = row.field;
        PELLUM_CHECK(ASSERT,
                     field.offset + std::size_t{field.count} * field.bytes <= record.size());
        for (unsigned element = 0; element < field.count; ++element) {
            const std::uint64_t bits =
                stored(row.encoding.read(block, row.place(element)), row.encoding, field);
            // Takes the low bytes of the word, which come first on a little-endian machine.
            std::memcpy(&record[field.offset + element * field.bytes], &bits, field.bytes);
        }
    }
}

} // namespace nvm
