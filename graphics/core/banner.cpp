/*
 * Logs the banner with its build time once, remembered by a flag in kqoFirmwareArea.
 */
#include "graphics/core/reports.h"

namespace graphics {

void kqoPrintBanner() {
    if (kqoFirmwareArea->banner_printed) return;
    kqoFirmwareArea->banner_printed = 1;
    kqoLogPrintf("GFX %sFW %s! (%s)", "Wisp/Rassel ", "cold booted", __DATE__ " " __TIME__);
}

} // namespace graphics
