#pragma once
// Dumps of records and blocks.

#include "camera/drivers/NVMParser/layout/rows.h"
#include "pellum/types.h"

namespace nvm {

/// A field of floats or doubles with its name. An array's name is a format for the element's
/// number.
struct Label {
    const char* name;
    Field field;
    std::uint8_t first_number = 0, step = 1;
};

/// A line for each number: `indent` blanks, the prefix, the name and the value.
void print_fields(PellumPrinter print, std::span<const Label> labels, const void* record,
                  int indent, const char* prefix = "");

/// Bytes as the initialiser of an array; without a name only its lines.
void CStyleByteMapDump(PellumPrinter print, const void* data, int size, const char* name);

/// What SpecialFn wants as its third argument to add byte maps to its dumps.
inline constexpr std::uint64_t raw_dump_code = 1;

} // namespace nvm
