#pragma once

#include "encoder/control/CMIRELFilterBase.h"
#include "encoder/control/CMirelPipeMcpu.h"

#include <cstdint>

/// Keeps the sub-processors that the clients' codecs need, and starts them for each pipe run. Two
/// of the eleven serve both codecs. Operations run on the caller's task.
class CMIRELPipeMcpuController : public CMIRELFilterBase {
  public:
    /// For the controller's own task, with the arguments of Init and of Start as words.
    enum Command : std::uint32_t { init = 0x20000000, start = 0x20000001 };

    CMIRELPipeMcpuController(const char* name, CObject* parent, int priority);

    /// Creates those of the codec's units that are missing.
    void Init(bool avc);
    using CIOObject::Start;
    /// The next two need the codec's units.
    void Start(bool avc, bool sel, bool force);
    void WriteMCPUCtrl(bool avc, std::uint32_t value);
    /// Deletes the units that no client needs.
    void ResetStatePerActiveClients(std::uint32_t numAvc, std::uint32_t numHevc);

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;

  private:
    void McpuInit(bool avc);
    void StartMirelPipe(bool avc, bool sel, bool force);

    CMirelPipeMcpu* units[encoder_reg::mcpu::count] = {};
};
