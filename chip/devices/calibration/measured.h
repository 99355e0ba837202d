#pragma once
// The modules of the boards, as a factory would measure them: through the scene's optics, so that
// a field that the firmware misreads shows in the picture.

#include "chip/devices/actuator/actuator_chips.h"
#include "chip/devices/actuator/lens_module.h"
#include "chip/devices/calibration/images.h"
#include "chip/devices/scene/optics.h"

namespace chip::calibration {

/// The codes at which the rear modules' actuators focus on infinity and on the nearest distance.
inline constexpr std::array<std::uint16_t, 2> rear_focus_limits = {actuators::sx8750.infinity_code,
                                                                   actuators::sx8750.macro_code};

enum class Position { wide, tele, front };

Module measured_module(Position position, const Optics& optics);
/// The rear ones have header revision 1, with the blocks that both families of parsers read.
Image measured_image(Position position, const Optics& optics);

/// The same for a rear module with a floating lens, whose chip gives the coils so many codes a
/// milliampere, from `zero_code` on. Both blocks, of the focus sensor and of the stabiliser, come
/// from what the lens did.
Module measured_module(Position position, const Optics& optics, const LensModule& lens,
                       double codes_a_milliampere, int zero_code = 0);
Image measured_image(Position position, const Optics& optics, const LensModule& lens,
                     double codes_a_milliampere, int zero_code = 0);

} // namespace chip::calibration
