#pragma once
// Companion channels alternate between two contexts from one job to the next. Which one is due is
// known only when the request gets its bank, so their control words wait in a list of their own.

#include "camera/IspEngine/driver/CISPRegAction.h"

class CISPRegActionFiske final : public CISPRegAction {
  public:
    static constexpr std::size_t maxCmpnActionListDepth = 12;
    /// For each companion block its offset and its next context: six that read, six that write.
    using Contexts = std::array<_sRegActionPair, maxCmpnActionListDepth>;
    // clang-format off
    static constexpr Contexts firstContexts = {{
        {0x7C174, 0}, {0x7C1B4, 0}, {0x7C1F0, 0}, {0x7C22C, 0}, {0x7C268, 0}, {0x7C3E4, 0},
        {0x7C4C8, 0}, {0x7C604, 0}, {0x7C648, 0}, {0x7C684, 0}, {0x7C6C0, 0}, {0x7C6FC, 0}}};
    // clang-format on

    using CISPRegAction::CISPRegAction;

    void AddCmpnAction(std::uint32_t offset, std::uint32_t value);
    /// Writes the waiting words with their contexts, flips those, and empties the list.
    void TakeCmpnAction(CIspHWRegConfig* config, _sRegActionPair* contexts);

  private:
    isp::List<_sRegActionPair, maxCmpnActionListDepth> pCmpnActionList;
};
