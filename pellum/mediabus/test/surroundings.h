#pragma once
// What the bus needs around it in a test, where the test itself is the other processor.

#include "pellum/hardware/CISRManager.h"
#include "pellum/test/firmware.h"

#include <bitset>
#include <cstring>
#include <vector>

namespace pellum::test {

using Bytes = std::vector<std::byte>;

/// Fields by their offsets, so that the tests don't share the code's idea of a layout.
template <typename T = std::uint32_t>
T get(const Bytes& bytes, std::size_t offset) {
    T value;
    std::memcpy(&value, &bytes.at(offset), sizeof(value));
    return value;
}
template <typename T = std::uint32_t>
void put(Bytes& bytes, std::size_t offset, std::type_identity_t<T> value) {
    std::memcpy(&bytes.at(offset), &value, sizeof(value));
}
/// Different for each seed.
Bytes pattern(std::size_t size, unsigned seed = 0);

struct Interrupts final : CISRManager {
    Interrupts() : CISRManager("ISR", nullptr, 1) {}
    void Mask(unsigned source) override { open[source] = false; }
    void Unmask(unsigned source) override { open[source] = true; }
    void ServiceRoutine() override {}
    void Raise(unsigned source) {
        if (open[source]) HandleSource(source);
    }
    std::bitset<32> open;
};

/// A word that can stand for another processor's register: bits 28 to 31 of its address are set.
std::uint32_t& far_register();

/// The host behind CSharedMemory. Its blocks come from the heap, so the sanitizer sees who uses one
/// too long, and a test's end who has kept one.
namespace host {
inline constexpr std::size_t block_size = 0x4000;    ///< of those that can be mapped
inline constexpr std::uint32_t unknown_handle = 999; ///< the only one that can't
inline constexpr std::uint32_t first_handle = 0x500; ///< of those that it lends
inline int blocks = 0;
} // namespace host

/// A strict image must stop in the body with the check's text. The others must come back, having
/// logged it, or what they say instead.
void expect_fault(const std::string& text, const std::function<void()>& body,
                  const char* instead = nullptr);

} // namespace pellum::test
