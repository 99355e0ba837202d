/*
 * Gives the calls for power, recovery and sampling bodies that do next to nothing, so that their
 * callers still link. The two threads wait for their events for ever and act on none of them, and
 * the start-up call only marks the power as on.
 */
#include "graphics/core/bodies.h"
#include "graphics/core/events.h"
#include "graphics/power/power_up.h"
#include "graphics/recovery/progress_check.h"
#include "graphics/recovery/wait_for_idle.h"
#include "graphics/sampling/sampler.h"
#include "graphics/sampling/sampling_control.h"
namespace graphics {
void kqoPowerThread(void*) {
    for (;;)
        kqoWaitEvents(kqoPowerEvents);
}
void kqoSamplerThread(void*) {
    for (;;)
        kqoWaitEvents(kqoSamplerEvents);
}
void KQOAInitSequence() { kqoPowerState = power_state::on; }
void KQOAcceleratorCheckGPUProgress(std::uint32_t, std::uint32_t*) {}
// Starts as zero, being a global, and nothing here changes it.
std::uint32_t kqoFaultStatus;
void KQOHALWaitForIdle() {}
void kqoInitSampler() {}
void let_sampler_finish() {}
void set_sample_buffers(const wire::ControlEntry&) {}
void configure_sampling(const wire::ControlEntry&) {}
void start_sampling() {}
void stop_sampling() {}
void load_counters() {}
void load_timeline_blocks(const wire::ControlEntry&) {}
void load_block_selections() {}
} // namespace graphics
