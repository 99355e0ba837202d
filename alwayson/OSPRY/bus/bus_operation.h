#pragma once
// The steps of a script, before a script controller turns them into words for its kind of bus.

#include "alwayson/OSPRY/core/request.h"

struct BusOperation {
    enum Type : std::uint8_t {
        nothing,
        read,
        write,
        address_to_read,  ///< a register's, with the device's read bits
        address_to_write, ///< the same within the device's mask, with its base
        reserved,
        i2c_word, ///< goes out as it stands
    };
    static constexpr std::uint8_t is_inline = 1; ///< a flag: `data` is the value, not its address

    std::uint64_t data = 0;
    std::uint16_t length = 0;
    Type type = nothing;
    std::uint8_t flags = 0;

    static constexpr BusOperation with_value(Type kind, std::uint32_t value) {
        return {value, 0, kind, is_inline};
    }
    static constexpr BusOperation reading(std::uint16_t bytes) {
        return {0, bytes, read, is_inline};
    }
    /// The bytes have to last until the script is loaded.
    static BusOperation writing(OSPRYBytes bytes) {
        return {reinterpret_cast<std::uintptr_t>(bytes.data()),
                static_cast<std::uint16_t>(bytes.size()), write, 0};
    }

    /// What a write sends; at most eight bytes when they are inline.
    OSPRYBytes bytes() const {
        if (flags & is_inline)
            return OSPRY_bytes_of(data).first(std::min<std::size_t>(length, sizeof data));
        return {reinterpret_cast<const std::byte*>(data), length};
    }
    std::uint32_t value() const {
        std::uint32_t word = static_cast<std::uint32_t>(data);
        if (!(flags & is_inline))
            std::memcpy(&word, reinterpret_cast<const void*>(data), sizeof word);
        return word;
    }
};
static_assert(sizeof(BusOperation) == 16);

using BusOperations = std::span<const BusOperation>;

/// Takes command words as far as it has room, and counts them all.
struct CommandWriter {
    std::span<std::uint32_t> room{};
    std::size_t count = 0;

    void put(std::uint32_t word) {
        if (count < room.size()) room[count] = word;
        ++count;
    }
    void markLast(std::uint32_t bits) {
        if (count != 0 && count <= room.size()) room[count - 1] |= bits;
    }
};

/// How a chip wants to be spoken to.
struct IOSMBDevice {
    static constexpr std::uint32_t dump_steps = 1 << 0, dump_words = 1 << 1; ///< debug flags

    std::uint16_t address = 0;      ///< on I2C: 7 bits
    std::uint8_t registerWidth = 1; ///< bytes, like the next: 1, 2 or 4
    std::uint8_t dataWidth = 1;
    bool bigEndian = false;
    bool readsWithZeros = false; ///< on SPI: what is sent meanwhile, in place of ones
    std::uint32_t debug = 0;
    std::uint32_t addressMask = ~0u, addressBase = 0, readBits = 0;

    /// The register address that such an operation sends.
    std::uint32_t registerOf(const BusOperation& operation) const {
        return operation.type == BusOperation::address_to_read
                   ? operation.value() | readBits
                   : (operation.value() & addressMask) | addressBase;
    }

    // For I2C.
    void buildCommands(BusOperations operations, CommandWriter& out) const;
    void encodeValue(std::uint32_t value, std::size_t width, CommandWriter& out) const;
    static void dumpCommands(std::span<const std::uint32_t> words);
};
