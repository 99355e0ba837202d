#pragma once
// A group of the ISP's blocks as the controller sees it. What it is told goes to algorithm control.

#include "camera/common/HeapArray.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"

enum eAlgoControlMapping : std::uint32_t {
    ALGOCONTROL_MAPPING_FILTER_PER_CHANNEL = 0,
    ALGOCONTROL_MAPPING_ONE_FILTER = 1,
};

class CAlgoControlProcBase : public CObject {
  public:
    CAlgoControlProcBase(const char* name, CObject* parent, std::size_t chTot,
                         eAlgoControlMapping mapping)
        : CObject(name, parent), handles_(chTot, "handles != 0"), chTot_(chTot), mapping_(mapping) {
    }

    void InitHandle(std::size_t ch, CAlgoControl* primary, CAlgoControl* secondary) {
        PELLUM_CHECK(PRE, ch < chTot_);
        handles_[ch] = {primary, secondary};
    }

    int PropertyWrite(std::size_t ch, std::uint32_t id, std::uint32_t value) {
        return Forward(&CAlgoControl::PropertyWrite, ch, id, value);
    }
    int PropertyRead(std::size_t ch, std::uint32_t id, std::uint32_t* value) {
        return MapChannel(ch).handles[0] != nullptr
                   ? Ask(&CAlgoControl::PropertyRead, ch, id, value)
                   : -1;
    }

  protected:
    struct Mapped {
        const std::array<CAlgoControl*, 2>& handles;
        std::size_t channel; ///< theirs
    };
    Mapped MapChannel(std::size_t ch) const {
        PELLUM_CHECK_TEXT(PRE, "ch < chTot", ch < chTot_);
        const bool shared = mapping_ != ALGOCONTROL_MAPPING_FILTER_PER_CHANNEL;
        return {handles_[shared ? 0 : ch], shared ? ch : 0};
    }
    /// Only the primary filter answers.
    template <typename Method, typename... Arguments>
    int Ask(Method method, std::size_t ch, const Arguments&... arguments) {
        const auto [handles, channel] = MapChannel(ch);
        return handles[0] != nullptr ? (handles[0]->*method)(channel, arguments...) : 0;
    }
    /// Calls a method of the channel's filters; their results are ORed.
    template <typename Method, typename... Arguments>
    int Forward(Method method, std::size_t ch, const Arguments&... arguments) {
        const auto [handles, channel] = MapChannel(ch);
        int rc = 0;
        for (CAlgoControl* const filter : handles)
            if (filter != nullptr) rc |= (filter->*method)(channel, arguments...);
        return rc;
    }

  private:
    HeapArray<std::array<CAlgoControl*, 2>> handles_;
    const std::size_t chTot_;
    const eAlgoControlMapping mapping_;
};
