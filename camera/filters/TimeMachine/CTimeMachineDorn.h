#pragma once
// The time machine that the image flow builds. Frames of several cameras that were exposed together
// have one sync tag. Each waits here for the others, and the group is then filed, and previewed or
// captured, as one. The headings below name the files that have the bodies.

#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/records/host/metadata.h"

class CTimeMachineDorn final : public CTimeMachine {
  public:
    /// A bit of a snapshot's channel word: several cameras, with their mask in the bits from 16 on.
    static constexpr u32 multiCameraFlag = 1u << 31;

    /// One frame of each channel may wait, whatever `syncDepth` has room for.
    CTimeMachineDorn(const char* name, CObject* parent, int priority, std::size_t depthMax,
                     std::size_t syncDepth);
    ~CTimeMachineDorn() override;

    void ChannelStarted(std::size_t channel) override;
    void ChannelStopped(std::size_t channel) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    void ParamReset(std::size_t channel) override;
    using CObject::Info;
    int Info() const override;

  private:
    static constexpr std::size_t noMaster = 0xFF;

    struct ChTimeMachineDornDescr {
        static constexpr sSlaveCameraAWBParam usualMatch = {
            {{16384, 16384},
             4000,
             {7611, 4096, 9183},
             {7611, 4096, 9183},
             {6876, -2423, -357, -1144, 6600, -1361, 189, -3088, 6996}},
            0,
            0,
            15.5f,
            15.5f,
            0};

        Input waiting; ///< for the rest of its group; without buffers: none does
        bool bStreaming = false;
        sSlaveCameraAWBParam slaveAwbMatch = usualMatch; ///< the last that a master has made for it
        bool matchIsOfFlash = false;
        bool awaitsMatch = false; ///< it has led or been on its own since
        bool bMeasures = true;    ///< for the others, too
        u32 measuresSince = 0;    ///< by its frames' numbers
    };

    /// Frames with one tag. They lie in their channels' `waiting`.
    struct Group {
        struct Member {
            std::size_t ch;
            sMetaData* meta;
            bool previewed;
            sFrameDescriptor unfiled; ///< its record if it is captured, else the one it has evicted
        };
        std::array<Member, ISP_CAMERA_CHANNEL_TOT> all = {};
        std::size_t size = 0;
        Member *queued = nullptr, *shown = nullptr; ///< that leads the history, and the preview

        std::span<Member> Members() { return {all.data(), size}; }
    };

    // --- CTimeMachineDorn.cpp ---
    void CmdPairingWrite(const Head& head, u32 id, u32 value);
    void CmdPairingRead(const Head& head, u32 id, u32& value);
    void CmdMSControlEnable(const Head& head, u32 channelMask);
    void CmdSuspendAll(const Head& head, u16 on);
    void SuspensionEnd(std::size_t channel);
    void CmdRelease(const Head& head);
    void CmdEnqueueFrameEnable(const Head& head, bool enable, bool all);
    void CmdFlushSyncFrames(const Head& head);
    void CmdAwake(const Head& head);
    bool InSyncGroup(std::size_t channel) const { return syncGroup_ >> channel & 1; }
    std::size_t StreamingCount() const;
    void GroupHistoriesFlush();
    /// Nothing waits any longer for a pair.
    void PairingEnd();

    // --- groups.cpp ---
    void PairedFrameProcess(std::size_t ch, Input& in);
    void GroupCaptureFollow();
    void AloneProcess(std::size_t ch, Input& in);
    void WaitingPushOut(std::size_t ch);
    void MasterSlaveProcess();
    void MembersDescribe();
    void SlaveEntryAdd(const Group::Member& slave);
    void MembersFile(bool capture);
    bool IsCaptured(const Group::Member& member);
    void PreviewsChoose(bool capture);
    u32 StillsAlign();
    void HostTagsWrite();
    void AssignPairedChannelsForPDE();
    void SendInOrder(u32 frameType, bool secondPass);
    void SendOneFrInSyncGroup(Group::Member& member, u32 frameType);
    bool HasOwnWhite(std::size_t ch, const sMetaData& meta) const;
    void MatchesTake(std::size_t master, const sAWBMetaData& awb);
    void SlaveAWBProcess(std::size_t ch, sMetaData& meta);
    HostBlock BlockOf(const Group::Member& member) const;

    // --- multi_capture.cpp ---
    enum MultiCapState : int {
        TM_MULTICAP_IDLE,
        TM_MULTICAP_PENDING,
        TM_MULTICAP_WAIT_PAIR,
        TM_MULTICAP_OUTPUT
    };
    enum MultiCapEvent : int {
        TM_MULTICAP_REQ,
        TM_MULTICAP_PAIR_READY,
        TM_MULTICAP_NO_PAIR,
        TM_MULTICAP_DONE
    };
    /// Of several cameras. Between two messages there is one only if it waits for a pair, with the
    /// frame that goes out alone if none comes.
    struct Photograph {
        std::array<sFrameDescriptor, ISP_CAMERA_CHANNEL_TOT> frames;
        u32 frameType = CISP_CAPTURE_FRAME_MAIN;
        std::uint8_t bracketMode = AE_BRACKET_MODE_NONE;
        u64 waitsSince = 0;          ///< when its camera's next frame came, if one has
        bool single = false;         ///< its snapshot asks for no others
        bool ofBurst = false;        ///< whose frames are to follow
        bool waits = false;          ///< for a pair
        bool previewFollows = false; ///< of its frames, and it needs their host blocks
    };
    static const sCFSMElem multiCapFSMDefinition[];
    void FSMCheckQueue();
    void FSMOutputMultiCap();
    void CmdMultiSnapShot(const Head& head, u32& result, const sTimeMachineSnapShot& request);
    void FrameCapture(Descr& descr, const sFrameDescriptor& frame, const SnapShotOrder& order,
                      u32 frameType) override;
    bool PairCollect();
    void PhotographFollow(std::size_t ch, const sMetaData& next);
    sFrameDescriptor GetSlaveFrame(std::size_t ch, u32 tag);
    void MultiCaptureOutput(const Photograph& photograph);
    void MultiCapPost(MultiCapEvent event);

    std::array<ChTimeMachineDornDescr, ISP_CAMERA_CHANNEL_TOT> chDescrDorn;
    Group group_; ///< that is being processed; the task's stack is small
    bool bMSSyncEnable = false;
    u32 syncGroup_ = 0;   ///< a bit for each channel
    u32 suspendedBy_ = 0; ///< likewise: who has asked for all histories to rest
    std::size_t currMasterCh = noMaster;
    bool bMasterChanged = false;

    void* hMultiCapFSM;
    std::optional<Photograph> photograph_;
};
