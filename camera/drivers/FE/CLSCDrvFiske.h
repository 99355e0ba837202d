#pragma once

#include "camera/drivers/FE/CLSCDrv.h"
#include "camera/drivers/FE/FieldBlock.h"

class CLSCDrvFiske final : public CLSCDrv {
  public:
    CLSCDrvFiske(const char* name, CObject* parent, void* bank0, void* bank1, void* dmaBank0,
                 void* dmaBank1);

    void Enable(bool on) override; ///< off stops the table's DMA too
    void ConfigFirstPix(eFEFirstPixelType type) override;
    void RegionSet(unsigned short startX, unsigned short startY, unsigned short endX,
                   unsigned short endY) override;
    void RegionGet(sBTRect* rect) override;
    void GridIntervalSet(unsigned short x, unsigned short y, unsigned int) override;
    void GridAccessSet(unsigned short, unsigned short) override; ///< not in this generation
    void GridOffsetSet(unsigned int x, unsigned int y) override;
    void GridSpacingSet(unsigned short x, unsigned short y) override;
    void LSCTableSet(void* table, unsigned int stride) override; ///< null: nothing is fetched
    void ConfigPixelFormat(eDMAPixelFormat format, eFEPixelPackType pack) override;
    void RegisterBankSelect(eRegisterBankSelection bank) override;
    void LSCDMASizeConfig() override;

  private:
    fe::FieldBlock Registers() const { return fe::FieldBlock(baseAddr_); }
};
