#pragma once
// Profiles as this generation's hardware reads them: a small raw picture of gains, with red and
// green in one line and green and blue in the next, whatever the sensor's order.

#include "camera/drivers/Algorithm/LensShading/CLensShading.h"

class CLensShadingAbrin final : public CLensShading {
  public:
    using Table = std::span<std::byte, LSC_TABLE_SIZE>;

    /// Fill the table, and answer the configuration that points to it.
    uLensShadingConfiguration GetLSParamsFromProfile(const sLensShadingProfile& profile,
                                                     Table table) const;
    /// For the calibration as it is, without a profile.
    uLensShadingConfiguration GetLSParamsCroppedImage(const sLSParamsCropped& crop, bool normalise,
                                                      Table table) const;
    void GetLSConfigsFromProfiles(sLensShadingMeta& record) const;

  private:
    uLensShadingConfiguration ConfigurationOf(const sLensShadingLayout& layout, Table table) const;
    /// `gain_of` takes a plane, a row and a column.
    static void Interleave(const sLensShadingLayout& layout, Table table, auto gain_of);
};
