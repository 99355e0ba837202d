// Counts the motion thread's instructions. The linker puts the functions at the end in place of the
// kernel's own accounting, which is told of every change of context.

#include "alwayson/main.h"
#include "alwayson/motion/bench/cost.h"
#include "alwayson/services.h"
#include "arch/aarch64/sysreg.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/stack_watermark.h"

#include <string_view>
#include <utility>

namespace {

const kor_thread* motion_thread = nullptr;
std::uint64_t instructions = 0;
std::uint32_t since = 0;
bool is_running = false;

struct Counter final : OSPRYServiceExtension {
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override {
        if (id != MotionCost::property) return OSPRY_ERR_UNSUPPORTED;
        _kor_scheduler.accounting = true;
        if (!motion_thread) return request.answer(MotionCost{});
        const std::size_t size = motion_thread->rt_stack_size;
        return request.answer(
            MotionCost{instructions, _kor_stack_used(motion_thread->rt_stack_base, size), size});
    }
} counter;

} // namespace

int main() {
    counter.attach(OSPRY_services::wake_hint);
    OSPRY_main();
    return 0;
}

void transition(kor_context context, bool,
                bool) asm("__wrap__Z32_kor_tracekit_transition_context11kor_contextbb");
void transition(kor_context context, bool, bool) {
    // The host's side has started the counter.
    const auto now = static_cast<std::uint32_t>(ARCH_READ(pmevcntr0_el0));
    if (is_running) instructions += now - since;
    since = now;
    const kor_thread* const thread = _kor_current_thread;
    if (!motion_thread && std::string_view(thread->rt_name) == "vqa") motion_thread = thread;
    is_running = context == kor_context::thread && thread == motion_thread;
}

void masked(bool) asm("__wrap__Z36_kor_tracekit_interrupt_timing_startb");
void masked(bool) {}
void unmasked(bool) asm("__wrap__Z35_kor_tracekit_interrupt_timing_stopb");
void unmasked(bool) {}
