/*
 * Turns the simulated scene as a hand would, and sends the camera matching motion samples in the
 * place of the always-on processor. connect() lays two rings in shared memory, tells the camera
 * where they are and sets the alarm, after which ring() sends a sample and sets the next alarm
 * each time. Scene and samples both take their movement from attitude(), so the camera hears of
 * the motion that it sees. Times are in the coprocessor's ticks, 24 to a microsecond.
 */
#include "camera/test/histories/HandHeld.h"

#include "alwayson/camera_link_wire.h"
#include "camera/neighbour/places.h"

namespace camera::test {

namespace {

constexpr std::uint32_t ring_size = 0x2000;
constexpr neighbour::Doorbell doorbell{neighbour::camera_doorbell.wrapper, 103};
// The camera is given this address in connect(). What it writes there reaches doorbell_, which
// ignores it.
constexpr std::uint32_t own_doorbell = 0xF1234000;

// Copies the value's bytes as they lie in memory, so it is meant for plain records without
// pointers.
void append(chip::hub::Bytes& bytes, const auto& value) {
    const auto more = std::as_bytes(std::span(&value, 1));
    bytes.insert(bytes.end(), more.begin(), more.end());
}

} // namespace

HandHeld::HandHeld(chip::CameraSystem& system)
    : system_(system), core_(system.host.coprocessor()), memory_(core_.lend(2 * ring_size)) {
    core_.attach(own_doorbell, 4, doorbell_);
    system_.board.scene().turn = [this](double seconds) { return attitude(seconds); };
}

// Without this the alarm could still call ring() on an object that is gone.
HandHeld::~HandHeld() { core_.set_alarm(*this, chip::Clock::never); }

bool HandHeld::connect() {
    sIOPRingBuffer_t header = {};
    // The size counts only what follows the header: 8192 bytes less the header itself.
    header._size = ring_size - sizeof(header);
    header._version = IOP_RINGBUFFER_VERSION_V2 << header.versionShift;
    for (const std::size_t ring : {0u, ring_size})
        std::memcpy(memory_.data + ring, &header, sizeof(header));
    to_camera_ = chip::hub::Ring({memory_.data, ring_size});
    // The link's record has 32 bits for an address, so the shared memory must lie below 4 GiB.
    const auto first = static_cast<std::uint32_t>(memory_.address);
    core_.set_alarm(*this, core_.now() + interval);
    // Both clocks are read for the same moment, which lets the camera relate the samples'
    // microseconds to its own time codes. At 48,000 ticks after loaded_ the first value is 2000.
    return system_.camera.ask<CISP_CMD_UMBEL2_CLOCK_SET>(
               {.first = (core_.now() - loaded_) / microsecond,
                .second = system_.wrapper.isp_config().time_code()}) &&
           system_.camera.ask<CISP_CMD_CH_MC_ZEPH_ISP_ENDPOINT_INFO_SET>(
               {.endpoint = zeph::link::motion,
                .rings = {first, ring_size, first + ring_size, ring_size, own_doorbell, 1}});
}

bool HandHeld::begin_anew(double heading) {
    // Must be set before connect(), which sends the clock reckoned from it.
    loaded_ = core_.now();
    heading_ = heading;
    return connect();
}

double HandHeld::seconds_at(std::uint64_t time_code) const {
    constexpr std::uint64_t ticks = 4; // in a time code
    // A time code that is 6,000,000 old lies 24,000,000 ticks back, which is one second. The code
    // must not lie in the future, or the unsigned age wraps round.
    const std::uint64_t age = system_.wrapper.isp_config().time_code() - time_code;
    return static_cast<double>(core_.now() - ticks * age) / a_second;
}

void HandHeld::shake(std::uint64_t time_code) {
    shakes_since_ = seconds_at(time_code);
    // The next sample comes a full interval of 5 milliseconds from here, wherever the old alarm
    // stood.
    core_.set_alarm(*this, core_.now() + interval);
}
void HandHeld::rest() { shakes_since_.reset(); }

chip::Rotation HandHeld::attitude(double seconds) const {
    using chip::degree, chip::Rotation;
    // A movement given from outside replaces the shaking altogether.
    if (movement) return movement(seconds);
    if (!shakes_since_ || seconds < *shakes_since_) return {};
    // Both sines begin at 0, so the scene doesn't jump. They make 4 and 3 swings a second and so
    // meet again after each whole second; the first reaches its 0.5 degrees after 1/16 second.
    const double turns = 2 * M_PI * (seconds - *shakes_since_);
    return Rotation::about(chip::x_axis, 0.5 * degree * std::sin(4 * turns)) *
           Rotation::about(chip::y_axis, 0.3 * degree * std::sin(3 * turns));
}

void HandHeld::ring() {
    constexpr double delay = 0.003; // seconds: the stabiliser reckons with samples that lag so far
    // Set before the silence is looked at, so that the samples resume by themselves when it is
    // over.
    core_.set_alarm(*this, core_.now() + interval);
    if (core_.now() < silent_until_) return;
    // The heading is added to the report alone and not to the scene, which turns by attitude()
    // only.
    const chip::Rotation it = chip::Rotation::about(chip::z_axis, heading_) *
                              attitude(static_cast<double>(core_.now()) / a_second - delay);
    const zeph::link::MotionSample sample = {
        .state = zeph::link::MotionSample::converged,
        .time = (core_.now() - loaded_) / microsecond,
        .attitude = {float(it.v.x), float(it.v.y), float(it.v.z), float(it.w)},
        .predicted = {float(it.v.x), float(it.v.y), float(it.v.z), float(it.w)},
        .gravity = {float(down_.x), float(down_.y), float(down_.z)}};
    chip::hub::Bytes message;
    append(message, ZephTlPacketHeader{});
    append(message, OSPRYReportHeader{.payloadSize = sizeof(sample),
                                      .type = zeph::link::motion_sample,
                                      .value = sequence_++});
    append(message, sample);
    // The camera is woken only if the ring has taken the message. Otherwise this sample is lost,
    // its sequence number is used up, and the next alarm brings another.
    if (to_camera_.write({.payload = message}))
        system_.wrapper.core().interrupts().write(doorbell.set() - doorbell.window(), 4,
                                                  doorbell.bit());
}

} // namespace camera::test
