// From the way the ISP is used to a mode of its tunables.

#include "camera/system/CSystemConfigurator.h"

#include "arch/saturate.h"
#include "camera/IspEngine/CIspRTResourceManager.h"
#include "camera/system/tunables/TunableManager.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

namespace {

constexpr std::uint32_t streams_on_the_fly = 1, streams_through_memory = 3;
constexpr unsigned long first_front_channel = 2;

void check_channel(unsigned long ch) {
    PELLUM_CHECK_TEXT(PRE, "ch < CHANNEL_COUNT", ch < ISP_CAMERA_CHANNEL_TOT);
}

eTunableMode mode_of_cameras(std::uint32_t running, unsigned long ch, std::uint32_t streamingMode) {
    switch (running) {
    case 0b0111:
    case 0b1011:
    case 0b1101:
    case 0b1110:
        return TUNABLE_MODE_THREE_CAMERAS;
    case 0b1111:
        return TUNABLE_MODE_FOUR_CAMERAS;
    }
    const bool front = ch >= first_front_channel;
    if (streamingMode == streams_through_memory)
        return front ? TUNABLE_MODE_FRONT_M2M : TUNABLE_MODE_M2M;
    return streamingMode == streams_on_the_fly && front ? TUNABLE_MODE_FRONT : TUNABLE_MODE_DEFAULT;
}

} // namespace

std::uint32_t CSystemConfigurator::TunableModeOfStats(bool stats0FromMemory,
                                                      bool stats1FromMemory) const {
    constexpr eTunableMode modes[2][2] = {{TUNABLE_MODE_DEFAULT, TUNABLE_MODE_M2M_STATS1},
                                          {TUNABLE_MODE_M2M_STATS0, TUNABLE_MODE_M2M}};
    const eTunableMode mode = modes[stats0FromMemory][stats1FromMemory];
    PELLUM_MESSAGE(debugLevel_, "Stats - %s %s, Tunable Mode %d ", stats0FromMemory ? "M2M" : "OTF",
                   stats1FromMemory ? "M2M" : "OTF", mode);
    return mode;
}

void CSystemConfigurator::TunableModeLoad(std::uint32_t mode, bool faceRecognition) {
    for (std::uint32_t set = 0; set < tunableSets; ++set)
        tunables_->LoadTunables(set, faceRecognition ? TUNABLE_MODE_KVZ : mode);
}

void CSystemConfigurator::TunablesRestore() {
    for (std::uint32_t set = 0; set < tunableSets; ++set)
        tunables_->RestoreTunables(set);
}

void CSystemConfigurator::IspHPerfBlockInit(unsigned long ch, bool flag,
                                            std::uint32_t streamingMode, bool faceRecognition) {
    check_channel(ch);
    const CIspRTResourceManager* const resources = CIspRTResourceManager::instance;
    if (resources == nullptr || resources->IsBypassed())
        return CSystemConfigurator::IspHPerfBlockInitDual(ch, flag, streamingMode, faceRecognition);
    TunableModeLoad(TunableModeOfStats(resources->StatsModeGet(0) == STATS_MODE_M2M,
                                       resources->StatsModeGet(1) == STATS_MODE_M2M),
                    faceRecognition);
}

void CSystemConfigurator::IspHPerfBlockInit(unsigned long ch, bool stats0OnTheFly,
                                            bool stats1OnTheFly, bool faceRecognition) {
    check_channel(ch);
    TunableModeLoad(TunableModeOfStats(!stats0OnTheFly, !stats1OnTheFly), faceRecognition);
}

void CSystemConfigurator::IspHPerfBlockInitDual(unsigned long ch, bool, std::uint32_t streamingMode,
                                                bool faceRecognition) {
    check_channel(ch);
    TunableModeLoad(mode_of_cameras(sysConfig_.multiCamMask, ch, streamingMode), faceRecognition);
}

void CSystemConfigurator::IspHPerfBlockReset() { tunables_->ReLoadAllTunables(); }
void CSystemConfigurator::StaticTunablesCheck() { tunables_->StaticTunablesCheck(); }

void CSystemConfigurator::LoadRawReprocessingTunables(unsigned long ch) {
    check_channel(ch);
    TunablesRestore();
}
void CSystemConfigurator::UnloadRawReprocessingTunables(unsigned long ch) { check_channel(ch); }

// --- bandwidth ----------------------------------------------------------------------------------

std::uint32_t CSystemConfigurator::GetRTBWR(unsigned long ch, std::uint32_t& read,
                                            std::uint32_t& write) {
    return tunables_->GetRTBWR(ch, read, write);
}

std::uint32_t CSystemConfigurator::GetRTBWR(std::uint32_t& read, std::uint32_t& write) {
    return tunables_->GetRTBWR(read, write);
}

void CSystemConfigurator::PMPBandWidthUpdate() {
    std::uint32_t read = 0, write = 0;
    GetRTBWR(read, write);
    PMPBandWidthRequest(read, write);
}

void CSystemConfigurator::UpdateSIFBWR(unsigned long ch, int sif, std::uint32_t width,
                                       std::uint32_t bitsPerPixel, float sensorLineTime) {
    PELLUM_CHECK(ASSERT, sensorLineTime > 0);
    const std::uint32_t bytesPerLine = width * bitsPerPixel >> 3;
    const float exact = static_cast<float>(bytesPerLine) / sensorLineTime;
    const auto bwr = arch::saturate<std::uint32_t>(exact + 0.99); // up, unless by a hair
    tunables_->ConfigRTDma(ch, true, static_cast<std::uint32_t>(sif), bwr);
    PELLUM_TRACE(debugLevel_, " ch=%ld, sif=%d, BWR=%d, w=%d, Bpp=%d, lineTime=%f", ch, sif, bwr,
                 width, bitsPerPixel, sensorLineTime);
}
