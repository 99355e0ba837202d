#pragma once

#include "camera/IspEngine/driver/CISPPDPDrv.h"
#include "camera/IspEngine/driver/ImageRegisters.h"

class CISPPDPDrvFiske final : public CISPPDPDrv {
  public:
    CISPPDPDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn, std::uint32_t sectionId, std::uint32_t regOffset)
        : CISPPDPDrv(name, parent), regs_(pCfgIn, sectionId, regOffset) {}

    int Reset() override { return 0; }
    int Standby(bool) override;
    void PDPBypass(bool bypass) override;
    bool IsPDPBypass() override;
    int PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) override;
    int PDPSetParams(const PDAF::ISP::PDP& params, std::int32_t offsetX, std::int32_t offsetY) override;
    void PDPSetBlackLevel(std::int16_t level) override;

  private:
    const ImageRegisters regs_;
    PDAF::ISP::PDP pdp = {}; ///< what PDPSet() made last
};
