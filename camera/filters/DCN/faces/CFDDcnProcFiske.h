#pragma once
// Finds the faces in the infrared camera's frames, with a network of the neural accelerator, and
// writes them for the host. Frames go on to the filter that judges attention; frames of depths just
// pass. Without an accelerator infrared frames end here, and their sections say that nobody has
// looked.

#include "camera/filters/DCN/CDcnProcFiske.h"
#include "camera/filters/DCN/faces/FrameLog.h"
#include "camera/records/host/sections_faces.h"
#include "camera/wire/detection_commands.h"

#include <memory>

class CFDDcnProcFiske final : public CDcnProcFiske {
  public:
    static constexpr std::size_t kKVZChlNumber = 3; ///< the only channel with frames
    static constexpr std::uint32_t kFDQueueSize = 8;

    CFDDcnProcFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                    std::size_t channels);
    ~CFDDcnProcFiske() override;

    void ChannelStarted(std::size_t ch) override;
    void ChannelStopped(std::size_t ch) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    using CObject::Info;
    int Info() const override;

  private:
    struct ControlBlock;
    struct Resource;

    // --- CFDDcnProcFiske.cpp ---
    int Enable();
    void Release();
    FrameContext& ctxs(std::uint32_t index) override;
    void FrameLost(std::uint32_t ctxIdx) override;
    void Finish(std::uint32_t ctxIdx);

    // --- frame.cpp. A host may take its section away at any time, so it is looked up once ---
    bool IsSound(const DcnFrame& frame, bool isDepth);
    void Prepare(const DcnFrame& frame, sCIspMetaDataSharedFD& fd);
    void PassDepth(const DcnFrame& frame, sCIspMetaDataSharedFD& fd);
    void Detect(DcnFrame&& frame, FrameLog::Entry& log);
    bool FillInput(const DcnFrame& frame, std::uint64_t input) const;
    int PostProcessor(std::uint32_t ctxIdx) override;
    bool Judge(FrameContext& ctx, sCIspMetaDataSharedFD& fd);
    void CFDDcnMetaWrite(const HostBlock& host, const sCIspFwDetectorFDResults& results,
                         std::uint64_t status) const;
    void FrameOutput(const DcnFrame& frame, std::size_t pin);
    void Report(const FrameContext& ctx, const sCIspFwDetectorFDResults& results,
                const sCIspMetaDataSharedFD& fd) const;

    // --- properties.cpp ---
    void CmdSetOnlineCustomization(const camera::NowHead&, const FwDetectorOcStorage& storage);
    void CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id,
                          std::uint32_t value) override;
    void CmdPropertyRead(const camera::ChannelHead&, std::uint32_t, std::uint32_t&) override {}
    void SetUp(std::uint32_t switches);
    void SetSingleFrameMode(bool on);
    void InputSourceSet(std::uint32_t source);
    void InputTypeSet(std::uint32_t type);
    void FovSet(std::uint32_t circle);
    void FlowSet(std::uint32_t flow);
    void FakeBoxSet(std::uint32_t box);
    void NetworkOutputTest();
    void DummyLoad();
    void LevelSet(std::uint32_t value);

    // --- self_tests.cpp ---
    void ShowSizes() const;
    void ShowMemory() const;
    int testPostProcessing(std::uint32_t passes) const;
    void VerifyNetwork() const;
    void testIpcAllocate();
    void CompareWithReference(const void* output) const;

    const std::unique_ptr<ControlBlock> pCb;
    const std::unique_ptr<Resource> pRes;
};
