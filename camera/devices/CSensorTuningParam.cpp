#include "camera/devices/CSensorTuningParam.h"

#include "camera/devices/CImageSensor.h"
#include "camera/records/focus/search_tuning.h"
#include "camera/records/metadata.h"

#include <algorithm>
#include <new>

// Luma has the weights of ITU-R BT.709. The filters are placeholders: plain differences, the same
// at every gain.
constinit sAFStatsConfig af_stats_config_default = [] {
    sAFStatsConfig config = {};
    std::ranges::copy(std::array{3483, 11718, 1183}, config.bayer2Y);
    const auto taps = [](auto& set, std::initializer_list<int> values) {
        for (int i = 0; const int value : values) {
            set.coefficients[i / 2] |= (value & 0xFFFFu) << 16 * (i % 2);
            ++i;
        }
    };
    config.sumModes = 0xF00;
    config.enables = 0xFFF0;
    config.horizontalClip = config.cameraYClip = config.bayerYClip = 0xFF9C;
    for (std::uint32_t i = 0; i < std::size(config.lookup); ++i)
        config.lookup[i] = 256 * i;
    taps(config.horizontal, {0, 0, -4096, 8192});
    taps(config.twoDimensional,
         {0, 0, 0, -16384, 0, 16384, 0, 0, 0, 0, -16384, 0, 0, 0, 0, 0, 16384, 0});
    for (std::size_t i = 0; i < std::size(config.bandPassA); ++i) {
        taps(config.bandPassA[i], {0, 0, 0, 0, 0, -4096, 0, 8192, 0, 1, 0});
        taps(config.bandPassB[i], {0, 0, 0, 0, -4096, 0, 0, 8192, 0, 1, 0});
        taps(config.horizontalIIR[i], {8192, 0, -8192});
        taps(config.verticalIIR[i], {8192, 0, -8192});
    }
    // Placeholders: about 10, 16 and 24 positions of a lens that travels half a µm for each.
    for (std::size_t i = 0; i < std::size(config.bandPassA); ++i)
        sAFSearchSteps{{5, 8, 12}, 0, 255, 1, 1}.store(config, i);
    sAFSearchLimits{1000, 5, 42}.store(config);
    return config;
}();

namespace {

using NoiseTable = std::span<unsigned short, NF_LUT_SIZE>;

constexpr int usual_level = 256;
constexpr std::uint16_t usual_factor = 716; // 1.4

/// Level up to entry 8, then down to nothing at 16.
void fixed_noise_table(NoiseTable table) {
    for (int i = 0; unsigned short& entry : table)
        entry = static_cast<unsigned short>(256 * std::clamp(16 - i++, 0, 8));
}

/// Two lines: the level raises the knee between them.
void adaptive_noise_table(NoiseTable table, int level) {
    constexpr std::int64_t top = 838861; // 0.05, with 24 fraction bits
    constexpr int knee_at = 32, end_at = 48;
    const std::int64_t knee = std::clamp<std::int64_t>((level - usual_level) * 1092, 0, top);
    for (int i = 0; unsigned short& entry : table) {
        const std::int64_t value = i <= knee_at  ? top + (knee - top) * i / knee_at
                                   : i <= end_at ? knee - knee * (i - knee_at) / (end_at - knee_at)
                                                 : 0;
        entry = static_cast<unsigned short>((value + 128) >> 8);
        ++i;
    }
}

} // namespace

CSensorTuningParam* CSensorTuningParam::Create(const char* name, CObject* parent) {
    return new (std::nothrow) CSensorTuningParam(name, parent);
}

short CSensorTuningParam::BLCOffsetAdjustmentGet(const sMetaData* md,
                                                 const sBLCTuningCurvePoint* curve) {
    const std::uint32_t gain = md->ae.gainSensor;
    return blackLevelOverride_.At(gain != 0 ? md->ae.blackLevelIndex * 256 / gain : 0, curve);
}

void CSensorTuningParam::DPCSettings(unsigned short analogGain, unsigned short sensorGain,
                                     unsigned short ispGain, unsigned short lux,
                                     unsigned int microseconds, unsigned char* mode) {
    constexpr unsigned one = 256;
    constexpr unsigned fifteenth_of_a_second = 66'667;
    const std::uint32_t totalGain = std::uint32_t{analogGain} * sensorGain * ispGain >> 16;
    const bool lowGain = analogGain < 6 * one && sensorGain <= one && totalGain <= 32 * one;
    *mode = lowGain && microseconds <= fifteenth_of_a_second && lux >= 5 ? 1 : 2;
}

void CSensorTuningParam::ZeroBiasGet(unsigned short* bias, unsigned int* range) {
    *bias = 512;
    *range = 0x20000 - *bias;
}

void CSensorTuningParam::NFSetting(unsigned int, unsigned short, bool adaptive, bool, bool bypass,
                                   unsigned short level, sCLRProcNFConfig* cfg, unsigned char*,
                                   unsigned short* lut) {
    const NoiseTable table(lut, NF_LUT_SIZE);
    *cfg = {.mode = 0,
            .factor = {usual_factor, usual_factor, 614, 512},
            .enable = 1,
            .gain = usual_factor,
            .limit = 1024,
            .step = 0,
            .bypass = bypass};
    if (bypass) {
        cfg->gain = 1024;
        std::ranges::copy(std::array{1536, 512, 512, 512}, cfg->factor);
    }
    if (bypass || !adaptive) return fixed_noise_table(table);
    cfg->gain =
        static_cast<std::uint16_t>(usual_factor * std::min<int>(level, 2 * usual_level) >> 8);
    cfg->factor[0] = cfg->factor[1] = cfg->gain;
    const int step = ((level - usual_level) * 171 + 0x8000) >> 16; // one for each 384
    cfg->step = static_cast<std::uint8_t>(std::clamp(step, 0, 2));
    adaptive_noise_table(table, level);
}

void CSensorTuningParam::NFSettingEsko(bool bypass, sCLRProcNFConfigEsko* cfg) {
    *cfg = bypass ? sCLRProcNFConfigEsko{{1536, 512, 512, 512, 512, 512}, 1024}
                  : sCLRProcNFConfigEsko{{717, 717, 614, 614, 512, 512}, 717};
}

void CSensorTuningParam::CTFScaleFactorGet(bool, unsigned short level, unsigned char* a,
                                           unsigned char* b, unsigned char* c, unsigned char* d) {
    const int limited = std::min<int>(level, 384);
    *a = *c = static_cast<unsigned char>(limited >> 3);
    *b = *d = static_cast<unsigned char>(3 * limited >> 5);
}

void CSensorTuningParam::CropOptionGet(unsigned short, bool* enable, bool* dmaEnable,
                                       unsigned short* alignX, unsigned short* alignY,
                                       unsigned short* dmaAlignX, unsigned short* dmaAlignY) {
    *enable = *dmaEnable = false;
    *alignX = *alignY = *dmaAlignX = *dmaAlignY = 0;
}

void CSensorTuningParam::SetAfStatsConfigBayer2YCoeff(short* r, short* g, short* b) {
    std::ranges::copy(std::array{*r, *g, *b}, af_stats_config_default.bayer2Y);
}

bool CSensorTuningParam::IsSlowSyncEnabled(const sMetaData* md) {
    if (md == nullptr || imageSensor_ == nullptr) return false;
    for (const int project : {25, 23, 35, 44}) // the modules that are tuned for it
        if (imageSensor_->GetProjectID() == project) return md->masterCam == md->masterCamPreview;
    return false;
}
