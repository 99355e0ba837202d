// The sensor's end of the link: rates, clocks, training and test patterns.

#include "camera/drivers/SENSOR/IMX414/CImageSensorIMX414.h"

using namespace imx::linked;

namespace {

constexpr unsigned bits_in_rate_step = 200'000;
constexpr imx::Field auxiliary_ready{0x05E8}, operation_mode{0x1304, 4};

} // namespace

// --- rates ---------------------------------------------------------------------------------------

int CImageSensorIMX414::LinkRateSet(unsigned long value) {
    constexpr std::uint16_t stay_awake = 0xFFFF;
    const auto change = [this](unsigned long code) {
        if (isStreaming_) Queue({link_rate(code & 0xFFFF), imx::word(0x0525, 0x0101)});
    };
    if (value < mipiFreqConfigTot_) {
        alpm_ = kind_.sleepsByDefault;
        if (value != mipiFreqConfig_ || linkRateOverride_ != 0) change(link_.rates[value]);
        mipiFreqConfig_ = static_cast<std::uint16_t>(value);
        linkRateOverride_ = 0;
    } else if ((value & stay_awake) == stay_awake) {
        alpm_ = false;
        if (linkRateOverride_ != 0) change(link_.rates[mipiFreqConfig_]);
        linkRateOverride_ = 0;
    } else if (value >= firstRateCode) {
        PrintOverride(value);
        alpm_ = kind_.sleepsByDefault;
        change(value);
        linkRateOverride_ = static_cast<std::uint32_t>(value);
    } else {
        return 1;
    }
    return isStreaming_ ? Burst({alpm_enable(alpm_)}) : 0;
}

unsigned int CImageSensorIMX414::MipiFreqGet(unsigned long index) {
    return index < link_.rates.size() ? link_.rates[index] * (bits_in_rate_step / 2) : 0;
}

std::uint64_t CImageSensorIMX414::LpdpFreqGet(unsigned long index) {
    if (index >= link_.rates.size())
        CLogger::Print("%s: Invalid out of bound index %zi\n", "LpdpFreqGet", index);
    return CImageSensorSifr::LpdpFreqGet(index);
}

unsigned int CImageSensorIMX414::ChargePumpFreqGet(unsigned long index) {
    return index < kind_.pumps.size() ? kind_.pumps[index].hz : 0;
}

int CImageSensorIMX414::ChargePumpFreqConfigSet(unsigned long index) {
    if (index >= kind_.pumps.size()) return 1;
    chargePumpFreqConfig_ = static_cast<std::uint16_t>(index);
    if (!isStreaming_ || kind_.pumps.size() == 1) return 0;
    const std::uint8_t divider = kind_.pumps[index].divider;
    return Burst({{0x060D, divider}, {0x0611, divider}});
}

int CImageSensorIMX414::SensorHsOutputLevelSet(unsigned short millivolts) {
    constexpr unsigned short usual = 0xFFFF;
    if (millivolts == usual) millivolts = DefaultHsOutputLevel();
    SetHSOutputReg(millivolts);
    if (millivolts < 200 || millivolts > link_.highestLevel) return 1;
    hsOutputLevel_ = millivolts;
    return 0;
}

int CImageSensorIMX414::LinkSettingsSend() {
    SetHSOutputReg(hsOutputLevel_);
    return Send({alpm_enable(alpm_), link_rate(LinkRateCode(mipiFreqConfig_) & 0xFFFF)});
}

// --- training ------------------------------------------------------------------------------------

/// PLACEHOLDER lists: of the vendor's, only the lengths are known, and that they start the
/// transmitter.
int CImageSensorIMX414::FullLinkTraining() {
    const std::uint32_t lanes = ModeOrFirst().lanes;
    PELLUM_CHECK_TEXT(ASSERT, "0", lanes < 4);
    LanePolaritySend();
    Send({lane_setting(0x81 + lanes)});
    Read(operation_mode);
    Send(imx::RegisterList(kind_.training[0]).add({link_enable(1), lanes_enable(1)}));
    SetHSOutputReg(hsOutputLevel_);
    Send({imx::pause(20)});
    Send(imx::RegisterList(kind_.training[1]));
    Send({imx::pause(60)});
    Read(imx::Field{0x05C4, 4});

    bool trained = false;
    const std::uint32_t ready = Read(auxiliary_ready);
    if (ready != 1) {
        const std::uint32_t mode = Read(operation_mode);
        PELLUM_ERROR(
            debugLevel_, "%s LPDP FL No AuxReady():%d IMX414_OPERATION_MODE:  0x%02x%02x%02x%02x\n",
            kind_.name, ready, mode >> 24, mode >> 16 & 0xFF, mode >> 8 & 0xFF, mode & 0xFF);
    } else {
        std::uint8_t status[6] = {};
        trained = LanesLock(status);
        if (trained)
            CLogger::Print("LPDP full link training done. %02x\n", status[0]);
        else
            PELLUM_ERROR(debugLevel_, "LPDP full link training had failed: 0x%02x\n", status[0]);
    }
    if (!trained) StatusRegistersDump();
    if (LeadsByRegister()) Send({{0x0658, 2}});
    return 0;
}

// --- test patterns -------------------------------------------------------------------------------

void CImageSensorIMX414::LinkPatternSet(bool pseudoRandom) {
    if (pseudoRandom)
        Send({{0xA594, 1}, {0xA509, 0x0F}, {0xA543, 6}, {0xA544, 1}});
    else
        Send({imx::word(0xA594, 1), imx::word(0xB1B8, 1)});
}

int CImageSensorIMX414::TestPatternSet(unsigned int index, bool enable) {
    enum : unsigned { color_bars = 0, noise = 5, ramp = 6, prbs7 = 7, d10_2 = 8 };
    PELLUM_CHECK_TEXT(PRE, "index < numTestPatterns", index < numTestPatterns_);
    if (!enable) {
        Send(imx::access_sequence);
        return Send({{0xD589, 0x1F}, imx::test_pattern(0)});
    }
    const sSensorModeConfig& widest = *ConfigGet(0);
    Send({imx::word(0x0620, Modes().readout[0].xStart), imx::word(0x0622, 0),
          imx::word(0x0624, widest.width), imx::word(0x0626, ModeOrFirst().height)});
    switch (index) {
    case color_bars:
        return Send({imx::test_pattern(2)});
    case noise:
        return Send({imx::test_pattern(0x100)});
    case ramp:
        return Send({imx::test_pattern(9)});
    case prbs7:
    case d10_2:
        LinkPatternSet(index == prbs7);
        return 0;
    default:
        return SolidPatternSet(index);
    }
}
