#pragma once
// Translation tables of the kernel's address space: one or two halves, a granule of 4 or 16 KB. The
// start code builds them while translation is still off and the kernel goes on with the same ones,
// so nothing here has a state of its own and every access is aligned.

#include "kernel/image.h"
#include "kernel/status.h"

#include <cstddef>
#include <cstdint>

/// Pages for tables, handed out in order and never returned.
struct kor_table_pool {
    std::uint64_t physical = 0;
    std::uintptr_t address = 0; ///< where the code that writes the tables finds them
    std::size_t pages = 0;
    std::size_t used = 0;
};

/// What a mapping is like, as the bits of a descriptor.
struct kor_mapping {
    std::uint64_t bits = 0;
    bool accessible = false;
};

class kor_translation_tables {
  public:
    kor_translation_tables() = default;
    /// Starts with empty top-level tables, the lower half's first.
    kor_translation_tables(const kor_layout& layout, const kor_table_pool& pool);

    /// The pool is now found elsewhere.
    void move_pool(std::uintptr_t address) { pool_.address = address; }
    const kor_table_pool& pool() const { return pool_; }

    /// True when the range lies in one of the halves.
    bool covers(std::uintptr_t address, std::size_t size) const { return find(address, size); }
    std::uintptr_t start(unsigned half) const { return spaces_[half].start; }
    std::size_t size(unsigned half) const {
        return spaces_[half].bits ? std::size_t{1} << spaces_[half].bits : 0;
    }
    std::uint64_t top_table(unsigned half) const { return spaces_[half].table; }

    static constexpr std::uint64_t keep_physical = ~std::uint64_t{0};
    /// Whole pages inside one half. With keep_physical only the attributes change, and what was
    /// never mapped stays so.
    void map(std::uint64_t physical, std::uintptr_t address, std::size_t size, kor_mapping mapping);
    void unmap(std::uintptr_t address, std::size_t size);

    /// The descriptor that decides about an address, and how many address bits it covers.
    struct Entry {
        std::uint64_t descriptor;
        unsigned shift;
    };
    Entry find_entry(std::uintptr_t address) const;

  private:
    struct Space {
        std::uintptr_t start = 0;
        std::uint64_t table = 0; ///< physical
        std::uint8_t bits = 0;   ///< 0: there is no such half
        std::uint8_t top_shift = 0;
    };
    struct Change;

    const Space* find(std::uintptr_t address, std::size_t size) const;
    std::uint64_t take_table();
    std::uint64_t* entries(std::uint64_t table) const;
    unsigned index_bits() const { return page_shift_ - 3u; }
    std::size_t index(const Space& space, std::uintptr_t address, unsigned shift) const {
        return (address - space.start) >> shift & ((std::size_t{1} << index_bits()) - 1);
    }
    std::uint64_t split(std::uint64_t block, unsigned shift);
    void apply(const Change& change, std::uint64_t table, unsigned shift, std::uintptr_t address,
               std::uintptr_t last);

    kor_table_pool pool_{};
    Space spaces_[2]{};
    std::uint32_t page_shift_ = 0;
};
