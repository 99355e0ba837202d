#pragma once
// Depth from the projector's dots: the engine compares an infrared frame with a reference, which
// shows the dots on a wall.

#include "camera/drivers/PDE/CPDEDrv.h"
#include "camera/drivers/PDE/ProbingPatternDetection.h"
#include "camera/filters/PDE/DepthFlow.h"
#include "camera/filters/PDE/ProjectorSafety.h"
#include "camera/filters/PDE/ReferenceFrames.h"
#include "camera/filters/PDE/Workspace.h"
#include "camera/filters/PDE/patterns.h"

class CPDEProc;
struct sCIspMetaDataSharedDepth;

class ProjectorFlow final : public DepthFlow {
  public:
    explicit ProjectorFlow(CPDEProc& filter) : filter_(filter), safety_(filter) {}

    bool HandleFrame(eCPDEUseCase useCase) override;
    After HandlePassDone(eCPDEUseCase useCase) override;
    void Reset() override;
    /// Measures the dots of a frame whose turn comes later, for the lasers' sake. False: it has
    /// none, or they can't be measured.
    bool WatchEarly(const DepthFrame& frame);

    ReferenceFrames references;

    /// Where the dots of code words are, in a file of the host's who keeps it there. False: it is
    /// wrong, and nobody looks for them.
    bool SpotsSet(std::span<const std::byte> file);

  private:
    using Reference = ReferenceFrames::Reference;
    /// What a set of registers depends on, beside the calibration.
    struct Setup {
        std::uint32_t type = 0;
        std::uint8_t pixelFormat = 0, packType = 0;
        std::size_t stride = 0;
        bool halfFloat = false;
        bool operator==(const Setup&) const = default;
    };

    /// Where a frame comes from, as the host's block says.
    enum Origin : std::uint32_t { live = 0, reprocessed = 1, replayed = 2 };

    static std::uint32_t OriginOf(const DepthFrame& frame);
    bool Measure(eCPDEUseCase useCase);
    bool HandleReprocessFrame(eCPDEUseCase useCase);
    bool IsForRecognition(const sMetaData& meta) const;
    bool IsProbing() const;
    void Dump(const DepthFrame& in) const;

    void GetRFCIdx(eCIspProjectorSubMode mode, float temperature);
    int IndexGet() const { return reference_ != nullptr ? reference_->index : -1; }
    bool SetSmartRef(const Reference& reference);

    bool ReconfigurePDE(eCPDEUseCase useCase, const DepthRequest& request);
    bool Watch(eCPDEUseCase useCase);
    bool Start(eCPDEUseCase useCase);
    void BindForCalibration(const DepthOutputs& out);
    bool BindFrame(const DepthFrame& in);

    sCIspMetaDataSharedDepth* ReportOf(eCPDEUseCase useCase) const;
    void ReportPartly(eCPDEUseCase useCase) const;
    void ReportWhole(eCPDEUseCase useCase, std::uint32_t matches, bool safe);
    void ReportSource(sCIspMetaDataSharedDepth& report) const;
    PPDImage MapOf(const DepthOutputs& out, DepthOutputs::Slot slot,
                   const Workspace::Plane& plane) const;
    int PPDRun(eCPDEUseCase useCase);
    void SendToFD(eCPDEUseCase useCase);
    void SendToSink(eCPDEUseCase useCase);

    CPDEProc& filter_;
    ProjectorSafety safety_;
    ProbingPatternDetection ppdAlgo_;
    bool hasSpots_ = false;

    const Reference* reference_ = nullptr; ///< for the last frame
    eCIspProjectorSubMode currSubMode_ = CISP_PROJECTOR_SUBMODE_NONE;
    std::uint32_t currCodeWord_ = 0;
    std::uint64_t frameStartTime_ = 0;
    Setup setup_;              ///< of the registers that are in the engine,
    DepthRequest setupOutput_; ///< and what they make
    bool repeats_ = false;     ///< the pass measures an earlier picture, for the calibration alone
    std::uint32_t reprocessMode_ = live;
    bool calibrates_ = false; ///< the pass writes what the host needs to mend the calibration
    bool watches_ = false;    ///< the pass makes no map: it only tells whether something is close
};
