#pragma once
// Red's shading changes with the light's colour temperature (CCT). Each of four temperatures has a
// polynomial in the distance from the centre, by which the red gains are multiplied; between two of
// them the results are blended.

#include "camera/wire/shading_commands.h"

#include <array>
#include <span>

inline constexpr std::size_t NUM_CCT_REFERENCE = 4, ALS_DEGREE_POLYNOMIALS = 4;
inline constexpr eALSCOpMode ALSC_OP_MODE_ALL{0}, ALSC_OP_MODE_OUTER{1}; ///< others: the inner two
inline constexpr eALSCCCTFilter ALSC_CCT_FILTER_IIR{1};

enum eALSTestPattern : std::uint32_t { ALS_TEST_PATTERN_NONE, ALS_TEST_PATTERN_HALF };

struct sALSPolynomial {
    std::uint8_t count;
    std::uint32_t cct;
    /// From the fourth power down to the first, with 59 fraction bits.
    std::int64_t coefficients[ALS_DEGREE_POLYNOMIALS];
};

/// Setters that answer false have changed nothing.
class CAdaptiveLS {
  public:
    /// At which the calibration holds as it is.
    static constexpr std::uint32_t neutral_cct = 4000;

    void SetParamsFullImage(std::uint32_t width, std::uint32_t height);
    /// The profiles to come have this layout, and are made from the calibration's `grid`.
    void SetParamsCroppedImage(const sLensShadingLayout& layout, const sLSCChannel& grid);

    bool SetCCTTableForALS(std::span<const std::uint32_t> ccts);
    bool SetALSPolynomialTable(std::size_t anchor, const sALSPolynomial& polynomial);
    bool GetALSPolynomialTable(std::size_t anchor, sALSPolynomial& polynomial) const;
    void SetALSManualCCT(bool enable, std::uint32_t cct) { manual_ = enable, manualCct_ = cct; }
    void SetALSCOperationMode(eALSCOpMode mode) { opMode_ = mode; }
    void SetCCTFilter(eALSCCCTFilter filter) { filter_ = filter; }
    void SetCCTDeltaThres(std::uint32_t kelvin) { threshold_ = kelvin; }
    /// With either at 0 there are none.
    bool SetCCTLimits(std::uint32_t minimum, std::uint32_t maximum);
    bool SetCCTConvSpeed(std::uint32_t numerator, std::uint32_t denominator);
    void SetEnable(bool enable, eCIspALSMethod method);
    bool IsEnabled() const { return enabled_; }
    eCIspALSMethod Method() const { return method_; }
    /// A test pattern: only the columns before `columns >> shift` follow the light.
    void EnableHalfALSC(std::uint8_t shift) { halfShift_ = shift, forceUpdate_ = true; }
    void SuspendALSUpdates(bool suspend);
    void ALSFastmodeEnable(bool enable);

    /// Moves `cct` a frame's step towards its target, while white balance is `stable` (1). True: it
    /// has been set.
    bool UpdateT(std::uint16_t lux, std::uint16_t stable, std::uint32_t& cct);
    /// Changes the red gains, if it is enabled.
    void UpdateALS(std::uint32_t cct, sLensShadingProfile& profile) const;

  protected:
    bool enabled_ = false, suspended_ = false, fastMode_ = false;
    eCIspALSMethod method_ = CISP_ALS_METHOD_POLYNOMIALS;
    std::uint8_t halfShift_ = 0;

  private:
    static constexpr std::uint32_t full_speed = 255;

    std::uint32_t TargetFor(std::uint16_t lux) const;
    std::uint32_t Shaped(std::size_t anchor, std::size_t node, std::uint32_t gain) const;

    sALSPolynomial anchors_[NUM_CCT_REFERENCE] = {
        {4, 2000, {930359, -13792700416, 4221446876930, 0}},
        {4, neutral_cct, {}},
        {4, 6000, {-28745728, 22309400049, -4466321063936, 0}},
        {4, 8000, {-32765952, 30741199239, -6537030342656, 0}}};
    std::uint8_t coefficientCount_ = ALS_DEGREE_POLYNOMIALS; ///< as last set, for any anchor
    eALSCOpMode opMode_ = ALSC_OP_MODE_ALL;
    eALSCCCTFilter filter_{};
    std::uint32_t threshold_ = 0, speed_ = full_speed, minimumCct_ = 0, maximumCct_ = 0;
    bool manual_ = false, forceUpdate_ = false, previousValid_ = false;
    std::uint32_t manualCct_ = neutral_cct;
    std::int32_t centreX_ = 0, centreY_ = 0;
    std::size_t nodes_ = 0;
    std::uint16_t distances_[LSC_MAX_NODES] = {};
};
