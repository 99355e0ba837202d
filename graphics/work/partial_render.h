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

} // namespace graphics
