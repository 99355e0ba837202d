// Cameras take turns on a statistics engine: what one's frames or its host's wishes leave in it
// mustn't reach the next one's.

#include "camera/IspEngine/registers/blocks/statistics.h"
#include "camera/controller/Cresk/tables.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/demo/Darkroom.h"
#include "camera/drivers/STAT/default_list.h"

#include <map>
#include <sstream>

namespace camera::test {
namespace {

namespace meter = isp::statistics;

/// Bits that may be as somebody has left them.
constexpr struct {
    // These offsets count from the start of a unit's block, since note() subtracts the unit's base
    // before it looks a register up here. One table therefore serves each unit.
    isp::Range registers;
    // The bits to leave out of the comparison, which is the whole register unless an entry says
    // otherwise. With ~1u for histogram_on, bit 0 is still compared: whether the histograms are on
    // counts, the rest of that register doesn't.
    std::uint32_t bits = ~0u;
} left[] = {
    {{meter::defect_count.offset, meter::defect_count[3].offset}}, // results
    {{meter::inverse_black_level.gain.offset,
      meter::inverse_black_level.gain[3].offset}}, // exposure
    // Details of local histograms that are off.
    {{meter::local::histogram_on.offset, meter::local::histogram_on.offset}, ~1u},
    {{meter::local::histogram_region.start.x.offset, meter::local::histogram_block.x.offset}},
};

/// What counts of the engines' settings, by bank and offset.
using Registers = std::map<std::pair<unsigned, std::uint32_t>, std::uint32_t>;

// Reads back the registers that the unit's default settings name and clears the bits that don't
// count, so that they compare as 0 on both sides. A later frame overwrites what an earlier one
// left for the same bank and offset; after several frames the last value stands.
void note(Registers& registers, const chip::isp::Bank& bank, int unit) {
    for (const _sRegActionPair& setting : meter::default_settings(unit)) {
        std::uint32_t value = bank.read(setting.offset);
        for (const auto& it : left)
            if (it.registers.contains(setting.offset - meter::bases[unit])) value &= ~it.bits;
        registers[{bank.number(), setting.offset}] = value;
    }
}

// Takes the found registers by value because looking up a missing place adds it as 0. A register
// that was never noted thus reads as 0 in the comparison. Places that are in found alone aren't
// looked at. An empty text means that nothing differs.
std::string differences(Registers found, const Registers& expected) {
    std::ostringstream text;
    for (const auto& [place, value] : expected)
        if (const std::uint32_t is = found[place]; is != value)
            text << std::hex << place.first << ":" << place.second << " is " << is << " instead of "
                 << value << "\n";
    return text.str();
}

// Takes down the registers at each frame of the statistics engine and compares what the subject's
// frames meet on an untouched system with what they meet after a disturbance. stream() and look()
// fill and empty the shared map seen, so whoever reads it has to clear it first and take it before
// the next stream.
struct RegistersOfCameras : WholeCamera {
    static constexpr std::uint16_t subject = tele, other = front; ///< of one slot
    /// Comes while a stream has settled, which goes on afterwards.
    using Interruption = std::function<bool(chip::CameraStream&, std::uint32_t configuration)>;

    void SetUp() override {
        WholeCamera::SetUp();
        system.board.statistics().detail = chip::Detail::none;
        system.board.front_end().set_detail(chip::Detail::none);
        system.board.isp().set_detail(chip::Detail{33});
        // The hook is set before the cameras start and stays for the whole test. It notes the
        // frames of whichever camera has the engine, the disturbing one's too.
        system.board.statistics().on_frame = [this](const auto& bank, int unit) {
            note(seen, bank, unit);
        };
        ASSERT_TRUE(camera.start(1 << subject | 1 << other));
    }

    // Lets eight frames pass before anything counts, and eight more behind an interruption. The
    // interruption gets the configuration too, because one that stops the stream has to configure
    // it again.
    bool stream(std::uint16_t channel, std::uint32_t configuration,
                const Interruption& interrupt = nullptr) {
        chip::CameraStream it(camera, channel);
        const auto settles = [&] { return it.wait_for_frames(8); };
        if (!it.configure(configuration) || !it.start() || !settles() ||
            (interrupt && !(interrupt(it, configuration) && settles())))
            return false;
        // Drops what the settling frames left, and also what another camera's stream has noted
        // during an interruption. The two frames that follow are what the caller gets to see.
        seen.clear();
        return it.wait_for_frames(2) && it.stop();
    }
    /// What the subject's frames find: on their way, through memory, and from the host.
    std::array<Registers, 3> look(const Interruption& interrupt = nullptr) {
        std::array<Registers, 3> found;
        // Configuration 0 goes to found[0] and binned to found[1]. Taking seen with an exchange
        // leaves it empty for the next round.
        for (const std::uint32_t configuration : {0u, binned}) {
            EXPECT_TRUE(stream(subject, configuration, interrupt));
            found[configuration != 0] = std::exchange(seen, {});
        }
        demo::Darkroom room{camera, subject};
        EXPECT_TRUE(room.expose(binned, 8) && room.open());
        // Exposing the frame has streamed from the sensor and filled the map, so it is emptied
        // once more. What remains comes from developing alone, and the interruption has no part in
        // this third way.
        seen.clear();
        EXPECT_TRUE(room.develop() && room.close());
        found[2] = std::exchange(seen, {});
        return found;
    }
    /// One after the other, so that the engines keep their power.
    void end_sessions() {
        constexpr std::uint32_t given_channels = 1;
        for (const std::uint32_t mask : {1 << subject, 1 << other})
            ASSERT_TRUE(camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = mask}) &&
                        camera.start(mask));
    }

