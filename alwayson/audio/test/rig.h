#pragma once
// The hub's rig with the audio host. Microphones skip their bits unless a test is about them.

#include "alwayson/audio/test/data.h"
#include "alwayson/test/rig.h"
#include "chip/host/hub/audio_host.h"

using chip::hub::AudioBlock;
using chip::hub::Bytes;
using chip::hub::pack;
using chip::hub::unpack;
using Detail = chip::hub::PdmController::Detail;

template <Detail detail>
struct AudioRig : testing::Test, HubRig {
    AudioRig() : HubRig({.microphones = detail}) {}
    void SetUp() override { ASSERT_TRUE(start()) << machine.stop_text(); }

    testing::AssertionResult capture(const chip::hub::Decimation& decimation = {}) {
        const auto configured = sound.configure_microphones(decimation);
        const auto running = go(audio::node::low_power_chain, audio::AudioNodeStates::kRunning);
        return configured && running == OSPRY_OK
                   ? testing::AssertionSuccess()
                   : testing::AssertionFailure() << std::hex << configured.status << ' ' << running;
    }
    OSPRYResult go(audio::Code chain, audio::Code state) {
        return sound.request(chain, state).status;
    }
    audio::Code state_of(audio::Code node) {
        const bool is_chain =
            node == audio::node::low_power_chain || node == audio::node::high_performance_chain;
        return sound.get(node, is_chain ? 200 : 100).word();
    }

    /// What the host has got since the last call. Each report has to be whole, with a right XOR.
    std::vector<AudioBlock> blocks() {
        std::vector<AudioBlock> all;
        for (const Heard& report : take(sound.audio_service)) {
            const auto block = AudioBlock::from(report.header, report.payload, report.was_stored);
            EXPECT_TRUE(block) << "type " << report.header.type;
            if (block) all.push_back(*block);
        }
        return all;
    }

    chip::hub::AudioHost sound{hub};
};
using Audio = AudioRig<Detail::samples>;
