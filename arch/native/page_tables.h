#pragma once
// Reads translation tables in the architecture's long format, as the processor's table walk does.

#include "arch/translation.h"

#include <functional>

namespace arch::native {

/// A range of virtual addresses and what it leads to.
struct Span {
    std::uint64_t begin = 0;
    std::uint64_t last = 0;
    std::uint64_t physical = 0;
    bool writable = false;
    bool mapped = false;
    bool cached = false;

    bool contains(std::uint64_t address) const { return address >= begin && address <= last; }
    std::uint64_t at(std::uint64_t address) const { return physical + (address - begin); }
    Span part(std::uint64_t from, std::uint64_t to) const {
        return {from, to, at(from), writable, mapped, cached};
    }
    /// The other span continues this one, or is a part of it.
    bool agrees_with(const Span& other) const {
        if (!mapped || !other.mapped) return mapped == other.mapped;
        return at(other.begin) == other.physical && writable == other.writable &&
               cached == other.cached;
    }
};

class PageTables {
  public:
    std::uint64_t roots[2] = {};
    std::uint64_t control = 0;
    std::uint64_t attributes = 0;

    /// The page, block or hole that `address` lies in.
    Span find(std::uint64_t address) const;
    /// Everything that the tables say, in ascending order; neighbours that agree come as one.
    void visit(const std::function<void(const Span&)>& visitor) const;

  private:
    struct Shape {
        unsigned page_shift;
        unsigned bits; ///< of an address inside this half; 0 when it isn't walked
        std::uint64_t base;
        unsigned bits_a_level() const { return page_shift - 3; }
        unsigned top_shift() const;
    };
    Shape shape(Half half) const;
};

} // namespace arch::native
