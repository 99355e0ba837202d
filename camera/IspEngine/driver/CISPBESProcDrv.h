#pragma once
// The back end's two scalers: the main one, which also warps, and the auxiliary one with its pyramid.
// `scalerSel` chooses; with any other than 0 and 1 no register changes.

#include "camera/IspEngine/driver/CISPDriver.h"
#include "camera/IspEngine/driver/CISPLogicalDMA.h"
#include "camera/records/geometry.h"
#include "pellum/check.h"

#include <array>

enum eBESProcOutputFormat : std::uint32_t;
struct sGdcCfg;
struct sGdcMetaInfo;

/// The gaps are channels of other generations.
enum eBESProcDMA : std::uint32_t {
    BES_PROC_DMA_AUX_INPUT_Y = 0,
    BES_PROC_DMA_INPUT_Y = 1,
    BES_PROC_DMA_WARP_M3 = 2,
    BES_PROC_DMA_OUTPUT_Y = 5,
    BES_PROC_DMA_OUTPUT_C = 6,
    BES_PROC_DMA_AUX_OUTPUT_Y = 7,
    BES_PROC_DMA_AUX_OUTPUT_C = 8,
    BES_PROC_DMA_AUX_INPUT_C = 11,
    BES_PROC_DMA_INPUT_C = 12,
    BES_PROC_DMA_TOTAL = 16,
};

using eBESProcScl_Config_VertNumTap = std::uint32_t;
inline constexpr std::uint8_t MAX_SCALER_SHARPNESS_KNOB_LEVEL = 10;

class CISPBESProcDrv : public CISPDriver {
  public:
    /// For the controller, around a suspend. Null until there is a driver.
    static inline void (*suspendFunc)() = nullptr;
    static inline void (*resumeFunc)() = nullptr;

    virtual int Standby(bool) = 0;
    
    // --- DMA channels; for the outputs, every `scalerSel` but 0 is the auxiliary scaler ---
    /// Null for one that doesn't exist.
    CISPLogicalDMA* ProcDMAGet(std::uint32_t index) const { PELLUM_CHECK(ASSERT, index < BES_PROC_DMA_TOTAL); return hProcDMA[index]; }
    void DMAInfo() const { for (const CISPLogicalDMA* const dma : hProcDMA) if (dma != nullptr) dma->Info(); }
    void HostMetaDataDMAConfigInfoSet(std::uint64_t channel, sCIspMetaDataShared* meta) { for (CISPLogicalDMA* const dma : hProcDMA) if (dma != nullptr) dma->HostMetaDataDMAConfigInfoSet(channel, meta); }
    virtual void SetInputDMASize(std::uint16_t width, std::uint16_t height, eDMAPixelFormat pixelFormat, eBESProcDMA besInput) = 0;
    virtual void SetInputDMAAddress(void* address, std::uint16_t stride, eBESProcDMA besInput) = 0;
    virtual void EnableDMAInput(bool enable, eBESProcDMA besInput) = 0;
    /// The planes may begin anywhere; chroma's at a pair.
    virtual void SetDMATransferAddress(void* lumaAddress, void* chromaAddress, std::uint32_t lumaStride, std::uint32_t chromaStride, std::uint8_t scalerSel) = 0;
    virtual void EnableDMAOutput(bool enableLuma, bool enableChroma, std::uint8_t scalerSel) = 0;
    
    // --- what a generation may lack ---
    virtual std::uint32_t radScaleDornToEsko(std::uint32_t) { return 0; }
    virtual std::uint32_t CalcMaxInputTileLines(sGdcCfg*, sGdcMetaInfo*) { return 0; }
    virtual void EnableScalerOutput(bool, std::uint8_t) = 0;
    virtual void EnableScalerInterleave(bool, std::uint8_t) = 0;
    virtual void WarpLUTAccess(std::uint64_t, std::uint32_t*, std::uint64_t, bool, std::uint8_t) = 0;
    virtual void ChromaOffsetGet(std::uint8_t, std::uint8_t*, std::uint8_t*) = 0;
    virtual void SetGDCOpticalCenter(std::int32_t, std::int32_t, std::uint8_t scalerSel) = 0;
    virtual void GDCLUTAccess(std::int16_t*, std::uint8_t, bool) = 0;
    
