#pragma once
// Makes depth maps, from a projector's pattern or from two cameras. Each of these is a DepthFlow;
// this filter has the engine, which they share, and hands it one frame at a time.
//
// Frames that come while the engine is busy wait in a queue. Whatever way a frame takes, its
// buffers are released when it has ended: by its flow, or because its channel stops.

#include "camera/bases/command.h"
#include "camera/bases/post.h"
#include "camera/drivers/PDE/CPDEDrv.h"
#include "camera/filters/PDE/CalibrationLoop.h"
#include "camera/filters/PDE/DepthFlow.h"
#include "camera/filters/PDE/DepthProperties.h"
#include "camera/filters/PDE/FrameQueue.h"
#include "camera/filters/PDE/FrontPairFlow.h"
#include "camera/filters/PDE/ProjectorFlow.h"
#include "camera/filters/PDE/RearPairFlow.h"
#include "camera/filters/PDE/Workspace.h"
#include "camera/wire/channel_commands.h"
#include "camera/wire/depth_commands.h"
#include "pellum/filters/CMultiFilter.h"

enum eCPDEProcInput : std::uint32_t {
    CPDEPROC_INPUT_PROJECTOR,
    CPDEPROC_INPUT_STEREO,
    CPDEPROC_INPUT_KVZ, ///< bound, but nobody sends anything
    CPDEPROC_INPUT_PROJECTOR_STILL,
    CPDEPROC_INPUT_SPLIT_PD,
    CPDEPROC_INPUT_GMS_LOOP, ///< results of the rear pair's correction
    CPDEPROC_INPUT_TOT
};
enum eCPDEProcOutput : std::uint32_t {
    CPDEPROC_OUTPUT_FRAME,
    CPDEPROC_OUTPUT_IC,
    CPDEPROC_OUTPUT_DEPTH,
    CPDEPROC_OUTPUT_DEPTH_NORMALIZED,
    CPDEPROC_OUTPUT_AEIR,
    CPDEPROC_OUTPUT_SPLIT_PD,
    CPDEPROC_OUTPUT_GMS_LOOP,
    CPDEPROC_OUTPUT_TOT
};
/// The first five are those of DepthOutputs::outBuf.
enum eCPDEProcPool : std::uint32_t {
    CPDEPROC_POOL_KVZ = 5,
    CPDEPROC_POOL_6 = 6,
    CPDEPROC_POOL_META = 9,
    CPDEPROC_POOL_GMS_LOOP_IN = 10,
    CPDEPROC_POOL_GMS_INTERNAL = 11,
    CPDEPROC_POOL_TOT
};

/// For which of the host's buffers a size is meant, and what else it wants.
struct sPDEOutputConfig {
    std::uint32_t type;
    std::uint16_t width, height;
    std::uint32_t options;
};

namespace pde_command {

template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<sCIspCmdChPDECalDataGet*> CalDataGet{1};
inline constexpr Command<sPDEOutputConfig> OutputConfig{2};
inline constexpr Command<std::uint32_t, std::uint32_t> PropertyWrite{3};
inline constexpr Command<std::uint32_t, camera::Answer<std::uint32_t>> PropertyRead{4};
inline constexpr Command<const sCIspCmdChPDECalDataSet*> CalDataSet{5};
inline constexpr Command<bool> EnableOutOfBoundDepth{6};
inline constexpr Command<sCIspDataFile> TarsaSetCalib{7};
inline constexpr Command<sCIspDataFile> TarsaSetRef{8};
inline constexpr Command<sCIspDataFile> TarsaSetSpotDB{9};
inline constexpr Command<bool> SessionEnd{10};

} // namespace pde_command

class CPDEProc final : public CMultiFilter {
    const SEMA semaWriteDMADone_, semaGMCDone_;

  public:
    /// Where the engine's registers are. Tests put an engine of their own elsewhere.
    static inline std::uintptr_t engine = 0x22BA00000;

    CPDEProc(const char* name, CObject* parent, int priority, std::uint32_t);
    ~CPDEProc() override;

