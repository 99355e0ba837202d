#pragma once
// Gathers the statistics of a frame while the sensor delivers it.

#include "camera/filters/FESTAT/CFEStat.h"
#include "camera/standins/StandIn.h"

class CFEStatFiske final : public camera::StandIn<CFEStat> {
  public:
    CFEStatFiske(const char* name, CObject* parent, int priority, std::size_t cmdDepth, std::size_t channel);

  private:
    bool Answer(std::size_t opcode, std::size_t size, void* arguments) override;
    void CmdConfigGet(const camera::NowHead&, sCFEStatConfig& config);
};
