#include "camera/filters/DPCPROC/CDPCVemraCresk.h"

void CDPCVemraCresk::DpcBufferProcessor(const sRawProcDPCStats& stats, const HeldBuffer& outBuff) {
    constexpr std::uint32_t corrections = 0x3E;
    sRawProcDPCCreskSettings& settings = Begin<sRawProcDPCCreskParams>(stats, outBuff).dpcSettings;
    dpc::fill_settings(settings, stats, false, lowLightLux_);
    if (correctionOff_) settings.config.flags &= ~corrections;
}
