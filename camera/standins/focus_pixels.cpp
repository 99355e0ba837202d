// Until they are computed, focus pixels aren't corrected or collected.

#include "camera/records/focus_pixel_settings.h"

namespace PDAF {

void ISP::PDP::Gen(const Sensor&, const Input&) {
    *this = {};
    control = 1;
}

void ISP::PDC::Gen(const Sensor&, const Input&) { *this = {}; }

} // namespace PDAF