    // --- scaling ---
    virtual void EnableScaler(bool enable, std::uint8_t scalerSel) = 0;
    virtual void SetSrcSize(std::uint32_t width, std::uint32_t height, std::uint8_t scalerSel) = 0;
    virtual void SetScalerCropStart(std::uint32_t x, std::uint32_t y, std::uint8_t scalerSel) = 0;
    /// Input over output, with 16 fraction bits.
    virtual void SetDDAStep(std::uint32_t hStep, std::uint32_t vStep, std::uint8_t scalerSel) = 0;
    virtual void SetScalerVertNumTap(eBESProcScl_Config_VertNumTap taps, std::uint8_t scalerSel) = 0;
    /// The crop's size and what it becomes. With `updateScaling`, steps and coefficients follow; a
    /// scaler shrinks by 4 at most.
    virtual void SetOutputPictureSizeFormat(std::uint16_t inWidth, std::uint16_t inHeight, std::uint16_t outWidth, std::uint16_t outHeight, std::uint16_t extraLines, eBESProcOutputFormat outFormat, std::uint8_t chromaOffsetH, std::uint8_t chromaOffsetV, std::uint8_t scl, bool updateScaling, std::uint8_t sharpnessKnob, eDMAPixelFormat inFormat, bool) = 0;
    virtual void SetAuxSclPyrConfig(bool enable, bool chroma, std::uint32_t levels) = 0;
    virtual void SetBesProcTileConfig(std::uint8_t scalerSel, bool bOut420, bool bIn420, bool compressed) = 0;
    // The scalers' configuration registers, whole.
    virtual void SetWarpConfig(std::uint32_t word) = 0;
    virtual std::uint32_t GetWarpConfig() = 0;
    virtual void SetAuxSclConfig(std::uint32_t word) = 0;
    virtual std::uint32_t GetAuxSclConfig() = 0;
    // Banks of 9 taps by 8 phases, tap by tap.
    virtual void ScalerCoeffYHorzAccess(std::int16_t* coeffs, std::uint8_t scalerSel, bool write) = 0;
    virtual void ScalerCoeffYVertAccess(std::int16_t* coeffs, std::uint8_t scalerSel, bool write) = 0;
    virtual void ScalerCoeffCHHorzAccess(std::int16_t* coeffs, std::uint8_t scalerSel, bool write) = 0;
    virtual void ScalerCoeffCHVertAccess(std::int16_t* coeffs, std::uint8_t scalerSel, bool write) = 0;
    
    // --- the warp ---
    /// Answers the scaler's configuration register.
    virtual std::uint32_t SetupWarpConfig(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t VertNumTap, std::uint32_t LineConfig, std::uint32_t, std::uint32_t, std::uint32_t scalerSel, std::uint32_t warperMode, std::uint32_t gridOffset, std::uint32_t gridMode, std::uint32_t gridDmaSize) = 0;
    virtual void EnableGDC(bool enable, std::uint8_t scalerSel) = 0;
    /// Fills a buffer for the correction of distortion: 256 offsets over the radius, and the part of
    /// the input that becomes the output. `pCfgSize` gets its words.
    virtual void SetGDCM3Buffer(std::int32_t* pWarpM3DmaBuffer, std::uint32_t totalSizeInWord, std::uint32_t* pCfgSize, std::int32_t centreX, std::int32_t centreY, std::uint8_t radiusScale, const std::int16_t* offsetLUT, sBTRect rect, std::uint32_t outWidth, std::uint32_t outHeight) = 0;
    /// Fills a buffer for a warp in strips of `stStep` lines. Each has a matrix that takes a point of the
    /// output to the input. Without strips it has no words.
    virtual void SetWarperM3DmaBuffer(const float (*matrices)[9], std::uint32_t stCount, std::uint32_t stStep, std::uint32_t inWidth, std::uint32_t inHeight, std::uint32_t outWidth, std::uint32_t outHeight, std::uint32_t byte6, std::uint32_t byte7, std::uint32_t word0, std::int32_t* buffer, std::uint32_t totalSizeInWord, std::uint32_t* actualSizeInWord) = 0;
    /// 1 and 2 let the warped picture pulse, smaller and larger, for a test by eye.
    virtual void SetEffect(std::uint32_t effect) = 0;

  protected:
    using CISPDriver::CISPDriver;

    std::array<CISPLogicalDMA*, BES_PROC_DMA_TOTAL> hProcDMA = {};
};
