// Copying and filling for images: the C library for bare machines does both byte by byte.
//
// Memory may behave like a device, before translation is on or where a firmware maps it so. Words
// are therefore aligned, and vector registers stay out of it.

#include <cstddef>
#include <cstdint>

namespace {

using Word [[gnu::may_alias]] = std::uint64_t;

std::uintptr_t address(const void* pointer) { return reinterpret_cast<std::uintptr_t>(pointer); }
bool is_aligned(const void* pointer) { return address(pointer) % sizeof(Word) == 0; }
/// Whether words can do most of it.
bool are_alike(const void* a, const void* b) {
    return (address(a) ^ address(b)) % sizeof(Word) == 0;
}

template <typename Unit>
[[gnu::always_inline]] inline void copy_up(std::uint8_t*& to, const std::uint8_t*& from,
                                           std::size_t& size) {
    *reinterpret_cast<Unit*>(to) = *reinterpret_cast<const Unit*>(from);
    to += sizeof(Unit);
    from += sizeof(Unit);
    size -= sizeof(Unit);
}
template <typename Unit>
[[gnu::always_inline]] inline void copy_down(std::uint8_t*& to, const std::uint8_t*& from,
                                             std::size_t& size) {
    to -= sizeof(Unit);
    from -= sizeof(Unit);
    size -= sizeof(Unit);
    *reinterpret_cast<Unit*>(to) = *reinterpret_cast<const Unit*>(from);
}

struct Block {
    Word words[4];
};

} // namespace

extern "C" {

void* memcpy(void* destination, const void* source, std::size_t size) {
    auto* to = static_cast<std::uint8_t*>(destination);
    auto* from = static_cast<const std::uint8_t*>(source);
    if (are_alike(to, from)) {
        while (size > 0 && !is_aligned(to))
            copy_up<std::uint8_t>(to, from, size);
        while (size >= sizeof(Block))
            copy_up<Block>(to, from, size);
        while (size >= sizeof(Word))
            copy_up<Word>(to, from, size);
    }
    while (size > 0)
        copy_up<std::uint8_t>(to, from, size);
    return destination;
}

void* memmove(void* destination, const void* source, std::size_t size) {
    // Upwards is right unless the destination begins inside the source.
    if (address(destination) - address(source) >= size) return memcpy(destination, source, size);
    auto* to = static_cast<std::uint8_t*>(destination) + size;
    auto* from = static_cast<const std::uint8_t*>(source) + size;
    if (are_alike(to, from)) {
        while (size > 0 && !is_aligned(to))
            copy_down<std::uint8_t>(to, from, size);
        while (size >= sizeof(Word))
            copy_down<Word>(to, from, size);
    }
    while (size > 0)
        copy_down<std::uint8_t>(to, from, size);
    return destination;
}

void* memset(void* destination, int value, std::size_t size) {
    auto* to = static_cast<std::uint8_t*>(destination);
    const auto byte = static_cast<std::uint8_t>(value);
    const Word word = byte * 0x0101010101010101;
    for (; size > 0 && !is_aligned(to); --size)
        *to++ = byte;
    for (; size >= sizeof(Block); size -= sizeof(Block), to += sizeof(Block))
        *reinterpret_cast<Block*>(to) = {{word, word, word, word}};
    for (; size >= sizeof(Word); size -= sizeof(Word), to += sizeof(Word))
        *reinterpret_cast<Word*>(to) = word;
    for (; size > 0; --size)
        *to++ = byte;
    return destination;
}
}
