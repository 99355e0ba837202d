#pragma once

#include "arch/change.h"

#include <cstdint>
#include <cstring>
#include <span>

// The encoder's registers, by their offsets in `registers.h`. Changing bits is not atomic: only the
// flow controller's task does it.
namespace hw {

inline std::uintptr_t window = 0; ///< where they are mapped; set once, before the first task runs

inline std::uint32_t read(std::uint32_t offset) { return arch::read32(window + offset); }
inline void write(std::uint32_t offset, std::uint32_t value) {
    arch::write32(window + offset, value);
}
inline void change(std::uint32_t offset, std::uint32_t cleared, std::uint32_t set) {
    arch::change32(window + offset, cleared, set);
}
inline void set(std::uint32_t offset, std::uint32_t bits) { change(offset, 0, bits); }
inline void clear(std::uint32_t offset, std::uint32_t bits) { change(offset, bits, 0); }
inline void pulse(std::uint32_t offset, std::uint32_t bits) {
    set(offset, bits);
    clear(offset, bits);
}

struct Word {
    std::uint32_t address;
    std::uint32_t value;
};
/// A table of words, or of anything else that has an address and a value.
inline void writeAll(const auto& table) {
    const std::uintptr_t base = window;
    for (const auto& [address, value] : table)
        arch::write32(base + address, value);
}

/// Consecutive registers.
inline void writeWords(std::uint32_t offset, std::span<const std::uint32_t> words) {
    std::uintptr_t to = window + offset;
    for (const std::uint32_t word : words)
        arch::write32(to, word), to += 4;
}
inline void fill(std::uint32_t offset, std::uint32_t count, std::uint32_t value) {
    for (std::uintptr_t to = window + offset; count > 0; --count, to += 4)
        arch::write32(to, value);
}
inline void readWords(std::uint32_t offset, std::span<std::uint32_t> words) {
    std::uintptr_t from = window + offset;
    for (std::uint32_t& word : words)
        word = arch::read32(from), from += 4;
}

/// The first bytes of a record that consists of whole words.
template <typename Record>
void writeRecord(std::uint32_t offset, const Record& record, std::size_t size = sizeof(Record)) {
    const auto* const bytes = reinterpret_cast<const std::byte*>(&record);
    const std::uintptr_t to = window + offset;
    for (std::size_t i = 0; i < size; i += 4) {
        std::uint32_t word;
        std::memcpy(&word, bytes + i, 4);
        arch::write32(to + i, word);
    }
}
template <typename Record>
Record readRecord(std::uint32_t offset) {
    std::uint32_t words[sizeof(Record) / 4];
    readWords(offset, words);
    Record record;
    std::memcpy(&record, words, sizeof(record));
    return record;
}

} // namespace hw
