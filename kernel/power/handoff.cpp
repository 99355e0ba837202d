#include "kernel/power/handoff.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/memory/vm.h"

volatile kor_handoff_page* _kor_handoff = nullptr;

namespace {

/// A lock between two processors that share nothing but plain memory: each claims it, and when both
/// do, the one whose turn it is not gives way.
class HandoffLock {
  public:
    HandoffLock() {
        claim(1);
        while (_kor_handoff->host_claims) {
            if (_kor_handoff->turn == 1) {
                arch::relax();
                continue;
            }
            claim(0);
            while (_kor_handoff->turn != 1)
                arch::relax();
            claim(1);
        }
        arch::memory_barrier();
    }
    ~HandoffLock() {
        arch::memory_barrier();
        _kor_handoff->turn = 0;
        claim(0);
    }
    HandoffLock(const HandoffLock&) = delete;
    HandoffLock& operator=(const HandoffLock&) = delete;

  private:
    static void claim(std::uint8_t value) {
        _kor_handoff->kernel_claims = value;
        arch::memory_barrier();
    }
};

} // namespace

void _kor_handoff_init(std::uint64_t physical) {
    constexpr std::uint64_t marker = 0x4b1d000000000002;
    const std::uintptr_t address = _kor_vm_map(0, physical, sizeof(kor_handoff_page),
                                               kor_map::read_write | kor_map::outer_write_back);
    if (address == 0)
        KOR_abort("MMU uat_handoff !map: p=%zx, v=%lx, sz=%zu, st=%x", std::size_t{physical},
                  address, sizeof(kor_handoff_page), KOR_ST_NO_MEMORY);
    _kor_handoff = reinterpret_cast<volatile kor_handoff_page*>(address);
    const HandoffLock lock;
    _kor_handoff->marker = marker;
    _kor_handoff->stopped = 0;
    _kor_handoff->unknown_18 = ~0u;
}

void _kor_handoff_set_stopped(bool stopped) {
    if (!_kor_handoff) return;
    const HandoffLock lock;
    _kor_handoff->stopped = stopped;
}
