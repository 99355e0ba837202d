#pragma once
// Runs networks of the neural accelerator for a filter. The three static operations are for any
// filter: prepare a network, call it for a frame, hear of its end. The class adds a filter's frame
// contexts, and the pipe by which finished ones come back to the filter's own task.

#include "camera/filters/DCN/CDcnProc.h"
#include "camera/filters/nexo/CNexoClient.h"
#include "camera/filters/nexo/CNexoUtils.h"
#include "pellum/containers/CIndexPool.h"

#include <optional>

inline constexpr std::uint32_t maxNumDcnPerRequest = 4;

/// The versions of the networks that this firmware was made for.
struct kNexoModelContracts {
    static const std::uint32_t versions[NEXO_NET_TOT];
};

class CDcnProcFiske : public CDcnProc {
  public:
    static constexpr std::uint32_t kQueueSize = 4;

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
        CBuffer* buffers[4] = {};
        void* payload = nullptr;
        std::size_t payloadSize = 0;
        std::byte payloadCopy[PELLUMMSG_REF_EXTRA_SIZE] = {};
    };

    CDcnProcFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                  std::size_t channels);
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
    virtual void CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id,
                                  std::uint32_t value) = 0;
    virtual void CmdPropertyRead(const camera::ChannelHead& head, std::uint32_t id,
                                 std::uint32_t& value) = 0;

    /// -1: all are in use.
    int PostProcContextAcquire();
    int PostProcContextOutstanding() const;
    int PostProcContextReturn(std::uint32_t ctxIdx) { return pCtxPool_->Return(ctxIdx); }
    CPipe& PostProcPipe() { return *hPipe_; }

  private:
    void NetDone(const sNexoIpcProgCallSubPacket& answer);

    const SEMA semaProcDone_;
    CPipe* hPipe_ = nullptr;
    std::optional<CIndexPool> pCtxPool_;
    std::size_t completedCalls_ = 0; ///< since a channel has started
};

/// A network's call with these buffers, in the order of its description.
sNexoIpcProgramCallParam network_call(const CNexoModelInfo& modelInfo, std::uint32_t memoryIndex,
                                      std::span<const std::uint64_t> buffers,
                                      std::uint32_t procedure, std::uint32_t ctxIdx,
                                      std::uint32_t frameId);
