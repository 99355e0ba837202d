#pragma once
// A view of a module's memory that can't be read beyond its end.

#include <cstddef>
#include <cstdint>
#include <span>

namespace nvm {

/// Empty stands for a block that the module doesn't have. Bytes behind the end read as 0.
class Bytes {
  public:
    constexpr Bytes() = default;
    constexpr Bytes(std::span<const std::uint8_t> bytes) : bytes_(bytes) {}
    constexpr Bytes(std::span<std::uint8_t> bytes) : bytes_(bytes) {}

    explicit constexpr operator bool() const { return !bytes_.empty(); }
    constexpr std::size_t size() const { return bytes_.size(); }
    constexpr const std::uint8_t* data() const { return *this ? bytes_.data() : nullptr; }
    constexpr std::span<const std::uint8_t> span() const { return bytes_; }

    /// All from `offset` on.
    constexpr Bytes from(std::size_t offset) const {
        return offset < size() ? Bytes(bytes_.subspan(offset)) : Bytes();
    }
    /// Empty unless all of it is there.
    constexpr Bytes part(std::size_t offset, std::size_t length) const {
        return length <= from(offset).size() ? Bytes(from(offset).bytes_.first(length)) : Bytes();
    }

    constexpr std::uint8_t operator[](std::size_t at) const { return at < size() ? bytes_[at] : 0; }
    /// Numbers of up to eight bytes.
    constexpr std::uint64_t little(std::size_t at, std::size_t count) const {
        std::uint64_t number = 0;
        while (count-- > 0)
            number = number << 8 | (*this)[at + count];
        return number;
    }
    constexpr std::uint64_t big(std::size_t at, std::size_t count) const {
        std::uint64_t number = 0;
        for (std::size_t i = 0; i < count; ++i)
            number = number << 8 | (*this)[at + i];
        return number;
    }
    constexpr std::uint16_t word(std::size_t at) const {
        return static_cast<std::uint16_t>(little(at, 2));
    }

  private:
    std::span<const std::uint8_t> bytes_;
};

} // namespace nvm
