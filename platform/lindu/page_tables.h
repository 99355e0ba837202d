#pragma once
// Translation tables for 64 GiB of addresses: a master table with an entry for each 32 MiB, and
// tables of 16 KiB pages where an entry isn't enough.

#include "pellum/hardware/memory_map.h"

#include <span>

namespace lindu {

inline constexpr std::uint64_t page_size = 1 << 14;
inline constexpr std::uint64_t slot_size = 1 << 25; ///< what an entry of the master table covers

/// Where regions overlap, the first one counts.
class PageTables {
  public:
    PageTables() = default;
    ~PageTables();
    PageTables(const PageTables&) = delete;
    PageTables& operator=(const PageTables&) = delete;

    /// Once. False without memory, or when a region isn't made of whole pages that can be mapped.
    bool build(std::span<const sMMURegion> regions);

    std::uint64_t root() const { return reinterpret_cast<std::uintptr_t>(tables_); }
    std::size_t size() const { return total_ * page_size; }
    std::size_t total() const { return total_; } ///< tables, the master among them

    /// The range gets the region's attributes; it leads where it did. Answers the entries that
    /// changed, from the first to the last.
    std::span<const std::uint64_t> reconfigure(const sMMURegion& region);
    /// Where an address leads, whoever may go there.
    std::uint64_t physical(std::uint64_t address) const;
    /// The descriptor that decides over an address.
    std::uint64_t descriptor(std::uint64_t address) const;

  private:
    static constexpr std::size_t entries = 2048; ///< of each table

    bool allocate(std::span<const sMMURegion> regions);
    void fill(const sMMURegion& region);
    std::uint64_t& entry(std::uint64_t address);

    std::byte* memory_ = nullptr;
    std::uint64_t* tables_ = nullptr; ///< the master table first
    std::size_t total_ = 0;
};

} // namespace lindu
