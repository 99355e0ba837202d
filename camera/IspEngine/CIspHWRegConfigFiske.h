#pragma once
// An image of the ISP's registers, section by section: in memory, or one of the hardware's banks.

#include "pellum/objects/CObject.h"

#include <array>

class CIspHWRegConfig : public CObject {
  public:
    CIspHWRegConfig(const char* name, CObject* parent, unsigned int bankId, bool isHwMapped)
        : CObject(name, parent), bankId_(bankId), isHwMapped_(isHwMapped) {}

    virtual void CopySectionFrom(CIspHWRegConfig* source, unsigned int sectionId, bool lastTable,
                                 bool includeResultTables, bool noVersionCheck) = 0;

    static inline std::array<CIspHWRegConfig*, 2> pHWBank = {};

  protected:
    const unsigned int bankId_;
    const bool isHwMapped_;
};

inline constexpr unsigned int ISPHWFISKESectionId_MaxNbr = 42;

class CIspHWRegConfigFiske : public CIspHWRegConfig {
  public:
    /// Images can be built between these two.
    static void Init(unsigned int depthTablePool, unsigned int depthRegPool);
    static void Destroy();

    using CIspHWRegConfig::CIspHWRegConfig;
    void CopySectionFrom(CIspHWRegConfig* source, unsigned int sectionId, bool lastTable,
                         bool includeResultTables, bool noVersionCheck) override;

  protected:
    /// Changes with a section's content, and is copied with it.
    std::array<std::uint32_t, ISPHWFISKESectionId_MaxNbr> version_ = {};
};
