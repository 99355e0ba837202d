/*
 * Plays out one call of the device in the hub's simulated world, and checks that the hub wakes its
 * host for the phrase and at the right time. Gesture, noise and speech are scheduled ahead on the
 * hub's clock, then time passes while the host sleeps. Doorbells tell who wants the host, and the
 * report that arrives through the callback tells when the phrase began. `prepare` has to succeed
 * first, as it loads the keyword.
 */
#include "chip/demo/listener.h"

#include "alwayson/audio/test/data.h"

#include <cmath>
#include <cstdio>

namespace chip::demo {

using namespace chip::hub;

Listener::Listener(HubSystem& hub) : hub_(hub) {
    hub.host.listen([this](const Report& report) {
        motion_.take(report);
        if (report.header.type != voice::report::trigger) return;
        const auto event = unpack<voice::VoiceTriggerEventRecord>(report.payload);
        // From microseconds to seconds, to compare with `now`.
        phrase_began_ = static_cast<double>(event.timeStamp) / 1e6;
    });
}

bool Listener::prepare() {
    return check(motion_.introduce() && sound_.load_keyword(audio_data::keyword_blob()) &&
                     sound_.start_listening() && sound_.configure_microphones(),
                 "the hub doesn't listen");
}

bool Listener::set_microphones(std::uint32_t state) {
    return check(bool{sound_.request(audio::node::low_power_chain, state)},
                 "the microphones don't follow");
}

bool Listener::pass_until(double time) {
    // `time` is a moment on the hub's clock, not a duration, and has to lie ahead, since the
    // difference becomes unsigned.
    return hub_.host.pass(static_cast<std::uint64_t>((time - now()) * 1e6));
}

// The gesture of raising the device may ring, too.
bool Listener::is_called() const {
    return std::ranges::any_of(hub_.host.wake_requests(), [this](const HubHost::Doorbell& it) {
        return hub_.host.endpoint(it.endpoint).name == std::string_view("zeph-voicetrigger");
    });
}

bool Listener::sleep_until_called(double degrees) {
    constexpr double rest = 0.3, raising = 0.5, afterwards = 0.8; // seconds
    // Otherwise the time of an earlier call could pass for this one's.
    phrase_began_.reset();
    if (!set_microphones(audio::AudioNodeStates::kRunning) || !hub_.host.sleep()) return false;
    std::printf("host:     sleeps at %.2f s\n", now());

    // The phrase starts as the movement ends: from 2.00 s, the device turns at 2.30 s and the user
    // speaks at 2.80 s.
    const double spoken = now() + rest + raising;
    hub_.world.turn(now() + rest, raising, y_axis * -1, degrees);
    hub_.world.sound.hiss(now(), 4, 0.005);
    const double end = hub_.world.sound.play(spoken, audio_data::phrase(), 16000);
    std::printf("user:     raises the device by %.0f degrees, and says \"Hey Ellix\" at %.2f s\n",
                degrees, spoken);
    // By now the device has been raised but nothing said, so a voice trigger here would be a false
    // one.
    if (!pass_until(spoken) || !check(!is_called(), "the host is called too early") ||
        !pass_until(end + afterwards))
        return false;
    for (const HubHost::Doorbell& doorbell : hub_.host.wake_requests())
        std::printf("hub:      %s rings with reason %u\n",
                    hub_.host.endpoint(doorbell.endpoint).name, doorbell.value);
    // The doorbells are read while the host still sleeps, the phrase's time only once it is awake.
    if (!check(is_called(), "the host isn't called") || !hub_.host.wake() ||
        !check(phrase_began_.has_value(), "the hub hasn't heard the phrase"))
        return false;
    std::printf("hub:      wakes the host: the phrase began at %.2f s\n", *phrase_began_);
    return check(std::abs(*phrase_began_ - spoken) < 0.1, "that is the wrong time") &&
           set_microphones(audio::AudioNodeStates::kReady);
}

} // namespace chip::demo
