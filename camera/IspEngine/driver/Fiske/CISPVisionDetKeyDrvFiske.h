#pragma once

#include "camera/IspEngine/driver/CISPVisionDetKeyDrv.h"
#include "camera/IspEngine/driver/ImageRegisters.h"

class CISPVisionDetKeyDrvFiske final : public CISPVisionDetKeyDrv {
  public:
    static constexpr std::uint8_t DETKEYDRV_MAX_LUT_VALUES = 65;

    CISPVisionDetKeyDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn,
                             std::uint32_t blockOffset)
        : CISPVisionDetKeyDrv(name, parent), regs_(ImageRegisters::At(pCfgIn, blockOffset)) {}

    int Reset() override { return 0; }
    void Enable(bool on) override;
    void BypassGlobalLut(bool bypass) override;
    void KeyDetectionConfig(eDetKeyDrvKeyMode mode, eDetKeyDrvKeyNonMaxSuppressMode suppress,
                            std::int8_t responseShift) override;
    void SetSubSample(eDetKeyDrvDecSubSampFactor factor) override;
    int GlobalLutMemAccess(std::uint8_t* addr, std::uint8_t offset, std::uint8_t size,
                           bool write) override;
    void SrcFrameSet(std::uint32_t width, std::uint32_t height) override;
    void DetectRegionSet(std::uint16_t activeStartX, std::uint16_t activeStartY,
                         std::uint16_t blockSizeX, std::uint16_t blockSizeY) override;
    /// By tile, [x][y].
    void DetectThresholdSet(const std::uint16_t (*responseMapThreshold)[5]) override;
    void KeyOutShiftSet(std::uint8_t keyOutShift) override;
    void KeyOutMaxSet(std::uint32_t keyOutMax) override;
    void KeyLineMaxSet(std::uint32_t keyLineMax) override;
    void KeyOutDMAEnable(bool on) override;
    void KeyOutDMAConfig(void* keyOutDstAddr) override;
    void ParedGridEnable(bool on) override;
    void ParedGridRegionSet(std::uint16_t paredGridStartX, std::uint16_t paredGridStartY,
                            std::uint16_t paredBlockSizeX, std::uint16_t paredBlockSizeY,
                            std::uint16_t numParedGridX, std::uint16_t numParedGridY) override;

  private:
    const ImageRegisters regs_;
};
