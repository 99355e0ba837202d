#pragma once
// The detector's two kinds of memory: the blob, which nobody has checked, and the work area, from
// which all tables are carved while a context is built.

#include "arch/round_up.h"

#include <cstdint>
#include <cstring>
#include <new>
#include <optional>
#include <span>

namespace nde {

using Bytes = std::span<const std::byte>;

inline std::optional<Bytes> part(Bytes whole, std::uint64_t offset, std::uint64_t size) {
    if (offset > whole.size() || size > whole.size() - offset) return std::nullopt;
    return whole.subspan(offset, size);
}

template <typename T>
bool read(Bytes whole, std::uint64_t offset, T& value) {
    const auto bytes = part(whole, offset, sizeof value);
    if (bytes) std::memcpy(&value, bytes->data(), sizeof value);
    return bytes.has_value();
}

/// An array where it lies. Null when it is cut off or misaligned.
template <typename T>
const T* view(Bytes whole, std::uint64_t offset, std::uint64_t count) {
    const auto bytes = part(whole, offset, count * sizeof(T));
    if (!bytes || reinterpret_cast<std::uintptr_t>(bytes->data()) % alignof(T)) return nullptr;
    return reinterpret_cast<const T*>(bytes->data());
}

/// Hands out zeroed blocks, and never takes one back.
class Arena {
  public:
    static constexpr std::size_t granule = 16;

    explicit Arena(std::span<std::byte> area) : rest_(area) {
        if (!area.empty()) std::memset(area.data(), 0, area.size());
        const std::size_t skew = -reinterpret_cast<std::uintptr_t>(area.data()) % granule;
        rest_ = area.subspan(skew < area.size() ? skew : area.size());
    }

    /// Null when the area is used up.
    void* nde_arena_alloc(std::uint64_t size) {
        if (size > rest_.size() / granule * granule) return nullptr;
        void* const block = rest_.data();
        rest_ = rest_.subspan(arch::round_up(size, granule));
        return block;
    }
    template <typename T>
    [[nodiscard]] bool take(std::span<T>& table, std::uint64_t count) {
        void* const block = count <= rest_.size() ? nde_arena_alloc(count * sizeof(T)) : nullptr;
        if (block) table = {static_cast<T*>(block), count};
        return block != nullptr;
    }
    template <typename T>
    T* make() {
        void* const block = nde_arena_alloc(sizeof(T));
        return block ? new (block) T : nullptr;
    }
    std::size_t left() const { return rest_.size(); }

  private:
    std::span<std::byte> rest_;
};

} // namespace nde
