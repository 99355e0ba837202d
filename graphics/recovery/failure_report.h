#pragma once

#include "graphics/wire/command.h"

#include <span>

namespace graphics {

/// Tells the host that the GPU has failed, and over which work.
void report_failure(std::span<wire::Command* const> vertex_work);

} // namespace graphics
