#pragma once
// Finds faces with a network on the neural accelerator.

#include "camera/bases/command.h"
#include "camera/standins/StandIn.h"
#include "pellum/filters/CMultiFilter.h"

enum eCFDDcnProcOutput : std::uint32_t {
    CFDDCNPROC_OUTPUT_FRAME,
    CFDDCNPROC_OUTPUT_FRAME_D,
};

namespace fddcn_command {
inline constexpr camera::Command<camera::ChannelHead, std::uint32_t, std::uint32_t> PropertyWrite{
    1};
}

class CFDDcnProcFiske final : public camera::StandIn<CMultiFilter> {
  public:
    CFDDcnProcFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                    std::size_t channels);

    int PropertyWrite(std::size_t channel, std::uint32_t id, std::uint32_t value) {
        return fddcn_command::PropertyWrite.send(*this, {channel, true}, id, value);
    }
};
