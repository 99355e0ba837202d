#pragma once
// Depth from the two rear cameras: the engine compares the tele camera's picture with the wide
// one's. The frame that comes first waits for its partner, which has the same tag. What the engine
// says of single matches tells whether the cameras have drifted against each other; the capture
// filter then aligns the next frames.

#include "camera/drivers/PDE/CPDEDrv.h"
#include "camera/drivers/PDE/GMS/PairCorrection.h"
#include "camera/filters/PDE/DepthFlow.h"

class CPDEProc;

class RearPairFlow final : public DepthFlow {
  public:
    explicit RearPairFlow(CPDEProc& filter) : filter_(filter) {}

    bool HandleFrame(eCPDEUseCase useCase) override;
    After HandlePassDone(eCPDEUseCase useCase) override;
    void HandleResults(std::span<const std::byte> data) override;
    void Reset() override { correction_ = {}; }

  private:
    struct Pair {
        const DepthFrame &wide, &tele;
    };

    bool SDoFHandleFrameWide(DepthFrame& in);
    bool SDoFHandleFrameTele(DepthFrame& in);
    void SDoFCheckAndUseOutOfBoundMetaData(DepthFrame& in, bool ownMeta);
    bool Refuse(const DepthFrame& in) const;

    bool SDoFProduceTeleWideDepth(const Pair& pair);
    bool SDoFReconfigurePDE();
    struct MapOutput {
        ePDEWMACh channel;
        DepthOutputs::Slot slot;
    };
    bool BindMaps(std::initializer_list<MapOutput> maps);
    bool Bind(const Pair& pair);
    bool BindMatches();
    bool SDoFHandleFramesSIP0Done();

    void SdoFUpdateGMSData();
    void SDoFGMSLoopFitLine();
    void DumpText(const Pair& pair) const;
    void DumpResults(std::uint32_t tag) const;

    CPDEProc& filter_;
    GMSLineFitting fitting_;
    PairCorrection correction_;
    CPDEDrv::Size size_ = {};       ///< of the maps that the engine's registers are for
    std::size_t gmsPointCount_ = 0; ///< of the pair in the engine
    eCPDERegsType pass_ =
        PDE_REGS_REAR; ///< that the engine is at; the host can forget its registers
    std::uint64_t frameStartTime_ = 0;
};
