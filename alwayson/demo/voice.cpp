// The hub listens while its host sleeps.

#include "alwayson/audio/test/data.h"
#include "alwayson/demo/second_part.h"
#include "chip/host/hub/audio_host.h"

#include <cstdio>

using namespace chip::hub;

namespace {

// Three things decide the result: the read through the DSP's node succeeds, samples pile up in its
// FIFO within the 1000 microseconds that pass, and the board's DSP has lost its power once the
// chain is back in kReady.
bool show_dsp(HubMachine& machine, AudioHost& sound) {
    using namespace audio;
    std::puts("\n-- the audio DSP is powered, loaded and routed, and switched off again");
    if (!sound.request(node::high_performance_chain, AudioNodeStates::kRunning) ||
        !machine.hub.pass(1000))
        return false;
    const Response words = sound.read_registers(node::dsp, pack(std::uint64_t{0x100000}), 4);
    const std::size_t samples = machine.board.dsp.fifo().size();
    std::printf("its memory begins with \"%.4s\"; %zu samples wait in its FIFO\n",
                words ? reinterpret_cast<const char*>(words.reply.data()) : "", samples);
    // The operands run from left to right, so the power is looked at only after the chain has left
    // kRunning. The samples were counted above, while it still ran.
    return words && samples != 0 &&
           sound.request(node::high_performance_chain, AudioNodeStates::kReady) &&
           !machine.board.dsp.has_power();
}

bool show_trigger(HubMachine& machine, AudioHost& sound) {
    HubHost& hub = machine.hub;
    std::puts("\n-- the host hands over a keyword model, starts the microphones and sleeps");
    std::optional<voice::VoiceTriggerEventRecord> event;
    std::vector<std::int16_t> history;
    // The listener writes to this function's locals by reference, so it mustn't be called after
    // the return; show_voice() replaces it right then. Each block without a packet overwrites the
    // history, which leaves the latest one.
    hub.listen([&](const Report& report) {
        if (report.header.type == voice::report::trigger)
            event = unpack<voice::VoiceTriggerEventRecord>(report.payload);
        if (const auto block = AudioBlock::from(report.header, report.payload, report.was_stored);
            block && !block->packet)
            history = block->samples;
    });
    if (!sound.load_keyword(audio_data::keyword_blob()) || !sound.start_listening() ||
        !sound.configure_microphones() ||
        !sound.request(audio::node::low_power_chain, audio::AudioNodeStates::kRunning) ||
        !hub.sleep())
        return false;

    machine.world.sound.hiss(machine.now(), 10, 0.005);
    // Plays a recording from the present moment and lets the hub run until 0.8 s after its end: a
    // recording of 1 s takes 1,800,000 microseconds. The start is returned to be compared with the
    // time in the event.
    const auto say = [&](const char* words, std::vector<std::int16_t> recording) {
        const double start = machine.now();
        const double end = machine.world.sound.play(start, std::move(recording), 16000);
        hub.pass(static_cast<std::uint64_t>((end + 0.8 - start) * 1e6)); // it takes half a second
        std::printf("at %.3f s somebody says \"%s\": ", start, words);
        if (hub.wake_requests().empty()) std::puts("the host sleeps on");
        for (const HubHost::Doorbell& doorbell : hub.wake_requests())
            std::printf("%s rings with reason %u\n", hub.endpoint(doorbell.endpoint).name,
                        doorbell.value);
        return start;
    };
    say("Hey Alex, is it late?", audio_data::other_words());
    // A doorbell here means that the wrong words woke the host, and the scene has failed.
    if (!hub.wake_requests().empty()) return false;
    const double start = say("Hey Ellix", audio_data::phrase());
    // Exactly one doorbell may ring. The event is tested last, so a report that comes in during
    // wake() counts too.
    if (hub.wake_requests().size() != 1 || !hub.wake() || !event) return false;

    const double placed = static_cast<double>(event->timeStamp) / 1e6;
    std::printf("awake, the host reads that the phrase began at %.3f s\n", placed);
    // Four channels at 16 samples per millisecond: the 256,000 bytes demanded below are 128,000
    // samples, 32,000 for each channel, and so 2000 ms.
    std::printf("and saves the last %zu ms of four microphones as build/always-on-history.wav\n",
                history.size() / 4 / 16);
    return std::abs(placed - start) < 0.1 && 2 * history.size() == 256'000 &&
           chip::write_file("always-on-history.wav", wave_file(history, 4, 16000)) &&
           sound.request(audio::node::low_power_chain, audio::AudioNodeStates::kReady);
}

} // namespace

bool show_voice(HubMachine& machine) {
    AudioHost sound(machine.hub);
    const bool has_held = show_dsp(machine, sound) && show_trigger(machine, sound);
    // This happens after a failure too, since the listener of show_trigger() refers to locals that
    // are gone.
    machine.hub.listen([](const Report&) {});
    return has_held;
}
