#pragma once
// Local tone mapping from the pipeline's own thumbnails and histograms (HITH), which algorithm
// control sends after each job. The tables go back to it through the frame history.

#include "camera/bases/HeldBuffer.h"
#include "camera/drivers/Algorithm/LTM/LTM51/types.h"
#include "camera/filters/Algorithm/3A/CLTM.h"

struct sFrameExtraInfo;

class CLTMFiske final : public CLTM {
  public:
    CLTMFiske(const char* name, CObject* parent, int priority);

    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    void Started() override {
        hasTables_ = false;
        CLTM::Started();
    }

  private:
    /// Fills the two histograms, and answers the thumbnail. Null: the buffer hasn't all of them.
    ltm::Thumbnail Normalise(const HeldBuffer& statistics);
    void Post(const HeldBuffer& tables, const sFrameExtraInfo& info);

    ltm::PerBlock<ltm::Bins> localHist = {};
    ltm::GlobalHistograms globalHist = {};
    bool hasTables_ = false; ///< in this run
};
