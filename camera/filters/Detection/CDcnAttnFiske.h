#pragma once
// Tells whether a face looks at the device.

#include "camera/bases/command.h"
#include "camera/standins/StandIn.h"
#include "pellum/filters/CMultiFilter.h"

enum eCDcnProcOutput : std::uint32_t {
    CDCNPROC_OUTPUT_0,
    CDCNPROC_OUTPUT_1,
};

namespace dcn_command {
inline constexpr camera::Command<camera::ChannelHead, std::uint32_t, std::uint32_t> PropertyWrite{
    1};
}

class CDcnAttnFiske final : public camera::StandIn<CMultiFilter> {
  public:
    CDcnAttnFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                  std::size_t channels);

    int PropertyWrite(std::size_t channel, std::uint32_t id, std::uint32_t value) {
        return dcn_command::PropertyWrite.send(*this, {channel, true}, id, value);
    }
};
