#pragma once
// From the host's calibration of the whole sensor to profiles: grids of gains for one crop, binning
// and strength.

#include "arch/round_up.h"
#include "camera/wire/shading_commands.h"

#include <array>
#include <optional>
#include <span>

class CLensShading {
  public:
    using Calibration = sCIspCmdVemraChLSCConfigure;

    /// Whether the four grids have one geometry, fit the hardware's table and lie within the first
    /// `gains` of the record.
    static bool IsValid(const Calibration& record, std::size_t gains = 4 * LSC_MAX_NODES);
    static bool IsValid(const sLSParamsCropped& crop);
    /// In the order in which a cell of two by two pixels is read out.
    static std::array<const sLSCChannel*, 4> GetOrderedCoeffs(eFEFirstPixelType first,
                                                              const Calibration& record);

    /// Keeps a copy. False: the record isn't valid, and the old one stays.
    bool SetLSParamFullImage(const Calibration& record);
    /// Null before the first. All that follows needs one, and valid crops.
    const Calibration* calibration() const { return calibrated_ ? &calibration_ : nullptr; }
    void FlashLSCEnable(bool enable) { flashEnable_ = enable; }

    /// `strength`, of 256, is how much of the loss of light is made up for; the colours are always
    /// corrected in full. To normalise is to make the largest gain times `scale` a gain of 1.
    void GenerateLSProfile(const sLSParamsCropped& crop, bool normalise, float scale,
                           std::uint32_t strength, bool halfGrid, sLensShadingProfile& out);
    /// The flash's grid over the part of the sensor that a scaled picture shows. False: the record
    /// isn't valid.
    static bool GenerateLSParamFESCroppedImage_flash(const sCIspCmdVemraChFlashLSCConfigure& record,
                                                     const sLSParamsCropped& crop, bool normalise,
                                                     std::span<std::uint16_t, LSC_MAX_NODES> out);
    /// Divides the gains as `select` says. `map`, unless null, gets each node's divisor.
    static eLSCNormalizationType NormalizeAdjustedProfile(sLensShadingProfile& profile,
                                                          bool perNode, eLSNormSelect select,
                                                          bool normalised, std::uint16_t* map);

    void SetBaseProfile(const sLensShadingProfile& profile) { Copy(profile, base_); }
    void GetBaseProfile(sLensShadingProfile& profile) const { Copy(base_, profile); }
    void SetAdjustedProfile(const sLensShadingProfile& profile) { Copy(profile, adjusted_); }
    void GetAdjustedProfile(sLensShadingProfile& profile) const { Copy(adjusted_, profile); }

  protected:
    /// Bytes from line to line of the hardware's table, which has two lines for a row of nodes.
    static constexpr std::uint32_t PitchOf(std::uint32_t columns) {
        return arch::round_up(4 * columns, 64);
    }
    /// A gain as a share of the record's largest, with a tenth to spare.
    static std::uint16_t Normalised(std::uint32_t gain, const Calibration& record);

    Calibration calibration_ = {};

  private:
    static void Copy(const sLensShadingProfile& from, sLensShadingProfile& to);
    void GenerateLSParamFESCroppedImage(const sLSParamsCropped& crop);
    sLensShadingLayout LayoutFor(const sLSParamsCropped& crop, bool halfGrid,
                                 sBTRect& window) const;

    bool calibrated_ = false, flashEnable_ = true;
    std::optional<sLSParamsCropped> croppedFor_;
    std::uint16_t cropped_[LS_PLANE_TOT][LSC_MAX_NODES] = {};
    sLensShadingProfile base_ = {}, adjusted_ = {};
};
