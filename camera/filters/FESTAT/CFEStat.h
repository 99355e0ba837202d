#pragma once
// What other tasks ask of a channel's front-end statistics.

#include "camera/bases/command.h"
#include "camera/records/capture.h"
#include "pellum/filters/CFilter.h"

enum eCFEStatOutput : std::uint32_t {
    CFESTAT_OUTPUT_AE,
    CFESTAT_OUTPUT_AF,
    CFESTAT_OUTPUT_AWB,
    CFESTAT_OUTPUT_HDR,
    CFESTAT_OUTPUT_LTM,
    CFESTAT_OUTPUT_LSC,
    CFESTAT_OUTPUT_FOD,
};
enum eCFEStatPool : std::uint32_t {
    CFESTAT_POOL_STATS,
};

/// Of one buffer of statistics.
struct sCFEStatConfig {
    std::uint64_t size, alignment;
};

namespace festat_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::NowHead, Arguments...>;

inline constexpr Command<Answer<sCFEStatConfig>> ConfigGet{21};
inline constexpr Command<eBankOpMode> RegisterBankOpModeSet{57};

} // namespace festat_command

class CFEStat : public CFilter {
  public:
    CFEStat(const char* name, CObject* parent, int priority)
        : CFilter(name, parent, priority, 1, 7, 2) {}

    virtual int ConfigGet(sCFEStatConfig* config) {
        return festat_command::ConfigGet.send(*this, {true}, config);
    }
    virtual int RegisterBankOpModeSet(eBankOpMode mode) {
        return festat_command::RegisterBankOpModeSet.send(*this, {true}, mode);
    }
};
