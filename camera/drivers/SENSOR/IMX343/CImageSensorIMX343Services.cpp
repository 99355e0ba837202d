// The link, the flash output, temperature and black level.

#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"

#include <algorithm>

using namespace imx::linked;

// --- the link ------------------------------------------------------------------------------------

int CImageSensorIMX343::FullLinkTraining() {
    PELLUM_CHECK_TEXT(ASSERT, "0", Mode().lanes < link_.lanes);
    Send({lane_setting(0x81 + Mode().lanes), {0xD640, 0}});
    SetHSOutputReg(hsOutputLevel_);
    LinkTrain(linkSetting_);
    return 0;
}

int CImageSensorIMX343::LinkRateSet(unsigned long value) {
    if (NvmRevision() == 0) return 1;
    if (value < mipiFreqConfigTot_) {
        const bool changes = value != mipiFreqConfig_ || linkRateOverride_ != 0;
        if (changes && isStreaming_) Queue({link_rate(link_.rates[value]), link_update(1)});
        mipiFreqConfig_ = static_cast<std::uint16_t>(value);
        linkRateOverride_ = 0;
    } else {
        if (value < firstRateCode) return 1;
        PrintOverride(value);
        if (isStreaming_ && !LinkRateOverride(value)) return 1;
    }
    return isStreaming_ ? Burst({}) : 0;
}

unsigned int CImageSensorIMX343::PixFreqGet(unsigned long index) {
    return 2 * ModesAt(index).modes[currentConfig_].pixClk;
}

// --- the flash output ----------------------------------------------------------------------------

namespace {

constexpr imx::Field flash_mode{0x034C}, flash_arm{0x0360};

} // namespace

int CImageSensorIMX343::FlashOutRequest(bool on) {
    if (!on) return Burst({flash_enable(0), flash_trigger(0), flash_output(0)});
    return Burst({flash_delay(0), flash_line_period(0), flash_width(FlashLines()), flash_enable(1),
                  IsES1() ? flash_arm(1) : flash_mode(1), flash_output(1), flash_trigger(1)});
}

void CImageSensorIMX343::FlashOutPulseConfig(float delayUs, float widthUs) {
    QueueFlashPulse(delayUs, widthUs, 0x3FFFF);
    if (IsES1())
        Burst({flash_mode(0), {0x034F, 0}, {0x034D, 1}, flash_arm(1)});
    else
        Burst({flash_mode(2), flash_arm(1)});
}

// --- temperature and black level -----------------------------------------------------------------

float CImageSensorIMX343::SensorTemperatureReadGet() {
    if (!isStreaming_ && !temperatureForced_) return temperature_;
    if (!isStreaming_ && esRevision_ == 1) {
        Send(imx::access_sequence);
        Send({{0x5800, 0x02}});
    }
    const auto reading = TryRead(temperature);
    if (reading == 0xFF) {
        for (const std::uint16_t address : {0x5408, 0x5409, 0x540A, 0x540B, 0x0400, 0x0401})
            PELLUM_MESSAGE(debugLevel_,
                           "%s: IMX343 sensor temperature read 0xFF, reading 0x%04X: 0X%2X\n",
                           NameGet(), address, Read(imx::Field{address}));
    }
    if (reading) temperature_ = Celsius(*reading, -9);
    Send({temperature_start(1)});
    return temperature_;
}

int CImageSensorIMX343::BlackLevelClampEnable(bool on) {
    if (on) return Burst({{0x7511, 0x20}, {0x7523, 0x11}});
    return Burst({{0x7511, 0x21}, {0x7523, 0x10}, {0x7514, 0x08}});
}

void CImageSensorIMX343::LevelsRead(const imx::BlackLevelRegisters& where, const char* exposure,
                                    int* levels, bool total, bool colors) {
    constexpr int of_all = 4, plausible = 64;
    ReadLevels(where, levels, total, colors);
    if (const int all = levels[of_all]; all < 0 && !colors) {
        ReadLevels(where, levels, false, true);
        levels[of_all] = all;
    }
    for (int i = 0; i <= of_all; ++i) {
        if (levels[i] >= -plausible && levels[i] <= plausible) continue;
        PELLUM_WARNING(debugLevel_, "BlkAvg %s data dropped (color=%d read=%d)\n", exposure, i,
                       levels[i]);
        levels[i] = 0;
    }
}

void CImageSensorIMX343::ReadBlackLevel(int* levels, int* second, bool total, bool colors,
                                        bool readSecond) {
    LevelsRead(black_level, "EV0", levels, total, colors);
    ReadLevels(second_black_level, second, readSecond, readSecond);
}

void CImageSensorIMX343::ReadEVMBlackLevel(int* levels, bool total, bool colors) {
    LevelsRead({{0x0402}, {0x040C}}, "EVM", levels, total, colors);
}
