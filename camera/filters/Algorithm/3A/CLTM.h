#pragma once
// What other tasks ask of a channel's local tone mapping.

#include "camera/bases/CAFilterBase.h"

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

inline constexpr Command<> DeInit{10};

} // namespace ltm_command

class CLTM : public CAFilterBase {
  public:
    CLTM(const char* name, CObject* parent, int priority)
        : CAFilterBase(name, parent, priority, 2, 1, 1) {}

    int DeInit() { return ltm_command::DeInit.send(*this, {true}); }
};
