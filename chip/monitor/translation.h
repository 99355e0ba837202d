#pragma once
// The physical address map of one coprocessor: second-stage translation tables. What isn't mapped
// is device space, where accesses trap.

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace chip::monitor {

class Translation {
  public:
    Translation();
    ~Translation();
    Translation(const Translation&) = delete;
    Translation& operator=(const Translation&) = delete;

    /// Makes `size` bytes of the machine's memory appear at `address`. All are whole pages.
    void map(std::uint64_t address, std::byte* memory, std::size_t size);
    void unmap(std::uint64_t address, std::size_t size);
    /// Translates for the calling core from now on.
    void activate() const;

    static constexpr std::size_t page = 0x1000;

  private:
    struct Table {
        std::array<std::uint64_t, page / 8> entries;
    };
    Table* create_table();
    std::uint64_t& page_entry(std::uint64_t address);

    std::vector<Table*> tables_; ///< all of them; the first is the top
};

} // namespace chip::monitor
