#pragma once
// Runs the host's lists of operations and actions, one request at a time. Each message is one
// buffer with an sGeneralProcessGPInfo.

#include "camera/IspEngine/agent/CIspEngineSubAgent.h"
#include "camera/IspEngine/agent/OperationRunner.h"

#include <atomic>

struct sGeneralProcessGPInfo;

class CIspEngineAgentVisionFiske final : public CIspEngineSubAgent {
  public:
    CIspEngineAgentVisionFiske(const char* name, CObject* parent, int priority,
                               std::size_t channels);

    /// For any task. A request that runs keeps the mode that it has begun in.
    void SetDualBank(bool on);

    void BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref, std::size_t size,
                         void* extra) override;

  private:
    isp::Refusal Process(const sGeneralProcessGPInfo& info);
    void Output(std::size_t pin, const sGeneralProcessGPInfo& info);

    std::unique_ptr<OperationRunner> runner_;
    std::atomic<bool> dualBank_ = false;
    std::uint64_t runStart_ = 0; ///< time code
};