    // --- for other tasks ---
    int CalDataGet(std::size_t channel, sCIspCmdChPDECalDataGet* answer) {
        return pde_command::CalDataGet.send(*this, {channel, true}, answer);
    }
    int CalDataSet(std::size_t channel, const sCIspCmdChPDECalDataSet* command) {
        return pde_command::CalDataSet.send(*this, {channel, true}, command);
    }
    int OutputConfig(std::size_t channel, const sPDEOutputConfig& config) {
        return pde_command::OutputConfig.send(*this, {channel, true}, config);
    }
    int PropertyWrite(std::size_t channel, std::uint32_t id, std::uint32_t value) {
        return pde_command::PropertyWrite.send(*this, {channel, true}, id, value);
    }
    int PropertyRead(std::size_t channel, std::uint32_t id, std::uint32_t* value) {
        return pde_command::PropertyRead.send(*this, {channel, true}, id, value);
    }
    int EnableOutOfBoundDepth(std::size_t channel, bool enable) {
        return pde_command::EnableOutOfBoundDepth.send(*this, {channel, true}, enable);
    }
    /// The channel has stopped, and what its host wants counts no more. The rear cameras want the
    /// same, until both have ended.
    int SessionEnd(std::size_t channel, bool partnerStays) {
        return pde_command::SessionEnd.send(*this, {channel, true}, partnerStays);
    }
    // Files of the host's. It leaves references where they are.
    int TarsaSetCalib(std::size_t channel, const sCIspDataFile& file) {
        return pde_command::TarsaSetCalib.send(*this, {channel, true}, file);
    }
    int TarsaSetRef(std::size_t channel, const sCIspDataFile& file) {
        return pde_command::TarsaSetRef.send(*this, {channel, true}, file);
    }
    int TarsaSetSpotDB(std::size_t channel, const sCIspDataFile& file) {
        return pde_command::TarsaSetSpotDB.send(*this, {channel, true}, file);
    }

    int DbgLevelSet(int level) override;
    using CObject::Info;
    int Info() const override;

