#pragma once

namespace graphics {

/// The host wants to see what the shader cores are doing.
void dump_shader_cores();

} // namespace graphics
