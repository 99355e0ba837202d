/*
 * Prints records and raw bytes as text through the caller's print function. One function walks a
 * table of labels and fetches each number from the record by its offset, the other formats sixteen
 * bytes to a line.
 */
#include "camera/drivers/NVMParser/layout/printing.h"

#include <cstdio>
#include <cstring>

namespace nvm {

void print_fields(PellumPrinter print, std::span<const Label> labels, const void* record,
                  int indent, const char* prefix) {
    for (const Label& label : labels)
        for (int element = 0; element < label.field.count; ++element) {
            char name[48];
            // Numbers an array's elements: first_number 1 and step 2 give 1, 3, 5. A name beyond
            // 47 characters is cut.
            std::snprintf(name, sizeof name, label.name, label.first_number + element * label.step);
            const auto* const field = static_cast<const std::byte*>(record) + label.field.offset;
            const auto value = [&](auto number) {
                // Copied, so that the field's address needs no alignment.
                std::memcpy(&number, field + element * sizeof number, sizeof number);
                return static_cast<double>(number);
            };
            if (label.field.bytes == sizeof(float))
                print("%*s%s%s = %f\n", indent, "", prefix, name, value(0.0f));
            else
                print("%*s%s%s = %.16f\n", indent, "", prefix, name, value(0.0));
        }
}

void CStyleByteMapDump(PellumPrinter print, const void* data, int size, const char* name) {
    constexpr int per_line = 16, width = sizeof " 00," - 1;
    if (name != nullptr) print("\n%s[%d] = {\n", name, size);
    for (int start = 0; start < size; start += per_line) {
        char line[per_line * width + 1];
        // An entry takes 4 characters, and the next one overwrites its terminator. The last
        // terminator ends the line, also where fewer than sixteen bytes are left.
        for (int i = 0; i < std::min(per_line, size - start); ++i)
            std::snprintf(line + i * width, width + 1, " %02x,",
                          static_cast<const std::uint8_t*>(data)[start + i]);
        print("%s\n", line);
    }
    if (name != nullptr) print("};\n");
}

} // namespace nvm
