#pragma once
// What a reset loads into a statistics engine.

#include "camera/IspEngine/registers/map.h"

namespace isp::statistics {

/// The reset value of each setting of an engine; offsets count from the start of a bank.
std::span<const _sRegActionPair> default_settings(int unit);

} // namespace isp::statistics
