#pragma once
// A state for each section of the hardware and for each of its banks. This generation's stay
// unknown.

#include "arch/tag.h"
#include "neural/common/misc/resources.h"
#include "pellum/objects/CObject.h"

class CNexoHWState final : public CObject {
  public:
    CNexoHWState(const char* name, CObject* parent, std::uint32_t nbrOfBanksIn,
                 std::uint32_t nbrOfSectionsIn);

    using CObject::Info;
    int Info() const override;

  private:
    struct State {
        std::uint32_t state = 0;
        std::uint32_t code = arch::tag("UNKN");
    };

    const std::uint32_t banks_, sections_;
    std::unique_ptr<State[]> sectionState;
    std::unique_ptr<State[]> bankState; ///< section by section
    neural::Mutex mutex_;
};
