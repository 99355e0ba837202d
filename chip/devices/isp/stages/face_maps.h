#pragma once
// The face detector's pre-processing. It scales a part of the colour block's picture, by the
// nearest pixel, into Y, U and V of level 0 and Y of level 1. The three derived maps stay as they
// are.

#include "chip/devices/core/register_memory.h"
#include "chip/devices/isp/stages/pipeline.h"

namespace chip::isp {

class FaceMaps final : public Stage {
  public:
    /// The registers are those from face_detector::core on, and from face_detector::maps(0) on.
    FaceMaps(const Pipeline& pipeline, RegisterMemory& core, RegisterMemory& maps)
        : pipeline_(pipeline), core_(core), maps_(maps) {}

    void finish(const Job& job, std::uint32_t section) override;

  private:
    const Pipeline& pipeline_;
    RegisterMemory &core_, &maps_;
};

} // namespace chip::isp
