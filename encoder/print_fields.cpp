#include "encoder/print_fields.h"

#include <cstring>

#include "encoder/print.h"

void printFields(const char* prefix, const void* record, std::span<const PrintedField> fields) {
    for (const auto& [name, offset, size] : fields) {
        uint32_t value = 0;
        std::memcpy(&value, static_cast<const uint8_t*>(record) + offset, size);
        encoderPrint("%s%s %d\n", prefix, name, value);
    }
}
