#pragma once
// The noise block: a temporal and a spatial filter between four matrices and two gammas. Gains have
// 8 fraction bits, a strength of 128 is usual, and a `write` of false reads.

#include "camera/IspEngine/driver/CISPDriver.h"
#include "camera/IspEngine/driver/noise_settings.h"
#include "camera/records/geometry.h"
#include "camera/records/pixel_formats.h"

struct sCIspMetaDataShared;
struct sNFPhiParam;
struct sSHConfiguration;

class CISPNOIProcDrv : public CISPDriver {
  public:
    virtual int Standby(bool) = 0;
    /// The temporal filter's region becomes the frame.
    virtual void IOConfig(const sNOIProcIOConfig* config) = 0;
    virtual void SetSrcSize(std::uint32_t width, std::uint32_t height) = 0;

    // --- matrices and gammas: three values of each kind, and nine coefficients ---
    virtual void CSCBypass(eCNoiClrProcComponent component, bool bypass) = 0;
    virtual void CSCOffsetSet(eCNoiClrProcComponent component, const std::int32_t* in,
                              const std::int32_t* out) = 0;
    virtual void CSCOffsetGet(eCNoiClrProcComponent component, std::int32_t* in,
                              std::int32_t* out) = 0;
    virtual void CSCCoefficientsSet(eCNoiClrProcComponent component,
                                    const std::int16_t* coeffs) = 0;
    virtual void CSCCoefficientsGet(eCNoiClrProcComponent component, std::int16_t* coeffs) = 0;
    virtual void CSCClipSet(eCNoiClrProcComponent component, const std::int32_t* min,
                            const std::uint32_t* max) = 0;
    virtual void CSCClipGet(eCNoiClrProcComponent component, std::int32_t* min,
                            std::uint32_t* max) = 0;
    virtual void CSCClipCountGet(eCNoiClrProcComponent component, std::uint32_t* low,
                                 std::uint32_t* high) = 0;
    virtual void GammaBypass(eCNoiClrProcComponent component, bool bypass) = 0;
    /// Colours count from 1; 0 writes all.
    virtual int GammaMemAccess(eCNoiClrProcComponent component, std::uint16_t* addr,
                               std::uint16_t offset, std::uint16_t colour, std::uint16_t size,
                               bool write) = 0;

