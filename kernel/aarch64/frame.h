#pragma once
// A thread's registers while it doesn't run. The host's tools read this layout in crash logs.

#include <cstddef>
#include <cstdint>

#include "arch/aarch64/sysreg.h"
#include "kernel/aarch64/frame_layout.h"

struct [[gnu::packed, gnu::aligned(4)]] kor_frame {
    std::uint64_t x[31];
    std::uint64_t sp; ///< the thread stack pointer
    std::uint64_t pc;
    std::uint64_t pstate;
    std::uint64_t fp_enable; ///< CPACR_EL1
    std::uint64_t fpsr;
    std::uint64_t fpcr;
    std::uint64_t q[32][2];
    // Filled for synchronous exceptions only.
    std::uint64_t fault_address;
    std::uint64_t fault_physical; ///< all ones: not mapped
    std::uint32_t syndrome;
};

static_assert(offsetof(kor_frame, x) == FRAME_X(0));
static_assert(offsetof(kor_frame, sp) == FRAME_SP);
static_assert(offsetof(kor_frame, pc) == FRAME_PC);
static_assert(offsetof(kor_frame, pstate) == FRAME_PSTATE);
static_assert(offsetof(kor_frame, fp_enable) == FRAME_FP_ENABLE);
static_assert(offsetof(kor_frame, fpsr) == FRAME_FPSR);
static_assert(offsetof(kor_frame, fpcr) == FRAME_FPCR);
static_assert(offsetof(kor_frame, q) == FRAME_Q(0));
static_assert(offsetof(kor_frame, fault_address) == FRAME_FAULT_ADDRESS);
static_assert(offsetof(kor_frame, fault_physical) == FRAME_FAULT_PHYSICAL);
static_assert(offsetof(kor_frame, syndrome) == FRAME_SYNDROME);
static_assert(sizeof(kor_frame) == FRAME_SIZE);

/// The read-only thread pointer holds it, so that exception entry needs no memory to find it.
inline kor_frame* _kor_frame_current() {
    return reinterpret_cast<kor_frame*>(ARCH_READ(tpidrro_el0));
}
inline void _kor_frame_set_current(kor_frame* frame) {
    ARCH_WRITE(tpidrro_el0, reinterpret_cast<std::uintptr_t>(frame));
}
