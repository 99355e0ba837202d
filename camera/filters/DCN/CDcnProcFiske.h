#pragma once
// Runs networks of the neural accelerator for a filter. The three static operations are for any
// filter: prepare a network, call it for a frame, hear of its end. The class adds a filter's frame
// contexts, and the pipe by which finished ones come back to the filter's own task. So do those
// whose networks will never answer: each comes back once.

#include "camera/filters/DCN/CDcnProc.h"
#include "camera/filters/DCN/DcnFrame.h"
#include "camera/filters/nexo/CNexoClient.h"
#include "camera/filters/nexo/CNexoUtils.h"
#include "pellum/containers/CIndexPool.h"

#include <atomic>
#include <optional>

class NeuralLink;

inline constexpr std::uint32_t maxNumDcnPerRequest = 4;

/// The versions of the networks that this firmware was made for.
struct kNexoModelContracts {
    static const std::uint32_t versions[NEXO_NET_TOT];
};

class CDcnProcFiske : public CDcnProc {
  public:
    static constexpr std::uint32_t kQueueSize = 4, kMaxQueueSize = 8;

    /// One frame on its way through networks. Who submits it fills in all but the message, the
    /// times and the calls.
    struct FrameContext {
        struct Id {
            std::uint32_t ctxIdx, frameId;
        };
        pellumMsg msg = {}; ///< an Id: what comes back when all networks are done
        std::uint64_t inputs[maxNumDcnPerRequest] = {}, outputs[maxNumDcnPerRequest] = {};
        std::uint64_t intermediate = 0;
        std::uint32_t channId = 0;
        std::uint32_t numOfNetworks = 0, netIds[maxNumDcnPerRequest] = {};
        bool netDone[NEXO_NET_TOT] = {};
        std::uint32_t frameId = 0;
        std::uint64_t submitTime = 0, doneTime = 0; ///< time codes
        sNexoIpcProgramCallParam ipcCfg[maxNumDcnPerRequest] = {};

        // The filter's own.
        bool active = false;
        DcnFrame frame;

        /// All its networks have answered.
        bool IsComplete() const;
    };

    CDcnProcFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                  std::size_t channels, std::uint32_t queueSize = kQueueSize);
    ~CDcnProcFiske() override;

    // --- 0, or -1 when the accelerator isn't bound, or has gone meanwhile: the frame goes on
    // without, and the next may try again ---
    /// `modelInfo` says which network, and for which user. The callbacks' context is the filter.
    static int NetInitialize(CNexoModelInfo& modelInfo, CNexoClient::Callback callback,
                             void* context, CNexoClient::DownCallback downCallback);
    static int NetProcessor(FrameContext& ctx, std::uint32_t ctxIdx,
                            const CNexoModelInfo& modelInfo,
                            const CNexoSharedMemoryHandle& sharedMemory, std::uint32_t netIdx);
    /// The callback of filters that are a CDcnProcFiske.
    static void NetProcDone(void* pData, std::size_t size, void* pContext);
    /// The link has gone, and with it the networks' memory. On the task that unbinds.
    void LinkGone();

    void Started() override { CMultiFilter::Started(); }
    void Stopped() override { CMultiFilter::Stopped(); }
    void ChannelStarted(std::size_t ch) override;
    void ChannelStopped(std::size_t ch) override;
    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;

  protected:
    virtual FrameContext& ctxs(std::uint32_t index) = 0;
    /// All networks of the context are done. Negative: it has failed.
    virtual int PostProcessor(std::uint32_t ctxIdx) = 0;
    /// Its networks won't answer.
    virtual void FrameLost(std::uint32_t ctxIdx) = 0;
    virtual void CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id,
                                  std::uint32_t value) = 0;
    virtual void CmdPropertyRead(const camera::ChannelHead& head, std::uint32_t id,
                                 std::uint32_t& value) = 0;

    /// -1: all are in use.
    int PostProcContextAcquire();
    int PostProcContextOutstanding() const;
    int PostProcContextReturn(std::uint32_t ctxIdx) { return pCtxPool_->Return(ctxIdx); }

    /// Calls the context's networks, which are these of the link's. The context comes back,
    /// whatever happens to the link. False: it hasn't left.
    bool Submit(std::uint32_t ctxIdx, const NeuralLink& link,
                std::initializer_list<std::uint32_t> networks);
    /// Gives each context that is under way to FrameLost(), within a second. False: some networks
    /// were silent, and may still write to their memory.
    bool Drain();

  private:
    void NetDone(const sNexoIpcProgCallSubPacket& answer);
    bool TakeBack(int timeout);
    void PostBack(std::uint32_t ctxIdx);

    const SEMA semaProcDone_;
    CPipe* hPipe_ = nullptr;
    const std::uint32_t queueSize_;
    std::optional<CIndexPool> pCtxPool_;
    /// Networks have it. Whoever clears it brings the context back.
    std::atomic<bool> isUnderWay_[kMaxQueueSize] = {};
};

/// A network's call with these buffers, in the order of its description.
sNexoIpcProgramCallParam network_call(const CNexoModelInfo& modelInfo, std::uint32_t memoryIndex,
                                      std::span<const std::uint64_t> buffers,
                                      std::uint32_t procedure, std::uint32_t ctxIdx,
                                      std::uint32_t frameId);
