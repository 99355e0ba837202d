// The filters beside the flows: no frame is processed.

#include "camera/filters/Vio/CVioProcFiske.h"
#include "camera/filters/VisionResize/CVisionResizeFiske.h"
#include "camera/standins/acknowledge_frame.h"

CVioProcFiske::CVioProcFiske(const char* name, CObject* parent, int priority, std::uint32_t,
                             std::size_t channels)
    : StandIn(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {}

CVisionResizeFiske::CVisionResizeFiske(const char* name, CObject* parent, int priority, std::size_t,
                                       std::size_t, bool)
    : StandIn(name, parent, priority, 1, 2, 3) {}

void CVisionResizeFiske::Acknowledge(std::size_t, std::span<CBuffer* const>,
                                     std::span<const std::byte> extra) {
    camera::acknowledge_frame(extra);
}
