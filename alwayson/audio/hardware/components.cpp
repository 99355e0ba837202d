#include "alwayson/audio/hardware/components.h"

#include "alwayson/audio/check.h"

namespace audio {

namespace misc = regs::misc;

// --- the shim and its FIFO --------------------------------------------------------------------

OSPRYResult VemraZEPHAudioDMAComponentShim::configure() {
    AUDIO_TRY_KOR(KOR_dev_control(mShimHandle, KOR_DEV_INIT, 0, 0), OSPRY_ERR_INTERNAL);
    configured_ = true;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioDMAComponentShim::enable(bool enable) {
    AUDIO_TRY_KOR(KOR_dev_control(mShimHandle, ((enable) ? KOR_DEV_WAKE : KOR_DEV_IDLE), 0, 0),
                  OSPRY_ERR_INTERNAL);
    enabled_ = enable;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioDMAComponentShim::idle() {
    AUDIO_TRY_KOR(KOR_dev_control(mShimHandle, KOR_DEV_IDLE, 0, 0), OSPRY_ERR_INTERNAL);
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioDMAComponentFIFO::configure(const Config& config) {
    const std::uint32_t fields = (config.index & 0x1f) | (config.mode & 3) << 5;
    block_.setRegisterBits(regs::dma_fifo::setup, 0x7f << layout_.index_shift,
                           fields << layout_.index_shift);
    configured_ = true;
    return OSPRY_OK;
}

std::uint32_t VemraZEPHAudioDMAComponentFIFO::getLevel() const {
    return block_.read(regs::dma_fifo::status) >> layout_.level_shift & 0x7f;
}

OSPRYResult VemraZEPHAudioDMAComponentFIFO::flush() const {
    block_.setRegisterBits(regs::dma_fifo::command, layout_.flush, ~0u);
    block_.waitForBitsClear(regs::dma_fifo::command, layout_.flush);
    return OSPRY_OK;
}

// --- the DSP's FIFO ---------------------------------------------------------------------------

void VemraZEPHAudioDunvoFIFOComponent::setControl(std::uint32_t mask, std::uint32_t value) const {
    const unsigned shift = variant_ ? 16 : 0;
    mDUNVOWMiscHandle.setRegisterBits(misc::fifo_control(mFIFONum), mask << shift, value << shift);
}

OSPRYResult VemraZEPHAudioDunvoFIFOComponent::configure(std::uint32_t channels) {
    AUDIO_REQUIRE(!(mFIFONum > 13), OSPRY_ERR_UNSUPPORTED);
    setControl(misc::fifo_channels, channels - 1);
    configured_ = true;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioDunvoFIFOComponent::enable(bool on) {
    AUDIO_REQUIRE(!(mFIFONum > 13), OSPRY_ERR_UNSUPPORTED);
    on ? setControl(misc::fifo_enable, ~0u)
       : setControl(misc::fifo_enable | misc::fifo_channels, 0);
    enabled_ = on;
    return OSPRY_OK;
}

std::uint32_t VemraZEPHAudioDunvoFIFOComponent::eventBits(std::uint32_t events) const {
    constexpr unsigned places[2][3] = {{0, 2, 1}, {5, 3, 4}};
    std::uint32_t bits = 0;
    for (unsigned event = 0; event < 3; ++event)
        bits |= (events >> event & 1) << places[variant_][event];
    return bits;
}

std::uint32_t VemraZEPHAudioDunvoFIFOComponent::eventsIn(std::uint32_t offset) const {
    const std::uint32_t bits = mDUNVOWMiscHandle.read(offset);
    std::uint32_t events = 0;
    for (const std::uint32_t event : {1, 2, 4})
        events |= bits & eventBits(event) ? event : 0;
    return events;
}

OSPRYResult
VemraZEPHAudioDunvoFIFOComponent::registerIntCallBack(bool on,
                                                      const CallBackConfig* callBackConfig) {
    if (!on) {
        callback_ = {};
        return OSPRY_OK;
    }
    AUDIO_REQUIRE_POINTER(callBackConfig, OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(!(callBackConfig->context == 0), OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(!(callBackConfig->callBackFunc == 0), OSPRY_ERR_BAD_ARGUMENT);
    callback_ = *callBackConfig;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioDunvoFIFOComponent::enableInterrupts(bool on, std::uint32_t events) {
    AUDIO_REQUIRE(!(mFIFONum > 13), OSPRY_ERR_UNSUPPORTED);
    mDUNVOWMiscHandle.setRegisterBits(misc::fifo_interrupts(mFIFONum), eventBits(events), -on);
    mDUNVOWMiscHandle.setRegisterBits(misc::interrupt_enable, 1, on);
    if (!on) {
        KOR_interrupt_disable(interrupt_);
        KOR_interrupt_attach(interrupt_, nullptr, nullptr);
        return OSPRY_OK;
    }
    const auto serve = [](void* self) {
        static_cast<VemraZEPHAudioDunvoFIFOComponent*>(self)->serveInterrupt();
    };
    AUDIO_TRY_KOR(_kor_dev_configure_start(interrupt_, serve, this), OSPRY_ERR_INTERNAL);
    return OSPRY_OK;
}

std::uint32_t VemraZEPHAudioDunvoFIFOComponent::getInterruptStatus() const {
    return eventsIn(misc::fifo_status(mFIFONum));
}

OSPRYResult VemraZEPHAudioDunvoFIFOComponent::clearInterruptStatus(std::uint32_t events) const {
    AUDIO_REQUIRE(!(mFIFONum > 13), OSPRY_ERR_UNSUPPORTED);
    mDUNVOWMiscHandle.write(misc::fifo_status(mFIFONum), eventBits(events));
    return OSPRY_OK;
}

bool VemraZEPHAudioDunvoFIFOComponent::isInterruptPending() const {
    return (getInterruptStatus() & eventsIn(misc::fifo_interrupts(mFIFONum))) != 0;
}

void VemraZEPHAudioDunvoFIFOComponent::serveInterrupt() const {
    const std::uint32_t events = getInterruptStatus();
    if (callback_.context) callback_.callBackFunc(callback_.context, events & callback_.mask);
    clearInterruptStatus(all_events);
}

// --- the wrapper ------------------------------------------------------------------------------

OSPRYResult VemraZEPHAudioDUNVOWMiscComponent::configure(const DunvoWMiscConfig* config) {
    AUDIO_REQUIRE_POINTER(config, OSPRY_ERR_BAD_ARGUMENT);
    mDUNVOWMiscHandle.write(misc::control, config->control & 0x1ffff);
    mDUNVOWMiscHandle.write(misc::second, config->second & 0xffffff);
    for (const auto& [number, source] : config->frameGenMux)
        mDUNVOWMiscHandle.write(misc::multiplexers + 4 * number, source & 0x3f);
    configured_ = true;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioDUNVOWMiscComponent::enable(bool on) {
    const Timing timing = on ? timing_ : Timing{};
    mDUNVOWMiscHandle.write(misc::timing, (timing.first & 0xfff) << 16 | (timing.second & 0xfff));
    mDUNVOWMiscHandle.write(misc::delays, timing.firstDelay << 16 | timing.secondDelay);
    enabled_ = on;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioDUNVOWMiscComponent::reset() {
    for (std::uint32_t i = 0; i < misc::multiplexer_count; ++i)
        mDUNVOWMiscHandle.write(misc::multiplexers + 4 * i, misc::multiplexer_idle);
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioDUNVOWMiscComponentSlabo8::configure(const DunvoWMiscConfig* config) {
    AUDIO_REQUIRE_POINTER(config, OSPRY_ERR_BAD_ARGUMENT);
    const auto fill = [this](std::uint32_t first, std::uint32_t count, std::uint32_t value) {
        for (std::uint32_t i = 0; i < count; ++i)
            mDUNVOWMiscHandle.write(first + 4 * i, value);
    };
    const std::uint16_t lastChannel = config->channels - 1;
    reset();
    fill(misc::generators, config->generators, 0);
    fill(misc::receivers, config->receivers, 0x40 | (lastChannel & 0x3f));
    for (const auto& [index, channel] : config->channelMap)
        mDUNVOWMiscHandle.write(misc::channel_map + 4 * index, channel & 0x1f);
    mDUNVOWMiscHandle.setRegisterBits(misc::control, 1 << 12 | 1 << 14 | 1 << 16, 0);
    fill(misc::generators, config->generators, 0x10000 | lastChannel);
    AUDIO_TRY(super::configure(config));
    return OSPRY_OK;
}

} // namespace audio
