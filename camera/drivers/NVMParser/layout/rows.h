#pragma once
// A layout is a table of rows, each of which says where a block keeps a field of a record:
//
//     constexpr Row lens[] = {
//         {6, f32, APS(SingleModulePFL)},
//         {0x3E, f24, APS(APS_Delta_C).first(3)},  // an array's elements follow each other
//         {24, u16, APS(AFCalDAC), 10},            // or lie a stride apart
//     };
//     decode(lens, block, record);

#include "camera/drivers/NVMParser/layout/encoding.h"

#include <algorithm>
#include <type_traits>
#include <utility>

namespace nvm {

/// A number in a record, or an array of numbers.
struct Field {
    enum Type : std::uint8_t { unsigned_, signed_, real };

    std::uint16_t offset;
    Type type;
    std::uint8_t bytes;
    std::uint8_t count = 1;

    /// The field of this C++ type at a byte of the record.
    template <typename Member>
    static constexpr Field at(std::size_t offset) {
        using Number = std::remove_all_extents_t<Member>;
        static_assert(std::is_arithmetic_v<Number>);
        return {static_cast<std::uint16_t>(offset),
                std::is_floating_point_v<Number> ? real
                : std::is_signed_v<Number>       ? signed_
                                                 : unsigned_,
                sizeof(Number), sizeof(Member) / (sizeof(Number))};
    }
    constexpr Field slice(unsigned index, unsigned length) const {
        return {static_cast<std::uint16_t>(offset + index * bytes), type, bytes,
                static_cast<std::uint8_t>(length)};
    }
    constexpr Field first(unsigned length) const { return slice(0, length); }
    /// This field and those of its type that follow it in the record, `length` in all.
    constexpr Field run(unsigned length) const { return slice(0, length); }
};

#define NVM_FIELD(Record, member)                                                                  \
    ::nvm::Field::at<std::remove_reference_t<decltype(std::declval<Record&>().member)>>(           \
        offsetof(Record, member))

struct Row {
    std::uint16_t offset;
    Encoding encoding;
    Field field;
    std::uint8_t stride = 0; ///< 0: the encoding's size

    constexpr std::size_t place(unsigned element) const {
        return offset + element * std::size_t{stride != 0 ? stride : encoding.bytes};
    }
};
using Layout = std::span<const Row>;

/// How many bytes of a block a layout reads.
constexpr std::size_t length(Layout layout) {
    std::size_t end = 0;
    for (const Row& row : layout)
        end = std::max(end, row.place(row.field.count - 1u) + row.encoding.bytes);
    return end;
}

/// Writes the layout's fields and no other byte. An integer field keeps the low bits of its value;
/// a real value is first cut toward zero and saturated to 32 bits.
void decode_into(Layout layout, Bytes block, std::span<std::byte> record);

template <typename Record>
void decode(Layout layout, Bytes block, Record& record) {
    decode_into(layout, block, std::as_writable_bytes(std::span(&record, 1)));
}

} // namespace nvm
