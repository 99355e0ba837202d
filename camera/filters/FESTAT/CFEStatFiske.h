#pragma once
// Gathers the statistics of a frame while the sensor delivers it.

#include "camera/filters/FESTAT/CFEStat.h"
#include "camera/standins/StandIn.h"

class CFEStatFiske final : public camera::StandIn<CFEStat> {
  public:
    CFEStatFiske(const char* name, CObject* parent, int priority, std::size_t cmdDepth,
                 std::size_t channel);

  private:
    void Acknowledge(std::size_t pin, std::span<CBuffer* const> buffers,
                     std::span<const std::byte> extra) override;
    bool Answer(std::size_t opcode, std::size_t size, void* arguments) override;
    void CmdConfigGet(const camera::NowHead&, sCFEStatConfig& config);
};
