// voice-cost-host IMAGE: counts the whole firmware's instructions for 10 ms of listening, from the
// microphones' FIFO through the history to the detector's decision.

#include "alwayson/audio/test/data.h"
#include "alwayson/demo/machine.h"
#include "chip/host/hub/audio_host.h"
#include "chip/monitor/world.h"

#include <cstdio>
#include <memory>
#include <utility>

namespace {

/// A tenth of the time at 24 MHz.
constexpr unsigned to_reach = 24'000;

/// 0 when a packet hasn't reached the detector.
unsigned measure(HubMachine& machine) {
    constexpr unsigned blocks = 25, block_time = 20'000;
    machine.world.sound.play(machine.now(), audio_data::other_words(), 16000);
    // What the host does while the firmware is at work would count as the firmware's.
    const auto keep_still = [&] {
        chip::monitor::world::keep_still(machine.core.now() + 24 * 500);
        return false;
    };
    std::uint64_t first = 0, last = 0;
    unsigned seen = 0;
    // From one block's first look at the FIFO to that of a later one.
    std::uint64_t looked_at = 0;
    machine.core.listener = [&](const chip::Device&, std::uint64_t offset, bool writes) {
        if (writes || offset != shim_registers::block({}) + shim_registers::level) return;
        const std::uint64_t now = machine.core.now();
        if (now - std::exchange(looked_at, now) < 24 * block_time / 2) return;
        (seen++ == 0 ? first : last) = machine.core.instructions();
    };
    for (unsigned block = 0; block <= blocks; ++block) {
        machine.core.run_until(24 * block_time, keep_still);
        machine.host.poll();
    }
    machine.core.listener = [](const chip::Device&, std::uint64_t, bool) {};
    return seen < blocks ? 0 : static_cast<unsigned>((last - first) / (seen - 1) / 2);
}

struct Counts {
    unsigned asleep = 0, streaming = 0;
};

Counts measure_image(const char* image, bool may_idle) {
    const auto machine = std::make_unique<HubMachine>();
    chip::hub::HubHost& hub = machine->hub;
    chip::hub::AudioHost sound(hub);
    auto boot = chip::hub::Boot::quiet();
    boot.may_idle = may_idle;
    if (!machine->start(image, boot) || !hub.open() ||
        !sound.load_keyword(audio_data::keyword_blob()) || !sound.start_listening() ||
        !sound.configure_microphones() ||
        !sound.request(audio::node::low_power_chain, audio::AudioNodeStates::kRunning) ||
        !hub.pass(300'000))
        return {};
    Counts counts{.streaming = measure(*machine)};
    if (!hub.sleep()) return {};
    counts.asleep = measure(*machine);
    const auto property = [&](std::uint32_t id) { return hub.get(sound.voice_service, id).word(); };
    const bool has_heard_all = hub.wake() && property(voice::kPropertyPacketCount) >= 64 &&
                               property(voice::kPropertyDroppedMessages) == 0;
    return has_heard_all ? counts : Counts{};
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) return 2;
    // An idle processor also pays for the kernel's way into each sleep and out of it.
    const Counts awake = measure_image(argv[1], false), idling = measure_image(argv[1], true);
    std::printf("instructions for 10 ms of four microphones\n"
                "                                awake  idling\n"
                "  while the host sleeps        %6u  %6u   to reach, awake: %u\n"
                "  and with the stream to it    %6u  %6u\n",
                awake.asleep, idling.asleep, to_reach, awake.streaming, idling.streaming);
    return awake.asleep != 0 && idling.asleep != 0 && awake.asleep <= to_reach ? 0 : 1;
}
