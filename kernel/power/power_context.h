#pragma once
// What outlives the loss of the processor's power, in the section _kor_power.

#include <cstdint>

inline constexpr std::uint64_t KOR_RESUME_PENDING = 0xcafe4b0b;

/// The registers that a sleeping processor loses.
struct kor_hibernation_context {
    std::uint64_t return_address;
    std::uint64_t program_status;
    std::uint64_t x8_to_x28[21];
    std::uint64_t frame_pointer;
    std::uint64_t link;
    std::uint64_t thread_stack_pointer;
    std::uint64_t exception_stack_pointer;
    std::uint64_t current_frame;
    std::uint32_t system_control;
    std::uint32_t auxiliary_control;
    std::uint32_t coprocessor_access;
    std::uint32_t zero;
    std::uint64_t translation_control;
    std::uint64_t memory_attributes;
    std::uint64_t translation_tables[2];
    std::uint64_t vector_base;
};

struct kor_floating_point_context {
    std::uint32_t control;
    std::uint32_t status;
    std::uint64_t q[32][2];
};
static_assert(sizeof(kor_hibernation_context) == 280 && sizeof(kor_floating_point_context) == 520);

extern "C" {
extern kor_hibernation_context* arm_hb_context;
extern kor_floating_point_context* arm_fp_context; ///< null: not saved
extern std::uint32_t arm_hb_wake_count;
extern std::uint32_t arm_hb_sleep_count;
extern std::uint64_t arm_resume_flag; ///< KOR_RESUME_PENDING while the next start is no cold one
extern std::uint64_t arm_resume_address;

/// Saves the processor's state and returns 1. After the loss of power the next start resumes it:
/// the same call then returns 0. Interrupts are masked around it.
std::uint32_t _arm_arch_hibernate(kor_hibernation_context* registers,
                                  kor_floating_point_context* floating_point);
}
