#pragma once
// The words in which blocks/ describes the ISP's sections. map.h has what is computed from them.

#include "camera/IspEngine/registers/field.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <span>

namespace isp {

/// A vector for constant data. Too many items don't compile.
template <typename T, std::size_t capacity>
class List {
  public:
    constexpr List() = default;
    constexpr List(std::initializer_list<T> items) {
        for (const T& item : items)
            push_back(item);
    }
    constexpr void push_back(const T& item) { items_[size_++] = item; }

    constexpr std::uint32_t size() const { return size_; }
    constexpr bool empty() const { return size_ == 0; }
    constexpr const T* begin() const { return items_; }
    constexpr const T* end() const { return items_ + size_; }
    constexpr const T& operator[](std::size_t index) const { return items_[index]; }
    constexpr T& back() { return items_[size_ - 1]; }

  private:
    std::uint32_t size_ = 0;
    T items_[capacity] = {};
};

/// Consecutive registers, by the offsets of the first and the last.
struct Range {
    std::uint32_t first = 0;
    std::uint32_t last = 0;

    constexpr std::uint32_t bytes() const { return last + 4 - first; }
    constexpr std::uint32_t words() const { return bytes() / 4; }
    constexpr bool contains(std::uint32_t offset) const {
        return offset >= first && offset <= last;
    }
    constexpr bool overlaps(Range other) const {
        return first <= other.last && other.first <= last;
    }
    constexpr Range in(std::uint32_t base) const { return {base + first, base + last}; }
    constexpr bool operator==(const Range&) const = default;
};

inline constexpr std::uint8_t no_channel = 0xFF;

/// A DMA channel. The blocks behind it (compression, companion, context) take the next identifiers.
struct Channel {
    std::uint8_t id = no_channel;
    bool writes = false; ///< to memory
    std::uint8_t bytes = 0;
    std::uint32_t offset = 0;
    bool is_compressible = false;
    bool is_companion = false;
    std::uint8_t companion_compression_bytes = 0;
    std::uint8_t unit_shift = 0; ///< a linear channel counts its size in units of 2^shift bytes
    bool is_chroma = false;      ///< carries the second plane of formats that have two

    constexpr Channel compressible() const { return with(&Channel::is_compressible, true); }
    constexpr Channel chroma() const { return with(&Channel::is_chroma, true); }
    constexpr Channel unit(std::uint8_t shift) const { return with(&Channel::unit_shift, shift); }
    constexpr Channel companion(std::uint8_t compression_bytes = 0) const {
        return with(&Channel::is_companion, true)
            .with(&Channel::companion_compression_bytes, compression_bytes);
    }

  private:
    template <typename T>
    constexpr Channel with(T Channel::*member, T value) const {
        Channel changed = *this;
        changed.*member = value;
        return changed;
    }
};

// Picture channels have 13-bit offsets, wide ones 20 bits; linear ones move so many bytes.
constexpr Channel channel(int id, std::uint32_t offset, bool writes, std::uint8_t bytes) {
    return {static_cast<std::uint8_t>(id), writes, bytes, offset};
}
constexpr Channel reads(int id, std::uint32_t at) { return channel(id, at, false, 36); }
constexpr Channel reads_linear(int id, std::uint32_t at) { return channel(id, at, false, 28); }
constexpr Channel reads_wide(int id, std::uint32_t at) { return channel(id, at, false, 44); }
constexpr Channel writes(int id, std::uint32_t at) { return channel(id, at, true, 52); }
constexpr Channel writes_linear(int id, std::uint32_t at) { return channel(id, at, true, 28); }
constexpr Channel writes_wide(int id, std::uint32_t at) { return channel(id, at, true, 68); }

/// What a section's registers are made of: the registers of one stage, or a channel.
struct Piece {
    constexpr Piece() = default;
    constexpr Piece(Range registers) : range(registers) {}
    constexpr Piece(Channel it) : range{it.offset, it.offset + it.bytes - 4}, channel(it) {}

    Range range;
    Channel channel;
};

/// Pieces in the order in which they are copied.
struct Pieces : List<Piece, 40> {
    /// Stages that lie back to back, by where each begins and the last register of all.
    constexpr Pieces stages(std::uint32_t base, std::initializer_list<std::uint32_t> starts,
                            std::uint32_t last) const {
        Pieces more = *this;
        for (const std::uint32_t* it = starts.begin(); it != starts.end(); ++it)
            more.push_back(Range{*it, it + 1 == starts.end() ? last : it[1] - 4}.in(base));
        return more;
    }
    constexpr Pieces then(std::initializer_list<Piece> pieces) const {
        Pieces more = *this;
        for (const Piece& piece : pieces)
            more.push_back(piece);
        return more;
    }
};

/// A memory behind two registers: `port` chooses the entry, the next register reads and writes it.
struct Table {
    int id = 0;
    std::uint32_t port = 0;
    std::uint32_t entries = 0; ///< of each component
    std::uint32_t components = 1;
    bool is_result = false; ///< the hardware fills it
    static constexpr std::uint32_t zeros(std::uint32_t, std::uint32_t) { return 0; }
    /// What it holds after a reset.
    std::uint32_t (*initial)(std::uint32_t component, std::uint32_t index) = zeros;
    /// Not 0: the port's index counts pages of 1024, each of which has only so many entries.
    std::uint32_t page_entries = 0;
};
constexpr Table result_table(int id, std::uint32_t port, std::uint32_t entries) {
    return {id, port, entries, 1, true};
}

/// `count` registers that hold this value after a reset.
struct Reset {
    constexpr Reset(std::uint32_t at = 0, std::uint32_t word = 0, std::uint32_t times = 1,
                    std::uint32_t apart = 4)
        : offset(at), value(word), count(times), stride(apart) {}
    constexpr Reset(Setting it) : Reset(it.offset, it.bits) {}

    std::uint32_t offset;
    std::uint32_t value;
    std::uint32_t count;
    std::uint32_t stride;
};

struct Section {
    int id = 0;
    /// Ports, results and reset values count from here, so that twin blocks share their lists.
    std::uint32_t base = 0;
    Pieces pieces = {};
    List<Table, 21> tables = {};
    List<Range, 23> results = {};       ///< read back after every job
    std::span<const Reset> resets = {}; ///< all other registers start as 0
};

} // namespace isp
