#pragma once

#include "encoder/control/CMIRELFilterBase.h"
#include "encoder/ratecontrol/rate_control.h"

#include <cstdint>

/// A session's rate control on a task of its own, for callers that want to go on meanwhile. The
/// codecs' controllers need its answers at once and call it directly; the two ways must not
/// overlap.
class CRateControlTask final : public CMIRELFilterBase {
  public:
    /// Commands, each with its arguments.
    enum Command : std::uint32_t { init = 1, chooseQp = 2, accumulate = 3, updateBits = 4 };
    struct Init {
        const sCRCInitParams* params; ///< too large for a message: the sender waits
        MirelStatus status;           ///< the answer
    };
    struct ChooseQp {
        QpRequest request;
        std::uint32_t qp; ///< the answer
    };
    struct Accumulate {
        SliceType sliceType;
        std::uint32_t encodeOrder;
        std::uint32_t displayOrder;
        sCRCStatPerFrame statistics;
    };
    struct UpdateBits {
        std::uint32_t encodeOrder;
        sCRCStatPerFrame statistics;
        CRateControl::Engine engine;
        std::uint32_t pass;
    };

    CRateControlTask(const char* name, CObject* parent, int priority, CRateControl& rateControl);

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;

  private:
    CRateControl& rateControl;
};
