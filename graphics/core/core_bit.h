#pragma once

namespace graphics {

/// A setting of the core that some hosts want, after every loss of its registers.
void set_core_bit();

} // namespace graphics
