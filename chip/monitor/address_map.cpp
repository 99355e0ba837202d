/*
 * Keeps a coprocessor's memory and device windows. Each piece of memory is entered both in a list,
 * for the host's lookups, and in the translation, for the firmware's accesses. Pieces come from
 * the host's heap and may be in several maps; a count common to all maps decides who frees them.
 */
#include "chip/monitor/address_map.h"

#include "arch/round_up.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>

// Only its address matters, as the origin for address_of.
extern std::byte __heap_start[];

namespace chip::monitor {

namespace {

constexpr std::size_t largest_page = 0x4000; // that firmware shares with its host

constexpr std::size_t whole_pages(std::size_t size) { return arch::round_up(size, largest_page); }

/// In how many further maps a piece of memory is.
std::map<const std::byte*, unsigned> sharers;

} // namespace

AddressMap::~AddressMap() {
    for (const Memory& memory : memories_)
        let_go(memory.bytes);
}

// A piece in a single map has no entry. Sharing it once makes the count 1; the first map to let go
// erases the entry, and the second frees the memory.
void AddressMap::let_go(std::span<std::byte> bytes) {
    const auto shared = sharers.find(bytes.data());
    if (shared == sharers.end())
        std::free(bytes.data());
    else if (--shared->second == 0)
        sharers.erase(shared);
}

std::span<std::byte> AddressMap::allocate(std::size_t size) {
    const auto whole = whole_pages(size);
    void* const memory = std::aligned_alloc(largest_page, whole);
    if (memory == nullptr) return {};
    return {static_cast<std::byte*>(memory), whole};
}

void AddressMap::map(std::uint64_t address, std::span<std::byte> bytes) {
    memories_.push_back({address, bytes});
    translation_.map(address, bytes.data(), bytes.size());
}

std::span<std::byte> AddressMap::add_memory(std::uint64_t address, std::size_t size) {
    const auto bytes = allocate(size);
    if (!bytes.empty()) map(address, bytes);
    return bytes;
}

SharedMemory AddressMap::lend(std::size_t size) {
    const auto bytes = allocate(size);
    if (bytes.empty()) return {};
    // Cleared before it is mapped, so the firmware can't see what the heap held there.
    std::ranges::fill(bytes, std::byte{0});
    const auto address = address_of(bytes.data());
    map(address, bytes);
    return {bytes.data(), address, size};
}

SharedMemory AddressMap::share(const SharedMemory& memory) {
    const auto address = address_of(memory.data);
    // SharedMemory carries the size that was asked for, so it is rounded again to cover the same
    // pages as the first map.
    map(address, {memory.data, whole_pages(memory.size)});
    ++sharers[memory.data];
    return {memory.data, address, memory.size};
}

std::uint64_t AddressMap::address_of(const std::byte* lent) const {
    // Rounded down to a page, so that pieces keep their alignment: with a heap from 0x40012340,
    // the origin is 0x40010000, and a piece at 0x40018000 appears 0x8000 above lent_memory_.
    const auto start = reinterpret_cast<std::uintptr_t>(__heap_start) & ~(largest_page - 1);
    return lent_memory_ + (reinterpret_cast<std::uintptr_t>(lent) - start);
}

void AddressMap::take_back(std::uint64_t address) {
    const auto found = std::ranges::find(memories_, address, &Memory::address);
    if (found == memories_.end()) return;
    // Unmapped first, because let_go may free the memory.
    translation_.unmap(found->address, found->bytes.size());
    let_go(found->bytes);
    memories_.erase(found);
}

std::span<std::byte> AddressMap::memory(std::uint64_t address, std::size_t size) const {
    for (const Memory& memory : memories_) {
        // An address below the piece wraps round to a huge offset and fails the first test. The
        // second subtracts rather than adds, so a large size can't overflow. A range across two
        // pieces isn't found.
        const auto offset = address - memory.address;
        if (offset < memory.bytes.size() && size <= memory.bytes.size() - offset)
            return memory.bytes.subspan(offset, size);
    }
    return {};
}

std::size_t AddressMap::size() const {
    std::size_t sum = 0;
    for (const Memory& memory : memories_)
        sum += memory.bytes.size();
    return sum;
}

void AddressMap::attach(std::uint64_t address, std::uint64_t size, Device& device) {
    const Window window{address, address + size, &device};
    if (windows_.has(window) || windows_.add(window)) return;
    std::printf("two devices at %#lx\n", address);
    std::abort();
}

} // namespace chip::monitor
