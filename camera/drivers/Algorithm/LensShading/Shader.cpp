/*
 * Turns a calibration, a crop and a record's state into gain profiles and hardware tables. The
 * setters only mark the cached profiles stale; `Make` rebuilds them when they are, or when the
 * recipe differs from the last one, and otherwise copies them back from `ls`. The light's
 * correction comes after that cache, on the record's copies. `MakeStill` takes similar steps on a
 * profile of its own and leaves the cache alone.
 */
#include "camera/drivers/Algorithm/LensShading/Shader.h"

namespace lsc {

bool Shader::SetCalibration(const sCIspCmdVemraChLSCConfigure& record) {
    // `ls` checks the record first, so a refused one leaves `als` with the calibration that `ls`
    // still has.
    if (!ls.SetLSParamFullImage(record)) return false;
    als.SetParamsFullImage(record.lsCalibWidth, record.lsCalibHeight);
    als.SetCameraChannel(record.header.dest.channel, record.channelR);
    stale_ = true;
    return true;
}

bool Shader::SetCrop(const sLSParamsCropped& crop) {
    if (!CLensShading::IsValid(crop)) return false;
    crop_ = crop;
    stale_ = true;
    return true;
}

void Shader::GenerateAdjusted(const sLSCState& state, sLensShadingProfile& profile) {
    // The light may raise red and blue, which normalised gains need room for.
    const float headroom = state.alsOn ? 1.1f : 1.0f;
    ls.GenerateLSProfile(*crop_, IsNormalised(), headroom, state.strength, true, profile);
}

void Shader::Replay(const sLSCState& state, sLensShadingProfile& profile, bool normalised) {
    if (state.als2.method == CISP_ALS_METHOD_PROFILES)
        als.ReplayALS2(state.als2.history[0], profile, normalised);
    else if (state.alsOn)
        als.UpdateALS(state.cct, profile);
}

void Shader::Make(sLensShadingMeta& record, Light light) {
    const sLSCState& state = record.state;
    sLensShadingProfile &base = record.baseProfile, &adjusted = record.profile;
    // The temperature and the chosen profile are left out: they change with the light, which is
    // applied anew on each call.
    const Recipe recipe = {state.strength, state.alsOn != 0, state.split != 0, state.normSelect};
    if (stale_ || recipe != made_) {
        if (stale_)
            ls.GenerateLSProfile(*crop_, false, 1, LSC_FULL_STRENGTH, false, base);
        else
            ls.GetBaseProfile(base);
        GenerateAdjusted(state, adjusted);
        if (stale_) als.SetParamsCroppedImage(adjusted.layout, ls.calibration()->channelR);
        normalisationType_ = CLensShading::NormalizeAdjustedProfile(
            adjusted, recipe.split, recipe.normSelect, IsNormalised(), normalisation_);
        // Stored before the light is applied. Stored later, a reused profile would get the
        // correction once more on each frame.
        ls.SetBaseProfile(base);
        ls.SetAdjustedProfile(adjusted);
        made_ = recipe;
        stale_ = false;
    } else {
        ls.GetBaseProfile(base);
        ls.GetAdjustedProfile(adjusted);
    }
    std::copy_n(normalisation_, adjusted.layout.nodes(), record.normalisation);
    // The type counts below too: gains divided by a node's minimum are treated as not normalised,
    // whatever the mode.
    record.normalisationType = normalisationType_;

    // A host may have gains normalised otherwise than their mode does.
    const bool normalised = normalisationType_ == LSC_NORM_NONE
                                ? IsNormalised()
                                : normalisationType_ != LSC_NORM_NODE_MIN;
    const bool profiles = state.als2.method == CISP_ALS_METHOD_PROFILES;
    if (light == Light::now && profiles) {
        als.ApplyALS2(record.chromaticity[0], record.chromaticity[1], adjusted, normalised);
        als.ApplyALS2BaseProfile(base);
    } else {
        Replay(state, adjusted, normalised);
        // The base was generated without normalisation, hence the plain false.
        if (profiles) als.ReplayALS2(state.als2.history[0], base, false);
    }
    ls.GetLSConfigsFromProfiles(record);
}

Shader::Still Shader::MakeStill(const sLSCState& state, bool perNode,
                                CLensShadingAbrin::Table table) {
    GenerateAdjusted(state, still_);
    als.SetParamsCroppedImage(still_.layout, ls.calibration()->channelR);
    // The replay follows the frame's state, not what `als` was last set to.
    als.SetEnable(state.alsOn != 0, state.als2.method);
    Replay(state, still_, IsNormalised());
    CLensShading::NormalizeAdjustedProfile(still_, perNode, state.normSelect, IsNormalised(),
                                           nullptr);
    return {ls.GetLSParamsFromProfile(still_, table), still_.layout.normGain};
}

} // namespace lsc
