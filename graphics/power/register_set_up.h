#pragma once

namespace graphics {

/// What the firmware itself wants of the GPU's registers after every power-up.
void set_up_registers();

} // namespace graphics
