#pragma once
// Records in memory that firmware and host share have their fields at fixed places, many of them
// unaligned, and the other side may change them at any moment.

#include <cstddef>
#include <cstdint>

namespace graphics::wire {

/// A value that may stand anywhere. Each use reads or writes it exactly once, so a copy that was
/// checked is what is used.
template <typename T>
class Field {
  public:
    operator T() const { return static_cast<const volatile Raw&>(raw_).value; }
    Field& operator=(T value) {
        static_cast<volatile Raw&>(raw_).value = value;
        return *this;
    }
    Field& operator+=(T value) { return *this = static_cast<T>(*this + value); }
    Field& operator-=(T value) { return *this = static_cast<T>(*this - value); }
    Field& operator|=(T value) { return *this = static_cast<T>(*this | value); }
    Field& operator&=(T value) { return *this = static_cast<T>(*this & value); }

  private:
    struct [[gnu::packed]] Raw {
        T value;
    };
    Raw raw_;
};

using u8 = Field<std::uint8_t>;
using u16 = Field<std::uint16_t>;
using u32 = Field<std::uint32_t>;
using u64 = Field<std::uint64_t>;
using s32 = Field<std::int32_t>;
using f32 = Field<float>;

/// A firmware address, as the host writes it.
template <typename T>
class Pointer {
  public:
    T* get() const { return reinterpret_cast<T*>(static_cast<std::uintptr_t>(address)); }
    operator T*() const { return get(); }
    T* operator->() const { return get(); }

    u64 address;
};

static_assert(sizeof(u64) == 8 && alignof(u64) == 1 && alignof(Pointer<int>) == 1);

} // namespace graphics::wire

/// A member of a union at the offset that the format gives it.
#define WIRE_AT(offset, name, ...)                                                                 \
    struct {                                                                                       \
        std::byte before_##name[offset];                                                           \
        __VA_ARGS__ name;                                                                          \
    }
/// The size of such a union.
#define WIRE_SIZE(size) std::byte bytes[size]
