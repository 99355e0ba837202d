#pragma once
// Finds from the focus pixels how far the lens is out of focus.

#include "camera/bases/command.h"
#include "camera/standins/StandIn.h"
#include "pellum/filters/CMultiFilter.h"

enum eCPDAFOutputPin : std::uint32_t {
    CPDAF_OUTPUT_PIN_TO_CAF,
};
enum eCPDAFBufferPool : std::uint32_t {
    CPDAF_BUFFERPOOL_PDAFMETADATA,
};

namespace pdaf_command {
inline constexpr camera::NowCommand<> rpcSetupChanged{2};
}

class CPDAF final : public camera::StandIn<CMultiFilter> {
  public:
    CPDAF(const char* name, CObject* parent, int priority, std::size_t channels);

    int rpcSetupChanged() { return pdaf_command::rpcSetupChanged.send(*this, {true}); }
};
