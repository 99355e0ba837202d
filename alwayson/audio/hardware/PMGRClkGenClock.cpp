#include "alwayson/audio/hardware/PMGRClkGenClock.h"

#include "alwayson/audio/check.h"

#include <algorithm>

namespace audio {

OSPRYResult PMGRClkGenSource::getSourceFrequency(Code sourceID, std::uint64_t& frequency) {
    static constexpr PMGRClkGenSource sources[] = {{clock_source::crystal, 24'000'000},
                                                   {clock_source::fast_pll, 288'000'000},
                                                   {clock_source::audio_pll, 48'000'000}};
    const auto source = std::ranges::find(sources, sourceID, &PMGRClkGenSource::identifier);
    const bool sourceFound = source != std::end(sources);
    AUDIO_REQUIRE(sourceFound, OSPRY_ERR_BAD_ARGUMENT);
    frequency = source->hertz;
    return OSPRY_OK;
}

OSPRYResult PMGRClkGenClock::getInstance(std::uint32_t registerOffset, PMGRClkGenClock*& instance) {
    using namespace clock_source;
    static constexpr DividedSource dsp_sources[] = {
        {0, audio_pll, 1}, {1, fast_pll, 1}, {2, fast_pll, 2}, {3, fast_pll, 3}, {4, audio_pll, 2}};
    static constinit PMGRClkGenClock dsp_clock(regs::clocks::dsp, dsp_sources);
    const bool clockFound = registerOffset == dsp_clock.offset_;
    AUDIO_REQUIRE(clockFound, OSPRY_ERR_BAD_ARGUMENT);
    instance = &dsp_clock;
    return OSPRY_OK;
}

OSPRYResult PMGRClkGenClock::getSource(Code& sourceID, std::uint64_t& frequency) const {
    const auto entry = std::ranges::find(mDividedSources, getSrcSelVal(), &DividedSource::select);
    const bool sourceFound = entry != mDividedSources.end();
    AUDIO_REQUIRE(sourceFound, OSPRY_ERR_BAD_ARGUMENT);
    sourceID = entry->source;
    AUDIO_TRY(PMGRClkGenSource::getSourceFrequency(sourceID, frequency));
    frequency = entry->divider ? frequency / entry->divider : 0;
    return OSPRY_OK;
}

OSPRYResult PMGRClkGenClock::setSource(Code sourceID, std::uint64_t frequency) {
    std::uint64_t sourceFrequency;
    AUDIO_TRY_AS("PMGRClkGenSource::getSourceFrequency(sourceID, &sourecFreq)",
                 PMGRClkGenSource::getSourceFrequency(sourceID, sourceFrequency));
    const std::uint32_t desiredDiv =
        frequency ? static_cast<float>(sourceFrequency) / static_cast<float>(frequency) + 0.5 : 0;
    AUDIO_REQUIRE(!(desiredDiv == 0), OSPRY_ERR_BAD_ARGUMENT);
    const auto entry = std::ranges::find_if(mDividedSources, [&](const DividedSource& each) {
        return each.source == sourceID && each.divider == desiredDiv;
    });
    const bool sourceFound = entry != mDividedSources.end();
    AUDIO_REQUIRE(sourceFound, OSPRY_ERR_BAD_ARGUMENT);
    if (!isEnabled()) {
        setSrcSelVal(entry->select);
        return OSPRY_OK;
    }
    if (getSrcSelVal() == entry->select) return OSPRY_OK;
    AUDIO_LOG("PMGRClkGenClock<%d>::setSource(%c%c%c%c, %lld): clock already running with "
              "different settings",
              offset_, AUDIO_CHARS(sourceID), static_cast<long long>(frequency));
    return OSPRY_ERR_BUSY;
}

OSPRYResult PMGRClkGenClock::enable(bool on) {
    AUDIO_REQUIRE(on || isEnabled(), OSPRY_ERR_INTERNAL);
    if (on ? users_++ == 0 : --users_ == 0) change(regs::clocks::enable, on ? ~0u : 0);
    return OSPRY_OK;
}

std::uint32_t PMGRClkGenClock::getSrcSelVal() const {
    return (gDev_PMGRCLKGEN_AON.read(offset_) & regs::clocks::select) >> regs::clocks::select_shift;
}

void PMGRClkGenClock::setSrcSelVal(std::uint32_t select) const {
    change(regs::clocks::select, select << regs::clocks::select_shift);
}

void PMGRClkGenClock::change(std::uint32_t mask, std::uint32_t value) const {
    gDev_PMGRCLKGEN_AON.setRegisterBits(offset_, mask, value);
    gDev_PMGRCLKGEN_AON.waitForBitsClear(offset_, regs::clocks::busy);
}

} // namespace audio
