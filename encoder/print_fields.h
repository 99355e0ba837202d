#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

/// A field of a plain record, for dumps. FIELD_OF(record type, field) describes one by its name; a
/// field of a nested record is written with its path.
struct PrintedField {
    const char* name;
    std::uint32_t offset;
    std::uint32_t size; ///< 1, 2 or 4 bytes

    /// With an index the field is the first element of an array.
    std::uint32_t ValueIn(const void* record, std::uint32_t index = 0) const;
};

#define FIELD_OF(record, field)                                                                    \
    PrintedField { #field, offsetof(record, field), sizeof(record::field) }

/// One line for each field: the prefix, its name and its value.
void printFields(const char* prefix, const void* record, std::span<const PrintedField> fields);
