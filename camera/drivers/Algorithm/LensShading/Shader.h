#pragma once
// A channel's way from the host's grid to the hardware's tables: for a frame, a new crop, a replay
// and a still. About 500 KB. Not thread-safe: the shading filter and algorithm control each have
// their own.

#include "camera/drivers/Algorithm/LensShading/CAdaptiveLS2.h"
#include "camera/drivers/Algorithm/LensShading/CLensShadingAbrin.h"

namespace lsc {

class Shader {
  public:
    enum class Light {
        now,      ///< the search for a profile goes a frame on
        recorded, ///< in the record's state
    };

    /// False: it isn't valid, and the old one stays.
    bool SetCalibration(const sCIspCmdVemraChLSCConfigure& record);
    bool SetCrop(const sLSParamsCropped& crop);
    void SetMode(eLSMode mode) { mode_ = mode, stale_ = true; }
    eLSMode Mode() const { return mode_; }
    bool IsReady() const { return ls.calibration() != nullptr && crop_; }
    /// What follows needs it to be ready.
    const sLSParamsCropped& Crop() const { return *crop_; }

    /// Fills the record's profiles, tables and configurations for its `state` and `chromaticity`.
    /// The profiles of the last call serve again if nothing has changed that they depend on.
    void Make(sLensShadingMeta& record, Light light);

    /// A still's own table, for the `state` of the record that came with its frame. `perNode` is
    /// the state's `split` as a rule. The gain that normalisation has taken out goes to `normGain`.
    struct Still {
        uLensShadingConfiguration config;
        std::uint32_t normGain;
    };
    Still MakeStill(const sLSCState& state, bool perNode, CLensShadingAbrin::Table table);
    /// The strength of a still in the light of a flash, by its steps.
    static constexpr std::uint32_t FlashStrength(std::uint32_t steps) {
        return 32 * (std::clamp(steps, 1u, 9u) - 1);
    }

    CLensShadingAbrin ls;
    CAdaptiveLS2 als;

  private:
    struct Recipe {
        std::uint32_t strength;
        bool headroom, split;
        eLSNormSelect normSelect;
        bool operator==(const Recipe&) const = default;
    };

    bool IsNormalised() const { return mode_ == LS_MODE_NORMALISED; }
    void GenerateAdjusted(const sLSCState& state, sLensShadingProfile& profile);
    void Replay(const sLSCState& state, sLensShadingProfile& profile, bool normalised);

    std::optional<sLSParamsCropped> crop_;
    eLSMode mode_{};
    bool stale_ = true;
    Recipe made_ = {};
    std::uint16_t normalisation_[LSC_MAX_NODES] = {};
    eLSCNormalizationType normalisationType_ = LSC_NORM_NONE;
    sLensShadingProfile still_ = {};
};

} // namespace lsc
