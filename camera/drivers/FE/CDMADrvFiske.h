#pragma once
// The Fiske generation's DMA channels: what both directions share, then the one that reads from
// memory and the one that writes. For one task at a time.

#include "camera/drivers/FE/CDMADrv.h"
#include "camera/drivers/FE/FieldBlock.h"
#include "camera/drivers/FE/dma_registers.h"

class CDMADrvFiske : public CDMADrv {
  public:
    using CObject::Info;
    int Info() const override;
    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }

    void Config(unsigned short width, unsigned short height, eDMAPixelFormat format,
                eFEPixelPackType pack, eDMACompandExpandType compand) override;
    void ConfigFormat(eDMAPixelFormat format, eFEPixelPackType pack,
                      eDMACompandExpandType compand) override;
    void Enable(bool bEnabled) override;
    void DMAConfig(void* addr, unsigned short stride, unsigned short x, unsigned short y) override;
    void DMAConfigBaseStride(void* addr, unsigned short stride) override;
    void RTTraffic(bool) override; ///< not in this generation: it stops the firmware
    void PixelScaleOffsetConfig(unsigned short offset, unsigned short scale, bool flag) override;
    void DMAConfigInfoGet(unsigned long channel, const HostBlock& hostMetadata) override;
    void CompandSet(bool on, bool type) override;

    // What a channel that reads can't do.
    void RegionSet(unsigned short, unsigned short, unsigned short, unsigned short) override {}
    void CmpEnable(bool) override {}
    void DMACmpConfig(void*, unsigned int, unsigned int) override {}
    void DMACmpConfig(void*, unsigned int, unsigned int, unsigned int) override {}

  protected:
    CDMADrvFiske(const char* name, CObject* parent, void* bank0, void* bank1,
                 const fe::dma::Layout& layout)
        : CDMADrv(name, parent, bank0, bank1), layout_(layout) {}
    fe::FieldBlock Registers() const { return fe::FieldBlock(baseAddr_); }

    const fe::dma::Layout& layout_;

  private:
    bool Enabled() const;
};

class CDMADrvFiskeSrc final : public CDMADrvFiske {
  public:
    CDMADrvFiskeSrc(const char* name, CObject* parent, void* bank0, void* bank1)
        : CDMADrvFiske(name, parent, bank0, bank1, fe::dma::source) {}

    void SrcSizeSet(unsigned short width, unsigned short height) override;
    void OffsetSet(unsigned short x, unsigned short y) override;
};

class CDMADrvFiskeDst final : public CDMADrvFiske {
  public:
    CDMADrvFiskeDst(const char* name, CObject* parent, void* bank0, void* bank1)
        : CDMADrvFiske(name, parent, bank0, bank1, fe::dma::destination) {}

    void RegionSet(unsigned short x, unsigned short y, unsigned short width,
                   unsigned short height) override;
    void CmpEnable(bool on) override; ///< switches the channel too
    using CDMADrvFiske::DMACmpConfig;
    void DMACmpConfig(void* addr, unsigned int firstSize, unsigned int secondSize,
                      unsigned int headerBytes) override;
    std::uint32_t DMACmpTileOffsetGet() override;
};
