#pragma once
// A small job that brings its own program for the register DMA in place of a register image. This
// is what the engine needs of one.

#include "camera/IspEngine/Fiske/CIspHWRegConfigFiske.h"
#include "camera/IspEngine/common/requests.h"

class CIspOperationFiske : public CIspHWRegConfigFiske {
  public:
    /// Null for a plain image.
    static CIspOperationFiske* From(CIspHWRegConfig* pConfig) {
        auto* const image = static_cast<CIspHWRegConfigFiske*>(pConfig);
        return image->noRegBuffer ? static_cast<CIspOperationFiske*>(image) : nullptr;
    }

    /// On the server's task, once the bank is the operation's.
    virtual void WriteRegisterFromPIO(unsigned int bankId) = 0;

    sIspPipe pipe = {eDataSource{0xFF}};

  protected:
    CIspOperationFiske(const char* name, CObject* parent)
        : CIspHWRegConfigFiske(name, parent, 0, false, true) {}
};
