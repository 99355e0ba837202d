#pragma once
// The three nodes of one channel, with their states, and where their networks' buffers lie. For the
// filter's task.

#include "camera/filters/AICam/nodes/nodes.h"
#include "camera/filters/AICam/wire.h"

/// Where a network's outputs lie.
struct sCIspSymbolBuffer {
    struct Symbol {
        std::uint32_t size, offset;
    };
    std::uint64_t base = 0;
    std::uint32_t totBytes = 0;
    std::span<const Symbol> symbols = {};
};

class AcV1AlgorithmContainer {
  public:
    explicit AcV1AlgorithmContainer(bool detectsAlways);
    ~AcV1AlgorithmContainer();
    AcV1AlgorithmContainer(const AcV1AlgorithmContainer&) = delete;
    AcV1AlgorithmContainer& operator=(const AcV1AlgorithmContainer&) = delete;

    // All answer what the node does, which is in the log.
    int StartDet();
    int StartTrk();
    int RestartTrk(); ///< it forgets all faces
    int StartAttr();
    int StopDet();
    int StopTrk();
    int StopAttr(); ///< for good

    void SetOffset(const sCIspSymbolBuffer& outputs);
    void AttrSetOffset(const sCIspSymbolBuffer& outputs);
    /// The size of its four batches.
    std::uint32_t AcTrkBufferSize() const;

    int PostProcess(const AcDetV1Control& control, AcV1Result& result,
                    const sCIspSymbolBuffer& outputs);
    int TrkGetDetScheduleInfo(AcTrkV1DetScheduleInfo& info);
    int TrkPreProcess(const AcTrkV1Control& control, const AcV1Result& result,
                      AcTrkV1NetInputCropControls& crops);
    /// No network has looked for the faces from this slot on: they stay where they are.
    void TrkKeepFrom(std::uint32_t slot);
    int TrkPostProcess(const AcTrkV1Control& control, AcV1Result& result);
    int AttrPreProcess(const AcAttrV1Control& control, const AcV1Result& result,
                       AcAttrV1NetInputCropControls& crops);
    int AttrPostProcess(const AcAttrV1Control& control, AcV1Result& result);

    int TrkSaveExtState(sCIspKestoDebugTrkExtState& to);
    /// From a host's file, so nothing in it counts before it is checked. -1: it can't be.
    int TrkRestoreExtState(const sCIspKestoDebugTrkExtState& from);

    AcAttrV1NetBufferPointers& AttrBufferPointers() { return attrBuffers; }
    AcTrkV1NetBufferPointers& TrkBufferPointers() { return trkBuffers; }
    const AcDetV1Params& DetParams() const { return detParams_; }
    const AcTrkV1NetBuffers& TrkNetBuffers() const { return trkNetBuffers_; }
    const AcAttrV1NetBuffers& AttrNetBuffers() const { return attrNetBuffers_; }

    const bool daOnly; ///< the tracker has the detector run on every frame
    int dbgLevel = 20;

  private:
    int Report(int status, const char* operation) const;
    static bool IsSound(const AcTrkV1NodeState& state, const AcTrkV1Params& params);

    AcDetV1Handle* detHandle_ = nullptr;
    AcDetV1NodeState detState_ = {};
    AcDetV1Params detParams_ = {};
    std::uint32_t detOutputOffsets[kAICamV1NumSym] = {};

    AcTrkV1Handle* trkHandle_ = nullptr;
    AcTrkV1NodeState trkState_ = {};
    AcTrkV1Params trkParams_ = {};
    AcTrkV1NetBuffers trkNetBuffers_ = {};
    AcTrkV1NetBufferPointers trkBuffers = {};

    AcAttrV1Handle* attrHandle_ = nullptr;
    AcAttrV1NodeState attrState_ = {};
    AcAttrV1Params attrParams_ = {};
    AcAttrV1NetBuffers attrNetBuffers_ = {};
    AcAttrV1NetBufferPointers attrBuffers = {};
};
