#include "alwayson/audio/capture/VemraZEPHAudioPDM2BaseDevice.h"

#include "alwayson/audio/check.h"

#include <utility>

namespace audio {

namespace {
using PDMDevice = VemraZEPHAudioPDM2BaseDevice;
namespace pdmc = regs::pdmc;
namespace decimator = regs::decimator;

void _fleh_action(void* source) { static_cast<RunLoopEventSource*>(source)->signal(); }
} // namespace

#define PDM_INFO(text, ...)                                                                        \
    AUDIO_LOG("[Info] PDMDevice<'%c%c%c%c'> " text,                                                \
              AUDIO_CHARS(getIdentifier()) __VA_OPT__(, ) __VA_ARGS__)

PDMDevice::VemraZEPHAudioPDM2BaseDevice(Code identifier, VemraZEPHAudioPropertyTable& table,
                                        const Wiring& wiring, const Setup& setup)
    : super({identifier, code("pdm2"), true}, table, wiring), mClockOnly(setup.clockOnly),
      mGPIOConfig(setup.pins), mLowPowerConfig{.sleepSource = setup.sleepSource,
                                               .pdmFrequency = setup.pdmFrequency} {
    table[PDMProperties::kLowPowerConfig].view(mLowPowerConfig);
    table[PDMProperties::kHighPowerConfig].view(mHighPowerConfig);
    value(PDMProperties::kDecimatorStatus) = 0;
    value(PDMProperties::kInterface) = code("I2Sm");
    _countChannels();
    const OSPRYBytes records =
        OSPRY_bytes_of(mLowPowerConfig).subspan(PDMLowPowerConfig::records_offset);
    for (std::uint32_t i = 0; i < regs::decimators; ++i)
        table[PDMProperties::kFirstDecimatorRecord + i].setStorage(
            &records[i * PDMLowPowerConfig::record_size], PDMLowPowerConfig::record_size);
}

OSPRYResult PDMDevice::init(AudioProvider* inProvider, RunLoop* inRunLoop) {
    AUDIO_TRY(super::init(inProvider, inRunLoop));
    AUDIO_TRY(KOR_dev_map_registers(mKOR_Dev.PMGRCLKGEN_AON));
    AUDIO_TRY(KOR_dev_map_registers(mKOR_Dev.ZEPH_PDMC_LPD));
    AUDIO_TRY(KOR_dev_map_registers(mKOR_Dev.ZEPH_AUDIO_CFG));
    AUDIO_TRY(KOR_dev_map_registers(mKOR_Dev.SHIM));
    AUDIO_TRY(KOR_dev_map_registers(mKOR_Dev.LPD_RX_SHIM));
    if (!mGPIOConfig.empty()) AUDIO_TRY(KOR_dev_map_registers(mKOR_Dev.ZEPH_GPIO));
    for (RegisterBlock& block : gDev_DECIMATOR_REGS)
        AUDIO_TRY_AS("KOR_dev_map_registers(decimator)", KOR_dev_map_registers(&block));
    AUDIO_TRY(_updatePDMClockConfig());
    mIES.init([](void*) { return 0u; }, this);
    inRunLoop->addEventSource(&mIES);
    return OSPRY_OK;
}

// --- settings ---------------------------------------------------------------------------------

void PDMDevice::_countChannels() {
    value(PDMProperties::kChannels) = std::min(mDownstreamFormat.channels, regs::decimators);
}

OSPRYResult PDMDevice::setDecimatorMask(std::uint32_t mask) {
    const kor_lock_guard guard(mLock);
    AUDIO_REQUIRE(mask != 0 && mask >> regs::decimators == 0, OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(mask == mDecimatorMask || mLowPowerEnableCount == 0, OSPRY_ERR_BUSY);
    mDecimatorMask = mask;
    return OSPRY_OK;
}

OSPRYResult PDMDevice::_setProperty(std::uint32_t id, OSPRYBytes data) {
    if (id == PDMProperties::kHighPowerConfig) return _setHighPowerConfig(data);
    if (id - PDMProperties::kFirstDecimatorRecord < regs::decimators)
        return _storeLowPowerConfig(id, data);
    if (id != PDMProperties::kLowPowerConfig) {
        const OSPRYResult result = super::_setProperty(id, data);
        if (id == AudioNodeProperties::kDownstreamFormatProperty) _countChannels();
        return result;
    }

    AUDIO_TRY(_storeLowPowerConfig(id, data));
    if (highPower_ && _frequenciesDiffer()) {
        AUDIO_LOG("Attempt to set low power configuration while high power pdm is running at a "
                  "different frequency");
        return OSPRY_ERR_BUSY;
    }
    PDM_INFO("low power clock settings update");
    return _updatePDMClockConfig();
}

/// The decimators' records overlap the settle times, so every write is checked as a whole.
OSPRYResult PDMDevice::_storeLowPowerConfig(std::uint32_t id, OSPRYBytes data) {
    const PDMLowPowerConfig before = mLowPowerConfig, &config = mLowPowerConfig;
    const std::uint16_t sizeBefore = mPropertyTable[id].size;
    AUDIO_TRY(super::_setProperty(id, data));
    if (config.coefficientCount <= config.most_coefficients &&
        config.settleTimeCount <= config.most_settle_times &&
        (config.pdmFrequency != 0 || id != PDMProperties::kLowPowerConfig))
        return OSPRY_OK;
    mLowPowerConfig = before;
    mPropertyTable[id].size = sizeBefore;
    return AUDIO_FAILURE(OSPRY_ERR_BAD_ARGUMENT);
}

OSPRYResult PDMDevice::_setHighPowerConfig(OSPRYBytes data) {
    const PDMHighPowerConfig before = mHighPowerConfig;
    AUDIO_TRY(super::_setProperty(PDMProperties::kHighPowerConfig, data));
    const bool on = mHighPowerConfig.source != clock_source::off;
    const std::uint32_t wanted = mHighPowerConfig.pdmFrequency;
    if (on && mLowPowerEnableCount >= 1 && wanted != decimatedFrequency_ && wanted != 0) {
        AUDIO_LOG("Attempt to set high power configuration while low power pdm is running at a "
                  "different frequency");
        return OSPRY_ERR_BUSY;
    }
    PDM_INFO("powering %s high power clock. Prev state %d", on ? "on" : "off", highPower_);
    const bool wasOn = std::exchange(highPower_, on);
    const PDMHighPowerConfig acceptedBefore = std::exchange(accepted_, mHighPowerConfig);
    const OSPRYResult result = _updatePDMClockConfig();
    if (result != OSPRY_OK) {
        accepted_ = acceptedBefore;
        highPower_ = wasOn;
        mHighPowerConfig = before;
    }
    return result;
}

bool PDMDevice::_frequenciesDiffer() const {
    return accepted_.pdmFrequency != mLowPowerConfig.pdmFrequency;
}

// --- the clock --------------------------------------------------------------------------------

OSPRYResult PDMDevice::notificationCallback(OSPRYService::EndpointEvent event,
                                            std::uint64_t argument) {
    if (event != OSPRYService::EndpointEvent::power) return OSPRY_OK;
    const kor_lock_guard guard(mLock);
    if (argument == host_wakes)
        PDM_INFO("wake notification. Prev AP state %d", std::exchange(hostAwake_, true));
    if (argument == host_falls_asleep)
        PDM_INFO("sleep notification. Prev AP state %d", std::exchange(hostAwake_, false));
    _updatePDMClockConfig();
    return OSPRY_OK;
}

Code PDMDevice::_getLowPowerClockSource() const {
    return hostAwake_ ? clock_source::crystal : mLowPowerConfig.sleepSource;
}

OSPRYResult PDMDevice::_updatePDMClockConfig() {
    const Clock wanted = highPower_ ? Clock{accepted_.source, accepted_.pdmFrequency}
                         : mLowPowerEnableCount > 0
                             ? Clock{_getLowPowerClockSource(), decimatedFrequency_}
                             : Clock{clock_source::off, 0};
    if (wanted == clock_) return OSPRY_OK;
    const auto [clockSource, clockFrequency] = wanted;
    AUDIO_TRY_AS("_configurePDMClock( clockSource, clockFrequency )",
                 _configurePDMClock(clockSource, clockFrequency));
    clock_ = wanted;
    clockOnTime_ = clockSource == clock_source::off ? 0 : OSPRY_get_current_timestamp();
    return OSPRY_OK;
}

OSPRYResult PDMDevice::_configurePDMClock(Code clockSource, std::uint32_t clockFrequency) {
    if (clockSource == clock_source::off) return _configurePDMClockOff();
    if (clockSource == clock_source::pll) return _configurePDMClockFast(clockFrequency);
    if (clockSource == clock_source::crystal) return _configurePDMClockSlow(clockFrequency);
    return AUDIO_FAILURE(OSPRY_ERR_BAD_ARGUMENT);
}

void PDMDevice::_configurePDMGPIOs(bool on) const {
    for (const Pin& pin : mGPIOConfig)
        mKOR_Dev.ZEPH_GPIO->configure(pin.number, on ? pin.on : pin.off);
}

// --- power ------------------------------------------------------------------------------------

OSPRYResult PDMDevice::_powerUp(bool& outPending) {
    outPending = false;
    if (mLowPowerEnableCount++ > 0) return OSPRY_OK;
    const OSPRYResult result = _enableLowPower();
    if (result == OSPRY_OK) return result;
    --mLowPowerEnableCount;
    if (!mClockOnly) PDM_INFO("disable low power clocks");
    AUDIO_TRY(_updatePDMClockConfig());
    return result;
}

OSPRYResult PDMDevice::_enableLowPower() {
    if (highPower_)
        AUDIO_REQUIRE_AS("!(mHighPowerConfig->pdmFrequency != mLowPowerConfig->pdmFrequency)",
                         !_frequenciesDiffer(), OSPRY_ERR_BUSY);
    decimatedFrequency_ = mLowPowerConfig.pdmFrequency;
    if (!mClockOnly) PDM_INFO("enable low power clocks");
    AUDIO_TRY(_updatePDMClockConfig());
    if (mClockOnly) return OSPRY_OK;
    AUDIO_TRY(_configurePowerup());
    for (std::size_t number = 0; number < regs::decimators; ++number)
        if (mDecimatorMask >> number & 1) _configureDecimator(number);
    _configureFIFO();
    return OSPRY_OK;
}

void PDMDevice::_configureDecimator(std::size_t number) const {
    const RegisterBlock& block = gDev_DECIMATOR_REGS[number];
    const PDMLowPowerConfig& config = mLowPowerConfig;
    std::uint32_t ratio = 1, factors = 0, settings = 0;
    for (unsigned stage = 0; stage < 3; ++stage) {
        ratio *= config.factors[stage] & 0x3f;
        factors |= (config.factors[stage] & 0x3f) << decimator::factor_shift(stage);
        settings |= (config.stageSettings[stage] & 0x7f) << 8 * stage;
    }
    block.write(decimator::enables, decimator::all_stages);
    block.write(decimator::options,
                (config.firstOption[number] & 1) | (config.secondOption[number] & 1) << 4);
    block.write(decimator::ratios, factors | ((ratio - 1) & 0x3ff));
    block.write(decimator::stages, settings);
    for (std::uint32_t j = 0; j < config.coefficientCount; ++j)
        block.write(decimator::coefficients + 4 * j, config.coefficients[j]);
}

void PDMDevice::_configureFIFO() const {
    const RegisterBlock& controller = *mKOR_Dev.ZEPH_PDMC_LPD;
    const std::uint32_t size =
        controller.read(pdmc::capabilities) >> pdmc::fifo_size_shift & pdmc::fifo_size;
    controller.write(pdmc::packing, (4 - mLowPowerConfig.fifoWord) % 4 << pdmc::packing_shift);
    controller.write(pdmc::watermarks, (size * 9 / 10 & 0x1ff) << 16 | 4);
    controller.write(pdmc::interrupts, 0x38);
    controller.write(pdmc::fifo_mode, 2);
    controller.write(pdmc::request_mode, 0x22);
}

OSPRYResult PDMDevice::_powerDown(bool& outPending) {
    outPending = false;
    AUDIO_REQUIRE(!(mStartAudioCount > 0), OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(!(mLowPowerEnableCount < 1), OSPRY_ERR_BAD_ARGUMENT);
    if (--mLowPowerEnableCount > 0) return OSPRY_OK;
    if (!mClockOnly)
        AUDIO_LOG("PDMDevice<'%c%c%c%c'> disable low power clocks", AUDIO_CHARS(getIdentifier()));
    _updatePDMClockConfig();
    if (mClockOnly) return OSPRY_OK;
    mKOR_Dev.ZEPH_PDMC_LPD->write(pdmc::control, pdmc::halt);
    mKOR_Dev.ZEPH_PDMC_LPD->write(pdmc::channels, 0);
    AUDIO_TRY(_configurePDMC(false));
    mKOR_Dev.PMGRCLKGEN_AON->writeAndPoll(regs::clocks::sense, 0, regs::clocks::busy);
    return OSPRY_OK;
}

// --- audio ------------------------------------------------------------------------------------

OSPRYResult PDMDevice::_startAudio(bool& outPending) {
    outPending = false;
    AUDIO_REQUIRE(mLowPowerEnableCount > 0, OSPRY_ERR_BAD_ARGUMENT);
    if (mStartAudioCount > 0 || mClockOnly) {
        ++mStartAudioCount;
        return OSPRY_OK;
    }

    const auto shim = reinterpret_cast<std::uintptr_t>(mKOR_Dev.SHIM);
    const auto action = reinterpret_cast<std::uintptr_t>(_fleh_action);
    AUDIO_TRY(KOR_dev_control(mKOR_Dev.LPD_RX_SHIM, shimInitialised_ ? KOR_DEV_RESET : KOR_DEV_INIT,
                              shim, nullptr));
    shimInitialised_ = true;
    AUDIO_TRY(KOR_dev_control(mKOR_Dev.LPD_RX_SHIM, KOR_SHIM_ENABLE, action, &mIES));
    _startDecimators(true);
    toDiscard_ = _framesUntilSettled();
    ++mStartAudioCount;
    return OSPRY_OK;
}

/// Microphones thump when their clock starts.
std::uint32_t PDMDevice::_framesUntilSettled() const {
    std::uint64_t settled = 0;
    for (const std::uint64_t time :
         std::span(mLowPowerConfig.settleTimes, mLowPowerConfig.settleTimeCount))
        settled = std::max(settled, time * 1000);
    const std::uint64_t elapsed = OSPRY_get_current_timestamp() - clockOnTime_;
    if (settled <= elapsed) return 0;
    const double frames = 1.0 * (settled - elapsed) * mDownstreamFormat.sampleRate / 1'000'000;
    return static_cast<std::uint32_t>(std::min<double>(frames, UINT32_MAX));
}

void PDMDevice::_startDecimators(bool on) const {
    const RegisterBlock& controller = *mKOR_Dev.ZEPH_PDMC_LPD;
    if (!on) return controller.setRegisterBits(pdmc::control, pdmc::command, pdmc::halt);
    for (const RegisterBlock& block : gDev_DECIMATOR_REGS) {
        block.write(decimator::reset, 1);
        block.write(decimator::reset, 0);
    }
    controller.setRegisterBits(pdmc::control, pdmc::command, pdmc::run);
    if (!controller.poll(pdmc::status, pdmc::running, pdmc::running))
        AUDIO_LOG("Error: PDMC not running\n");
}

OSPRYResult PDMDevice::_stopAudio(bool& outPending) {
    outPending = false;
    AUDIO_REQUIRE(mStartAudioCount >= 1 && mLowPowerEnableCount >= 1, OSPRY_ERR_BAD_ARGUMENT);
    if (--mStartAudioCount > 0 || mClockOnly) return OSPRY_OK;
    _collectDecimatorStatus();
    if (const kor_status status = KOR_dev_control(mKOR_Dev.LPD_RX_SHIM, KOR_SHIM_DISABLE, 0, 0))
        AUDIO_LOG_FAILURE(expression, "KOR_dev_control(KOR_SHIM_DISABLE)", status);
    _startDecimators(false);
    return OSPRY_OK;
}

void PDMDevice::_collectDecimatorStatus() {
    for (int number = 0; const RegisterBlock& block : gDev_DECIMATOR_REGS) {
        const std::uint32_t status = block.read(decimator::status);
        const auto log = [&](const char* format, std::uint32_t (*bit)(unsigned)) {
            AUDIO_LOG(format, number, (status & bit(0)) != 0, (status & bit(1)) != 0,
                      (status & bit(2)) != 0);
        };
        if (status & 0xff) {
            log("Decimator[%d] saturation: pass1 %d pass2 %d pass3 %d", decimator::saturation);
            log("Decimator[%d] overflow:   fifo1 %d fifo2 %d fifo3 %d", decimator::overflow);
            log("Decimator[%d] underflow:  fifo1 %d fifo2 %d fifo3 %d", decimator::underflow);
            value(PDMProperties::kDecimatorStatus) |= status & 0xff;
        }
        ++number;
    }
}

std::uint32_t PDMDevice::_inputFramesAvailable(bool&) {
    std::uint32_t bytes = 0;
    if (const kor_status status =
            KOR_dev_control(mKOR_Dev.LPD_RX_SHIM, KOR_SHIM_GET_FIFO_LEVEL, 0, &bytes))
        AUDIO_LOG_FAILURE(expression, "KOR_dev_control(KOR_SHIM_GET_FIFO_LEVEL)", status);
    const std::uint32_t frames = bytes / mDownstreamFormat.frameSize();
    const std::uint32_t dropped = std::min(frames, toDiscard_);
    toDiscard_ -= dropped;
    if (dropped != 0) _discard(dropped);
    return frames - dropped;
}

void PDMDevice::_discard(std::uint32_t frames) const {
    std::byte scratch[256];
    std::size_t moved = 0;
    for (std::size_t left = frames * mDownstreamFormat.frameSize(); left != 0; left -= moved) {
        const std::span piece(scratch, std::min(left, sizeof scratch));
        if (KOR_dev_transfer(mKOR_Dev.LPD_RX_SHIM, KOR_XFER_DEV_TO_MEM, piece, &moved) || !moved)
            return;
    }
}

OSPRYResult PDMDevice::_readInputFrames(std::span<std::byte> frames, StreamPlace& place) {
    if (const Code state = getState(); state != kRunning) {
        AUDIO_LOG("PDM2Base::_readInputFrames() unexpected state '%c%c%c%c', expected '%c%c%c%c'",
                  AUDIO_CHARS(state), AUDIO_CHARS(kRunning));
        return OSPRY_ERR_INTERNAL;
    }
    std::size_t moved;
    AUDIO_TRY(KOR_dev_transfer(mKOR_Dev.LPD_RX_SHIM, KOR_XFER_DEV_TO_MEM, frames, &moved));
    value(AudioNodeProperties::kBytesRead) += moved;
    ++value(AudioNodeProperties::kEventCount);
    place = _advanceFramePosition(moved / mDownstreamFormat.frameSize());
    if (moved == frames.size()) return OSPRY_OK;
    AUDIO_LOG("failed to read enough bytes from shim. Wanted: %d got: %d %s at %d\n",
              static_cast<int>(frames.size()), static_cast<int>(moved), __func__, __LINE__);
    return OSPRY_ERR_OVERRUN;
}

#undef PDM_INFO

} // namespace audio
