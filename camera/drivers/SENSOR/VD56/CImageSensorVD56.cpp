// Modes, exposure, streaming and clocks.

#include "camera/drivers/SENSOR/VD56/CImageSensorVD56.h"

#include <algorithm>

using vd56::secure_mode;

namespace {

constexpr unsigned int longest_frame = 0xFFFF; ///< lines that the registers can hold

} // namespace

CImageSensorVD56::CImageSensorVD56(const vd56::Family& family, const vd56::Silicon* silicon,
                                   const char* name, CObject* parent, CSMBusController* bus,
                                   const sSensorModuleDeviceData* module, std::uint16_t revision)
    : CImageSensorFamily(family.chip, name, parent, bus, module, false), family_(family),
      silicon_(silicon), revision_(revision), drive_(&family == &vd56::g0 ? 3 : 0) {
    configTot_ = family.modes.modes.size();
    integrationMargin_ = static_cast<std::uint16_t>(family.margin);
    mipiFreqConfigTot_ = static_cast<std::uint16_t>(family.linkClocks.size());
    chargePumpFreqConfigTot_ =
        static_cast<std::int16_t>(family.chargePumps.size() > 1 ? family.chargePumps.size() : 0);
    if (silicon != nullptr && silicon->hasPreset) pdpPreset_ = {1, "pdpPreset != 0"};
    UpdateTimeStamp(family.stamp);
}

void CImageSensorVD56::InfoGet(sCImageSensorInfo* pInfo) const {
    CImageSensorFamily::InfoGet(pInfo);
    if (silicon_ == nullptr) pInfo->busClock = 400'000;
    pInfo->maxFrameTime = 200'000;
    pInfo->boot = 1;
}

void CImageSensorVD56::GetBasicModuleInfo(bool* a, bool* b, eSensorType* type, bool* c) {
    CImageSensorFamily::GetBasicModuleInfo(a, b, type, c);
    *type = eSensorType{1};
}

void CImageSensorVD56::UpdateTimeStamp(const char* label) const {
    PELLUM_MESSAGE(debugLevel_, "%s @ %llu uS\n", label, Microseconds());
}

// --- registers -----------------------------------------------------------------------------------

void CImageSensorVD56::Note(const imx::Write& write) {
    constexpr int traced_from = 45;
    CImageSensorFamily::Note(write);
    if (debugLevel_ >= traced_from)
        CLogger::Debug("Sensor:", nullptr, 0, "i2cwrite 2 0x%02x 0x%04x 0x%0*x\n", i2cAddress_,
                       write.address, 2 * write.size, write.value);
}

void CImageSensorVD56::SensorConfigUpdate(imx::PairList list) {
    constexpr std::size_t entries_in_tick = 40;
    if (list.count == 0) return;
    sendSensorConfig(list.count, list.pairs);
    Send({imx::pause(static_cast<unsigned>(list.count / entries_in_tick))});
}

bool CImageSensorVD56::WaitForState(imx::Field field, std::uint32_t value, std::uint32_t mask,
                                    unsigned tries) {
    for (; tries > 0; --tries) {
        const auto state = TryRead(field);
        if (!state) return false;
        if ((traceFlags_ & every_poll) != 0)
            Outputter()("%s %04x State: %02x @%llu uS\n", family_.name, field.address, *state,
                        Microseconds());
        if ((*state & mask) == value) return true;
        Send({imx::pause(1)});
    }
    return false;
}

bool CImageSensorVD56::Reaches(imx::Field field, std::uint32_t value, std::uint32_t mask,
                               unsigned tries, const char* failure) {
    if (WaitForState(field, value, mask, tries)) return true;
    PELLUM_ERROR(debugLevel_, "%s", failure);
    return false;
}

std::uint8_t CImageSensorVD56::StateRead() {
    const auto state = static_cast<std::uint8_t>(Read(family_.registers.state));
    if ((traceFlags_ & states) != 0) Outputter()("%s state %02x\n", family_.name, state);
    return state;
}

// --- modes ---------------------------------------------------------------------------------------

