#pragma once
// The engine switches one of this generation's power domains: the back end's.

#include "camera/IspEngine/common/CIspHWState.h"

class CIspHWStateFiske final : public CIspHWState {
  public:
    static constexpr std::uint8_t backEndDomain = 1;

    using CIspHWState::CIspHWState;
    /// Leaves the domain on, which is how the next engine expects to find it.
    ~CIspHWStateFiske() override;

    void PowerOnSection(std::uint8_t sectionIdIn) override;
    const std::uint32_t* PowerOffOneDomain(std::uint8_t domain, std::uint32_t& count) override;

  private:
    bool IsBackEndOn() const;
    void SwitchBackEnd(bool on);

    // Time codes, for a debugger.
    std::uint64_t poweredOnAt_ = 0, poweredOffAt_ = 0;
};
