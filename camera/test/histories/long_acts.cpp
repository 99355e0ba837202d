/*
 * Plays a host that does larger pieces of work on a test device: it replays recorded frames,
 * develops raw ones, warps a picture, plans bursts and loads a set file. Where an act has
 * variants, it picks one by a remainder of its number, so any number will do. Replaying and
 * developing end the camera's stream before and after; the other acts leave it alone. No act
 * returns a result: where a step fails, those that build on it are left out.
 */
#include "camera/test/histories/long_acts.h"

#include "camera/demo/Cinema.h"
#include "camera/demo/Darkroom.h"
#include "camera/test/histories/acts.h"
#include "chip/host/camera/host_jobs.h"

namespace camera::test {

namespace {

constexpr unsigned film_length = 2;

// Clearing the lowest bit gives the pair's first channel, so both partners get the same mask: 2
// and 3 both give 3 << 2, or 0b1100.
sCIspControllerCmdHdrCh to_pair_of(std::uint16_t channel) {
    return {.dest = {.chBitMask = static_cast<std::uint16_t>(3 << (channel & ~1)), .group = 1}};
}

using Plan = void (*)(Device& it, std::uint16_t channel);

// burst_as_planned picks by position, so another order or length changes which plan a number
// stands for. With these nine, 11 gives 11 % 9 = 2, the third.
constexpr Plan plans[] = {
    [](Device& it, std::uint16_t channel) {
        tell<CISP_CMD_CH_AE_BRACKETING_MANUAL_SET>(
            it, channel, {.count = 3, .times = {1000, 4000, 16'000}, .gains = {256, 256, 512}});
    },
    [](Device& it, std::uint16_t channel) {
        tell<CISP_CMD_CH_AE_BRACKETING_OISPARAMS_SET>(
            it, channel,
            {.count = 3,
             .values = {AE_BRACKET_FRAME_SHORT, AE_BRACKET_FRAME_STABILISED,
                        AE_BRACKET_FRAME_LONG}});
    },
    [](Device& it, std::uint16_t channel) { // the lens moves from frame to frame
        // Both commands carry the same count, as they describe the same three frames.
        tell<CISP_CMD_CH_AE_BRACKETING_FOCUS_DELTA_SET>(it, channel,
                                                        {.count = 3, .first = {0, 20, -20}});
        tell<CISP_CMD_CH_AE_BRACKETING_SDOF_PARAMS_SET>(it, channel, {.count = 3});
    },
    [](Device& it, std::uint16_t channel) { // one more still comes from the history
        tell<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(it, channel,
                                                   {.count = 2,
                                                    .values = {-256},
                                                    .historyEnable = 1,
                                                    .history = {.retain = 1, .mode = 2}});
    },
    [](Device& it, std::uint16_t channel) {
        sCIspCmdChUnifiedBracketingParamsSet plan;
        plan.count = 3;
        plan.frames[0].evStep = -256;
        tell<CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET>(it, channel, plan);
    },
    [](Device& it, std::uint16_t channel) {
        sCIspCmdChAEBracketingDualParamsSet plan;
        // The command is sent by one channel, but its header names both, and the plan has values
        // for each partner.
        plan.header = to_pair_of(channel);
        plan.count = 3;
        plan.values[0] = plan.partnerValues[0] = -256;
        tell<CISP_CMD_CH_AE_BRACKETING_DUAL_PARAMS_SET>(it, channel, plan);
    },
    [](Device& it, std::uint16_t channel) {
        sCIspCmdChDualUnifiedBracketingParamsSet plan;
        plan.header = to_pair_of(channel);
        plan.count = 3;
        plan.frames[0].evStep = plan.partnerFrames[0].evStep = -256;
        tell<CISP_CMD_CH_DUAL_UNIFIED_BRACKETING_PARAMS_SET>(it, channel, plan);
    },
    [](Device& it, std::uint16_t channel) {
        tell<CISP_CMD_CH_KVZ_PROJECTOR_BRACKETING_MANUAL_SET>(
            it, channel,
            {.count = 2,
             .times = {1000, 2000},
             .gains = {256, 256},
             .patterns = {CISP_STROBE_PATTERN_FLOOD, 1}});
    },
    [](Device& it, std::uint16_t channel) {
        tell<CISP_CMD_CH_KVZ_DOUBLET_BRACKETING_SET>(it, channel, {.pairCount = 2, .pairs = {}});
    },
};

} // namespace

// The name has to be the one that replay records under.
void order_replay(Device& it, std::uint16_t channel, unsigned frames) {
    tell<CISP_CMD_CH_REPLAY>(it, channel, {.name = "film", .frames = frames, .loopback = 1});
}

void replay(Device& it, std::uint16_t channel, unsigned value) {
    it.end(channel);
    demo::Cinema cinema(it.camera, channel, it.usual_configurations[channel]);
    if (cinema.record("film", film_length, [] {})) {
        // Ordered between recording and starting, since it is the next stream that shows the film.
        order_replay(it, channel, film_length);
        // Waits only if the start succeeded, for 0 to 3: at most one more than the film is long.
        cinema.start() && cinema.wait_for(value % 4);
    }
    it.end(channel);
}

void develop(Device& it, std::uint16_t channel, unsigned value) {
    it.end(channel);
    demo::Darkroom room(it.camera, channel);
    if (room.expose(it.usual_configurations[channel], 2) && room.open()) {
        // Once for an even value, twice for an odd one.
        for (unsigned i = 0; i <= value % 2; ++i)
            room.develop();
        room.close();
    }
    it.end(channel);
}

void warp(Device& it, std::uint16_t channel, unsigned value) {
    namespace gp = chip::general_process;
    constexpr gp::Warp::Rect all = {0, 0, 256, 128};
    // On the heap, so that its memory can outlive this function if the picture doesn't come back.
    auto jobs = std::make_unique<chip::HostJobs>(it.camera, channel);
    const auto picture = jobs->picture(all.width, all.height, CISP_INPUT_FORMAT_YCC420);
    const auto session = jobs->start(GENERAL_PROCESSING_STRIP);
    if (!session) return;
    const gp::Warp shifted = gp::Warp().add(all, all, gp::shift(8, 0));
    // The same picture is source and target, so the engine writes into memory that it also reads.
    jobs->send(jobs->request(*session, picture, gp::parameter_block({.warp = shifted}), picture));
    const bool isBack = jobs->wait();
    // An even value leaves the session open.
    if (value % 2 != 0) jobs->stop(*session);
    // Beside a fast stream the engine may take the picture much later: its memory stays.
    if (!isBack) static_cast<void>(jobs.release());
}

void burst_as_planned(Device& it, std::uint16_t channel, unsigned value) {
    plans[value % std::size(plans)](it, channel);
}

// The file holds a single command, an exposure bias, already addressed to this channel.
void load_set_file(Device& it, std::uint16_t channel, std::uint32_t version, std::uint16_t bias) {
    it.camera.load_set_file(
        channel, {.mainVersion = version},
        std::array{bytes_of<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(channel, {.bias = bias})});
}

} // namespace camera::test
