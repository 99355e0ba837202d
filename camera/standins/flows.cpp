// The flows and the filters beside them: no frame is processed.

#include "camera/filters/Flow/CVideoFlowFiske.h"
#include "camera/filters/Vio/CVioProcFiske.h"
#include "camera/filters/VisionResize/CVisionResizeFiske.h"
#include "camera/standins/acknowledge_frame.h"

CVideoFlowFiske::CVideoFlowFiske(const char* name, CObject* parent, int priority,
                                 std::size_t inChannels, std::size_t outChannels)
    : StandIn(name, parent, priority, inChannels, outChannels, 1, 1, 3, 7, 27) {}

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
