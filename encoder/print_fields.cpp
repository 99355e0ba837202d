/*
 * Prints plain records through a table of names, offsets and sizes.
 */
#include "encoder/print_fields.h"

#include "encoder/print.h"

#include <cstring>

std::uint32_t PrintedField::ValueIn(const void* record, std::uint32_t index) const {
    // Fields of one or two bytes fill only part of it; the rest must be zero.
    std::uint32_t value = 0;
    std::memcpy(&value, static_cast<const std::uint8_t*>(record) + offset + index * size, size);
    return value;
}

void printFields(const char* prefix, const void* record, std::span<const PrintedField> fields) {
    for (const PrintedField& field : fields)
        encoderPrint("%s%s %d\n", prefix, field.name, field.ValueIn(record));
}
