/*
 * Models the data cache with two extra copies of the memory space: cache_view() holds the cached
 * contents, last_shared() what cache and memory last agreed on. fill_cache() loads a page into
 * both and marks it in cached_pages; from then on maintain() moves its lines between cache and
 * memory. Pages without a mark are left alone. The copies and the marks are all indexed by the
 * offset from the start of memory_space.
 */
#include "arch/native/caches.h"

#include "arch/native/translation.h"

#include <bitset>
#include <cstdlib>
#include <cstring>
#include <sys/mman.h>

namespace arch::native {

namespace {

constexpr std::size_t line_size = 64;

std::bitset<memory_space.size() / page_size> cached_pages;

std::size_t offset_of(std::uint64_t physical) { return physical - memory_space.begin; }
std::size_t cache_page(std::uint64_t physical) { return offset_of(physical) / page_size; }

/// As large as the memory space; pages that nobody touches cost nothing.
std::byte* reserve_copy() {
    void* const place = mmap(nullptr, memory_space.size(), PROT_READ | PROT_WRITE,
                             MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (place == MAP_FAILED) std::abort();
    return static_cast<std::byte*>(place);
}

/// How the memory was when cache and memory were last the same: a line that differs is dirty.
std::byte* last_shared(std::uint64_t physical) {
    static std::byte* const copy = reserve_copy();
    return copy + offset_of(physical);
}

void copy_line(std::byte* to, const std::byte* from) {
    if (std::memcmp(to, from, line_size) != 0) std::memcpy(to, from, line_size);
}

// Cleaning has to come first, or clean_invalidate would lose a dirty line. Say all three copies
// held A, then the cache got B and the memory C: clean leaves B everywhere, invalidate leaves C
// everywhere. Had the cache still held A, clean would have left C in memory, because the line
// isn't dirty.
void maintain(CacheOperation operation, std::uint64_t physical) {
    const auto steps = static_cast<unsigned>(operation);
    std::byte* const cache = cache_view(physical);
    std::byte* const memory = host_view(physical, line_size);
    if ((steps & static_cast<unsigned>(CacheOperation::clean)) != 0 &&
        std::memcmp(cache, last_shared(physical), line_size) != 0) {
        copy_line(memory, cache);
        copy_line(last_shared(physical), cache);
    }
    if ((steps & static_cast<unsigned>(CacheOperation::invalidate)) != 0) {
        copy_line(cache, memory);
        copy_line(last_shared(physical), memory);
    }
}

} // namespace

std::byte* cache_view(std::uint64_t physical) {
    static std::byte* const cache = reserve_copy();
    return cache + offset_of(physical);
}

bool is_in_cache(std::uint64_t physical) {
    // The range is checked first, since an address outside it would give an index beyond the
    // bitset.
    return memory_space.contains(physical) && cached_pages[cache_page(physical)];
}

void fill_cache(Range physical) {
    for (std::uint64_t at = physical.begin & ~(page_size - 1); at < physical.end; at += page_size) {
        // A page that is already in may hold dirty lines, which loading it again would destroy.
        if (cached_pages[cache_page(at)]) continue;
        cached_pages.set(cache_page(at));
        const std::byte* const memory = host_view(at, page_size);
        std::memcpy(cache_view(at), memory, page_size);
        std::memcpy(last_shared(at), memory, page_size);
    }
}

// Only the marks go. The copies keep their old bytes until fill_cache() takes the page in again
// and overwrites them.
void empty_cache(Range physical) {
    for (std::uint64_t at = physical.begin; at < physical.end; at += page_size)
        cached_pages.reset(cache_page(at));
}

// The copies are shared mappings, so after a fork parent and child would write to the same ones.
// Each is duplicated, cached pages only, and then replaced; the static pointers to the copies
// don't change.
void separate_cache() {
    for (std::byte* const copy :
         {cache_view(memory_space.begin), last_shared(memory_space.begin)}) {
        std::byte* const own = reserve_copy();
        for (std::size_t page = cached_pages._Find_first(); page < cached_pages.size();
             page = cached_pages._Find_next(page))
            std::memcpy(own + page * page_size, copy + page * page_size, page_size);
        replace_mapping(copy, own, memory_space.size());
    }
}

void maintain_line(CacheOperation operation, std::uintptr_t address) {
    // Rounds down to the start of the line: 0x1234 becomes 0x1200.
    const std::uint64_t physical = bus_address(address) & ~(line_size - 1);
    if (is_in_cache(physical)) maintain(operation, physical);
}

void maintain_all(CacheOperation operation) {
    // _Find_first() and _Find_next() return the size of the bitset when no mark is left, which
    // ends the loop.
    for (std::size_t page = cached_pages._Find_first(); page < cached_pages.size();
         page = cached_pages._Find_next(page))
        for (std::size_t offset = 0; offset < page_size; offset += line_size)
            maintain(operation, memory_space.begin + page * page_size + offset);
}

} // namespace arch::native