int CImageSensorVD56::ConfigSet(unsigned long number) {
    UpdateTimeStamp("ConfigSet start");
    ConfigUpdate(number);
    booted_ = Bus()->IsDummy() || BootSequence(number == secure_mode ? whole : without_keys) != 0;
    if (!booted_) return 1;
    InitSettingsSet(Mode().index);
    UpdateTimeStamp("ConfigSet end");
    return 0;
}

/// PLACEHOLDER: of the lists only their lengths are known, and what the mode's record says.
int CImageSensorVD56::InitSettingsSet(unsigned int selector) {
    const vd56::Registers& registers = family_.registers;
    PELLUM_MESSAGE(debugLevel_, "%s %x\n", "InitSettingsSet", selector);
    UpdateTimeStamp("InitSettingSet start");
    if (silicon_->hasShortList) SensorConfigUpdate(imx::RegisterList(2));
    SensorConfigUpdate(
        imx::RegisterList(silicon_->timing)
            .add({registers.line_length(totalH_), registers.drive(drive_),
                  registers.picture_rows(0), registers_.exposure(std::max(exposureLines_, 1u)),
                  registers_.frameLength(totalV_)}));
    if (family_.linkClocks.size() > 1) UpdateClockConfig();
    if (selector != secure_mode) Send({registers.picture_rows(10)});
    if (silicon_->hasMisc)
        ApplyMiscSettings(selector);
    else if (&family_ == &vd56::g0)
        SyncRoleSend();
    UpdateTimeStamp("InitSettingSet end");
    return 0;
}

int CImageSensorVD56::ApplyMiscSettings(unsigned int selector) {
    Send({{0x0140, selector == 1 ? 8 : 10}});
    return SyncRoleSend();
}

int CImageSensorVD56::SyncRoleSend() { return Send({{0x0124, control124_ | (syncRole_ == 2)}}); }

/// The host may have chosen another link rate since it was configured.
bool CImageSensorVD56::KeepsConfiguration() const {
    const auto read = [this](imx::Field field) {
        return imx::read_field(Bus(), i2cAddress_, field);
    };
    return booted_ && currentConfig_ != noConfig &&
           read(family_.registers.state) == vd56::standing_by &&
           read(family_.registers.line_length) == totalH_ &&
           (family_.linkClocks.size() == 1 ||
            read({vd56::link_clock.address, 2}) == family_.linkClocks[mipiFreqConfig_]);
}

void CImageSensorVD56::ImageDataRegionGet(unsigned long config, sBTRect* rawCropRect) {
    CImageSensor::ImageDataRegionGet(config, rawCropRect);
    if (config != secure_mode) return;
    rawCropRect->y = vd56::lead_offset;
    rawCropRect->height -= vd56::lead_rows;
}

int CImageSensorVD56::ValidateConfig() {
    const std::uint32_t frameLength = Read(registers_.frameLength),
                        exposure = Read(registers_.exposure);
    if (frameLength != totalV_) {
        Outputter()("%s ValidateConfig - Failed frame rate validation! (Expected:%x Actual:%x)\n",
                    family_.name, totalV_, frameLength);
        return 1;
    }
    if (exposure != exposureLines_) {
        Outputter()("%s ValidateConfig - Failed exposure validation! (Expected:%x Actual:%x)\n",
                    family_.name, exposureLines_, exposure);
        return 2;
    }
    return 0;
}

// --- exposure and gain ---------------------------------------------------------------------------

unsigned int CImageSensorVD56::LinesFor(unsigned int totalV, unsigned int exposure) const {
    const unsigned int room = totalV - std::min(totalV, family_.margin);
    const auto lines = static_cast<unsigned int>((std::uint64_t{exposure} + totalH_ / 2) / totalH_);
    return std::max(std::min({lines, room, longest_frame}), 1u);
}

unsigned int CImageSensorVD56::QueueExposure(unsigned int totalV, unsigned int exposure) {
    exposureLines_ = LinesFor(totalV, exposure);
    if (isStreaming_) Queue({registers_.exposure(exposureLines_)});
    PELLUM_MESSAGE(debugLevel_, "%s: Exposure time updated to %d (%d), %d %d\n", NameGet(),
                   exposureLines_, exposure, totalH_, totalV);
    return exposureLines_;
}

