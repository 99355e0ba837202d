/*
 * Exercises the kernel's mappings, its buffers shared with the host, its cache operations and its
 * default address layout. Most bodies go through with_memory, which starts the kernel and opens a
 * piece of host memory for them to map. They write through the firmware's virtual addresses, and
 * host_reads looks at the same physical memory from the other side. Tests that expect an abort
 * compare the text that abort_of returns.
 */
#include "arch/cache.h"
#include "arch/native/memory.h"
#include "arch/round_up.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/memory_map.h"
#include "kernel/memory/vm.h"
#include "kernel/native/start.h"
#include "kernel/test/firmware.h"

#include <cstring>
#include <gmock/gmock.h>

namespace {

using kernel_test::abort_of;
using kernel_test::run;
using testing::HasSubstr;

// A physical address. The mapping calls that take page numbers get it divided by page.
constexpr std::uint64_t host_memory = 0x20000000;
constexpr std::size_t page = 4096;

/// What follows needs a started kernel, and memory of the host at host_memory.
auto with_memory(std::function<void()> body) {
    // The body is captured by value, because the closure runs after with_memory has returned. The
    // opened range is 16 MiB long, which bounds what the tests may map and touch.
    return [=] {
        _kor_native_start();
        arch::native::open_memory({host_memory, host_memory + 0x1000000});
        body();
    };
}

// Volatile makes each access really happen, so that a write isn't dropped or a read answered from
// an earlier value.
template <typename T>
volatile T& at(std::uintptr_t address) {
    return *reinterpret_cast<volatile T*>(address);
}

/// The same memory as its owner sees it.
int host_reads(std::uint64_t physical) {
    int value;
    std::memcpy(&value, arch::native::host_view(physical, sizeof value), sizeof value);
    return value;
}

// The result holds the flags together with the size of the mapping as a shift: 12 for a page, 21
// for a block of 2 MiB.
std::uint32_t lookup(std::uintptr_t address) {
    return _kor_mmu_lookup(KOR_mmu_page_for_address(address), nullptr);
}

TEST(Vm, MapsARangeOnceAndCountsItsUses) {
    run(with_memory([] {
        // Two pages of bytes that begin at offset 0x10 touch three pages, hence the count of 3 in
        // the unmap calls below. The offset is kept in the returned address.
        const std::uintptr_t first = KOR_vm_map_memory(host_memory + 0x10, 2 * page);
        ASSERT_NE(first, 0u);
        at<int>(first) = 1234;
        // The host doesn't see the firmware's cache, so the value has to be written back before it
        // looks.
        arch::data_cache_range(arch::CacheOperation::clean, first, sizeof(int));
        EXPECT_EQ(host_reads(host_memory + 0x10), 1234);
        // This lies within the range that is mapped already, so the answer points into it, one
        // page on, and the range gains a second use.
        EXPECT_EQ(KOR_vm_map_memory(host_memory + page, 8), first - 0x10 + page);
        // Device memory needs other attributes, so it can't share the existing mapping and gets an
        // address of its own.
        EXPECT_NE(KOR_vm_map_device(host_memory, page), first - 0x10);

        const std::uintptr_t number = KOR_mmu_page_for_address(first);
        // The first unmap takes back one of the two uses and leaves the range readable. The second
        // one ends the mapping, and a third finds nothing active.
        EXPECT_EQ(_kor_vm_unmap(number, 3), KOR_ST_OK);
        EXPECT_TRUE(_kor_mmu_is_readable(first));
        EXPECT_EQ(_kor_vm_unmap(number, 3), KOR_ST_OK);
        EXPECT_FALSE(_kor_mmu_is_readable(first));
        EXPECT_EQ(_kor_vm_unmap(number, 3), KOR_ST_NOT_ACTIVE);
        EXPECT_EQ(_kor_vm_unmap(1, 1), KOR_ST_INVALID_ARGUMENT);
    }));
}

TEST(Vm, HandsOutTheSmallestSpaceThatFits) {
    run(with_memory([] {
        const auto take = [](std::size_t pages) {
            return KOR_vm_allocate_virtual_space(kor_vm::space_2, pages * page);
        };
        // The single pages, between and the one taken after small, stay in use. They keep the two
        // holes from growing together or into the free space behind them.
        const std::uintptr_t large = take(8), between = take(1), small = take(2);
        take(1);
        EXPECT_NE(between, 0u);
        _kor_vm_unmap(KOR_mmu_page_for_address(large), 8);
        _kor_vm_unmap(KOR_mmu_page_for_address(small), 2);
        // Both holes would do, 8 pages and 2, and the exact fit wins. The next request for 2 has
        // to cut the larger hole from its start, which leaves 6 pages at large + 2 * page.
        EXPECT_EQ(take(2), small);
        EXPECT_EQ(take(2), large);
        EXPECT_EQ(take(6), large + 2 * page);
        // 1 << 20 pages are 4 GiB, more than the space has. Failure is reported as address 0.
        EXPECT_EQ(take(1 << 20), 0u);
        EXPECT_EQ(KOR_vm_allocate_virtual_space(kor_vm::general, page), 0u);
    }));
}

TEST(Mmu, FlagsComeBackFromTheDescriptor) {
    namespace m = kor_map;
    run(with_memory([] {
        const std::uintptr_t address = KOR_vm_allocate_virtual_space(kor_vm::space_2, page);
        // The physical page comes first, then the virtual one. The same page is mapped again and
        // again with no unmap between, so a new descriptor must fully replace the old one.
        const auto map = [&](std::uint32_t flags) {
            return KOR_mmu_map(host_memory / page, address / page, 1, flags);
        };
        // The combinations cover the kinds of rights, memory and sharing. One also carries
        // 0x5000000 in higher bits, which must come back unchanged too.
        for (const std::uint32_t flags :
             {m::read | m::write_back | m::outer_shared, m::read_write | m::device,
              m::execute | m::write_back | m::not_shared, m::read_all | m::outer_write_back,
              m::read_write_all | m::write_back | m::inner_shared | 0x5000000,
              m::execute_all | m::inner_write_back, m::read_write | m::device_2,
              m::read | m::write_back_2}) {
            EXPECT_EQ(map(flags), KOR_ST_OK);
            EXPECT_EQ(lookup(address), flags | 12 << m::shift_position);
        }
        // Two kinds of memory at once are refused, and so is a value of 2 for the rights.
        EXPECT_EQ(map(m::read_write | m::write_back | m::device), KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(map(2 | m::write_back), KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(KOR_mmu_map(0, 1ull << 40, 1, m::read | m::device), KOR_ST_NOT_SUPPORTED);
        // The addresses become page numbers 1 << 36 and 1 << 51. Both are too large to be
        // physical, and must be refused rather than cut short.
        for (const std::uint64_t physical : {1ull << 48, 1ull << 63})
            EXPECT_EQ(KOR_mmu_map(physical / page, address / page, 1, m::read | m::device),
                      KOR_ST_INVALID_ARGUMENT);
    }));
}

TEST(Mmu, BlocksAreSplitWhenAPartChanges) {
    constexpr std::size_t block = 2 << 20;
    constexpr std::uint32_t flags =
        kor_map::read_write | kor_map::write_back | kor_map::outer_shared;
    run(with_memory([] {
        // Three blocks are reserved because the space needn't begin on a block boundary. After
        // rounding up, at least one whole aligned block is left.
        const std::uintptr_t space = KOR_vm_allocate_virtual_space(kor_vm::remote, 3 * block);
        const std::uintptr_t address = arch::round_up(space, block);
        const std::uintptr_t middle = address + 5 * page;
        ASSERT_EQ(KOR_mmu_map(host_memory / page, address / page, block / page, flags), KOR_ST_OK);
        // The 512 pages are described by one block entry, which is what the next step has to
        // split.
        EXPECT_EQ(lookup(middle), flags | 21 << kor_map::shift_position);

        // The page loses its rights, and gets them back with the memory behind it.
        at<int>(middle) = 77;
        // Keeping the physical address while setting flags to 0 changes one page of the block. Its
        // neighbour must stay readable, so the block has to be divided first.
        EXPECT_EQ(KOR_mmu_map(KOR_MMU_KEEP_PHYSICAL, middle / page, 1, 0), KOR_ST_OK);
        EXPECT_FALSE(_kor_mmu_is_readable(middle));
        EXPECT_TRUE(_kor_mmu_is_readable(middle + page));
        EXPECT_EQ(KOR_mmu_map(KOR_MMU_KEEP_PHYSICAL, address / page, block / page, flags),
                  KOR_ST_OK);
        // Reading 77 again shows that the page without rights still remembered its memory.
        EXPECT_EQ(at<int>(middle), 77);

        // What was never mapped has no memory to get back.
        KOR_mmu_unmap(address / page, block / page);
        KOR_mmu_map(KOR_MMU_KEEP_PHYSICAL, address / page, block / page, flags);
        EXPECT_FALSE(_kor_mmu_is_readable(middle));
    }));
}

TEST(Mmu, RemappingUsesNoNewTables) {
    run(with_memory([] {
        const std::uintptr_t space = KOR_vm_allocate_virtual_space(kor_vm::remote, 8 << 20);
        const auto round = [&] {
            // The sizes take different paths: one page, the size of one block, and 1500 pages,
            // which are two blocks' worth and 476 pages more.
            for (const std::size_t pages : {1u, 512u, 1500u}) {
                KOR_mmu_map(host_memory / page, space / page, pages, kor_vm::memory_flags);
                KOR_mmu_unmap(space / page, pages);
            }
        };
        // The first round may take tables from the pool. Whatever it needed must be enough for the
        // twenty that follow.
        round();
        const std::size_t used = _kor_mmu_tables().pool().used;
        for (int i = 0; i < 20; ++i)
            round();
        EXPECT_EQ(_kor_mmu_tables().pool().used, used);
    }));
}

TEST(Mc, ABufferBelongsToOneSideAtATime) {
    const std::string end = abort_of(with_memory([] {
        std::uintptr_t address = 0;
        kor_mc_cookie cookie = KOR_MC_INVALID_COOKIE;
        // A caller who gives no place for the address is refused, and so is memory that doesn't
        // begin on a page.
        EXPECT_EQ(KOR_mc_register_remote(host_memory, page, nullptr, &cookie, 0),
                  KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(KOR_mc_register_remote(host_memory + 8, page, &address, &cookie, 0),
                  KOR_ST_MISALIGNED);
        for (int i = 0; i < 300; ++i) { // more than there are records
            ASSERT_EQ(KOR_mc_register_remote(host_memory, 2 * page, &address, &cookie, 0),
                      KOR_ST_OK);
            // Registering reserves the address but gives no access. That begins with assume and
            // ends with release.
            EXPECT_FALSE(_kor_mmu_is_readable(address));
            EXPECT_EQ(KOR_mc_assume(cookie), KOR_ST_OK);
            // Writes to the second page, so the rights must change over the whole buffer and not
            // just at its start.
            at<int>(address + page) = i;
            EXPECT_EQ(KOR_mc_release(cookie), KOR_ST_OK);
            // A second release in a row is accepted and changes nothing.
            EXPECT_EQ(KOR_mc_release(cookie), KOR_ST_OK);
            EXPECT_FALSE(_kor_mmu_is_readable(address));
            // Gives the record back, without which 300 rounds would run out of them.
            _kor_mc_unregister(cookie);
        }
        // No cache operation is called here, so handing the buffer back has to bring the last
        // value, 299, to the host.
        EXPECT_EQ(host_reads(host_memory + page), 299);
        // The cookie was unregistered in the last round, so its record has no address any more and
        // the assertion ends the run.
        KOR_mc_release(cookie);
    }));
    EXPECT_THAT(end, HasSubstr("mapping->vaddr != 0x00"));
}

// One enter allows one leave. The second leave aborts.
TEST(Mc, TransientsMustBeBalanced) {
    EXPECT_EQ(abort_of(with_memory([] {
                  _kor_mc_transient_enter();
                  _kor_mc_transient_leave();
                  _kor_mc_transient_leave();
              })),
              "Unbalanced transients");
}

TEST(Cache, LargeRangesAreDoneAtOnceButNeverInvalidated) {
    run(with_memory([] {
        static std::byte buffer[1024 * 8 * 64];
        arch::native::CacheWork& work = arch::native::cache_work;
        // Bytes 60 to 67 lie on both sides of the boundary at 64, so with a buffer that begins on
        // a line two lines are cleaned for 8 bytes.
        KOR_cache_clean(buffer + 60, 8);
        EXPECT_EQ(work.lines[1], 2u);
        KOR_cache_clean(buffer, sizeof buffer);
        EXPECT_EQ(work.whole_cache[1], 1u);
        // Discarding the whole cache would also lose data that others have written and not yet
        // cleaned, so even 512 KiB are invalidated by range.
        KOR_dcache_invalidate(buffer, sizeof buffer);
        EXPECT_EQ(work.whole_cache[2], 0u);
    }));
}

TEST(MemoryMap, DividesBothHalvesByDefault) {
    alignas(4096) static std::byte pool[3 * 4096];
    const auto where = reinterpret_cast<std::uintptr_t>(pool);
    const kor_layout layout{};
    const kor_translation_tables tables(layout, {where, where, 3, 0});
    // The image ends at 0x10f4f0, which rounds up to 0x110000. The general space expected below
    // begins one page after that and is 32 MiB long.
    const auto map = _kor_default_memory_map(tables, {0, 0x1c000, 0x1c000, 0x10f4f0}, 4096);
    const std::uintptr_t upper = 0xffffffffc0000000;
    const auto expect = [&](unsigned kind, std::uintptr_t start, std::uintptr_t end) {
        const auto range = std::ranges::find(map, kind, &kor_vm_range::kind);
        EXPECT_TRUE(range->start == start && range->end == end) << kind;
    };
    expect(kor_vm::general, 0x111000, 0x2111000);
    expect(kor_vm::remote, upper, upper + 0x9000000);
    expect(kor_vm::devices, upper + 0xc800000, upper + 0x2c800000);
    // This kind has an entry in the map, but an empty one.
    expect(5, 0, 0);
}

} // namespace
