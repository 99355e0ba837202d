// Placeholders: no sensor has measured tables yet (lux, shading, white balance, noise filters,
// focus speeds), so all answer with those of default_tuning.h, and all that crop do it as the
// IMX303 does.

#include "camera/common/services/sensor_tunings.h"

#include "arch/saturate.h"
#include "camera/common/services/sensor_tuning_rows.h"
#include "camera/system/traits/board_traits.h"

#include <new>

namespace sensor_tuning {

namespace {

constexpr unsigned short full_size_mode = 1; ///< the only one in which the sensor follows the zoom
constexpr sBLCTuningCurvePoint flat_black_level = {
    3, {256, 1024, 4096}, {0, 0, 0}}; // a placeholder

bool runs_on(OnBoards boards) { return boards != nullptr && camera::board_traits().*boards; }

struct Extent {
    int width, height;
};

/// What the sensor must read out from a zoom of 1.5 on, so that frames can be fused.
Extent fusion_extent(int width, int height, double zoom) {
    if (zoom >= 2)
        return {static_cast<int>(1.3 * width / zoom), static_cast<int>(1.5 * height / zoom)};
    return {std::max(static_cast<int>(width / zoom), 2486),
            std::max(2603 - static_cast<int>((1 - 1 / zoom) * 1512), 2082)};
}

/// Below that: the view with a border, in the frame's proportions.
Extent bordered_extent(double width, double height, double zoom) {
    const auto padded = [&](double length, int border) {
        return arch::saturate<std::uint16_t>(length / zoom) + border;
    };
    const double ratio = width / height;
    double x = padded(width, 470), y = padded(height, 570);
    if (x / y < ratio)
        x = ratio * y;
    else
        y = x / ratio;
    return {arch::saturate<int>(std::min(x, width)), arch::saturate<int>(std::min(y, height))};
}

class SensorTuning final : public CSensorTuningParam {
  public:
    SensorTuning(const char* name, CObject* parent, const Row& row)
        : CSensorTuningParam(name, parent), row_(row) {
        id_ = row.id;
    }

    int MaxGainCap(int config, unsigned int* cap) override {
        if (!row_.ownGainCap.has(config)) return CSensorTuningParam::MaxGainCap(config, cap);
        *cap = row_.gainCap;
        return 0;
    }
    int ExposureLimit(int* low, int* high) override {
        if (!row_.limitsExposure) return CSensorTuningParam::ExposureLimit(low, high);
        *low = 256;
        *high = 1024;
        return 0;
    }
    unsigned short EVMinusGet(eImageFlowConnectionType type) override {
        return row_.evMinus.has(type) ? 362 : 256;
    }
    unsigned short NoiseModelScaleFactorGet(bool first, bool second,
                                            unsigned short value) override {
        return row_.unscaledNoise
                   ? 256
                   : CSensorTuningParam::NoiseModelScaleFactorGet(first, second, value);
    }
    short BLCOffsetAdjustmentGet(const sMetaData* md) override {
        return row_.blackLevelCurve
                   ? CSensorTuningParam::BLCOffsetAdjustmentGet(md, &flat_black_level)
                   : 0;
    }
    void DynamicBLCSettingGet(unsigned short config, bool* on) override {
        *on = row_.dynamicBlackLevel.has(config);
    }
    bool EnableStaticCLUT() override { return runs_on(row_.staticClut); }

    bool EnableSBS(unsigned short config) override { return row_.sideBySide.has(config); }
    bool EnableFHS(unsigned short config) override { return row_.halved.has(config); }
    bool UseAlgoCtrlDecimation(unsigned short config) override {
        return row_.algorithmDecimation.has(config);
    }
    bool AFFrameSkippingOverrideSupported(unsigned short config) override {
        return row_.afFrameSkipping.has(config);
    }
    void StatDecimationGet(unsigned short config, unsigned short, unsigned char* xShift,
                           unsigned char* yShift, bool fromMemory) override {
        const bool always = fromMemory && row_.statisticsHalvedFromMemory;
        *xShift = always || row_.statisticsHalvedX.has(config);
        *yShift = always || row_.statisticsHalvedY.has(config);
    }
    const sIspConfigurationParam* IspConfigurationParamGet(unsigned short config) override {
        const std::uint32_t shift = row_.binned.has(config);
        ispConfigurationParam_ = {shift, shift, row_.streaming.has(config) ? 3u : 1u};
        return &ispConfigurationParam_;
    }

