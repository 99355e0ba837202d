#pragma once
// From a frame's phase-detection data to a defocus for each tile of a region.
//
// The context says where everything lies and holds all that the engine needs, results included: it
// allocates nothing and keeps nothing. UpdateSetup() fills a context in.

#include "camera/filters/Algorithm/PDAF/pixelengine/Context.h"

namespace PDAF::PixelEngine {

/// Lays the profiles' scratch buffers out, once the geometry of the correlation is known.
void SetupBuffers(Context* pContext);

// The planes that each input mode has: those of a left part before those of a right one.
void Process_x1(const std::uint8_t* pIn0, Context* pContext); ///< AFE, or a shift map
void Process_x2(const std::uint8_t* pIn0, const std::uint8_t* pIn1,
                Context* pContext); ///< FPC and AFE, or two AFE
void Process_x4(const std::uint8_t* pIn0, const std::uint8_t* pIn1, const std::uint8_t* pIn2,
                const std::uint8_t* pIn3, Context* pContext); ///< FPC and AFE, twice

} // namespace PDAF::PixelEngine
