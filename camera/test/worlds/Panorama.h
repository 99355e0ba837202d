#pragma once
// A wall that looks alike nowhere. So a picture of it tells where its camera has looked.

#include "chip/devices/scene/scene.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::test::panorama {

chip::Surfaces surfaces();

struct View {
    chip::Rotation turn;  ///< of the device, from straight ahead
    double width, height; ///< tangents of half the angles that the picture covers
    /// Between what the picture shows and what there is, as a share of its contrast.
    double difference = 0;
};
/// Into so many cells the ISP's model has to cut a row.
inline constexpr std::uint32_t cells = 33;
/// The view that the picture agrees with, not far from the first guess if that is good.
View find(const chip::PreviewStream::Picture& picture, std::span<const View> guesses);

} // namespace camera::test::panorama
