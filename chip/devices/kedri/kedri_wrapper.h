#pragma once

#include "chip/devices/core/scratch_wrapper.h"

namespace chip {

/// What surrounds the neural accelerator's coprocessor.
class KedriWrapper : public ScratchWrapper {
  public:
    explicit KedriWrapper(Coprocessor& coprocessor);
};

} // namespace chip
