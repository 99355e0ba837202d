// A platform for tests that need none.

#include "pellum/hardware/memory_map.h"
#include "pellum/version.h"

#include <algorithm>

// An octal escape takes at most three digits, so "7\0008" below is a 7, a NUL and an 8.
static constexpr sVersionRecord record = [] {
    sVersionRecord it = {};
    const auto set = []<std::size_t to, std::size_t from>(char(&field)[to],
                                                          const char(&text)[from]) {
        // The length from counts the closing NUL, which goes along; a text longer than its field
        // doesn't compile, as this runs at compile time.
        std::copy_n(text, from, field);
    };
    set(it.link_date, "Jan 1 2020");
    set(it.link_time, "12:00:00");
    set(it.release, "1.2");
    set(it.repository_names, "one\0two\0three");
    set(it.repository_versions, "7\0008");
    return it;
}();
extern "C" constinit const sVersionRecord version_record = record;

void BSP_mmu_init(bool) {}
int MMUReconfigure(const sMMURegion&) { return 0; }
std::uint64_t MMUPhysicalAddress(std::uint64_t address) { return address; }
