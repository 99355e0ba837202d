/*
 * Divides one block of shared memory into a pair of rings for each link, and tells hub and camera
 * of it in their own addresses. The hub announces a message by a store to the doorbell page, which
 * arrives in `write` and goes on to one interrupt line of the camera. The camera stores straight
 * into the hub's interrupt controller, through a window that `meet` attaches. An end that gets a
 * new core goes through `leave` and `meet` before the links are opened again.
 */
#include "chip/demo/camera_links.h"

#include "alwayson/board.h"
#include "camera/neighbour/places.h"

namespace chip::demo {

namespace {

constexpr unsigned first_hub_line = 40;
constexpr neighbour::Doorbell camera_line{neighbour::camera_doorbell.wrapper, 103};
constexpr neighbour::Doorbell hub_line(zeph::link::Index index) {
    return {zeph::board::wrapper, first_hub_line + index};
}

} // namespace

CameraLinks::CameraLinks(const End& hub, const End& camera)
    : hub_(hub), camera_(camera), for_hub_(hub.core.lend(2 * ring_size * zeph::link::count)),
      for_camera_(camera.core.share(for_hub_)) {
    meet(hub.core);
    meet(camera.core);
}

CameraLinks::~CameraLinks() {
    leave(camera_.core);
    leave(hub_.core);
}

// The end is told by the core's address, not by its state. The other end keeps its share, from
// which `meet` can lend the same rings to the new core, so only one may be away at a time. A new
// hub knows no rings, hence the reset of `is_configured_`.
void CameraLinks::leave(const Coprocessor& core) {
    const bool is_hub = &core == &hub_.core;
    SharedMemory& memory = is_hub ? for_hub_ : for_camera_;
    if (memory) (is_hub ? hub_ : camera_).core.take_back(memory);
    memory = {};
    if (is_hub) is_configured_ = false;
}

void CameraLinks::meet(const Coprocessor& core) {
    constexpr std::uint64_t window_size = 0x1000;
    if (&core == &hub_.core) {
        if (!for_hub_) for_hub_ = hub_.core.share(for_camera_);
        hub_.core.attach(zeph::link::doorbell_page, zeph::link::doorbell_page_size, *this);
    } else if (!for_camera_) {
        for_camera_ = camera_.core.share(for_hub_);
    }
    // Needed whichever end is new: a new camera lacks the window, and a new hub has other
    // interrupts behind it.
    camera_.core.attach(hub_line({}).window(), window_size, hub_.wrapper.interrupts());
}

void CameraLinks::write(std::uint64_t, unsigned, std::uint64_t) {
    if (!is_held_) ring();
}

void CameraLinks::hold(bool on) {
    is_held_ = on;
    // One ring stands for however many were held back, and comes even if there were none.
    if (!on) ring();
}

void CameraLinks::ring() {
    camera_.wrapper.interrupts().write(camera_line.set() - camera_line.window(), 4,
                                       camera_line.bit());
}

zeph::link::Configuration CameraLinks::of_hub(Index index) const {
    // Link 1 begins 0x4000 into the block: from the camera at 0x4000, to the camera at 0x6000.
    const std::uint64_t first = for_hub_.address + 2 * ring_size * index;
    return {.index = index,
            .doorbell_address = zeph::link::doorbell_page + 4 * index,
            .doorbell_value = 1,
            .from_camera = first,
            .from_camera_size = ring_size,
            .interrupt = first_hub_line + index,
            .to_camera = first + ring_size,
            .to_camera_size = ring_size};
}

sCIspRingPair CameraLinks::of_camera(Index index) const {
    // The same rings as in `of_hub`, with the one towards the camera first. The record takes
    // 32-bit addresses, so the camera's share has to lie below 4 GiB.
    const auto first = static_cast<std::uint32_t>(for_camera_.address + 2 * ring_size * index);
    return {first + ring_size,    ring_size, first, ring_size, hub_line(index).set(),
            hub_line(index).bit()};
}

bool CameraLinks::open(hub::HubHost& hub, CameraHost& camera) {
    using namespace zeph::link;
    // A failure leaves the links before it enabled.
    for (const Index index : {motion, control, tarsa})
        if ((!is_configured_ && !hub.set("galdrincontrol", configuration, of_hub(index))) ||
            !hub.set("galdrincontrol", enabled, index, 1u) ||
            !camera.ask<CISP_CMD_CH_MC_ZEPH_ISP_ENDPOINT_INFO_SET>(
                {.endpoint = index, .rings = of_camera(index)}))
            return false;
    return is_configured_ = true;
}

bool CameraLinks::close(hub::HubHost& hub) {
    using namespace zeph::link;
    bool is_closed = true;
    // Goes on after a refusal, so that the other links are still closed.
    for (const Index index : {motion, control, tarsa})
        is_closed &= bool{hub.set("galdrincontrol", enabled, index, 0u)};
    return is_closed;
}

} // namespace chip::demo
