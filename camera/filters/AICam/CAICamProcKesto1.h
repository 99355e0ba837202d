#pragma once
// Finds faces in the pictures of up to four cameras, follows them and describes them. A frame goes
// through all of it at once, on the filter's task. Without the neural accelerator frames pass, and
// have no faces.

#include "camera/filters/AICam/CAICamProc.h"

#include <memory>

class CAICamProcKesto1 final : public CAICamProc {
  public:
    static constexpr std::size_t kAICamV1MaxChl = 4;

    CAICamProcKesto1(const char* name, CObject* parent, int priority, std::uint32_t word,
                     std::size_t channels);
    ~CAICamProcKesto1() override;

    /// What a channel's output buffers need.
    std::size_t MetaDataSize(std::size_t channel) const;

    void ChannelStarted(std::size_t channel) override;
    void ChannelStopped(std::size_t channel) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;

  private:
    /// A channel's switches, which the host's properties set, and its counts since the start.
    struct ControlBlock {
        std::uint64_t startTime = 0, lastFrameTime = 0;
        std::uint32_t framesIn = 0, framesAccepted = 0, lastFrameNumber = 0;
        std::uint32_t startCount = 0, scheduleCounter = 0;

        bool bypass = false;
        std::uint8_t unitTestInput = 0, testBitPerfect = 0;
        std::uint8_t offlineEvalMode = 0;  ///< pictures come from the host's files
        std::uint8_t loadExternalArgb = 0; ///< the network's input does
        std::uint8_t appendCornerFaces = 0;
        std::uint8_t enableTrk = 1;
        std::uint8_t enableDaOnly = 0; ///< 1: tracks are matched, but not followed
        bool restartTrk = false;       ///< before the next frame
        std::uint8_t enableAttr = 0;
        bool enableAttrOfflineTest = false; ///< the host's other switch for attributes has no say
        bool metaEnableDebug = false, metaEnableReplay = false;
        std::uint8_t skipTrkRestoreExtState = 0;
        std::uint8_t errorNotify = 0;
        bool privDebug = false;
        std::uint8_t saveIntermediateOutput = 0;
        std::uint32_t saveInputCount = 0;
        std::uint8_t frameDecimation = 0; ///< every so many frames one is dropped
        std::uint16_t attrMpEn = 0x3FF, trkMpEn = 0x1F;

        bool isTracking = false; ///< the tracker has seen the last frame to its end
    };
    struct Resource;

    // --- CAICamProcKesto1.cpp ---
    static void Trace(std::uint32_t event, std::uint32_t value = 0);
    int Enable();
    int Initialize();
    void StartNodes(std::size_t channel);
    void StopNodes(std::size_t channel);
    void ShowBuffers(std::size_t channel);
    void Release();

    // --- properties.cpp ---
    void CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id, std::uint32_t value);
    void BypassSet(ControlBlock& cb, bool on);
    void DrawingSet(ControlBlock& cb, std::uint32_t value);
    static void AttributesSet(ControlBlock& cb, std::uint32_t value);
    static void AttributesTestSet(ControlBlock& cb, std::uint32_t value);

    // --- frame.cpp ---
    bool IsWanted(ControlBlock& cb) const;
    void SetFrameInfo(const ControlBlock& cb, std::size_t channel);
    void FindFaces(ControlBlock& cb, std::size_t channel);
    bool Detect(ControlBlock& cb, std::size_t channel);
    void FrameDone(const ControlBlock& cb, std::size_t channel);

    // --- stages.cpp ---
    bool Track(ControlBlock& cb, std::size_t channel, bool runDet);
    bool Describe(ControlBlock& cb, std::size_t channel);

    // --- replay.cpp ---
    int ReplayLoad(std::size_t channel);
    int ReplayRestoreTracker(const ControlBlock& cb, std::size_t channel);
    void ReplaySave() const;
    void DumpPyramid(std::uint32_t frame) const;
    void DumpInput(ControlBlock& cb);
    void DumpOutputs(std::size_t channel) const;
    void DumpCrop(const ControlBlock& cb, std::uint32_t width, std::uint32_t height,
                  std::uint64_t address) const;
    void LoadExternalInput() const;
    void AppendCornerFaces() const;

    std::unique_ptr<Resource> pRes;
    ControlBlock pCBlks[kAICamV1MaxChl];
    const std::size_t numChls;
    bool inited = false; ///< the networks are loaded, though their link may have gone since
};
