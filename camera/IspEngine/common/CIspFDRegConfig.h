#pragma once
// An image of the face detector's registers: in memory, or one of the hardware's two banks.

#include "pellum/objects/CObject.h"

#include <array>

class CIspFDRegConfig : public CObject {
  public:
    /// Its sections. Only the first two have registers.
    enum : unsigned int { QHFD_CORE = 0, QHFD_PRE = 1, QHFD_MAX_ITEM = 4 };

    CIspFDRegConfig(const char* name, CObject* parent, unsigned int bankIdIn, bool isHwMappedIn)
        : CObject(name, parent), isHwMapped(isHwMappedIn), bankId(bankIdIn) {}

    /// The pre-processing registers have no bank, and are written only when a job starts.
    virtual void CopySectionFrom(CIspFDRegConfig* Src, unsigned int sectionId, bool, bool,
                                 bool preProcessing) = 0;
    virtual void ResetSection(unsigned int sectionId) = 0;
    virtual void WritePipeSelToHW(unsigned int /*sectionId*/, unsigned int /*bankId*/) {}
    virtual void DumpSectionRegister(unsigned int /*sectionId*/) {}
    virtual bool CmpSectionFrom(CIspFDRegConfig*, unsigned int /*sectionId*/, bool) {
        return false;
    }

    const bool isHwMapped;
    const unsigned int bankId;

    static inline std::array<CIspFDRegConfig*, 2> pHWBank = {};
    static inline CIspFDRegConfig* pDefaultHWRegValue = nullptr;
};
