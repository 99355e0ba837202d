/*
 * Builds small translation tables on a simulated machine and checks which accesses they let
 * through. fault_of does the common work: it sets up the tables, runs one firmware with the
 * address of lent memory and returns where it faulted, or 0. The firmware adds its own entries
 * through map_page or middle. The handler stops it at the first fault, so nothing after the
 * faulting access runs.
 */
#include "arch/translation.h"

#include "arch/mmio.h"
#include "arch/native/processor.h"
#include "chip/native/machine.h"

#include <gmock/gmock.h>

namespace {

using arch::Half;
using chip::Machine;
using chip::Starts;

// 4 KiB pages, 2 GiB below: a table of 1 GiB entries, one of 2 MiB blocks, one of pages.
constexpr std::uint64_t control = (64 - 31) | 1u << 23;
// Bits 0 and 1 tell the kind of descriptor. Bit 10 is the access flag, without which the first
// access would fault; bit 7 takes away writing.
constexpr std::uint64_t table = 3, page = 3 | 1 << 10, block = 1 | 1 << 10, read_only = 1 << 7;
// All three lie under entry 1 of the top table: pages_at is entry 0 of bottom, device_at its entry
// 16, and blocks_at entry 1 of middle.
constexpr std::uint64_t pages_at = 0x40000000, device_at = 0x40010000, blocks_at = 0x40200000;
constexpr std::uint64_t device = 0x236400000;

// The alignment keeps the low 12 bits of a table's address zero, so they can carry the
// descriptor's bits.
struct alignas(4096) Table {
    std::uint64_t entries[512] = {};
};
Table top, middle, bottom;

std::uint64_t address_of(const void* place) { return reinterpret_cast<std::uintptr_t>(place); }

// Translation goes on last, once the tables, their sizes and their address are in place.
void translate_with_tables() {
    top = middle = bottom = {};
    top.entries[1] = address_of(&middle) | table;
    middle.entries[0] = address_of(&bottom) | table;
    arch::set_translation_control(control);
    arch::set_translation_table(Half::lower, address_of(&top));
    arch::set_system_control(arch::system_control_bits::translation);
}

// Only for the first 2 MiB from pages_at: the index drops the upper address bits, and the entry
// goes into bottom whatever they are.
void map_page(std::uint64_t address, std::uint64_t entry) {
    bottom.entries[address >> 12 & 511] = entry;
    arch::translation_invalidate(address);
}

std::uint32_t& word(std::uint64_t address) { return *reinterpret_cast<std::uint32_t*>(address); }

struct Translation : testing::Test {
    /// The firmware finds the address of two pages of host memory in its argument. Ends with the
    /// address of the fault that it met.
    std::uint64_t fault_of(void (*firmware)(std::uint64_t)) {
        static std::uint64_t fault;
        fault = 0;
        Machine machine(
            [=](std::uint64_t memory) {
                arch::native::install({.fault = [](const arch::native::Fault& seen) {
                    fault = seen.address;
                    arch::stop();
                }});
                translate_with_tables();
                firmware(memory);
            },
            Starts::again);
        struct Register final : chip::Device {
            std::uint64_t read(std::uint64_t offset, unsigned) override { return value + offset; }
            void write(std::uint64_t, unsigned, std::uint64_t written) override { value = written; }
            std::uint64_t value = 100;
        } registers;
        machine.attach(device, 0x1000, registers);
        // Twice the size of a block, so an aligned block of 2 MiB fits wherever the memory begins.
        const chip::SharedMemory memory = machine.lend(0x400000);
        *reinterpret_cast<std::uint32_t*>(memory.data) = 7;
        machine.run(memory.address);
        last = *reinterpret_cast<std::uint32_t*>(memory.data);
        return fault;
    }
    std::uint32_t last = 0; ///< the memory's first word at the end
};

TEST_F(Translation, ShowsMemoryWhereTheTablesSay) {
    EXPECT_EQ(fault_of([](std::uint64_t memory) {
                  map_page(pages_at, memory | page);
                  // A second page for the same memory, so a write through one must be read through
                  // the other.
                  map_page(pages_at + 0x1000, memory | page);
                  EXPECT_EQ(word(pages_at), 7u);
                  word(pages_at + 0x1000) = 8;
                  EXPECT_EQ(word(pages_at), 8u);
                  EXPECT_EQ(arch::read32(pages_at), 8u);
                  EXPECT_EQ(arch::translate(pages_at + 0x1010), memory + 0x10);
                  EXPECT_EQ(arch::translate(pages_at + 0x2000), arch::not_mapped);
              }),
              0u);
    EXPECT_EQ(last, 8u);
}

TEST_F(Translation, WithholdsWhatTheTablesDoNotShow) {
    EXPECT_EQ(fault_of([](std::uint64_t memory) {
                  map_page(pages_at, memory | page | read_only);
                  EXPECT_EQ(word(pages_at), 7u);
                  word(pages_at) = 8;
              }),
              pages_at);
    EXPECT_EQ(fault_of([](std::uint64_t memory) {
                  map_page(pages_at, memory | page);
                  word(pages_at) = 8;
                  // Without bit 0 the entry is invalid, so the 9 never arrives and last stays 8.
                  map_page(pages_at, memory & ~std::uint64_t{1});
                  word(pages_at) = 9;
              }),
              pages_at);
    EXPECT_EQ(last, 8u);
    EXPECT_NE(fault_of([](std::uint64_t memory) { word(memory) = 9; }), 0u);
    EXPECT_EQ(fault_of([](std::uint64_t) { arch::read32(device); }), device);
}

TEST_F(Translation, FindsDevicesThroughTheTables) {
    EXPECT_EQ(fault_of([](std::uint64_t) {
                  map_page(device_at, device | page);
                  // Register answers 100 plus the offset: 104 shows that the offset within the
                  // page gets through.
                  EXPECT_EQ(arch::read32(device_at + 4), 104u);
                  arch::write32(device_at, 5);
                  EXPECT_EQ(arch::read32(device_at), 5u);
              }),
              0u);
}

TEST_F(Translation, KnowsBlocksAndForgetsAllAtOnce) {
    EXPECT_EQ(fault_of([](std::uint64_t memory) {
                  // Rounds up to the 2 MiB alignment that a block descriptor needs: 0x12345000
                  // would become 0x12400000.
                  const std::uint64_t whole = (memory + 0x1fffff) & ~std::uint64_t{0x1fffff};
                  middle.entries[1] = whole | block;
                  arch::translation_invalidate_all();
                  // This access leaves the block's translation with the processor, which the read
                  // after the entry is cleared still uses.
                  word(blocks_at + 0x1ffffc) = 3;
                  EXPECT_EQ(arch::translate(blocks_at + 0x1ffffc), whole + 0x1ffffc);
                  middle.entries[1] = 0;
                  EXPECT_EQ(word(blocks_at + 0x1ffffc), 3u); // nobody has told the processor yet
                  arch::translation_invalidate_all();
                  word(blocks_at) = 4;
              }),
              blocks_at);
}

} // namespace
