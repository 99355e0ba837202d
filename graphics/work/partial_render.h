#pragma once
// When a parameter buffer is full and the host gives no pages, what is in it is rendered early, and
// the vertex work goes on with an empty one.

#include "graphics/wire/command.h"

namespace graphics {

/// For the selected pixel slot: a partial render stores what the next one needs, and whatever
/// follows one starts from that. Counts the partial renders.
void kqoLoadPixelRenderRegisters(wire::RenderCommand& render);

/// Its vertex work may go on.
void end_partial_render(wire::RenderCommand& render);

/// Which render a vertex slot waits for: none yet when one is asked for, then the one that has been
/// submitted. Others may share its parameter buffer.
void wait_for_partial_render(std::uint32_t vertex_slot, const wire::RenderCommand* render);
/// Whether that has run.
bool is_partial_render_done(std::uint32_t vertex_slot);

} // namespace graphics
