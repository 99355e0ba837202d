#include "chip/monitor/translation.h"

#include "arch/processor.h"

#include <cstdlib>
#include <new>

namespace chip::monitor {

namespace {

constexpr std::uint64_t valid_table_or_page = 3;
// Write-back, inner shareable, readable and writable, accessed.
constexpr std::uint64_t memory_page = 0xf << 2 | 3 << 6 | 3 << 8 | 1 << 10 | valid_table_or_page;
constexpr std::uint64_t address_bits = 0x0000fffffffff000;

// 39 address bits, the first table's entries span 1 GiB; 40 bits of output; cacheable table walks.
constexpr std::uint64_t control = 1u << 31 | 2 << 16 | 3 << 12 | 1 << 10 | 1 << 8 | 1 << 6 | 25;
constexpr unsigned top_shift = 30;
constexpr unsigned page_shift = 12;
constexpr unsigned bits_per_level = 9;

} // namespace

Translation::Translation() { create_table(); }

Translation::~Translation() {
    for (Table* const table : tables_)
        std::free(table);
}

Translation::Table* Translation::create_table() {
    void* const memory = std::aligned_alloc(page, sizeof(Table));
    if (memory == nullptr) std::abort();
    return tables_.emplace_back(new (memory) Table{});
}

std::uint64_t& Translation::page_entry(std::uint64_t address) {
    Table* table = tables_.front();
    for (unsigned shift = top_shift;; shift -= bits_per_level) {
        auto& entry = table->entries[address >> shift & ((1u << bits_per_level) - 1)];
        if (shift == page_shift) return entry;
        if (entry == 0)
            entry = reinterpret_cast<std::uint64_t>(create_table()) | valid_table_or_page;
        table = reinterpret_cast<Table*>(entry & address_bits);
    }
}

void Translation::map(std::uint64_t address, std::byte* memory, std::size_t size) {
    for (std::size_t done = 0; done < size; done += page)
        page_entry(address + done) = reinterpret_cast<std::uint64_t>(memory + done) | memory_page;
    arch::barrier();
}

void Translation::unmap(std::uint64_t address, std::size_t size) {
    for (std::size_t done = 0; done < size; done += page)
        page_entry(address + done) = 0;
    // What is forgotten is found by the table in use: the host's core borrows it for a moment.
    const auto own = ARCH_READ(vttbr_el2);
    ARCH_WRITE(vttbr_el2, reinterpret_cast<std::uint64_t>(tables_.front()));
    asm volatile("dsb sy\n\tisb\n\ttlbi vmalls12e1is\n\tdsb sy" ::: "memory");
    ARCH_WRITE(vttbr_el2, own);
    arch::instruction_barrier();
}

void Translation::activate() const {
    ARCH_WRITE(vtcr_el2, control);
    ARCH_WRITE(vttbr_el2, reinterpret_cast<std::uint64_t>(tables_.front()));
    asm volatile("dsb sy\n\ttlbi vmalls12e1\n\tdsb sy\n\tisb" ::: "memory");
}

} // namespace chip::monitor
