#pragma once
// Measures for the focus filter how blurred a channel's frames are, one at a time: those that come
// meanwhile are dropped. The host can do the work instead, so that its engineers see the same
// record.

#include "camera/bases/HeldBuffer.h"
#include "camera/bases/command.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/Algorithm/BlurM/wire.h"
#include "camera/records/frame_info.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/containers/CMsgQueue.h"
#include "pellum/filters/CFilter.h"

#include <memory>

enum eBlurMOutputPin : std::uint32_t {
    BLURM_OUTPUT_PIN_CAF,
};

enum eBlurMProperty : std::uint32_t {
    ISP_PROPERTY_BLURM_WRITE = 0x6701, ///< so many frames go into files on the host
    ISP_PROPERTY_BLURM_LOG = 0x6702,   ///< bit 0: every step of the measurement
    ISP_PROPERTY_BLURM_RPC_MODE = 0x6703,
};

struct sCFSMElem;
struct sMetaData;

class CBlurM final : public CFilter {
    using u32 = std::uint32_t;

  public:
    CBlurM(const char* name, CObject* parent, int priority, std::size_t channel);
    ~CBlurM() override;

    /// Takes effect between two frames.
    int PropertyWrite(u32 property, u32 value, int timeout);
    int PropertyRead(u32 property, u32* value) {
        return propertyRead.send(*this, {true}, property, value);
    }

    void SetupExecute() override;
    void TearDownExecute() override;
    void Started() override;
    void Stopped() override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    int SignalProcessor(SEMA semaphore) override;

  private:
    enum State : int { OFF, STANDBY, READY, BUSY, STOPPING };
    enum Event : int { RESET, START, STOP, CMD, INPUT, DONE, TEARDOWN };
    enum RemoteMode : u32 { LOCAL, REMOTE_WAITING, REMOTE_CALLING_BACK, REMOTE_MODES };

    /// The frame that is being measured.
    struct sBlurMTask {
        HeldBuffer bufContext, bufPyramidY, bufMetadata, bufOutput;
        sFrameExtraInfo frame = {};
        bool remote = false;
        rpc::Status remoteStatus = EXE_STATUS_OK;
    };

    static const sCFSMElem fsmDefinition[];
    struct Properties;
    static constexpr camera::NowCommand<u32, u32> propertyWrite{0};
    static constexpr camera::NowCommand<u32, camera::Answer<u32>> propertyRead{1};

    // --- CBlurM.cpp ---
    void Post(Event event);
    int FSMStandby() { return RunCommands(); }
    int FSMReady() { return RunCommands(); }
    int FSMCmd();
    int FSMProcess();
    int FSMDrop();
    int FSMDone();
    int FSMStopping();
    int FSMDiscard();

    int RunCommands();
    static void RunRead(void* filter, std::size_t opcode, std::size_t size, void* arguments);
    void CmdPropertyWrite(const camera::NowHead&, u32 property, u32 value);
    void CmdPropertyRead(const camera::NowHead&, u32 property, u32& value);

    // --- frame.cpp ---
    void Process();
    void Fill(BlurM::Record& context) const;
    bool HasMeasuredLevel(const BlurM::Record& context) const;
    void ProcessHere();
    void ProcessRemotely(CRPCClient& client);
    static void RemoteDone(_sRPCUserRequestCmd* request, rpc::Status status);
    void Complete();
    void DumpInputs(const BlurM::Record& context);
    void DumpContext();
    void Dump(CRPCClient& client, const void* data, std::size_t size, const char* name);

    const sMetaData& MetaData() const;
    /// Where the cache is, which the host's view of the record passes by.
    BlurM::Context& ContextCached() const;
    /// Null while the host doesn't take requests.
    static CRPCClient* RpcClient();

    const std::size_t channel_;
    CPool msgPool_;
    CMsgQueue cmdQueue_, bufQueue_;
    void* hFSM_ = nullptr;
    sBlurMTask task_;
    BlurM::Record record_ = {}; ///< not in the host's memory, where it could change underway
    void* const contextMem_;    ///< null: the host has none to lend, and nothing is measured
    std::unique_ptr<CBufferPoolStatic> contextPool_, outputPool_;

    u32 writeCount_ = 0, logFlags_ = 0, rpcMode_ = LOCAL;
    PooledSemaphore rpcSemaWait_{"this->rpcSemaWait != (SEMA)0"};
    const SEMA rpcSemaDone_;
    void* reply_ = nullptr; ///< to whom a property is read for; null: he doesn't wait
};