int CImageSensorVD56::ExposureTimeUpdate(unsigned int microseconds) {
    if (currentConfig_ != noConfig)
        return ExposureUpdate(static_cast<unsigned int>(mainClock_ * microseconds / 1'000'000));
    pendingExposureUs_ = microseconds;
    PELLUM_MESSAGE(debugLevel_, "%s: ExposureTimeUpdate pending exp %d\n", NameGet(), microseconds);
    return 0;
}

int CImageSensorVD56::ExposureUpdate(unsigned int exposure) {
    QueueExposure(totalV_, exposure);
    return isStreaming_ ? Trigger(I2C_UPDATE_EXPOSURE) : 0;
}

int CImageSensorVD56::ExposureWithTotalVUpdate(unsigned int totalV, unsigned int exposure) {
    totalV = std::min(totalV, longest_frame);
    const int result = CImageSensorFamily::ExposureWithTotalVUpdate(totalV, exposure);
    if (result != SMB_OK) PELLUM_ERROR(debugLevel_, "Frame VSize update FAILED.\n");
    return result;
}

int CImageSensorVD56::TotalVSizeSet(unsigned int totalV) {
    totalV = std::min(totalV, longest_frame);
    if (totalV == totalV_) return 0;
    const int result = CImageSensorFamily::TotalVSizeSet(totalV);
    if (result != SMB_OK) PELLUM_ERROR(debugLevel_, "Frame VSize update FAILED.\n");
    return result;
}

unsigned int CImageSensorVD56::SensorShutterValueQuery(unsigned int exposure) {
    const unsigned int lines = (exposure + totalH_ / 2) / totalH_;
    return (std::max(lines, 2u) & ~1u) * totalH_;
}

unsigned int CImageSensorVD56::MinEITGet(unsigned int configNum) {
    const std::uint32_t clock = ConfigGet(configNum)->pixClk;
    return silicon_ != nullptr ? clock / 5000 : clock / 10000 * 3;
}

/// A code stands for the gain 32 / (32 - code). What is asked for stays as it is.
unsigned int CImageSensorVD56::SensorAnalogGainQuery(unsigned short& gain) {
    constexpr unsigned int steps = 32;
    return steps - (steps * unity + std::max(gain, unity) - 1) / std::max(gain, unity);
}

void CImageSensorVD56::QueueAnalogGain(unsigned int code) {
    constexpr unsigned int large = 24;
    if (silicon_ == nullptr) Queue({{0x3514, code < large ? 60 : 28}});
    CImageSensorFamily::QueueAnalogGain(code);
}

// --- streaming -----------------------------------------------------------------------------------

void CImageSensorVD56::ExposureSettle() {
    if (const unsigned int us = std::exchange(pendingExposureUs_, 0)) ExposureTimeUpdate(us);
}

int CImageSensorVD56::StreamingStart() {
    PELLUM_MESSAGE(debugLevel_, "%s\n", NameGet());
    if (!booted_ || currentConfig_ == noConfig) return 1;
    ExposureSettle();
    ForgetGains();
    if (exposureLines_ != 0) Send({registers_.exposure(exposureLines_)});
    const int result = Send({family_.registers.drive(drive_)});
    // Only its leader starts one that follows, but it wakes by itself.
    const bool follows = (syncRole_ & ~1u) == 2;
    return follows && !isStarted_ ? result : StreamResume();
}

int CImageSensorVD56::StreamingStart(unsigned int totalV, unsigned int exposure,
                                     unsigned int gain) {
    PELLUM_MESSAGE(debugLevel_, "%s %x %x %x\n", NameGet(), totalV, exposure, gain);
    if (!booted_ || currentConfig_ == noConfig) return 1;
    ExposureSettle();
    ForgetGains();
    if (const int failure = ExposureWithTotalVUpdate(totalV, exposure)) return failure;
    if (const int failure = AnalogGainUpdate(static_cast<uBTColorEntry16>(gain))) return failure;
    Send({registers_.exposure(exposureLines_), family_.registers.drive(drive_)});
    return StreamResume();
}

int CImageSensorVD56::StreamResume() {
    if (currentConfig_ == noConfig) return 1;
    isStreaming_ = isStarted_ = true;
    return currentConfig_ == secure_mode && secureStreamReady_ ? SecureStreamingStart()
                                                               : StreamCommand(vd56::start);
}

