/*
 * Drives the back-end scaler block: two scalers, their DMA channels and the cores. Static members
 * count the drivers and track the cores for all instances, while the registers, the channels and
 * the record of loaded coefficients belong to one driver. Geometry flows through
 * SetOutputPictureSizeFormat, which derives steps and coefficients from the sizes when asked to.
 * For scaler 1 that method also clears the pyramid's chroma output, so SetAuxSclPyrConfig has to
 * come after it.
 */
#pragma once
// The block has two small cores, whose programs are loaded while any driver lives.

#include "camera/IspEngine/driver/CISPBESProcDrv.h"
#include "camera/IspEngine/driver/ImageRegisters.h"
#include "camera/common/PooledMutex.h"

#include <optional>

class CISPLogicalDMAManagerFiske;

// Scaler 0 is the one with the warp and scaler 1 the auxiliary one; scalerSel picks between them,
// and with it between the main and auxiliary output channels.
class CISPBESProcDrvFiske final : public CISPBESProcDrv {
  public:
    /// A driver without a manager has no channels.
    CISPBESProcDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn, CISPLogicalDMAManagerFiske* dmaManager);
    ~CISPBESProcDrvFiske() override;

    // These take no lock. Each core that is loaded or stopped costs a tick's wait.
    static void LoadWarpM3(); ///< unless it is loaded; it loses its program with the back end's power
    // Clears the flag as well, so that a later LoadWarpM3 copies the program again. It writes to
    // the core's control register, so the block must still have power.
    static void StopWarpM3();
    static void Suspend();
    // Loads just the cores whose flag is false, so a repeated call does no work.
    static void Resume();
    // Shared by all drivers, and has to follow the hardware: a flag left true after the program is
    // lost would make the next load return early, and the core would stay empty.
    static inline bool staticWarpM3Loaded = false, staticSensorM3Loaded = false;

    int Reset() override;
    // Does nothing and reports 0; the cores are stopped through Suspend.
    int Standby(bool) override;
    void ConfigInputSource(std::uint8_t scalerSel, std::uint8_t source);
    // Fills the channel table from the manager and ignores the register configuration. A null
    // manager sets the nine channels to null.
    void SetRegConfig_private(CIspHWRegConfigFiske*, CISPLogicalDMAManagerFiske* dmaManager);
    void SetInputDMASize(std::uint16_t width, std::uint16_t height, eDMAPixelFormat pixelFormat, eBESProcDMA besInput) override;
    void SetInputDMAAddress(void* address, std::uint16_t stride, eBESProcDMA besInput) override;
    void EnableDMAInput(bool enable, eBESProcDMA besInput) override;
    void SetDMATransferAddress(void* lumaAddress, void* chromaAddress, std::uint32_t lumaStride, std::uint32_t chromaStride, std::uint8_t scalerSel) override;
    void EnableDMAOutput(bool enableLuma, bool enableChroma, std::uint8_t scalerSel) override;
    std::uint32_t GetBesProcCompDmaDstLumaTileOffset() const;
    std::uint32_t GetBesProcCompDmaDstChromaTileOffset() const;
    void EnableScalerOutput(bool, std::uint8_t) override;
    void EnableScalerInterleave(bool, std::uint8_t) override;
    void WarpLUTAccess(std::uint64_t, std::uint32_t*, std::uint64_t, bool, std::uint8_t) override;
    void ChromaOffsetGet(std::uint8_t, std::uint8_t*, std::uint8_t*) override;
    void SetGDCOpticalCenter(std::int32_t, std::int32_t, std::uint8_t scalerSel) override;
    void GDCLUTAccess(std::int16_t*, std::uint8_t, bool) override;
    // Switches the scaler's bypass and leaves its DMA alone, which EnableDMAOutput controls.
    void EnableScaler(bool enable, std::uint8_t scalerSel) override;
    void SetSrcSize(std::uint32_t width, std::uint32_t height, std::uint8_t scalerSel) override;
    void SetScalerCropStart(std::uint32_t x, std::uint32_t y, std::uint8_t scalerSel) override;
    // Takes the steps as given; the lower limit of 0x4000 is checked in SetScaling, not here.
    void SetDDAStep(std::uint32_t hStep, std::uint32_t vStep, std::uint8_t scalerSel) override;
    void SetScalerVertNumTap(eBESProcScl_Config_VertNumTap taps, std::uint8_t scalerSel) override;
    // Here scl is the scaler's index. With updateScaling false, the steps and coefficients stay as
    // they were, and sharpnessKnob is checked for its range but doesn't affect the result.
    void SetOutputPictureSizeFormat(std::uint16_t inWidth, std::uint16_t inHeight, std::uint16_t outWidth, std::uint16_t outHeight, std::uint16_t extraLines, eBESProcOutputFormat outFormat, std::uint8_t chromaOffsetH, std::uint8_t chromaOffsetV, std::uint8_t scl, bool updateScaling, std::uint8_t sharpnessKnob, eDMAPixelFormat inFormat, bool) override;
    void SetAuxSclPyrConfig(bool enable, bool chroma, std::uint32_t levels) override;
    void SetBesProcTileConfig(std::uint8_t scalerSel, bool bOut420, bool bIn420, bool compressed) override;
    void SetWarpConfig(std::uint32_t word) override;
    std::uint32_t GetWarpConfig() override;
    void SetAuxSclConfig(std::uint32_t word) override;
    std::uint32_t GetAuxSclConfig() override;
    // Wants an absolute address, while the four methods below find the bank from the scaler's
    // index.
    void ScalerCoeffAccess(std::int16_t* coeffs, std::uint64_t address, bool write);
    void ScalerCoeffYHorzAccess(std::int16_t* coeffs, std::uint8_t scalerSel, bool write) override;
    void ScalerCoeffYVertAccess(std::int16_t* coeffs, std::uint8_t scalerSel, bool write) override;
    void ScalerCoeffCHHorzAccess(std::int16_t* coeffs, std::uint8_t scalerSel, bool write) override;
    void ScalerCoeffCHVertAccess(std::int16_t* coeffs, std::uint8_t scalerSel, bool write) override;
    std::uint32_t SetupWarpConfig(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t VertNumTap, std::uint32_t LineConfig, std::uint32_t, std::uint32_t, std::uint32_t scalerSel, std::uint32_t warperMode, std::uint32_t gridOffset, std::uint32_t gridMode, std::uint32_t gridDmaSize) override;
    void EnableGDC(bool enable, std::uint8_t scalerSel) override;
    void SetGDCM3Buffer(std::int32_t* pWarpM3DmaBuffer, std::uint32_t totalSizeInWord, std::uint32_t* pCfgSize, std::int32_t centreX, std::int32_t centreY, std::uint8_t radiusScale, const std::int16_t* offsetLUT, sBTRect rect, std::uint32_t outWidth, std::uint32_t outHeight) override;
    void SetWarperM3DmaBuffer(const float (*matrices)[9], std::uint32_t stCount, std::uint32_t stStep, std::uint32_t inWidth, std::uint32_t inHeight, std::uint32_t outWidth, std::uint32_t outHeight, std::uint32_t byte6, std::uint32_t byte7, std::uint32_t word0, std::int32_t* buffer, std::uint32_t totalSizeInWord, std::uint32_t* actualSizeInWord) override;
    void SetEffect(std::uint32_t effect) override;
    void BesMatrix3x1Multiply(const float* m, const float* v, float* out, std::uint32_t inWidth, std::uint32_t inHeight, std::uint32_t outWidth, std::uint32_t outHeight) const;

  private:
    /// Logs an index that isn't a scaler's.
    bool IsScaler(std::uint32_t scalerSel, const char* operation) const;
    CISPLogicalDMA& Channel(eBESProcDMA besInput) const;
    // Expects an index that has been checked, since it goes straight into the arrays.
    void SetScaling(std::uint32_t hScale, std::uint32_t vScale, bool halfChroma, std::uint8_t scalerSel);

    // Drivers alive at the moment; changed with staticCountLock held.
    static inline std::uint32_t staticCount = 0;
    static std::optional<PooledMutex> staticCountLock;

    const ImageRegisters regs_;
    /// The tables that a scaler's banks hold.
    struct Loaded {
        // 0xFF stands for no table. Horizontally, luma and chroma share an entry; vertically,
        // chroma has its own, because 4:2:0 output picks its table by twice the scale.
        std::uint8_t horizontal = 0xFF, lumaVertical = 0xFF, chromaVertical = 0xFF;
    } loaded_[2];
    std::uint32_t Effect = 0;
    bool gdcEn = false;
};
