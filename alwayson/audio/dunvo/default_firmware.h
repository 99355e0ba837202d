#pragma once

#include "alwayson/OSPRY/core/request.h"

namespace audio {

/// A placeholder: it has the segments of the DSP's real program, but they hold filler.
OSPRYBytes v976aon_default_firmware();

} // namespace audio
