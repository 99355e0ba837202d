#pragma once
// SHA-256 (FIPS 180-4). The image compresses with the processor's instructions for it.

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

class Sha256 {
  public:
    static constexpr std::size_t block_size = 64;
    using Digest = std::array<std::byte, 32>;

    void update(std::span<const std::byte> data);
    /// Leaves nothing of the message behind; the object is of no use afterwards.
    Digest finish();

  private:
    void compress();

    std::array<std::uint32_t, 8> state_{0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                        0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
    std::array<std::byte, block_size> block_{};
    std::uint64_t length_ = 0;
};

/// Zeroes a secret, also where the compiler sees no further use of it.
template <typename T>
void wipe(T& secret) {
    __builtin_memset(static_cast<void*>(&secret), 0, sizeof secret);
    asm volatile("" ::"r"(&secret) : "memory");
}
