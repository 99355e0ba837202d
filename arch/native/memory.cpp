/*
 * Keeps the firmware's memory in one sparse file and maps its pages wherever they are needed: in
 * the host's window, at the firmware's addresses, and through the cache. A bit for each page says
 * whether it is open; host_view() and same_from() answer from these bits, while open_memory() and
 * close_memory() change them and then have the mappings shown anew. The low addresses are reserved
 * before anything else runs, and later mappings replace parts of that reservation. A system call
 * that fails here ends the process.
 */
#include "arch/native/memory.h"

#include "arch/native/caches.h"
#include "arch/native/memory_file.h"
#include "arch/native/translation.h"
#include "arch/sanitizer.h"

#include <algorithm>
#include <bitset>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

extern "C" const char __executable_start, end;

namespace arch::native {

namespace {

std::bitset<memory_space.size() / page_size> open_pages;

/// A file, so that one page can stand at several addresses.
struct Memory : MemoryFile {
    // Checks no range: 0x20001000 gives the window's byte 0x1000, and an address outside the
    // memory space gives a wild pointer.
    std::byte* at(std::uint64_t physical) const {
        return host_window + (physical - memory_space.begin);
    }
};

void check(bool success, const char* what) {
    if (success) return;
    std::perror(what);
    std::abort();
}

Memory make_memory() {
    Memory made;
    made.file = memfd_create("firmware memory", MFD_CLOEXEC);
    check(made.file >= 0 && ftruncate(made.file, memory_space.size()) == 0,
          "the firmware's memory");
    // The mapping has to be shared: repeat() can duplicate no other kind, and writes must show at
    // all addresses of a page.
    void* const window = mmap(nullptr, memory_space.size(), PROT_READ | PROT_WRITE,
                              MAP_SHARED | MAP_NORESERVE, made.file, 0);
    check(window != MAP_FAILED, "the host's window on the firmware's memory");
    made.host_window = static_cast<std::byte*>(window);
    return made;
}

Memory& memory() {
    static Memory it = make_memory();
    return it;
}

std::size_t page_of(std::uint64_t physical) { return (physical - memory_space.begin) / page_size; }

/// The program's text and data and, where the system has put it before the stacks, its heap.
Range program() {
    const auto data_end = reinterpret_cast<std::uintptr_t>(&end);
    const auto heap_end = reinterpret_cast<std::uintptr_t>(sbrk(0));
    // A heap that starts above the stacks doesn't belong to this range, which then ends with the
    // program's data.
    return {reinterpret_cast<std::uintptr_t>(&__executable_start),
            heap_end < stack_space.begin ? std::max(data_end, heap_end) : data_end};
}

/// Takes the low addresses before the C library's heap can grow into them: the system starts that
/// at random within the first gigabyte.
void reserve_low_addresses() {
    void* const low = reinterpret_cast<void*>(stack_space.begin);
    // MAP_FIXED_NOREPLACE refuses to displace what is already there, and the check on the address
    // catches both a refusal and a mapping put elsewhere.
    const long got =
        syscall(SYS_mmap, low, mapping_space.end - stack_space.begin, PROT_NONE,
                MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED_NOREPLACE, -1, 0);
    check(reinterpret_cast<void*>(got) == low, "no room for firmware below 2 GiB");
}
// Runs before the constructors of all libraries.
[[gnu::section(".preinit_array"), gnu::used]] void (*const reserve)() = reserve_low_addresses;

} // namespace

bool is_always_mapped(std::uint64_t address) {
    return program().contains(address) || stack_space.contains(address) ||
           process_space.contains(address);
}

std::byte* host_view(std::uint64_t address, std::size_t size) {
    if (!memory_space.contains(address))
        return is_always_mapped(address) && is_always_mapped(address + size - 1)
                   ? reinterpret_cast<std::byte*>(address)
                   : nullptr;
    // The run ends at the first closed page or at the end of the memory space, so a piece that is
    // only partly open gives null.
    const Run run = same_from(address, size);
    if (!run.is_open || run.size < size) return nullptr;
    return memory().at(address);
}

Run same_from(std::uint64_t physical, std::size_t limit) {
    if (physical < memory_space.begin)
        return {std::min<std::size_t>(limit, memory_space.begin - physical), false};
    if (physical >= memory_space.end) return {limit, false};
    // With limit 0x3000 at 0x20000800, and the first two pages open but not the third, the walk
    // stops at the second page; `next` is 0x20002000 and the run 0x1800 bytes long.
    const std::uint64_t last = physical + std::min(limit, memory_space.end - physical) - 1;
    const bool is_open = open_pages[page_of(physical)];
    std::size_t page = page_of(physical);
    while (page < page_of(last) && open_pages[page + 1] == is_open)
        ++page;
    const std::uint64_t next = memory_space.begin + (page + 1) * page_size;
    return {std::min(next, last + 1) - physical, is_open};
}

namespace {

/// The same pages at a second address.
void repeat(std::byte* pages, std::size_t size, std::byte* place) {
    // An old size of 0 makes mremap() add a mapping and leave the first in place. Whatever stood
    // at `place` is gone.
    check(mremap(pages, 0, size, MREMAP_MAYMOVE | MREMAP_FIXED, place) == place,
          "showing memory at a second address");
}

} // namespace

void open_memory(Range range, std::byte* shared) {
    // The shared pages enter the window before the range opens, so that views made by show_anew()
    // already find them.
    repeat(shared, range.size(), memory().at(range.begin));
    open_memory(range);
}

void open_memory(Range range) {
    for (std::size_t page = page_of(range.begin); page < page_of(range.end); ++page)
        open_pages.set(page);
    show_anew(range);
}

void close_memory(Range range) {
    for (std::size_t page = page_of(range.begin); page < page_of(range.end); ++page)
        open_pages.reset(page);
    empty_cache(range);
    show_anew(range);
    const auto offset = static_cast<off_t>(range.begin - memory_space.begin);
    // The hole drops the contents, so the pages read as zero when they are opened again.
    check(fallocate(memory().file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset,
                    static_cast<off_t>(range.size())) == 0,
          "giving back the firmware's memory");
    // Other processes may have had a share in it.
    std::byte* const place = memory().at(range.begin);
    check(mmap(place, range.size(), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_NORESERVE | MAP_FIXED,
               memory().file, offset) == place,
          "the host's window on the firmware's memory");
}

MemoryFile memory_file() { return memory(); }

// Moves the mapping and leaves nothing at `other`, unlike repeat().
void replace_mapping(std::byte* place, std::byte* other, std::size_t size) {
    check(mremap(other, size, size, MREMAP_MAYMOVE | MREMAP_FIXED, place) == place,
          "putting memory in the place of other");
}

// After a fork both processes still map the same file. This one copies it and moves the copy's
// window to the old address, so pointers into the window stay good.
void separate_memory() {
    Memory& old = memory();
    const Memory own = make_memory();
    // Most of it has never been touched, and reading would take it.
    for (off_t begin = 0; (begin = lseek(old.file, begin, SEEK_DATA)) >= 0;) {
        // Each round copies one stretch of data up to the next hole. copy_file_range() advances
        // both offsets, and a result of 0 counts as failure, or the loop would never end. After
        // the last stretch SEEK_DATA fails, which ends the outer loop.
        const off_t end = lseek(old.file, begin, SEEK_HOLE);
        for (off_t to = begin; begin < end;)
            check(copy_file_range(old.file, &begin, own.file, &to,
                                  static_cast<std::size_t>(end - begin), 0) > 0,
                  "copying the firmware's memory");
    }
    replace_mapping(old.host_window, own.host_window, memory_space.size());
    close(std::exchange(old.file, own.file));
    // Views at the firmware's addresses still show the old file until they are made again.
    show_anew(memory_space);
}

void show_memory(std::uintptr_t address, std::uint64_t physical, std::size_t size, bool writable,
                 bool cached) {
    auto* const place = reinterpret_cast<std::byte*>(address);
    // The cache is filled before its view is mapped.
    if (cached) fill_cache({physical, physical + size});
    repeat(cached ? cache_view(physical) : memory().at(physical), size, place);
    if (!writable) check(mprotect(place, size, PROT_READ) == 0, "protecting the firmware's memory");
    unpoison(place, size);
}

void hide_memory(std::uintptr_t address, std::size_t size) {
    void* const place = reinterpret_cast<void*>(address);
    // Mapping inaccessible pages, instead of unmapping, keeps the addresses reserved: nothing else
    // of the process can settle there.
    check(mmap(place, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1,
               0) == place,
          "hiding memory from the firmware");
}

} // namespace arch::native
