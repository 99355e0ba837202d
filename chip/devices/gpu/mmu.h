#pragma once
// How the GPU reaches memory. It remembers every translation until it is told to forget, so that a
// missing invalidation shows.

#include "chip/coprocessor.h"

#include <array>
#include <map>
#include <optional>

namespace chip {

class GpuMmu {
  public:
    static constexpr std::uint32_t context_count = 64;

    explicit GpuMmu(Coprocessor& coprocessor) : coprocessor_(coprocessor) {}

    void set_tables(std::uint32_t context, std::uint64_t physical) {
        contexts_[context % context_count].tables = physical;
    }
    void invalidate(std::uint32_t context) { contexts_[context % context_count].pages.clear(); }
    void invalidate_all();
    void reset();

    /// What lies at a GPU address, within one page. Where nothing is, the access reads zeros,
    /// writes nowhere and leaves a fault.
    template <typename T>
    T& at(std::uint32_t context, std::uint64_t address) {
        static_assert(sizeof(T) <= sizeof nowhere_);
        return *reinterpret_cast<T*>(find(context, address, sizeof(T)));
    }
    /// The context of the first access that has failed since the last call.
    std::optional<std::uint32_t> take_fault();

  private:
    struct Context {
        std::uint64_t tables = 0;
        std::map<std::uint64_t, std::uint64_t> pages; ///< physical addresses, as remembered
    };

    std::byte* find(std::uint32_t context, std::uint64_t address, std::size_t size);
    std::optional<std::uint64_t> translate(Context& context, std::uint64_t page);
    template <typename Entry>
    std::optional<Entry> entry(std::uint64_t table, std::uint64_t index);

    Coprocessor& coprocessor_;
    std::array<Context, context_count> contexts_;
    std::optional<std::uint32_t> fault_;
    std::array<std::uint64_t, 4> nowhere_;
};

} // namespace chip