    void SensorCropUseCaseGet(bool* crop) override { *crop = row_.cropUseCase; }
    void CropOptionGet(unsigned short config, bool* enable, bool* dmaEnable, unsigned short* alignX,
                       unsigned short* alignY, unsigned short* dmaAlignX,
                       unsigned short* dmaAlignY) override {
        *enable = row_.cropOptions && config == full_size_mode;
        *dmaEnable = row_.cropOptions && Modes{1, 2, 3}.has(config);
        *alignX = *dmaAlignX = 0;
        *alignY = *enable ? 16 : 0;
        *dmaAlignY = *dmaEnable ? 8 : 0;
    }
    void SensorCropLimitGet(unsigned short config, unsigned short width, unsigned short height,
                            unsigned short zoom, unsigned short* x, unsigned short* y) override {
        if (!Crops(config))
            return CSensorTuningParam::SensorCropLimitGet(config, width, height, zoom, x, y);
        const Extent kept =
            Factor(zoom) < 1.5 ? Extent{width, height} : fusion_extent(width, height, Factor(zoom));
        *x = static_cast<unsigned short>(std::max(width - kept.width, 0) / 2);
        *y = static_cast<unsigned short>(std::max(height - kept.height, 0) / 2);
    }
    void FusionPaddingRequirementGet(unsigned short config, unsigned short width,
                                     unsigned short height, unsigned short zoom, unsigned short* x,
                                     unsigned short* y) override {
        const Extent needed = !Crops(config)       ? Extent{}
                              : Factor(zoom) < 1.5 ? bordered_extent(width, height, Factor(zoom))
                                                   : fusion_extent(width, height, Factor(zoom));
        *x = static_cast<unsigned short>(needed.width);
        *y = static_cast<unsigned short>(needed.height);
    }

    sAFStatsConfig* GetAfStatsConfig() override {
        return row_.ownAfStatistics ? &afStatistics_ : &af_stats_config_default;
    }
    void SetAfStatsConfigBayer2YCoeff(short* r, short* g, short* b) override {
        std::ranges::copy(std::array{*r, *g, *b}, GetAfStatsConfig()->bayer2Y);
    }
    bool MSEstimatorDefaultSlopeGet(float* slope) override {
        if (row_.estimatesFocus) *slope = MasterSlaveAFEstimatorConfigParams().defaultSlope;
        return row_.estimatesFocus;
    }
    bool MSEstimatorDefaultOffsetGet(float* offset) override {
        if (row_.estimatesFocus) *offset = runs_on(row_.lowerFocusOffset) ? -4.8f : -4.2f;
        return row_.estimatesFocus;
    }
    bool MSEstimatorConfigGet(MasterSlaveAFEstimatorConfigParams* config) override {
        if (!row_.estimatesFocus) return false;
        *config = {};
        // A slave's lens is believed near its line only, and on some boards that lies lower.
        float offset;
        MSEstimatorDefaultOffsetGet(&offset);
        config->slaveMin += offset - config->defaultOffset;
        config->slaveMax += offset - config->defaultOffset;
        return true;
    }

    void IspNrSharpeningGet(sIspNrSharpeningTuning* tuning, bool useCase, bool bypass,
                            unsigned int binH, unsigned int binW, float) override {
        if (!row_.fixedSharpening || useCase || bypass) return;
        const auto fix = [tuning](int knob, std::uint8_t value) {
            tuning->knobs[knob] = {value, 1};
        };
        for (int knob = 8; const std::uint8_t value : {0x70, 0x48, 0x5C, 0x68})
            fix(knob++, value);
        const bool binned = binH != 0 && binW != 0;
        if (binned) fix(14, 0xB0);
        fix(15, binned ? 0xC0 : 0x60);
    }

  private:
    static double Factor(unsigned short zoom) { return zoom / 1024.0; }
    bool Crops(unsigned short config) const { return row_.cropLimits && config == full_size_mode; }

    const Row& row_;
    sAFStatsConfig afStatistics_ = af_stats_config_default;
};

} // namespace

} // namespace sensor_tuning

CSensorTuningParam* CreateSensorTuning(std::uint32_t sensorId, const char* name, CObject* parent) {
    for (const sensor_tuning::Row& row : sensor_tuning::rows)
        if (row.id == sensorId)
            return new (std::nothrow) sensor_tuning::SensorTuning(name, parent, row);
    return nullptr;
}
