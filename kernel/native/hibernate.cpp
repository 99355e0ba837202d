#include "arch/native/sleep.h"
#include "kernel/native/start.h"
#include "kernel/power/power_context.h"
#include "kernel/power/sleep.h"

extern "C" {
kor_hibernation_context* arm_hb_context;
kor_floating_point_context* arm_fp_context;
std::uint32_t arm_hb_wake_count;
std::uint32_t arm_hb_sleep_count;
std::uint64_t arm_resume_flag;
std::uint64_t arm_resume_address;
}

static arch::native::Sleep processor;

std::uint32_t _arm_arch_hibernate(kor_hibernation_context*, kor_floating_point_context*) {
    if (processor.keep()) {
        ++arm_hb_sleep_count;
        arm_resume_flag = KOR_RESUME_PENDING;
        return 1;
    }
    arm_resume_flag = 0;
    ++arm_hb_wake_count;
    return 0;
}

std::uint32_t _kor_arch_hibernate() { return _arm_arch_hibernate(nullptr, nullptr); }
void _kor_native_resume() { processor.wake(); }
