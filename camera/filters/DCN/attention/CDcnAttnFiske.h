#pragma once
// Tells whether somebody looks at the device: for each infrared frame, by the face that the
// detector has chosen, two networks find closed eyes and landmarks. Without a face a third one may
// look whether something covers the camera. Frames of depths tell how far away the face is.
//
// Every infrared frame gets an answer, and exposure hears of it. Where networks haven't run, the
// face alone counts.

#include "camera/filters/DCN/CDcnProcFiske.h"

#include <memory>

class KvzAttnAlgoContainer;
struct sCIspFwDetectorADResults;

class CDcnAttnFiske final : public CDcnProcFiske {
  public:
    static constexpr std::size_t kKVZChlNumber = 3; ///< the only channel with frames

    CDcnAttnFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                  std::size_t channels);
    ~CDcnAttnFiske() override;

    void ChannelStarted(std::size_t ch) override;
    void ChannelStopped(std::size_t ch) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;

  private:
    struct ControlBlock;
    struct Resource;
    struct Context;

    // --- CDcnAttnFiske.cpp ---
    int Enable();
    void Release();
    KvzAttnAlgoContainer& Detectors(); ///< set up at their first use
    FrameContext& ctxs(std::uint32_t index) override;
    void FrameLost(std::uint32_t ctxIdx) override;

    // --- frame.cpp ---
    bool SkipsAttention(const DcnFrame& frame) const;
    bool LooksForObstruction(const Context& ctx) const;
    void TakeDepth(const DcnFrame& frame);
    void Judge(DcnFrame&& frame);
    void AdFrameProcessor(std::uint32_t ctxIdx);
    void OdFrameProcessor(std::uint32_t ctxIdx);

    // --- preparation.cpp ---
    bool PreProcessor(Context& ctx);
    bool OdPreProcessor(Context& ctx);

    // --- results.cpp ---
    int PostProcessor(std::uint32_t ctxIdx) override;
    int AdPostProcessor(Context& ctx);
    void ResultsReplace(sCIspFwDetectorADResults& results) const;
    void TimesPrint() const;
    int OdPostProcessor(Context& ctx);
    void JudgeByFace(const DcnFrame& frame, std::uint64_t& status);
    void FrameDone(const DcnFrame& frame, const Context* ctx, std::uint64_t status);
    void ContextDone(std::uint32_t ctxIdx, std::uint64_t status);
    void Report(const Context& ctx, const sCIspFwDetectorADResults& results) const;

    // --- properties.cpp ---
    void CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id,
                          std::uint32_t value) override;
    void CmdPropertyRead(const camera::ChannelHead&, std::uint32_t, std::uint32_t&) override {}
    void SetUp(std::uint32_t switches);
    void InputSourceSet(std::uint32_t source);
    void DummyLoad();
    void CropsTest();
    void ShowMemory() const;

    const std::unique_ptr<ControlBlock> pCb;
    const std::unique_ptr<Resource> pRes;
};
