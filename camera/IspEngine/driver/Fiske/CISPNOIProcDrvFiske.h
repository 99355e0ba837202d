/*
 * Drives the noise block of the image processor: colour matrices, gamma curves, a temporal filter
 * and a spatial one, all reached through one register accessor. Construction and Reset() load the
 * default registers and then a starting setup of the spatial filter. For a frame, the spatial
 * filter takes two steps: NFProcess() turns modelled sensor noise into tables and strengths held
 * in the object, and NFApply() writes them out. The temporal filter needs one step, as
 * CTFProcess() computes and writes at once and hands some noise figures back to its caller. Most
 * other methods translate their arguments straight into register fields or table accesses.
 */
#pragma once

#include "camera/IspEngine/driver/CISPNOIProcDrv.h"
#include "camera/IspEngine/driver/ImageRegisters.h"

// Settings live in the registers, not here; the object itself keeps just the spatial filter's
// computed values. Being final, it can call its own virtual methods while it is constructed.
class CISPNOIProcDrvFiske final : public CISPNOIProcDrv {
  public:
    CISPNOIProcDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn);

    int Reset() override;
    // Does nothing and reports 0, whatever the argument.
    int Standby(bool) override;
    void IOConfig(const sNOIProcIOConfig* config) override;
    void SetSrcSize(std::uint32_t width, std::uint32_t height) override;
    void CSCBypass(eCNoiClrProcComponent component, bool bypass) override;
    void CSCOffsetSet(eCNoiClrProcComponent component, const std::int32_t* in,
                      const std::int32_t* out) override;
    // Both in and out are filled from the registers.
    void CSCOffsetGet(eCNoiClrProcComponent component, std::int32_t* in,
                      std::int32_t* out) override;
    void CSCCoefficientsSet(eCNoiClrProcComponent component, const std::int16_t* coeffs) override;
    void CSCCoefficientsGet(eCNoiClrProcComponent component, std::int16_t* coeffs) override;
    void CSCClipSet(eCNoiClrProcComponent component, const std::int32_t* min,
                    const std::uint32_t* max) override;
    void CSCClipGet(eCNoiClrProcComponent component, std::int32_t* min,
                    std::uint32_t* max) override;
    void CSCClipCountGet(eCNoiClrProcComponent component, std::uint32_t* low,
                         std::uint32_t* high) override;
    void GammaBypass(eCNoiClrProcComponent component, bool bypass) override;
    int GammaMemAccess(eCNoiClrProcComponent component, std::uint16_t* addr, std::uint16_t offset,
                       std::uint16_t colour, std::uint16_t size, bool write) override;
    void CTFBypass(bool bypass) override;
    bool IsCTFBypass() override;
    void CTFRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                      std::uint16_t endY) override;
    void CTFRegionGet(sBTRect* rect) override;
    // The first, fourth and fifth arguments have no effect: the longer overload, which does the
    // work, ignores them.
    void CTFConfig(std::uint16_t a, std::uint16_t bit2, bool bit1, bool b,
                   eNoiProcMLUTMode mode) override;
    void CTFConfig(std::uint16_t, std::uint16_t bit2, bool bit1, bool, eNoiProcMLUTMode,
                   std::uint32_t bit15, std::uint32_t bit14, std::uint32_t bit24,
                   std::uint32_t bit12) override;
    int CTFMotionMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                           bool write) override;
    // Both references are inputs when writing and outputs when reading.
    int CTFMotionMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                           std::uint16_t& selector, std::uint16_t& tableOffset,
                           bool write) override;
    // Three values are read from addr or stored there, depending on write.
    void CTFGainNormRefAccess(std::uint16_t* addr, bool write);
    void CTFDataFormatConfig(std::uint8_t bits, std::uint8_t format, bool subtract, bool f18,
                             bool f19, bool f17) override;
    void CTFdTotCoeffSet(const std::uint8_t* weights) override;
    void CTFChromaCoeffInOutSet(const std::int8_t* in, const std::int8_t* out) override;
    // levelsOut needs room for five floats and normOut for one; both are filled on each call, with
    // or without resetMotion.
    void CTFProcess(std::uint8_t chIndex, bool resetMotion, std::uint16_t analogGain,
                    std::uint16_t digitalGain, std::uint32_t ispGain, std::uint16_t modeAux,
                    bool binned, bool useGainTables, std::uint16_t sensorMode,
                    std::uint16_t levelScale, std::uint32_t areaRatio, bool chromaTaps,
                    float* levelsOut, float* normOut, float divisor,
                    std::uint8_t strength) override;
    void CTFStatProcess(std::uint16_t /*width*/) override;
    void NFBlockInit() override;
    // wbGains are taken relative to gr. colourMatrix holds three rows of three, luma's first, then
    // Cb's and Cr's, and 4096 in it stands for one.
    void NFProcess(std::uint32_t sensorId, bool secondModel, std::uint8_t lumaStrength,
                   std::uint8_t chromaStrength, std::uint16_t analogGain, std::uint16_t,
                   std::uint16_t digitalGain, std::uint16_t modeAux, bool binned,
                   bool useGainTables, std::uint16_t sensorMode, std::uint16_t levelScale,
                   std::uint32_t areaRatio, bool nfVariant, const sBTRGGB16* wbGains,
                   const std::int16_t* colourMatrix) override;
    // Writes what the latest NFProcess() left, so that has to run first; before it, the tables are
    // zeros.
    int NFApply() override;
    void NFBypass(bool bypass) override;
    void EnableCNF(bool on) override;
    void ConfigNF(const sNFConfiguration* config) override;
    void ConfigCNF(const sCNFConfiguration* config) override;
    int NFstdYLUTAccess(std::uint16_t* data, std::uint16_t mode, bool write) override;
    int NFVertFiltLUTAccess(std::uint16_t* data, std::uint8_t mode, bool write) override;
    int NFCbLUTAccess(std::uint16_t (*data)[17], bool write) override;
    int NFCrLUTAccess(std::uint16_t (*data)[17], bool write) override;
    // Both arrays hold 25 entries, for a 5 by 5 kernel.
    void NFYCoeffAccess(std::uint8_t* coeffs, bool* taps, bool write) override;
    void NFYCoeffAccess(std::uint8_t*, std::uint8_t*, bool*, bool) override;
    void CNFFiltCoeffSet(const std::uint16_t* coeffs) override;
    void CNFHorzFiltCoeffSet(std::uint16_t coeff) override;

  private:
    /// From the noise at 33 levels, with 16 fraction bits.
    void WriteCTFNoise(const std::array<std::uint32_t, 33>& deviations);
    void WriteCTFScales(std::uint8_t chIndex, bool binned, std::uint32_t totalGain);

    // The accessor is bound to the noise section for the object's lifetime.
    const ImageRegisters regs_;
    // From NFProcess() to NFApply().
    std::uint16_t nfLuma_[33] = {};
    // Transposed to each other: nfCb_ is indexed by Cb and then Cr, nfCr_ by Cr and then Cb.
    std::uint16_t nfCb_[17][17] = {}, nfCr_[17][17] = {};
    // One chroma strength, then two pairs that fill a register each.
    std::uint8_t nfStrengths_[5] = {};
};
