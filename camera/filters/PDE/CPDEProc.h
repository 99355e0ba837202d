#pragma once
// Makes depth maps, from a projector's pattern or from two cameras.

#include "camera/records/channels.h"
#include "camera/standins/StandIn.h"
#include "camera/standins/TakesProperties.h"
#include "camera/wire/channel_commands.h"
#include "pellum/filters/CMultiFilter.h"

enum eCPDEProcOutput : std::uint32_t {
    CPDEPROC_OUTPUT_FRAME,
    CPDEPROC_OUTPUT_IC,
    CPDEPROC_OUTPUT_DEPTH,
    CPDEPROC_OUTPUT_DEPTH_NORMALIZED,
    CPDEPROC_OUTPUT_AEIR,
};
enum eCPDEProcPool : std::uint32_t {
    CPDEPROC_POOL_KVZ = 5,
    CPDEPROC_POOL_GMS_INTERNAL = 11,
};

namespace pde_command {

template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<sCIspDataFile> TarsaSetCalib{1};
inline constexpr Command<sCIspDataFile> TarsaSetRef{2};
inline constexpr Command<sCIspDataFile> TarsaSetSpotDB{3};
inline constexpr Command<bool> EnableOutOfBoundDepth{4};

} // namespace pde_command

class CPDEProc final : public camera::StandIn<CMultiFilter>,
                       public camera::TakesProperties<CPDEProc> {
  public:
    CPDEProc(const char* name, CObject* parent, int priority, std::uint32_t word);

    int TarsaSetCalib(std::size_t channel, const sCIspDataFile& file) {
        return pde_command::TarsaSetCalib.send(*this, {channel, true}, file);
    }
    int TarsaSetRef(std::size_t channel, const sCIspDataFile& file) {
        return pde_command::TarsaSetRef.send(*this, {channel, true}, file);
    }
    int TarsaSetSpotDB(std::size_t channel, const sCIspDataFile& file) {
        return pde_command::TarsaSetSpotDB.send(*this, {channel, true}, file);
    }
    int EnableOutOfBoundDepth(std::size_t channel, bool enable) {
        return pde_command::EnableOutOfBoundDepth.send(*this, {channel, true}, enable);
    }
};
