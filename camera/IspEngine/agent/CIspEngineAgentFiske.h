#pragma once
// This generation's agent does no work itself: it hands warps and lists of actions to two workers
// with tasks of their own, which start and stop with it.

#include "camera/IspEngine/agent/CIspEngineAgent.h"
#include "camera/common/HeapArray.h"
#include "pellum/filters/CPipe.h"

#include <memory>

class CIspEngineAgentBesFiske;
class CIspEngineAgentVisionFiske;

class CIspEngineAgentFiske final : public CIspEngineAgent {
  public:
    CIspEngineAgentFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                         std::size_t channels);
    ~CIspEngineAgentFiske() override;

    int StripProcessingFrameCntGet(u32* count) const override;

    void Started() override;
    void Stopped() override;
    void ChannelStarted(std::size_t ch) override;
    void ChannelStopped(std::size_t ch) override;
    void BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;

  private:
    using Pipes = HeapArray<std::unique_ptr<CPipe>>; ///< by channel

    Pipes Connect(CMultiFilter& worker, eCIspEngineAgentOutput output, const char* pipeName,
                  const char* check);
    void Disconnect(CMultiFilter& worker, eCIspEngineAgentOutput output);
    std::array<CMultiFilter*, 2> Workers() const;
    void HandOver(std::size_t ch, eCIspEngineAgentOutput output, std::span<CBuffer* const> buffers,
                  std::span<const std::byte> extra);

    void CmdPropertyWrite(const Head&, u32 id, u32 value);
    void CmdCompressConfigSet(const Head&, const sCIspCmdChGeneralProcessCompressConfig* config);

    std::unique_ptr<CIspEngineAgentBesFiske> pBesAgent_;
    std::unique_ptr<CIspEngineAgentVisionFiske> pVisionAgent_;
    Pipes besInputPipes_, visionInputPipes_;
    struct {
        u32 requests = 0;
        std::uint64_t firstTime = 0, lastTime = 0; ///< time codes
    } statistics_;
};
