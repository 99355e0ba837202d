#pragma once
// Makes small raw images of a channel's frames, for detection and depth.

#include "camera/bases/command.h"
#include "camera/records/geometry.h"
#include "camera/standins/StandIn.h"
#include "pellum/filters/CFilter.h"

enum eCVisionResizeOutput : std::uint32_t {
    CVISIONRESIZE_OUTPUT_0,
    CVISIONRESIZE_OUTPUT_1,
};
enum eCVisionResizePool : std::uint32_t {
    CVISIONRESIZE_POOL_OUTPUT_INTERNAL_0,
};

namespace vision_resize_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::NowHead, Arguments...>;

inline constexpr Command<sBTRect> InputCropSet{0};
inline constexpr Command<std::uint16_t, std::uint16_t> OutputSizeSet{1};

} // namespace vision_resize_command

class CVisionResizeFiske final : public camera::StandIn<CFilter> {
  public:
    CVisionResizeFiske(const char* name, CObject* parent, int priority, std::size_t depth,
                       std::size_t channel, bool infrared);
    int InputCropSet(const sBTRect& crop) {
        return vision_resize_command::InputCropSet.send(*this, {true}, crop);
    }
    int OutputSizeSet(std::uint16_t width, std::uint16_t height) {
        return vision_resize_command::OutputSizeSet.send(*this, {true}, width, height);
    }

  private:
    void Acknowledge(std::size_t pin, std::span<CBuffer* const> buffers,
                     std::span<const std::byte> extra) override;
};