    template <eCIspCmdID id>
    bool ask(std::uint16_t channel, const wire::RecordOf<id>& record) {
        return bool(camera.ask<id>(channel, record));
    }
    // Wishes for much that differs from the defaults, on one channel. It gives up at the first
    // request that is refused, so true means that the whole list has been accepted.
    bool want_all(std::uint16_t channel) {
        constexpr sCIspRectNormalized corner = {100, 200, 200, 100};
        sFEStatCSCConfig colours = default_csc;
        colours.chromaScale[0] /= 2;
        return ask<CISP_CMD_VEMRA_CH_LOCAL_HISTOGRAM_ENABLE>(channel, {.value = 1}) &&
               ask<CISP_CMD_VEMRA_CH_TILE_REGION_SET>(channel, {.value = {8, 4, corner}}) &&
               ask<CISP_CMD_VEMRA_CH_AWB_WINDOW_PARAM_SET>(channel,
                                                           {.winID = 1, .window = corner}) &&
               ask<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>(channel,
                                                          {.winID = 5, .window = corner}) &&
               ask<CISP_CMD_VEMRA_CH_CSC_CONFIG_SET>(channel, {.value = colours}) &&
               ask<CISP_CMD_VEMRA_CH_AFHORZFILT_ENABLE_SET>(channel, {.value = {1}}) &&
               ask<CISP_CMD_VEMRA_CH_AFHORZFILT_THD_SET>(channel, {.value = {1, 2, 3, 4}}) &&
               ask<CISP_CMD_VEMRA_CH_AFHORZFILT_SUMMODE_SET>(channel, {.value = {0xFF, {1, 1}}});
    }

    Registers seen;
};

TEST_F(RegistersOfCameras, AreTheSameWhateverWasBefore) {
    // Each of these is over before the subject is looked at again. The host's wishes end with the
    // session in end_sessions(), so what still differs afterwards can only have stayed behind in
    // the engines.
    const std::pair<const char*, std::function<bool()>> sessions[] = {
        {"another camera", [&] { return stream(other, 0); }},
        {"another camera whose host wants all",
         [&] { return want_all(other) && stream(other, 0); }},
        {"a host who wanted all",
         [&] { return want_all(subject) && stream(subject, 0) && stream(subject, binned); }},
        {"a sleep", [&] { return system.sleep(); }},
    };
    // These happen in the middle of the subject's stream, between its two settling phases. The
    // sleep needs a new configuration before the start, the rests go on with the one they had.
    const std::pair<const char*, Interruption> interruptions[] = {
        {"a rest", [](auto& it, auto) { return it.standby(true) && it.standby(false); }},
        {"a rest while another camera's host wants all",
         [&](auto& it, auto) {
             return it.standby(true) && want_all(other) && stream(other, 0) && it.standby(false);
         }},
        {"a sleep within the session",
         [&](auto& it, std::uint32_t configuration) {
             return it.stop() && system.sleep() && it.configure(configuration) && it.start();
         }},
    };
    // The yardstick has to be taken first, while neither a wish nor a sleep has touched the
    // engines.
    const auto expected = look();
    const auto judge = [&](const char* name, const Interruption& interrupt) {
        const auto found = look(interrupt);
        for (std::size_t way = 0; way < found.size(); ++way)
            EXPECT_EQ(differences(found[way], expected[way]), "") << way << " behind " << name;
    };
    for (const auto& [name, disturb] : sessions) {
        EXPECT_TRUE(disturb()) << name;
        end_sessions();
        judge(name, nullptr);
    }
    for (const auto& [name, interrupt] : interruptions) {
        // New sessions come before the interruption here, as the previous one may have left the
        // other camera's wishes in force.
        end_sessions();
        judge(name, interrupt);
    }
}

} // namespace
} // namespace camera::test
