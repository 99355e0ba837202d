#pragma once
// A statistics engine that measures frames from memory. Its operations are those of StatsEngine;
// results come from the image that the engine has read back after the job.

#include "camera/IspEngine/driver/CISPDriver.h"
#include "camera/IspEngine/driver/CISPGOCDrv.h"
#include "camera/IspEngine/driver/CISPLSCDrv.h"
#include "camera/IspEngine/driver/CISPPDPDrv.h"
#include "camera/drivers/STAT/StageDrivers.h"

class CIspHWRegConfig;

class CISPFEStatsDrv : public CISPDriver, public StageDrivers<CISPGOCDrv, CISPLSCDrv> {
  public:
    void SetReadRegConfig(CIspHWRegConfig* results) { pReadCfg = results; }
    virtual int Standby(bool) = 0;
    CISPPDPDrv* PDPDrvGet() const { return hPDP; }

  protected:
    using CISPDriver::CISPDriver;

    CISPPDPDrv* hPDP = nullptr;
    CIspHWRegConfig* pReadCfg = nullptr;
};
