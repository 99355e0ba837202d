#pragma once
// Makes small raw images of a channel's frames, for detection and depth.

#include "camera/standins/StandIn.h"
#include "pellum/filters/CFilter.h"

enum eCVisionResizeOutput : std::uint32_t {
    CVISIONRESIZE_OUTPUT_0,
    CVISIONRESIZE_OUTPUT_1,
};
enum eCVisionResizePool : std::uint32_t {
    CVISIONRESIZE_POOL_OUTPUT_INTERNAL_0,
};

class CVisionResizeFiske final : public camera::StandIn<CFilter> {
  public:
    CVisionResizeFiske(const char* name, CObject* parent, int priority, std::size_t depth,
                       std::size_t channel, bool infrared);

  private:
    void Acknowledge(std::size_t pin, std::span<CBuffer* const> buffers,
                     std::span<const std::byte> extra) override;
};