int CImageSensorVD56::StreamCommand(std::uint8_t how) {
    if (&family_ == &vd56::g0)
        CLogger::Print("VD56G0 %c streaming on @%llu\n", how == vd56::start ? 'N' : 'S',
                       Microseconds());
    else
        PELLUM_MESSAGE(debugLevel_, "VD56G2 stream mode %02x @ %llu\n", how, Microseconds());
    return Send({family_.registers.stream(how)});
}

/// Each start takes a number that nobody could foresee. Without its acknowledgement the picture
/// comes without protection.
int CImageSensorVD56::SecureStreamingStart() {
    const imx::Field state = family_.registers.state, stream = family_.registers.stream;
    std::uint8_t now = StateRead();
    if (now != vd56::standing_by && now != vd56::streaming)
        PELLUM_ERROR(debugLevel_, "SecureStreamingStart: Unexpected sensor state %x\n", now);
    if (now == vd56::streaming) {
        Outputter()("%s is streaming\n", family_.name);
        if (!WaitForState(state, vd56::standing_by, 0xFF, 50)) {
            now = StateRead();
            PELLUM_ERROR(debugLevel_, "Wait for streaming off time out %x\n", now);
        }
    }
    const std::uint64_t number = streamNonce_ != 0 ? streamNonce_ : ~std::uint64_t{0};
    Send({vd56::nonce(static_cast<std::uint32_t>(number >> 32)),
          {vd56::nonce.address + 4, static_cast<std::uint32_t>(number), 4},
          stream(vd56::take_nonce)});
    if (WaitForState(stream, 0, vd56::take_nonce, 20)) return StreamCommand(vd56::start_secure);
    PELLUM_ERROR(debugLevel_, "Wait for nonce update time out %x\n", now);
    return StreamCommand(vd56::start);
}

int CImageSensorVD56::StreamingStop() {
    PELLUM_MESSAGE(debugLevel_, "%s\n", NameGet());
    const int result = Standby(true);
    isStreaming_ = isStarted_ = false;
    exposureLines_ = 0;
    return result;
}

// --- clocks and temperature ----------------------------------------------------------------------

int CImageSensorVD56::UpdateClockConfig() {
    const std::uint16_t clock = family_.linkClocks[mipiFreqConfig_];
    return Send({vd56::link_clock(std::uint32_t{clock} << 16 | 1)});
}

int CImageSensorVD56::MipiFreqConfigSet(unsigned long index) {
    if (index >= family_.linkClocks.size()) return 1;
    const auto before = std::exchange(mipiFreqConfig_, static_cast<std::uint16_t>(index));
    if (!isStreaming_ || before == index) return 0;
    const int result = UpdateClockConfig();
    if (result != SMB_OK) mipiFreqConfig_ = before;
    return result;
}

unsigned int CImageSensorVD56::MipiFreqGet(unsigned long index) {
    return index < family_.linkClocks.size() ? vd56::link_hz(family_.linkClocks[index]) : 0;
}

unsigned int CImageSensorVD56::ChargePumpFreqGet(unsigned long index) {
    return index < family_.chargePumps.size() ? family_.chargePumps[index] : 0;
}

int CImageSensorVD56::ChargePumpFreqConfigSet(unsigned long index) {
    if (index >= family_.chargePumps.size()) return 1;
    chargePumpFreqConfig_ = static_cast<std::uint16_t>(index);
    return isStreaming_ ? Burst({vd56::charge_pump(index == 1 ? 0x0B0B : 0x0C0C)}) : 0;
}

/// Half degrees in ten bits; the VD56G2 has quarters in sixteen, the first silicon no sign.
float CImageSensorVD56::SensorTemperatureReadGet() {
    if (!isStreaming_) Send({family_.registers.measure(2)});
    const auto reading = TryRead(family_.registers.temperature);
    if (!reading) return temperature_;
    const auto value = static_cast<std::int16_t>(*reading);
    if (&family_ == &vd56::g2)
        temperature_ = value * 0.25f;
    else if (silicon_ == nullptr)
        temperature_ = static_cast<float>(*reading) * 0.5f;
    else
        temperature_ =
            static_cast<std::int16_t>((value & 0x0200) != 0 ? value | 0xFC00 : value) * 0.5f;
    return temperature_;
}
