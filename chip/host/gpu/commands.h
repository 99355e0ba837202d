#pragma once
// Writes the command of a job, and the stream that the firmware runs for it: start the data master,
// wait, collect the work. Stopped work comes back to the stream's start.

#include "chip/host/gpu/channel.h"
#include "chip/host/gpu/parameter_buffer.h"

namespace chip {

void write_compute_command(GpuHost& host, const GpuChannel::Draft& work);
/// Pixel work without geometry.
void write_pixel_command(GpuHost& host, const GpuChannel::Draft& work);

struct GpuDrawOptions {
    /// Nobody wants the picture: the render only gives the pages back.
    bool skips_render = false;
    /// A render that took several parts waits for the host before it signals.
    bool reports_parts = false;
};
void write_draw_commands(GpuHost& host, const GpuChannel::Draft& vertex,
                         const GpuChannel::Draft& render, GpuParameterBuffer& buffer,
                         const GpuDrawOptions& options);

} // namespace chip
