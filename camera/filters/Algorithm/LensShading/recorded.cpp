/*
 * Translates between the records of a frame and what the shading works with. The two frame_of
 * build the same sLsConfigMeta, one from live metadata and one from the host's block. state_of
 * reads back from the block what record_state has written, and starts from initial_state so that
 * fields an older block lacks still have a sensible value. None of them sets the frame's first
 * flag, which stays false unless the caller sets it.
 */
#include "camera/filters/Algorithm/LensShading/recorded.h"

#include "camera/drivers/Algorithm/LensShading/CAdaptiveLS.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/metadata.h"

namespace lsc {

namespace {

/// The first versions of the block that have these.
enum Version {
    // Compared with >=, so they add up: a block of version 20 has the modulation, but neither the
    // brightness nor what follows.
    with_modulation = 19,
    with_brightness = 22,
    with_profiles = 780,
    with_split = 793,
    with_select = 806
};

} // namespace

// Fields not named here start from zero. The brightness is the top of Modulation's range, so a new
// stream starts uncorrected by light.
sLSCState initial_state(eCIspALSMethod method) {
    sLSCState state = {};
    state.cct = CAdaptiveLS::neutral_cct;
    state.modulationEnable = true;
    state.brightness = Modulation::bright;
    state.strength = state.luxStrength = LSC_FULL_STRENGTH;
    state.als2.method = method;
    return state;
}

sLsConfigMeta frame_of(const sMetaData& meta) {
    const sAEMetaData& ae = meta.ae;
    return {.gains = {ae.gainAnalog, ae.gainDigi, ae.gainSensor},
            .lux = ae.luxLevel,
            .brightness = static_cast<std::uint32_t>(ae.brightness),
            .awbStable = meta.awb.stable,
            .bracketingCapture = ae.bracketingCapture != 0,
            .crop = meta.zoom.crop};
}

std::optional<sLsConfigMeta> frame_of(const HostBlock& host) {
    const auto* const input = host.section<sCIspMetaDataSharedInput>();
    const auto* const ae = host.section<sCIspMetaDataSharedAE>();
    const auto* const awb = host.section<sCIspMetaDataSharedAWB>();
    // All three or nothing: a frame pieced together from real values and defaults would mislead
    // the modulation.
    if (input == nullptr || ae == nullptr || awb == nullptr) return {};
    const sRect16 window = input->window;
    sLsConfigMeta frame = {.gains = {ae->gainAnalog, std::uint16_t(ae->gainDigi32), ae->gainSensor},
                           .lux = std::uint16_t(ae->luxLevel),
                           .awbStable = awb->stable,
                           .bracketingCapture = ae->bracketingCapture != 0,
                           .crop = {window.x, window.y, window.width, window.height}};
    // An older block leaves the default of 180, which is above Modulation::bright and so counts as
    // a bright scene.
    if (host.header()->version >= with_brightness) frame.brightness = ae->brightness;
    return frame;
}

std::optional<sLSCState> state_of(const HostBlock& host) {
    const auto* const awb = host.section<sCIspMetaDataSharedAWB>();
    if (awb == nullptr) return {};
    const std::uint16_t version = host.header()->version;
    // The method is a fallback for blocks before version 780; later ones overwrite it below.
    sLSCState state = initial_state(CISP_ALS_METHOD_POLYNOMIALS);
    state.alsOn = awb->alsOn;
    state.cct = awb->alsCct;
    // Differs from the zeros of a new state; blocks from version 780 on bring their own history.
    std::ranges::fill(state.als2.history, -1);
    if (version >= with_modulation) {
        state.modulationEnable = awb->lscModulationEnable;
        state.modulationMode = awb->lscModulationMode;
        state.brightness = awb->lscBrightness;
        // The block holds one strength, so both start from it, and the smoothing by lux in Follow
        // goes on from there. Capped because Follow and its callers count in 256ths up to full
        // strength.
        state.strength = state.luxStrength =
            std::min(std::uint32_t{awb->lscStrength}, LSC_FULL_STRENGTH);
    }
    if (version >= with_brightness) state.modulationSuspend = awb->lscModulationSuspend;
    if (version >= with_profiles) {
        std::ranges::copy(awb->als2History, state.als2.history);
        std::ranges::copy(awb->als2Ages, state.als2.ages);
        state.als2.method = eCIspALSMethod{awb->alsMethod};
    }
    if (version >= with_split) state.split = awb->lscSplit;
    if (version >= with_select) state.normSelect = eLSNormSelect{awb->lscNormSelect};
    return state;
}

// Counterpart of state_of: a field added to one needs the other too. The lux strength isn't kept.
// Without the section nothing is written.
void record_state(const sLSCState& state, const HostBlock& host) {
    auto* const awb = host.section<sCIspMetaDataSharedAWB>();
    if (awb == nullptr) return;
    awb->alsOn = state.alsOn;
    awb->alsCct = state.cct;
    awb->lscModulationEnable = state.modulationEnable;
    awb->lscModulationMode = std::uint16_t(state.modulationMode);
    awb->lscModulationSuspend = state.modulationSuspend;
    // Fits 16 bits, as Step leaves no brightness above 110.
    awb->lscBrightness = std::uint16_t(state.brightness);
    awb->lscStrength = state.strength;
    std::ranges::copy(state.als2.history, awb->als2History);
    std::ranges::copy(state.als2.ages, awb->als2Ages);
    awb->alsMethod = state.als2.method;
    awb->lscSplit = state.split;
    awb->lscNormSelect = state.normSelect;
}

} // namespace lsc
