/*
 * Holds one state for each section and one for each bank, in arrays sized by the counts it is
 * given, and prints them.
 */
#include "neural/nexoEngine/common/CNexoHWState.h"

CNexoHWState::CNexoHWState(const char* name, CObject* parent, std::uint32_t nbrOfBanksIn,
                           std::uint32_t nbrOfSectionsIn)
    : CObject(name, parent), banks_(nbrOfBanksIn), sections_(nbrOfSectionsIn) {
    PELLUM_CHECK(PRE, nbrOfBanksIn);
    PELLUM_CHECK(PRE, nbrOfSectionsIn);
    sectionState = neural::make_array<State>("__null != sectionState", sections_);
    bankState = neural::make_array<State>("__null != bankState", std::size_t{sections_} * banks_);
}

int CNexoHWState::Info() const {
    const PellumPrinter print = Outputter();
    int result = CObject::Info();
    for (std::uint32_t section = 0; section < sections_; ++section)
        print("sectionState[%d] = %d\n", section, sectionState[section].state);
    // One index runs through the banks of all sections: with 4 banks to a section, entry 6 is bank
    // 2 of section 1.
    for (std::uint32_t i = 0; i < sections_ * banks_; ++i)
        result = print("bankState[%d][%d] = %d\n", i / banks_, i % banks_, bankState[i].state);
    return result;
}
