#pragma once
// Algorithm control for the blocks of this generation.

#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/standins/StandIn.h"

class CAlgoControlFiske final : public camera::StandIn<CAlgoControl> {
  public:
    CAlgoControlFiske(const char* name, CObject* parent, int priority, std::size_t queueDepth,
                      std::size_t channels);

  private:
    bool Answer(std::size_t opcode, std::size_t size, void* arguments) override;
    void CmdMsMBNRConfigGet(const camera::ChannelHead&, std::uint32_t width, std::uint32_t height,
                            std::uint32_t levels, sMsMbnrM$ConfigInfo& config);
    void CmdHITHBufferSizeGet(const camera::ChannelHead&, std::uint32_t& size);
    void CmdStatConfigGet(const camera::ChannelHead&, sCFEStatConfig& config, std::uint8_t pipe);
};
