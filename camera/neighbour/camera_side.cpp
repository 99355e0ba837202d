// The camera's platform with a station in the place of its controller.

#include "camera/neighbour/Station.h"
#include "camera/neighbour/places.h"
#include "pellum/objects/CRoot.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/start.h"

#include <new>

using namespace neighbour;

namespace {

void build_station() {
    // Station keeps its own copy of site, so this local may go with the task. The station itself
    // comes from the heap, as it has to outlast both.
    constexpr Station::Site site = {false, camera_doorbell.interrupt, camera_doorbell.clear()};
    new (std::nothrow) Station(CRoot::Instance(), site, CEnvironment::ChannelManagerGet("IO"),
                               CEnvironment::ChannelIndexGet("IO"));
    CTaskPool::Instance()->Terminate(0);
}

} // namespace

extern "C" void firmware_main() {
    CPlatformEnvironment* const environment = CPlatformEnvironment::Create(0, false, false, false);
    constexpr int priority = 64;
    // build_station ends by terminating the task that it runs in, so it gets one of its own while
    // this thread goes on to Idle().
    CTaskPool::Instance()->Spawn("MAIN", priority, 1024, build_station, nullptr, true);
    environment->Idle();
}
