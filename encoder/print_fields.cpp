#include "encoder/print_fields.h"

#include <cstring>

#include "encoder/print.h"

uint32_t PrintedField::ValueIn(const void* record, uint32_t index) const {
    uint32_t value = 0;
    std::memcpy(&value, static_cast<const uint8_t*>(record) + offset + index * size, size);
    return value;
}

void printFields(const char* prefix, const void* record, std::span<const PrintedField> fields) {
    for (const PrintedField& field : fields)
        encoderPrint("%s%s %d\n", prefix, field.name, field.ValueIn(record));
}
