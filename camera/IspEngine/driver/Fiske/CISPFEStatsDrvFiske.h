#pragma once

#include "camera/IspEngine/driver/CISPFEStatsDrv.h"
#include "camera/IspEngine/driver/Fiske/CISPGOCDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPLSCDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPPDPDrvFiske.h"

class CISPFEStatsDrvFiske final : public CISPFEStatsDrv {
  public:
    /// `blockOffset` is 0x1C000 or 0x28000.
    CISPFEStatsDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn,
                        std::uint32_t blockOffset);

    int Reset() override;
    int Standby(bool) override { return 0; }

    u32 read(u32 offset) const override { return regs_.read(offset); }
    void write(u32 offset, u32 value) override { regs_.write(offset, value); }
    void ShadingGridSet(const ShadingGrid& grid) override;
    /// The job's DMA channel brings the table.
    void ShadingTableSet(eFEFirstPixelType firstPixel, void*, u32) override;

  private:
    u32 ResultRead(u32 offset) const override;
    void TableAccess(u32 table, u32 component, u32* data, u32 offset, u32 size,
                     bool write) override;

    const ImageRegisters regs_;
    const int unit_;
    CISPPDPDrvFiske phasePixels_;
    CISPGOCDrvFiske blackLevel_;
    CISPLSCDrvFiske shading_;
    CISPGOCDrvFiske inverseBlackLevel_, focusBlackLevel_;
};
