#pragma once
// What the host's control queue wants of the sampler.

#include "graphics/wire/host_queue.h"

namespace graphics {

void set_sample_buffers(const wire::ControlEntry& entry);
void configure_sampling(const wire::ControlEntry& entry);
void start_sampling();
void stop_sampling();
void load_counters();
void load_timeline_blocks(const wire::ControlEntry& entry);
void load_block_selections();

} // namespace graphics
