/*
 * Keeps the books on who uses each section and each of its banks, and whether a section has power.
 * A section and its banks are claimed separately: taking a bank powers the section if needed, and
 * a section can be taken only while it has power. Claims carry the user's number, and giving one
 * back restores the free default. Failed checks stop the firmware, so callers test availability
 * first, under the same hold of the mutex as the claim.
 */
#include "camera/IspEngine/common/CIspHWState.h"

// The arrays are sized from the two count members, which are declared before them and so are
// already set.
CIspHWState::CIspHWState(const char* name, CObject* parent, unsigned int nbrOfSectionsIn,
                         unsigned int nbrOfBanksIn)
    : CObject(name, parent), nbrOfSections(nbrOfSectionsIn), nbrOfBanks(nbrOfBanksIn),
      sectionState(nbrOfSections, "NULL != sectionState"),
      bankState(nbrOfSections * nbrOfBanks, "NULL != bankState") {
    PELLUM_CHECK(ASSERT, nbrOfBanksIn);
    PELLUM_CHECK(ASSERT, nbrOfSectionsIn);
}

void CIspHWState::PowerOnSection(std::uint8_t) {
    // Nothing in this class sets poweredOff, so only a subclass that switches sections off needs
    // to override this and PowerOffOneDomain().
    PELLUM_CHECK_TEXT(ASSERT, "powerOnSectionSupported == 1", false);
}

const std::uint32_t* CIspHWState::PowerOffOneDomain(std::uint8_t, std::uint32_t&) {
    PELLUM_CHECK_TEXT(ASSERT, "powerOffSectionSupported == 1", false);
}

CIspHWState::SectionState& CIspHWState::Section(unsigned int sectionId) const {
    PELLUM_CHECK(ASSERT, sectionId < nbrOfSections);
    return sectionState[sectionId];
}

CIspHWState::Claim& CIspHWState::Bank(unsigned int sectionId, unsigned int bankId) const {
    PELLUM_CHECK(ASSERT, sectionId < nbrOfSections);
    PELLUM_CHECK(ASSERT, bankId < nbrOfBanks);
    // The banks of one section lie side by side: with two banks, bank 1 of section 3 is entry 3 *
    // 2 + 1 = 7.
    return bankState[sectionId * nbrOfBanks + bankId];
}

bool CIspHWState::IsSectionReadyToPowerOn(unsigned int sectionId) const {
    // One claimed bank is enough to refuse, even while the section itself is idle.
    for (unsigned int bankId = 0; bankId < nbrOfBanks; ++bankId)
        if (!CheckSectionBankAvalible(sectionId, bankId)) return false;
    return CheckSectionIdle(sectionId);
}

void CIspHWState::TakeSection(unsigned int sectionId, int user) {
    PELLUM_CHECK(ASSERT, CheckSectionIdle(sectionId));
    PELLUM_CHECK(ASSERT, IsSectionPowerOn(sectionId));
    Section(sectionId).state = {true, user};
}

void CIspHWState::ReturnSection(unsigned int sectionId) {
    PELLUM_CHECK(ASSERT, IsSectionPowerOn(sectionId));
    // An empty claim also sets the owner back to "UNKN".
    Section(sectionId).state = {};
}

void CIspHWState::TakeSectionBank(unsigned int sectionId, unsigned int bankId, int user) {
    PELLUM_CHECK(ASSERT, CheckSectionBankAvalible(sectionId, bankId));
    // Power comes before the claim, because ReturnSectionBank() insists on a powered section.
    if (!IsSectionPowerOn(sectionId)) PowerOnSection(static_cast<std::uint8_t>(sectionId));
    Bank(sectionId, bankId) = {true, user};
}

void CIspHWState::ReturnSectionBank(unsigned int sectionId, unsigned int bankId) {
    PELLUM_CHECK(ASSERT, IsSectionPowerOn(sectionId));
    Bank(sectionId, bankId) = {};
}

int CIspHWState::Info() const {
    int rc = CObject::Info();
    for (unsigned int id = 0; id < nbrOfSections; ++id) {
        Outputter()("sectionState[%d] = %d\n", id, Section(id).state.taken);
        Outputter()("sectionPowerState[%d] = %d\n", id, Section(id).poweredOff);
        for (unsigned int bankId = 0; bankId < nbrOfBanks; ++bankId)
            rc = Outputter()("bankState[%d][%d] = %d\n", id, bankId, Bank(id, bankId).taken);
    }
    return rc;
}
