#pragma once
// Chooses the settings with which defective pixels are corrected.

#include "camera/bases/command.h"
#include "camera/standins/StandIn.h"
#include "pellum/filters/CFilter.h"

enum eCDPCVemraOutputPin : std::uint32_t {
    CDPCVEMRA_OUTPUT_PIN_DPC_SETTINGS,
};
enum eCDPCVemraBuffPool : std::uint32_t {
    CDPCVEMRA_BUFFPOOL_PARAMS,
};

namespace dpc_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::NowHead, Arguments...>;

inline constexpr Command<const void*, std::uint32_t> StaticDefectsTableSet{3};
inline constexpr Command<std::uint32_t, bool> LowLightLuxSet{23};

} // namespace dpc_command

class CDPCVemraDorn final : public camera::StandIn<CFilter> {
  public:
    CDPCVemraDorn(const char* name, CObject* parent, int priority, std::size_t channel);

    int StaticDefectsTableSet(const void* table, std::uint32_t count) {
        return dpc_command::StaticDefectsTableSet.send(*this, {true}, table, count);
    }
    int LowLightLuxSet(std::uint32_t lux, bool enable) {
        return dpc_command::LowLightLuxSet.send(*this, {true}, lux, enable);
    }
};
