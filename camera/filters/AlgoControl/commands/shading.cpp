// What the shading of stills is made from. The lens-shading filter has the same settings.

#include "camera/filters/AlgoControl/StillShading.h"
#include "camera/filters/AlgoControl/commands/handlers.h"
#include "pellum/make.h"

namespace algo {
namespace {

/// Only a channel that the host tells about its lens pays for one.
lsc::Shader& shader_of(Descr& d) {
    RawParams& raw = d.paramRaw;
    if (!d.shading) {
        d.shading.reset(pellum::create<StillShading>("pLS != 0"));
    }
    lsc::Shader& shader = d.shading->shader;
    // The modes are passed on at each call, not just when the shader is made, because they may
    // have been set before there was one.
    shader.SetMode(raw.lsMode);
    shader.als.SetALSCOperationMode(raw.alsMode);
    return shader;
}

void LsParamsFullImageSet(Descr& d, const sCIspCmdVemraChLSCConfigure* record) {
    // On a refusal the image size and the noise filter's gains stay as they were, though the
    // shader may have been made by then.
    if (!shader_of(d).SetCalibration(*record))
        return ALGO_REFUSE(d, "ch=%ld: the shading grids don't fit", d.channel);
    // Must be stored before the load, which computes the radial gains from this size.
    d.paramRaw.fullImage = {record->lsCalibWidth, record->lsCalibHeight};
    RNFRadialGainsLoad(d);
}

void LSParamsCroppedImageSet(Descr& d, const sLSParamsCropped& crop) {
    if (!shader_of(d).SetCrop(crop)) ALGO_REFUSE(d, "ch=%ld: no shading for this crop", d.channel);
}

void LensShadingModeSet(Descr& d, eLSMode mode) {
    d.paramRaw.lsMode = mode;
    // Called for its side effect of passing the mode on. Without a shader the mode waits in the
    // parameters, since asking for one here would create it.
    if (d.shading) shader_of(d);
}

/// Whether a still's shading follows the light is as its frame's record says.
void ALSEnableSet(Descr&, bool, eCIspALSMethod) {}

void ALSCOperationModeSet(Descr& d, eALSCOpMode mode) {
    d.paramRaw.alsMode = mode;
    // As for the shading mode: an existing shader hears of it now, a later one when it is made.
    if (d.shading) shader_of(d);
}

void ALSPolynomialTableSet(Descr& d, u8 anchor, u8 count, u32 cct,
                           const std::array<std::int64_t, ALS_DEGREE_POLYNOMIALS>& coefficients) {
    sALSPolynomial polynomial = {count, cct, {}};
    std::ranges::copy(coefficients, polynomial.coefficients);
    // The anchor isn't checked here. The shader's own verdict decides whether the host gets a
    // refusal.
    if (!shader_of(d).als.SetALSPolynomialTable(anchor, polynomial))
        ALGO_REFUSE(d, "ch=%ld: no such polynomial", d.channel);
}

void ALSTestPatternSet(Descr& d, eALSTestPattern pattern) {
    // Patterns beyond the half one are passed over without a refusal, and without making a shader.
    // Lower ones switch the half pattern off.
    if (pattern <= ALS_TEST_PATTERN_HALF)
        shader_of(d).als.EnableHalfALSC(pattern == ALS_TEST_PATTERN_HALF);
}

void ALS2ProfileSet(Descr& d, const sCIspCmdChAls2ProfileSet* set) {
    if (!shader_of(d).als.ProfileSet(*set))
        ALGO_REFUSE(d, "ch=%ld: the shading profiles don't fit", d.channel);
}

// Even switching this off makes the shader if there is none yet, and so does the flash switch
// below.
void ALSFastmodeEnable(Descr& d, bool enable) { shader_of(d).als.ALSFastmodeEnable(enable); }
void FlashLSCEnable(Descr& d, bool enable) { shader_of(d).ls.FlashLSCEnable(enable); }
/// This generation has no stage for a flash's own shading.
void FlashLsParamsFullImageSet(Descr&, const sCIspCmdVemraChFlashLSCConfigure*) {}

} // namespace

// Defined here because the descriptor's header only declares StillShading, and deleting needs the
// complete type.
void StillShadingDeleter::operator()(StillShading* shading) const { delete shading; }

// The commands whose handlers are empty have rows too, so they are accepted without any effect.
constinit const Handlers shading_handlers{
    row<LsParamsFullImageSet>(algo_command::LsParamsFullImageSet),
    row<LSParamsCroppedImageSet>(algo_command::LSParamsCroppedImageSet),
    row<LensShadingModeSet>(algo_command::LensShadingModeSet),
    row<ALSEnableSet>(algo_command::ALSEnableSet),
    row<ALSCOperationModeSet>(algo_command::ALSCOperationModeSet),
    row<ALSPolynomialTableSet>(algo_command::ALSPolynomialTableSet),
    row<ALSTestPatternSet>(algo_command::ALSTestPatternSet),
    row<ALS2ProfileSet>(algo_command::ALS2ProfileSet),
    row<ALSFastmodeEnable>(algo_command::ALSFastmodeEnable),
    row<FlashLSCEnable>(algo_command::FlashLSCEnable),
    row<FlashLsParamsFullImageSet>(algo_command::FlashLsParamsFullImageSet),
};

} // namespace algo
