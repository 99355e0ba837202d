#include "arch/native/memory.h"

#include "arch/sanitizer.h"

#include <bitset>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

extern "C" const char __executable_start, end;

namespace arch::native {

namespace {

std::bitset<memory_space.size() / page_size> open_pages;

/// The memory space as a file, so that one page can stand at several addresses.
struct Memory {
    int file = -1;
    std::byte* host_window = nullptr;
};

void check(bool success, const char* what) {
    if (success) return;
    std::perror(what);
    std::abort();
}

const Memory& memory() {
    static const Memory it = [] {
        Memory made;
        made.file = memfd_create("firmware memory", MFD_CLOEXEC);
        check(made.file >= 0 && ftruncate(made.file, memory_space.size()) == 0,
              "the firmware's memory");
        void* const window = mmap(nullptr, memory_space.size(), PROT_READ | PROT_WRITE,
                                  MAP_SHARED | MAP_NORESERVE, made.file, 0);
        check(window != MAP_FAILED, "the host's window on the firmware's memory");
        made.host_window = static_cast<std::byte*>(window);
        void* const low = reinterpret_cast<void*>(memory_space.begin);
        check(mmap(low, mapping_space.end - memory_space.begin, PROT_NONE,
                   MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED_NOREPLACE, -1, 0) == low,
              "no room for the firmware's memory below 2 GiB");
        return made;
    }();
    return it;
}

std::size_t first_page(Range range) { return (range.begin - memory_space.begin) / page_size; }

} // namespace

std::byte* host_view(std::uint64_t address, std::size_t size) {
    if (memory_space.contains(address, size)) {
        const std::size_t offset = address - memory_space.begin;
        for (std::size_t page = offset / page_size; page * page_size < offset + size; ++page)
            if (!open_pages[page]) return nullptr;
        return memory().host_window + offset;
    }
    const Range program{reinterpret_cast<std::uintptr_t>(&__executable_start),
                        reinterpret_cast<std::uintptr_t>(&end)};
    if (program.contains(address, size) || stack_space.contains(address, size))
        return reinterpret_cast<std::byte*>(address);
    return nullptr;
}

void open_memory(Range range) {
    show_memory(range.begin, range.begin, range.size(), true, true);
    for (std::size_t page = 0; page < range.size() / page_size; ++page)
        open_pages.set(first_page(range) + page);
}

void close_memory(Range range) {
    hide_memory(range.begin, range.size());
    check(fallocate(memory().file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE,
                    static_cast<off_t>(range.begin - memory_space.begin),
                    static_cast<off_t>(range.size())) == 0,
          "giving back the firmware's memory");
    for (std::size_t page = 0; page < range.size() / page_size; ++page)
        open_pages.reset(first_page(range) + page);
}

void show_memory(std::uintptr_t address, std::uintptr_t physical, std::size_t size, bool readable,
                 bool writable) {
    void* const place = reinterpret_cast<void*>(address);
    const int rights = (readable ? PROT_READ : 0) | (writable ? PROT_WRITE : 0);
    check(mmap(place, size, rights, MAP_SHARED | MAP_NORESERVE | MAP_FIXED, memory().file,
               static_cast<off_t>(physical - memory_space.begin)) == place,
          "showing memory to the firmware");
    unpoison(place, size);
}

void hide_memory(std::uintptr_t address, std::size_t size) {
    void* const place = reinterpret_cast<void*>(address);
    check(mmap(place, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1,
               0) == place,
          "hiding memory from the firmware");
}

} // namespace arch::native
