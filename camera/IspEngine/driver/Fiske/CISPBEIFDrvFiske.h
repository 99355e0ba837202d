/*
 * Declares the driver that puts the back-end interface's size and mode into registers; it keeps no
 * copy of what it wrote.
 */
#pragma once

#include "camera/IspEngine/driver/CISPBEIFDrv.h"
#include "camera/IspEngine/driver/ImageRegisters.h"

class CISPBEIFDrvFiske final : public CISPBEIFDrv {
  public:
    CISPBEIFDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn);

    void SrcFrameSizeSet(std::uint16_t width, std::uint16_t height) override;
    void BEIFConfig(std::uint64_t /*channel*/, std::uint32_t mode, bool enable) override;

  private:
    const ImageRegisters regs_;
};
