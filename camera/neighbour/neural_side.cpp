// The neural accelerator's platform with a station in the place of its controller.

#include "camera/neighbour/neural_side.h"

#include "camera/neighbour/Station.h"
#include "camera/neighbour/places.h"
#include "pellum/objects/CRoot.h"
#include "pellum/version.h"
#include "platform/kedri/neighbour.h"
#include "platform/korvo/CPlatformEnvironment.h"

#include <new>

extern "C" constinit const sVersionRecord version_record = {};

namespace neighbour {

namespace {

void build_station() {
    namespace own = kedri::neighbour;
    own::map_doorbell(camera_doorbell.set());
    new (std::nothrow)
        Station(CRoot::Instance(), {true, own::interrupt, own::clear_register},
                CEnvironment::ChannelManagerGet("IO"), CEnvironment::ChannelIndexGet("IO"));
    CTaskPool::Instance()->Terminate(0);
}

} // namespace

void neural_main() {
    // Without page wiring: a station keeps orders in the buffers of the host.
    CPlatformEnvironment* const environment = CPlatformEnvironment::Create(0);
    constexpr int priority = 64;
    CTaskPool::Instance()->Spawn("MAIN", priority, 1024, build_station, nullptr, true);
    environment->Idle();
}

} // namespace neighbour
