/*
 * Switches a PDM microphone's clock and its controller through registers as the node changes its
 * power state. A plan says whether the clock goes on or off, from which input and with which
 * divisor. _follow() checks the board's configuration, then takes the plan through a chain of
 * small steps, forwards for on and backwards for off. The controller itself is set up apart from
 * that, in _configurePowerup(). The steps rely on the checked selectors, which choose their
 * registers and power domains.
 */
#include "alwayson/audio/capture/VemraZEPHAudioDunvoPDM2Device.h"

#include "alwayson/audio/check.h"

namespace audio {

namespace {
using ClockedDevice = VemraZEPHAudioDunvoPDM2Device;
namespace clocks = regs::clocks;

/// A refusal is only logged.
void set_domain(std::uint32_t pmgrDevice, bool on, const char* text) {
    if (const kor_status status =
            KOR_pmgr_set_ps(KOR_DEV_PMGR, pmgrDevice, on ? dev_pmgr::on : dev_pmgr::off))
        AUDIO_LOG_FAILURE(condition, text, status);
}
} // namespace

OSPRYResult ClockedDevice::init(AudioProvider* inProvider, RunLoop* inRunLoop) {
    constexpr OSPRYResult miswired = 1;
    const std::size_t mDownsteamDeviceCount = downstream().size();
    const std::size_t mUpsteamDeviceCount = upstream().size();
    // Together the two checks allow one neighbour at most, on either side. All of them come before
    // the base class's init(), so a miswired device never gets that far.
    AUDIO_REQUIRE(!(mDownsteamDeviceCount > 0 && mUpsteamDeviceCount > 0), miswired);
    AUDIO_REQUIRE(!(mDownsteamDeviceCount > 1 || mUpsteamDeviceCount > 1), miswired);
    AUDIO_REQUIRE(!(mPDMIndex > 1), miswired);
    return super::init(inProvider, inRunLoop);
}

// Only these two transitions touch clocks and power here, and an error in them keeps the audio
// step from running. The other transitions go straight to it.
OSPRYResult ClockedDevice::_performStateChange(Transition inTy, bool& outPending) {
    if (inTy == Transition::up_to_pw1) AUDIO_TRY(_powerUp(outPending));
    if (inTy == Transition::down_to_pw0) AUDIO_TRY(_powerDown(outPending));
    return _performAudioStep(inTy, outPending);
}

// --- the controller ---------------------------------------------------------------------------

OSPRYResult ClockedDevice::_configurePDMC(bool on) {
    set_domain(ZEPH_PMGR_DEVICE_PDMC_LPD, on,
               "KOR_ST_OK == KOR_pmgr_set_ps(KOR_DEV_PMGR, "
               "(KOR_pmgr_device)ZEPH_PMGR_DEVICE_PDMC_LPD, deviceState)");
    // set_domain() gives no result, so a refused power change doesn't stop the power-up.
    return OSPRY_OK;
}

OSPRYResult ClockedDevice::_configurePowerup() {
    namespace pdm = regs::pdmc;
    const RegisterBlock& controller = *mKOR_Dev.ZEPH_PDMC_LPD;
    // This step reads only whether the plan is on, so the input and the divisor can be left out.
    _configurePDMSenseClock({true});
    AUDIO_TRY(_configurePDMC(true));
    controller.writeAndPoll(pdm::clock_request, 1, pdm::clock_request_busy);
    mKOR_Dev.ZEPH_AUDIO_CFG->write(regs::pdm_routing, mDunvoPDM2DeviceClkConfig.routing);
    // Writes the reset bit and then polls that same bit. The decimators and channels are set only
    // afterwards, with the halt bit still written along.
    controller.writeAndPoll(pdm::reset, 1, 1);
    controller.write(pdm::control, pdm::halt | mDecimatorMask << pdm::decimators_shift);
    controller.write(pdm::channels, (mDownstreamFormat.channels & 0xff) << pdm::channels_shift);
    return OSPRY_OK;
}

// --- the clock --------------------------------------------------------------------------------

OSPRYResult ClockedDevice::_startClock(std::uint32_t input, std::uint32_t reference,
                                       std::uint32_t inClockFrequency) {
    // It is the divisor below.
    AUDIO_REQUIRE(inClockFrequency != 0, OSPRY_ERR_BAD_ARGUMENT);
    // The divisor counts in halves of the reference, and adding 0.5 before the cut rounds it to
    // the nearest. A reference of 24 MHz and a wish for 3.072 MHz give 15.625, so 16, which stands
    // for 3 MHz.
    const std::uint32_t divisor =
        2.0f * static_cast<float>(reference) / static_cast<float>(inClockFrequency) + 0.5f;
    // The result is 0 when the wish is more than four times the reference. The upper bound is the
    // divider's field.
    AUDIO_REQUIRE(divisor >= 1 && divisor <= clocks::divisor, OSPRY_ERR_BAD_ARGUMENT);
    return _follow({true, input, divisor});
}

OSPRYResult ClockedDevice::_follow(const ClockPlan& plan) {
    const DunvoPDM2DeviceClkConfig& config = mDunvoPDM2DeviceClkConfig;
// Lets a selector pass only if it is one of the two named, and puts the names into the logged
// condition.
#define REQUIRE_SELECTOR(field, first, second)                                                     \
    AUDIO_REQUIRE_AS("!(((mDunvoPDM2DeviceClkConfig." #field " != " #first                         \
                     ") && (mDunvoPDM2DeviceClkConfig." #field " != " #second ")))",               \
                     config.field == config.first || config.field == config.second,                \
                     OSPRY_ERR_BAD_ARGUMENT)
    REQUIRE_SELECTOR(DunvoPDM2DeviceSrcClkSel, kDunvoPDM2DeviceSrcClkPDM0,
                     kDunvoPDM2DeviceSrcClkPDM1);
    REQUIRE_SELECTOR(DunvoPDM2DeviceRefClkSel, kDunvoPDM2DeviceRefClk0, kDunvoPDM2DeviceRefClk1);
#undef REQUIRE_SELECTOR
    AUDIO_REQUIRE(config.finalClocks != 0, OSPRY_ERR_BAD_ARGUMENT);

    // Each source comes before what it feeds: power, reference, input, divider, final clocks, and
    // then the controller's own. Off runs from the end, so that a clock stops before its source
    // does.
    static constexpr void (Self::*links[])(const ClockPlan&)
        const = {&Self::_configurePDMRefPower,   &Self::_configurePDMRefClock,
                 &Self::_configurePDMInputClock, &Self::_configurePDMClockDiv,
                 &Self::_configurePDMFinalClock, &Self::_configurePDMCClkEnable,
                 &Self::_configurePDMClkEnable,  &Self::_configurePDMSenseClock};
    // The steps up to _configurePDMFinalClock. It must follow when a step is added to or taken
    // from that part.
    constexpr std::size_t up_to_the_pins = 5;

    // While some final clocks are kept, the pins stay as they are.
    if (plan.kept == 0) _configurePDMGPIOs(plan.on);
    const std::size_t count = mClockOnly ? up_to_the_pins : std::size(links);
    // With the clock only, on takes steps 0 to 4 and off takes 4 to 0.
    for (std::size_t i = 0; i < count; ++i)
        (this->*links[plan.on ? i : count - 1 - i])(plan);
    return OSPRY_OK;
}

void ClockedDevice::_writeClockSelect(bool on, std::uint32_t select, std::uint32_t offset,
                                      std::uint32_t more) const {
    // The selection is cut to four bits and is written when switching off too.
    const std::uint32_t word = (on ? clocks::enable : 0) | (select & 0xf) << clocks::select_shift;
    mKOR_Dev.PMGRCLKGEN_AON->writeAndPoll(offset, word | more, clocks::busy);
}

std::uint32_t ClockedDevice::_dividerSelect() const {
    return mDunvoPDM2DeviceClkConfig.DunvoPDM2DeviceSrcClkSel ? clocks::kPDM1DIVN
                                                              : clocks::kPDM0DIVN;
}

void ClockedDevice::_configurePDMRefPower(const ClockPlan& plan) const {
    // The selector is added to the first domain's number, so the domains of the two references
    // must be neighbours.
    set_domain(ZEPH_PMGR_DEVICE_PDM_REF0 + mDunvoPDM2DeviceClkConfig.DunvoPDM2DeviceRefClkSel,
               plan.on, "KOR_ST_OK == KOR_pmgr_set_ps(KOR_DEV_PMGR, pmgrDevice, deviceState)");
}

void ClockedDevice::_configurePDMRefClock(const ClockPlan& plan) const {
    _writeClockSelect(plan.on, mDunvoPDM2DeviceClkConfig.referenceSource,
                      clocks::reference(mDunvoPDM2DeviceClkConfig.DunvoPDM2DeviceRefClkSel),
                      clocks::reference_settings);
}

void ClockedDevice::_configurePDMInputClock(const ClockPlan& plan) const {
    // Selects the input with the enable bit clear. Switching off has nothing to do here.
    if (plan.on)
        _writeClockSelect(false, plan.input,
                          clocks::input(mDunvoPDM2DeviceClkConfig.DunvoPDM2DeviceSrcClkSel));
}

void ClockedDevice::_configurePDMClockDiv(const ClockPlan& plan) const {
    mKOR_Dev.PMGRCLKGEN_AON->writeAndPoll(
        clocks::divider(mDunvoPDM2DeviceClkConfig.DunvoPDM2DeviceSrcClkSel),
        (plan.on ? clocks::divider_enable : 0) | plan.divisor, clocks::divider_busy);
}

void ClockedDevice::_configurePDMFinalClock(const ClockPlan& plan) const {
    // With final clocks 0b0110 and 0b0010 kept, only bit 2 is switched.
    for (const auto& [bit, offset] : clocks::finals)
        if ((mDunvoPDM2DeviceClkConfig.finalClocks & ~plan.kept) >> bit & 1)
            _writeClockSelect(plan.on, _dividerSelect(), offset);
}

/// The selection is taken over only while the clock runs.
void ClockedDevice::_configurePDMCClkEnable(const ClockPlan& plan) const {
    // For off this makes two different writes, enabled and then disabled, both with the same
    // selection. For on the second repeats the first.
    _writeClockSelect(true, _dividerSelect(), clocks::controller);
    _writeClockSelect(plan.on, _dividerSelect(), clocks::controller);
}

void ClockedDevice::_configurePDMClkEnable(const ClockPlan& plan) const {
    mKOR_Dev.ZEPH_AUDIO_CFG->setRegisterBits(regs::pdm_clock, regs::pdm_clock_enable, plan.on);
    mKOR_Dev.ZEPH_AUDIO_CFG->poll(regs::pdm_clock, regs::pdm_clock_busy);
}

// Used as the chain's last step, and directly by _configurePowerup().
void ClockedDevice::_configurePDMSenseClock(const ClockPlan& plan) const {
    _writeClockSelect(plan.on, mDunvoPDM2DeviceClkConfig.senseSource, clocks::sense);
}

// --- the board's ------------------------------------------------------------------------------

OSPRYResult Slabo8DunvoPDM2Device::_setProperty(std::uint32_t inProperty,
                                                OSPRYBytes inPropertyData) {
    // Tests a range of identifiers, so whatever is numbered between the two is included. An active
    // peer only causes the log line; the property is set all the same.
    if (inProperty >= AudioNodeProperties::kPreWarmed &&
        inProperty <= AudioNodeProperties::kEnable && isPeerActive())
        AUDIO_LOG("Enabling LP Mics while HP mics are active.");
    AUDIO_TRY_AS("super::_setProperty( inProperty, inPropertyData, inPropertySize )",
                 super::_setProperty(inProperty, inPropertyData));
    return OSPRY_OK;
}

} // namespace audio
