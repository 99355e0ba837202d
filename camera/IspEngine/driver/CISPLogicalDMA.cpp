/*
 * Refuses to switch on a channel without an address, and saves an enabled channel's buffer to a
 * bundle.
 */
#include "camera/IspEngine/driver/CISPLogicalDMA.h"

#include "camera/IspEngine/common/bundle_files.h"

#include <cstdio>

void CISPLogicalDMA::Enable(bool bEnabled) {
    PELLUM_CHECK(ASSERT, !bEnabled || addr);
    enabled = bEnabled;
}

void CISPLogicalDMA::DumpBuffer(CBundle& bundle, unsigned int dirId, unsigned int id) const {
    if (!enabled) return;
    unsigned int regOffset = 0, isSource = 0;
    GetDmaInfo(regOffset, isSource);
    char name[nameSize];
    std::snprintf(name, sizeof(name), "dma_%d", id);
    // Without the cast the 16-bit factors multiply as int and can overflow; 65535 * 65535 fits in
    // 32 unsigned bits.
    isp::add_file(bundle, dirId, name, reinterpret_cast<const void*>(addr),
                  std::uint32_t{height} * stride, {id, stride, height, regOffset, isSource});
}
