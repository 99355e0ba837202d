#pragma once
// What other tasks ask of a channel's local tone mapping.

#include "camera/bases/CAFilterBase.h"
#include "camera/bases/command.h"
#include "camera/records/pipeline_config.h"

enum eCLTMOutput : std::uint32_t {
    CLTM_OUTPUT_0,
};
enum eCLTMPool : std::uint32_t {
    CLTM_POOL_0,
};

namespace ltm_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::NowHead, Arguments...>;

inline constexpr Command<std::uint16_t, std::uint16_t, eLTMMode> InitParamsSet{6};
inline constexpr Command<std::uint16_t, std::uint16_t> ParamsReset{9};
inline constexpr Command<> DeInit{10};
inline constexpr Command<bool> EnableRGBToneCurve{14};
inline constexpr Command<> StartRGBToneCurve{15};
inline constexpr Command<> StopRGBToneCurve{16};

} // namespace ltm_command

class CLTM : public CAFilterBase {
  public:
    CLTM(const char* name, CObject* parent, int priority)
        : CAFilterBase(name, parent, priority, 2, 1, 1) {}

    int InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode) {
        return ltm_command::InitParamsSet.send(*this, {true}, width, height, mode);
    }
    int ParamsReset(std::uint16_t width, std::uint16_t height) {
        return ltm_command::ParamsReset.send(*this, {true}, width, height);
    }
    int EnableRGBToneCurve(bool enable) {
        return ltm_command::EnableRGBToneCurve.send(*this, {true}, enable);
    }
    int StartRGBToneCurve() { return ltm_command::StartRGBToneCurve.send(*this, {true}); }
    int StopRGBToneCurve() { return ltm_command::StopRGBToneCurve.send(*this, {true}); }
    int DeInit() { return ltm_command::DeInit.send(*this, {true}); }
};
