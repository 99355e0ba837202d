#pragma once
// One way to measure depth. The filter calls it on its own task, for one frame at a time, whose
// buffers are in `useCaseIn` and `useCaseOut` then.

#include "camera/filters/PDE/DepthFrame.h"

#include <span>

class DepthFlow {
  public:
    enum class After {
        finished,       ///< the buffers go
        next_pass,      ///< it has started another for the same frame
        awaits_partner, ///< its results stay until the other camera's frame has come
    };

    virtual ~DepthFlow() = default;

    /// Starts a pass for the frame, or keeps it. False: that was all.
    virtual bool HandleFrame(eCPDEUseCase useCase) = 0;
    /// The pass that it has started has ended.
    virtual After HandlePassDone(eCPDEUseCase useCase) = 0;
    /// What it has sent itself over a pipe.
    virtual void HandleResults(std::span<const std::byte> /*data*/) {}
    /// Nothing streams any more.
    virtual void Reset() {}
};
