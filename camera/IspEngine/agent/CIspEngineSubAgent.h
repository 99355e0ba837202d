#pragma once
// What the two workers of the agent share: a task, and one input and one output for each channel.

#include "camera/IspEngine/common/refusal.h"
#include "camera/bases/post.h"
#include "camera/common/SysUtil.h"
#include "pellum/filters/CMultiFilter.h"

class CIspEngineSubAgent : public CMultiFilter {
  public:
    static double Milliseconds(std::uint64_t timeCodes) {
        return static_cast<double>(timeCodes) / ISP_TIME_CODES_PER_MS;
    }
    static constexpr std::size_t stackSize = 16 << 10;

  protected:
    CIspEngineSubAgent(const char* name, CObject* parent, int priority, std::size_t channels)
        : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {}

    /// The last step of a constructor.
    void SpawnTask() {
        Spawn(stackSize, 0, nullptr, true);
        Setup();
        ISP_LOG(50, "%s: Created! (%p)", NameGet(), static_cast<void*>(this));
    }
    /// Without an output, or with a full one, the buffers go back to the host by their release.
    void PassOn(std::size_t pin, std::initializer_list<CBuffer*> buffers) {
        if (!camera::post_buffers(outputPipe_[pin], deliveredMessages_, buffers))
            PELLUM_WARNING(debugLevel_, "%s: Output pipe full", NameGet());
    }
};
