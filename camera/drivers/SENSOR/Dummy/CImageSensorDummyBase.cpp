#include "camera/drivers/SENSOR/Dummy/CImageSensorDummyBase.h"

#include "pellum/check.h"

namespace {

// clang-format off
constexpr sSensorModeConfig Dummy_Configs[] = {
//   id      size        bin   gain fps            line     frame clock      list black settle lanes offset flash
    {0x3650,  640,  480, 1, 1, 256, 0x0200, 0x100, 2348, 0, 3264,   7663872, 0,   16,  2,     0,     0, 0,   18, FE_PIXEL_FORMAT_RAW10},
    {0x3650, 1280,  960, 1, 1, 256, 0x0200, 0x100, 4696, 0, 6528,  15327744, 0,   16,  2,     0,     0, 0,   18, FE_PIXEL_FORMAT_RAW10},
    {0xBEEF, 4032, 3024, 0, 0, 256, 0x1DF8, 0x100, 4416, 0, 5124, 678857143, 1,   64, 21,     3,    32, 0, 1320, FE_PIXEL_FORMAT_RAW10},
};
// clang-format on

} // namespace

CImageSensorDummyBase::CImageSensorDummyBase(const char* name, CObject* parent, bool fake,
                                             std::uint16_t width, std::uint16_t height)
    : CImageSensor(name, parent, nullptr, nullptr, identity, nullptr, fake),
      firstMode_(Dummy_Configs[0]) {
    firstMode_.width = width;
    firstMode_.height = height;
    configTot_ = std::size(Dummy_Configs);
    currentConfig_ = 0;
    TimingSet(Dummy_Configs[0].width, Dummy_Configs[0].height, Dummy_Configs[0].pixClk);
}

void CImageSensorDummyBase::InfoGet(sCImageSensorInfo* pInfo) const {
    PELLUM_CHECK(PRE, pInfo != 0);
    *pInfo = {.busAddress = identity,
              .busClock = 400'000,
              .count = numTestPatterns_,
              .flags = 2,
              .maxAnalogGain = 8 * unity,
              .maxFrameTime = 0,
              .moduleInfo = *moduleInfo_,
              .words = {0xFFFF, 0xFFFF},
              .boot = 0};
}

const sSensorModeConfig* CImageSensorDummyBase::ConfigGet(unsigned long number) const {
    PELLUM_CHECK_TEXT(PRE, "number < sizeof(Dummy_Configs)/sizeof(Dummy_Configs[0])",
                      number < std::size(Dummy_Configs));
    return number == 0 ? &firstMode_ : &Dummy_Configs[number];
}

int CImageSensorDummyBase::ConfigSet(unsigned long number) {
    const sSensorModeConfig& mode = *ConfigGet(number);
    currentConfig_ = static_cast<std::int16_t>(number);
    TimingSet(mode.lineLength, mode.frameLength, mode.pixClk);
    return 0;
}

void CImageSensorDummyBase::TimingSet(std::uint16_t lineLength, std::uint32_t frameLength,
                                      std::uint32_t pixelClock) {
    totalH_ = lineLength;
    totalV_ = frameLength;
    mainClock_ = pixelClock;
    microsecondPerHLine_ = static_cast<float>(lineLength * 1e6 / pixelClock);
}
