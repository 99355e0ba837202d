#pragma once
// Depth from the two front cameras, where the projector's dots drown in sunlight. The infrared
// frame has been measured by its dots when the colour frame comes, and waits. The engine first
// brings the colour picture into the form in which it compares pictures, then it compares the
// infrared one with that.

#include "camera/drivers/PDE/CPDEDrv.h"
#include "camera/filters/PDE/DepthFlow.h"

class CPDEProc;

class FrontPairFlow final : public DepthFlow {
  public:
    explicit FrontPairFlow(CPDEProc& filter) : filter_(filter) {}

    /// Only colour frames come here.
    bool HandleFrame(eCPDEUseCase useCase) override;
    After HandlePassDone(eCPDEUseCase useCase) override;

  private:
    bool FronStereoReconfigurePDE(eCPDERegsType type);
    bool BindPicture(ePDERMACh channel, const CBuffer& image);
    After FrontStereoHandleFrameFistPassDone();
    After FrontStereoHandleFrameSecondPassDone();
    void FrontStereoHandleFrameDoneMetaData(std::uint32_t matches) const;
    bool FrontStereoFuseDXBuffers();

    CPDEProc& filter_;
    bool compares_ = false;   ///< the second pass is under way,
    bool calibrates_ = false; ///< and writes what the host needs to mend the calibration
    std::uint64_t frameStartTime_ = 0;
};