    // --- the temporal filter ---
    virtual void CTFBypass(bool bypass) = 0;
    virtual bool IsCTFBypass() = 0;
    virtual void CTFRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                              std::uint16_t endY) = 0;
    virtual void CTFRegionGet(sBTRect* rect) = 0;
    // The switches go by their bits in the control register. The short form sets 15 and 14.
    virtual void CTFConfig(std::uint16_t a, std::uint16_t bit2, bool bit1, bool b,
                           eNoiProcMLUTMode mode) = 0;
    virtual void CTFConfig(std::uint16_t, std::uint16_t bit2, bool bit1, bool, eNoiProcMLUTMode,
                           std::uint32_t bit15, std::uint32_t bit14, std::uint32_t bit24,
                           std::uint32_t bit12) = 0;
    virtual int CTFMotionMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                                   bool write) = 0;
    virtual int CTFMotionMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                                   std::uint16_t& selector, std::uint16_t& tableOffset,
                                   bool write) = 0;
    /// How the reference frames lie in memory.
    virtual void CTFDataFormatConfig(std::uint8_t bits, std::uint8_t format, bool subtract,
                                     bool f18, bool f19, bool f17) = 0;
    /// Three weights.
    virtual void CTFdTotCoeffSet(const std::uint8_t* weights) = 0;
    /// Three and five coefficients.
    virtual void CTFChromaCoeffInOutSet(const std::int8_t* in, const std::int8_t* out) = 0;
    /// Fits the filter to a frame's noise. The caller builds the motion table from the five levels
    /// and the norm. An `areaRatio` of 1024 is an unscaled picture.
    virtual void CTFProcess(std::uint8_t chIndex, bool resetMotion, std::uint16_t analogGain,
                            std::uint16_t digitalGain, std::uint32_t ispGain, std::uint16_t modeAux,
                            bool binned, bool useGainTables, std::uint16_t sensorMode,
                            std::uint16_t levelScale, std::uint32_t areaRatio, bool chromaTaps,
                            float* levelsOut, float* normOut, float divisor,
                            std::uint8_t strength) = 0;
    /// Reads the filter's statistics. Nothing is made of them.
    virtual void CTFStatProcess(std::uint16_t /*width*/) = 0;

    // --- the spatial filters ---
    virtual void NFBlockInit() = 0;
    /// Computes, and writes no register. An `areaRatio` of 1024 is an unscaled picture; the matrix
    /// leads from RGB to YCbCr. What else has no meaning here goes to the noise model.
    virtual void NFProcess(std::uint32_t sensorId, bool secondModel, std::uint8_t lumaStrength,
                           std::uint8_t chromaStrength, std::uint16_t analogGain, std::uint16_t,
                           std::uint16_t digitalGain, std::uint16_t modeAux, bool binned,
                           bool useGainTables, std::uint16_t sensorMode, std::uint16_t levelScale,
                           std::uint32_t areaRatio, bool nfVariant, const sBTRGGB16* wbGains,
                           const std::int16_t* colourMatrix) = 0;
    /// Writes what NFProcess() computed.
    virtual int NFApply() = 0;
    virtual void NFBypass(bool bypass) = 0;
    virtual void EnableCNF(bool on) = 0;
    virtual void ConfigNF(const sNFConfiguration* config) = 0;
    virtual void ConfigCNF(const sCNFConfiguration* config) = 0;
    // Tables of 33 and 65 entries. The mode is written in both directions.
    virtual int NFstdYLUTAccess(std::uint16_t* data, std::uint16_t mode, bool write) = 0;
    virtual int NFVertFiltLUTAccess(std::uint16_t* data, std::uint8_t mode, bool write) = 0;
    virtual int NFCbLUTAccess(std::uint16_t (*data)[17], bool write) = 0;
    virtual int NFCrLUTAccess(std::uint16_t (*data)[17], bool write) = 0;
    /// Luma's 5 x 5, and which of the taps count.
    virtual void NFYCoeffAccess(std::uint8_t* coeffs, bool* taps, bool write) = 0;
    /// For a generation with two kernels; any other stops.
    virtual void NFYCoeffAccess(std::uint8_t*, std::uint8_t*, bool*, bool) = 0;
    /// Five coefficients.
    virtual void CNFFiltCoeffSet(const std::uint16_t* coeffs) = 0;
    virtual void CNFHorzFiltCoeffSet(std::uint16_t coeff) = 0;

    // --- what a generation ignores when it hasn't the stage ---
    virtual void DMAInfo() {}
    virtual void HostMetaDataDMAConfigInfoSet(std::uint64_t, sCIspMetaDataShared*) {}
    virtual void NFRegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) {}
    virtual void NFRegionGet(sBTRect*) {}
    virtual void ConfigSH(const sSHConfiguration*) {}
    virtual void NFPhiParamSet(const sNFPhiParam*) {}
    virtual void NFDotDetectLUTAccess(std::uint16_t*, bool) {}
    virtual void NFLinCoeffAccess(std::int8_t (*)[3], bool) {}
    virtual void NFwLUTAccess(std::uint8_t*, std::uint8_t, bool) {}
    virtual void NFCoringThresLUTAccess(std::uint16_t*, std::uint8_t, bool) {}
    virtual void NFGainLUTAccess(std::uint16_t*, std::uint8_t*, bool) {}
    virtual void NFYSharpLUTAccess(std::int32_t*, std::int32_t*, std::uint8_t, bool) {}
    virtual void NFModulationLUTAccess(std::uint16_t*, std::uint8_t, bool) {}

  protected:
    using CISPDriver::CISPDriver;
};
