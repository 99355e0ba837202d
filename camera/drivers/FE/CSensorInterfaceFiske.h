#pragma once

#include "camera/drivers/FE/CSensorInterface.h"
#include "camera/drivers/FE/FieldBlock.h"
#include "camera/drivers/FE/sif_registers.h"

class CSensorInterfaceFiske final : public CSensorInterface {
  public:
    /// `bank0` tells which interface this is, and in which of the chip's banks it starts. Its DMA
    /// channels start there too, and have a RegisterBankSelect of their own.
    CSensorInterfaceFiske(const char* name, CObject* parent, void* bank0, void* bank1);
    /// For the constructor: an interface in the chip's bank 0 or 1.
    static void* BaseOf(unsigned index, unsigned bank);

    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }

    void Enable(bool on, bool flag) override;
    void Config(unsigned short width, unsigned short height, eFEPixelFormat format) override;
    void ConfigFEPSrcSize(unsigned short width, unsigned short height) override;
    void Crop(unsigned short startX, unsigned short startY, unsigned short endX,
              unsigned short endY) override;
    void PixelScaleOffsetConfig(unsigned short offset, unsigned short scale) override;
    void StatPixelScaleOffsetConfig(unsigned short,
                                    unsigned short) override; ///< not in this generation
    void TimeCodeGet(unsigned int* low, unsigned int* high) override;
    void BinConfig(bool on, unsigned short width, unsigned short height) override;
    void SifDMAPacked(bool packed) override;
    void InputSet(eImageSensorInterface input, unsigned long sensor) override;
    CDMADrv* InputDMAGet() const override { return hInputDMA; }
    CDMADrv* OutputDMAGet() const override { return hOutputDMA; }
    CDMADrv* ThumbOutputDMAGet() const override { return hThumbOutputDMA; }
    const sConnectivities* GetConnectivityMapping(unsigned long sensor) override;
    void UpdateBandwidth(unsigned int read, unsigned int write) override;
    void ThumbConfig(bool on, unsigned int inWidth, unsigned int inHeight, unsigned int outWidth,
                     unsigned int outHeight, bool flag) override;
    void ThumbDownScaleSet(unsigned short downscaleX, unsigned short downscaleY) override;
    void PreClipSet(unsigned short* low, unsigned short* high, unsigned short count,
                    unsigned int parameter) override;
    void PDMSetParams(const PDMParams& params) override;

  private:
    fe::FieldBlock Registers() const { return fe::FieldBlock(baseAddr_); }
    fe::FieldBlock Fep() const; ///< in the bank that is in use

    const fe::sif::Layout layout_;
    unsigned index_ = 0;
    CDMADrv *hInputDMA, *hOutputDMA, *hThumbOutputDMA; ///< children
};
