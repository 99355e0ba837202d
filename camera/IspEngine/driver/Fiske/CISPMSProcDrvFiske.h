#pragma once
// The multi-scale block: it splits a frame into five bands, filters each and merges them again.

#include "camera/IspEngine/driver/CISPDriver.h"
#include "camera/IspEngine/driver/ImageRegisters.h"

struct sMetaData;

struct sMsProcConfig {
    std::uint32_t mode;
};
// A stage's options, from the highest bits of its register down. Switches are 0 or 1.
struct sMsProcMsPYRConfig {
    std::uint8_t levelModes[4]; ///< two bits each
};
struct sMsProcMsMBNRConfig {
    std::uint8_t upperOptions[5];
    std::uint8_t radiusScale;
    std::uint8_t topOption; ///< above the upper ones
    std::uint8_t lowerOptions[5];
};
struct sMsProcMsSBSConfig {
    std::uint8_t options[2];
};
struct sMsProcMsSBMConfig {
    std::uint8_t option;
};

class CISPMSProcDrvFiske final : public CISPDriver {
  public:
    CISPMSProcDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn);

    int Reset() override;
    void SetMsProcSrcFrame(std::uint32_t width, std::uint32_t height);
    void SetMsProcConfig(const sMsProcConfig& config);

    void SetMsProcMsPYRConfig(const sMsProcMsPYRConfig& config, bool bypass);
    void SetMsProcMsMBNRConfig(const sMsProcMsMBNRConfig& config, bool bypass);
    void SetMsProcMsSBSConfig(const sMsProcMsSBSConfig& config, bool bypass);
    void SetMsProcMsSBMConfig(const sMsProcMsSBMConfig& config, bool bypass);
    void MsProcMsPYRBypass(bool bypass);
    void MsProcMsMBNRBypass(bool bypass);
    void MsProcMsSBSBypass(bool bypass);
    void MsProcMsSBMBypass(bool bypass);

    /// Fits the filters to a frame's noise. There is a spread for each band; 128 is usual for it and
    /// for the strength. The radial gains become those of the raw noise filter.
    void MsMBNRSetup(const sMetaData* meta, std::uint16_t mbnrStrength, const std::uint16_t* lumaSpread, const std::uint16_t* chromaSpread, float strengthFactor, float gainDivisor, std::uint8_t mbnrMode, std::uint16_t fieldLow, std::uint16_t fieldHigh, bool strongLuma, bool wideBands);
    void MsMBNROptCenterSet(std::uint16_t x, std::uint16_t y);
    void MsProcMsMBNRCSC1CoeffSet(const std::int16_t* coeffs);
    void MsProcMsMBNRCSC2CoeffSet(const std::int16_t* coeffs);
    void MsMBNRInvStdScaleSetup(float);

  private:
    const ImageRegisters regs_;
};
