#pragma once
// Which sections work, which of their banks hold a request's registers, and which have power.

#include "arch/tag.h"
#include "camera/common/HeapArray.h"
#include "camera/common/PooledMutex.h"
#include "pellum/objects/CObject.h"

class CIspHWState : public CObject {
  public:
    CIspHWState(const char* name, CObject* parent, unsigned int nbrOfSectionsIn,
                unsigned int nbrOfBanksIn);

    virtual void PowerOnSection(std::uint8_t sectionId);
    /// Switches the domain off if none of its sections is in use, and then answers them.
    virtual const std::uint32_t* PowerOffOneDomain(std::uint8_t domain, std::uint32_t& count);

    // The caller holds `mutex`.
    bool CheckSectionIdle(unsigned int sectionId) const { return !Section(sectionId).state.taken; }
    bool CheckSectionBankAvalible(unsigned int sectionId, unsigned int bankId) const {
        return !Bank(sectionId, bankId).taken;
    }
    bool IsSectionBankOf(unsigned int sectionId, unsigned int bankId, int user) const {
        return Bank(sectionId, bankId).taken && Bank(sectionId, bankId).owner == user;
    }
    bool IsSectionPowerOn(unsigned int sectionId) const { return !Section(sectionId).poweredOff; }
    bool IsSectionReadyToPowerOn(unsigned int sectionId) const;
    void TakeSection(unsigned int sectionId, int user);
    void ReturnSection(unsigned int sectionId);
    /// Also gives the section power.
    void TakeSectionBank(unsigned int sectionId, unsigned int bankId, int user);
    void ReturnSectionBank(unsigned int sectionId, unsigned int bankId);

    using CObject::Info;
    int Info() const override;

    const unsigned int nbrOfSections;
    const unsigned int nbrOfBanks;
    const PooledMutex mutex;

  protected:
    struct Claim {
        bool taken = false;
        int owner = arch::tag("UNKN"); ///< "UNKN" while it is free
    };
    struct SectionState {
        Claim state;
        bool poweredOff = false;
    };
    SectionState& Section(unsigned int sectionId) const;
    Claim& Bank(unsigned int sectionId, unsigned int bankId) const;

  private:
    const HeapArray<SectionState> sectionState;
    const HeapArray<Claim> bankState;
};
