#pragma once

#include <cstdint>

#include "encoder/control/CMIRELFilterBase.h"
#include "encoder/control/CMirelPipeMcpu.h"

// Keeps the sub-processors that the clients' codecs need, and starts them for each pipe run. Two of
// the eleven serve both codecs. Operations run on the caller's task.
class CMIRELPipeMcpuController : public CMIRELFilterBase {
  public:
    // For the controller's own task, with the arguments of Init and of Start as words.
    enum Command : uint32_t { init = 0x20000000, start = 0x20000001 };

    CMIRELPipeMcpuController(const char* name, CObject* parent, int priority);

    // Creates those of the codec's units that are missing.
    void Init(bool avc);
    using CIOObject::Start;
    // The next two need the codec's units.
    void Start(bool avc, bool sel, bool force);
    void WriteMCPUCtrl(bool avc, uint32_t value);
    // Deletes the units that no client needs.
    void ResetStatePerActiveClients(uint32_t numAvc, uint32_t numHevc);

    int CmdProcessor(size_t opcode, size_t size, size_t replyCapacity, void* arguments) override;

  private:
    void McpuInit(bool avc);
    void StartMirelPipe(bool avc, bool sel, bool force);

    CMirelPipeMcpu* units[encoder_reg::mcpu::count] = {};
};