    // --- on its own task ---
    void ChannelStarted(std::size_t channel) override;
    void ChannelStopped(std::size_t channel) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) override;
    int SignalProcessor(SEMA signal) override;

    // --- for the flows, on its task ---
    /// A use case's flow; null: its frames are released. For the filter's constructor, and tests.
    void FlowSet(eCPDEUseCase useCase, DepthFlow* flow) { flows_[useCase] = flow; }

    /// False: the engine can't be switched on, and has no registers.
    bool PDEPowerUp(std::size_t channel);
    /// Starts the engine. The flow hears of the end.
    void PassStart(DepthFlow& flow, eCPDEUseCase useCase, CPDEDrv::Start what);
    /// False: nobody takes it, or the pipe is full.
    template <typename Extra>
    bool Post(std::size_t channel, eCPDEProcOutput output, std::initializer_list<CBuffer*> buffers,
              const Extra& extra) {
        return camera::post_buffers(PipeOf(channel, output), deliveredMessages_, buffers, extra);
    }
    /// The same for a message without buffers, to the infrared camera's capture filter.
    bool PostToCapture(std::span<const std::byte> data);
    /// To the infrared camera's exposure, which may wait for it.
    void PostCalibrationDone(std::size_t channel);
    CPipe* PipeOf(std::size_t channel, eCPDEProcOutput output) const {
        return outputPipe_[out_.index(channel, 0, output)];
    }
    HeldBuffer BufferFrom(std::size_t channel, std::uint32_t pool) const {
        return HeldBuffer::From(buffPool_[pools_.index(channel, 0, pool)]);
    }
    /// The frame's inputs wait for its partner. False: that one's camera has stopped.
    bool StoreAdjacentInputBuffers(eCPDEUseCase useCase);
    /// It doesn't any more; what it has of outputs goes, too.
    void FreeAdjacent();

    CPDEDrv driver;
    Workspace workspace;
    DepthProperties properties;
    std::array<DepthFrame, CPDEPROC_UC_TOT> useCaseIn;
    std::array<DepthOutputs, CPDEPROC_UC_TOT> useCaseOut;
    std::array<DepthRequest, CPDEPROC_UC_TOT> requests;

    /// What the engine's registers are for. PDE_REGS_NONE: the next frame makes them anew.
    std::uint32_t currRegsType = PDE_REGS_NONE;
    std::optional<sCIspCmdChTarsaCalibration> tarsaCalib;
    CalibrationLoop calibration{*this, semaGMCDone_};
    /// The frame is one of a flow that recognises a face.
    bool inFaceFlow = false;
    bool outOfBoundDepth[2] = {};       ///< by channel
    std::uint32_t sdofFrameCounter = 0; ///< pairs that have been measured

    /// The first frame of a pair, which waits for the other camera's.
    struct Adjacent {
        DepthFrame frame;
        bool busy = false;                    ///< it is there, and may find its partner
        std::optional<std::uint32_t> syncTag; ///< of the last one
        eFrameKind kind = {};                 ///< of the last one
        std::size_t channel = 0;
        eCPDEUseCase useCase = {};
    } adjacent;
    /// The rear pair's second frame gets the outputs of the first.
    bool keepOutputBuffers = false;

  private:
    struct Pass {
        DepthFlow* flow = nullptr; ///< null: there is none
        eCPDEUseCase useCase = {};
    };
    /// What becomes of a frame that comes while the engine is busy.
    enum class Turn { now, without_outputs, later, never };

    static int ISR(void* filter);

    void CmdCalDataGet(const camera::ChannelHead& head, sCIspCmdChPDECalDataGet* answer);
    void CmdOutputConfig(const camera::ChannelHead& head, const sPDEOutputConfig& config);
    void CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id, std::uint32_t value);
    void CmdPropertyRead(const camera::ChannelHead& head, std::uint32_t id, std::uint32_t& value);
    void CmdCalDataSet(const camera::ChannelHead& head, const sCIspCmdChPDECalDataSet* command);
    void CmdEnableOutOfBoundDepth(const camera::ChannelHead& head, bool enable);
    void CmdSessionEnd(const camera::ChannelHead& head, bool partnerStays);
    void CmdTarsaSetCalib(const camera::ChannelHead& head, const sCIspDataFile& file);
    void CmdTarsaSetRef(const camera::ChannelHead& head, const sCIspDataFile& file);
    void CmdTarsaSetSpotDB(const camera::ChannelHead& head, const sCIspDataFile& file);
    void RegisterWrite(std::uint32_t value);
    bool AllocateWorkspace();

    eCPDEUseCase GetUseCaseFromPin(std::size_t pin) const;
    Turn TurnOf(const DepthFrame& frame) const;
    bool HasEnoughForHost(const DepthFrame& frame) const;
    bool WaitsForPartner(const DepthFrame& frame) const;
    /// This frame and the last one: only previews come in the order of their tags. A photograph may
    /// be older than those around it.
    bool ArePreviews(const DepthFrame& frame) const {
        return frame.info.kind != FRAME_KIND_STILL && adjacent.kind != FRAME_KIND_STILL;
    }
    /// The channels of a pair are neighbours.
    static std::size_t PartnerOf(std::size_t channel) { return channel ^ 1; }
    void PopAndHandleFromFilterQueue();
    void Handle(DepthFrame frame, bool takesOutputs);
    bool JoinPair(const DepthFrame& frame);
    void SaveOutputBuffers(eCPDEUseCase useCase);
    bool HandleProjectorFrame();
    bool HandleFrontFrame();

    void PassDone();
    void PassAwait();
    void CalibrationDone();
    void Finish(eCPDEUseCase useCase);
    void FreeFrame(eCPDEUseCase useCase);
    bool IsInPass(eCPDEUseCase useCase) const {
        return pass_.flow != nullptr && pass_.useCase == useCase;
    }
    bool IsBusy() const {
        return pass_.flow != nullptr || (inFaceFlow && calibration.HoldsFrame());
    }
    void PassAbandon();
    void PDEPowerDown();
    void ResetVars();
    void RequestsForget();
    void SetUpNoted(std::size_t channel) { awaitedChannels_ |= 1u << channel & ~startedChannels_; }

    std::uint32_t isrHandle_ = 0;

    Pass pass_;
    bool poweredUp_ = false;
    std::uint32_t startedChannels_ = 0;
    std::uint32_t awaitedChannels_ = 0; ///< the host has set them up for a stream to come
    std::uint32_t framesSentToPCE_ = 0, framesCompletedByPCE_ = 0;
    FrameQueue queue_;
    DepthFrame inputUnderProcess_; ///< waits for the result of a calibration

    ProjectorFlow projector_{*this};
    RearPairFlow rearPair_{*this};
    FrontPairFlow frontPair_{*this};
    std::array<DepthFlow*, CPDEPROC_UC_TOT> flows_ = {&projector_, &rearPair_, &frontPair_};
};
