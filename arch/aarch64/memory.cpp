// Copying and filling for images: the C library for bare machines does both byte by byte.
//
// Memory may behave like a device, before translation is on or where a firmware maps it so. Words
// are therefore aligned, and vector registers stay out of it.

#include <cstddef>
#include <cstdint>
#include <utility>

namespace {

using Word [[gnu::may_alias]] = std::uint64_t;

std::uintptr_t address(const void* pointer) { return reinterpret_cast<std::uintptr_t>(pointer); }
bool is_aligned(const void* pointer) { return address(pointer) % sizeof(Word) == 0; }
/// Whether words can do most of it.
bool are_alike(const void* a, const void* b) {
    return (address(a) ^ address(b)) % sizeof(Word) == 0;
}

/// All is read before anything is written, so that the compiler may move pairs.
template <typename Unit, std::size_t... i>
[[gnu::always_inline]] inline void copy_up(std::uint8_t*& to, const std::uint8_t*& from,
                                           std::index_sequence<i...>) {
    using Alias [[gnu::may_alias]] = Unit;
    const Unit units[] = {reinterpret_cast<const Alias*>(from)[i]...};
    ((reinterpret_cast<Alias*>(to)[i] = units[i]), ...);
    to += sizeof(units);
    from += sizeof(units);
}
/// The part of `size` that is less than twice `count` units, bit by bit.
template <typename Unit, std::size_t count>
[[gnu::always_inline]] inline void copy_rest(std::uint8_t*& to, const std::uint8_t*& from,
                                             std::size_t size) {
    if (size & count * sizeof(Unit)) copy_up<Unit>(to, from, std::make_index_sequence<count>());
    if constexpr (count > 1) copy_rest<Unit, count / 2>(to, from, size);
}
/// Both are aligned to the unit.
template <typename Unit>
[[gnu::always_inline]] inline void copy_aligned(std::uint8_t* to, const std::uint8_t* from,
                                                std::size_t size) {
    constexpr std::size_t count = 8, block = count * sizeof(Unit);
    for (const std::uint8_t* const end = from + size / block * block; from != end;)
        copy_up<Unit>(to, from, std::make_index_sequence<count>());
    copy_rest<Unit, count / 2>(to, from, size);
    if constexpr (sizeof(Unit) > 4) copy_rest<std::uint32_t, 1>(to, from, size);
    if constexpr (sizeof(Unit) > 1) copy_rest<std::uint8_t, 2>(to, from, size);
}
template <typename Unit>
[[gnu::always_inline]] inline void copy_down(std::uint8_t*& to, const std::uint8_t*& from,
                                             std::size_t& size) {
    to -= sizeof(Unit);
    from -= sizeof(Unit);
    size -= sizeof(Unit);
    *reinterpret_cast<Unit*>(to) = *reinterpret_cast<const Unit*>(from);
}

/// Records that are packed to four bytes are common enough for a way of their own.
[[gnu::noinline]] void* copy_unaligned(std::uint8_t* const destination, const std::uint8_t* from,
                                       std::size_t size) {
    std::uint8_t* to = destination;
    if ((address(to) ^ address(from)) % sizeof(std::uint32_t) != 0) {
        copy_aligned<std::uint8_t>(to, from, size);
        return destination;
    }
    for (; address(to) % sizeof(std::uint32_t) != 0 && size > 0; --size)
        *to++ = *from++;
    if (!are_alike(to, from) || size < sizeof(Word)) {
        copy_aligned<std::uint32_t>(to, from, size);
        return destination;
    }
    if (!is_aligned(to)) {
        copy_up<std::uint32_t>(to, from, std::make_index_sequence<1>());
        size -= sizeof(std::uint32_t);
    }
    copy_aligned<std::uint64_t>(to, from, size);
    return destination;
}

struct Block {
    Word words[4];
};

} // namespace

extern "C" {

void* memcpy(void* destination, const void* source, std::size_t size) {
    auto* to = static_cast<std::uint8_t*>(destination);
    auto* from = static_cast<const std::uint8_t*>(source);
    if ((address(to) | address(from)) % sizeof(Word) != 0) return copy_unaligned(to, from, size);
    copy_aligned<std::uint64_t>(to, from, size);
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
