/*
 * Holds the table of what a host does in a story, and finds an act by its word. Each row joins a
 * word to a function that takes the device, a camera and one number; a row for something that
 * lasts can add a second function that undoes it. Remainders and divisions unpack the number, so
 * that one draw can choose several things at once. Orders go to the camera through set and tell,
 * while some rows change the scene, the sensor or the passing of time instead.
 */
#include "camera/test/histories/acts.h"

#include "camera/test/histories/long_acts.h"
#include "camera/test/histories/orders.h"

namespace camera::test {

namespace {

// For records with a single field to fill: the cast lets callers give a bool, a number or a whole
// structure, whatever the field's type is. The command's status isn't looked at here.
template <eCIspCmdID id>
void set(Device& it, std::uint16_t channel, auto value) {
    wire::RecordOf<id> record;
    record.value = static_cast<decltype(record.value)>(value);
    it.camera.ask<id>(channel, record);
}

/// The rear cameras run in step, or the front ones, or each by itself again.
void pair_up(Device& it, std::uint16_t channel, unsigned value) {
    enum Company : unsigned { none, group, front_pair };
    // Clearing the lowest bit of the camera finds the pair, so 2 and 3 both mean 2 and 3. With the
    // number 13, 13 % 4 is 1, so they run in step; 13 / 8 % 3 is 1, so the ratio is 2; 13 / 4 % 2
    // is 1, so the second is master. Multiples of 4 part them, and undo gives 0.
    const unsigned company = value % 4 == 0 ? none : channel < front ? group : front_pair;
    const auto first = static_cast<std::uint16_t>(channel & ~1);
    for (const std::uint16_t each : {first, static_cast<std::uint16_t>(first + 1)}) {
        set<CISP_CMD_CH_MULTI_CAM_ENABLE>(it, each, company != none);
        set<CISP_CMD_CH_MS_SYNC_SET>(it, each, company);
        set<CISP_CMD_CH_FRAME_SKIPPING_RATIO>(it, each, company != none ? 1 + value / 8 % 3 : 1);
    }
    set<CISP_CMD_CH_MS_SELECT_MASTER>(it, first, first + value / 4 % 2);
}

/// The lens goes where its camera's focus pixels say, which the host measures.
void focus_by_phase(Device& it, std::uint16_t channel, bool on) {
    constexpr std::uint32_t correct_and_collect = 0x7E;
    set<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>(it, channel, on ? correct_and_collect : 0);
    tell<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>(it, channel, {.value = {on}});
    tell<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(it, channel, {.value = {.focusPixelsEnable = on}});
}

/// What goes on by itself stands still.
void pause_all(Device& it, std::uint16_t channel, unsigned which) {
    using Pause = void (*)(Device&, std::uint16_t, wire::Bare);
    // A pointer to tell loses its default record, so the loop has to pass an empty one.
    constexpr Pause pauses[] = {tell<CISP_CMD_CH_AWB_UPDATE_SUSPEND>,
                                tell<CISP_CMD_CH_SENSOR_BLC_UPDATE_SUSPEND>,
                                tell<CISP_CMD_CH_ALS_SUSPEND>, tell<CISP_CMD_CH_LTM_UPDATE_SUSPEND>,
                                tell<CISP_CMD_VEMRA_CH_TONE_CURVE_UPDATE_SUSPEND>};
    // Each bit of the number pauses one row: 5 pauses the first and the third. There are five
    // rows, so the sixth bit of a number below 64 does nothing, and 0 and 32 pause none.
    for (std::size_t i = 0; i < std::size(pauses); ++i)
        if (which >> i & 1) pauses[i](it, channel, {});
}
void resume_all(Device& it, std::uint16_t channel) {
    // An undo isn't told the number, so it can't know which were paused and resumes them all. That
    // also ends the suspension of white balance that the act "white" begins.
    tell<CISP_CMD_CH_AWB_UPDATE_RESUME>(it, channel);
    tell<CISP_CMD_CH_SENSOR_BLC_UPDATE_RESUME>(it, channel);
    tell<CISP_CMD_CH_ALS_RESUME>(it, channel);
    tell<CISP_CMD_CH_LTM_UPDATE_RESUME>(it, channel);
    tell<CISP_CMD_VEMRA_CH_TONE_CURVE_UPDATE_RESUME>(it, channel);
}

/// The other way to run in step: the host names the group.
void bind(Device& it, std::uint16_t channel) {
    // Two bits, shifted to the pair's even camera: 2 and 3 both give 3 << 2, which is 12.
    const auto both = static_cast<std::uint16_t>(3 << (channel & ~1));
    sCIspCmdMultiCamSessionCreate session = {.numCh = 2, .chMask = both, .numGrps = 1};
    session.groups[0] = {2, both, 1};
    it.camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session);
}

/// For all cameras at once, until the session ends. Who measures for the rear pair, how often the
/// preview comes and how often the host is called hold longer.
void choose(Device& it, std::uint16_t channel, unsigned value) {
    using Choice = void (*)(chip::CameraHost & camera, std::uint16_t channel);
    constexpr Choice choices[] = {
        [](chip::CameraHost& camera, std::uint16_t) {
            camera.ask<CISP_CMD_FW_RUN_MODE>({.mode = 1});
        },
        [](chip::CameraHost& camera, std::uint16_t) {
            camera.ask<CISP_CMD_IR_RGB_STEREO_DEPTH_ENABLE>({.enable = 1});
        },
        [](chip::CameraHost& camera, std::uint16_t named) {
            camera.ask<CISP_CMD_MULTICAM_ZOOM>(
                {.numCh = 1, .entries = {{named, 0x600, 0x600, 0x600}}});
        },
        [](chip::CameraHost& camera, std::uint16_t) {
            camera.ask<CISP_CMD_FLICKER_FREQ_SET>(
                {.dataStatus = 1, .detectionStatus = 1, .count = 1, .freq = {100}});
        }};
    choices[value % std::size(choices)](it.camera, channel);
}

// Dice draws a row by its index, so adding, removing or moving one makes other stories of the same
// seed. The words matter as well: a story that a failure has printed is told again by them, and a
// renamed row isn't found any more.
constexpr Act all_acts[] = {
    {"start",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // "start wide 2" takes 8 from the table, and 0 as the last argument; 9 would give 6 and
         // 2. The other cameras get 0 instead of a value from the table, whatever the number.
         constexpr std::uint32_t of_wide[] = {0, 6, 8, 3};
         it.start(channel, channel == wide ? of_wide[value % 4] : 0, value / 4 % 16);
     }},
    {"pass", [](Device& it, std::uint16_t, unsigned value) { it.pass(20 + 10 * (value % 32)); }},
    {"end", [](Device& it, std::uint16_t channel, unsigned) { it.end(channel); }},
    {"reset",
     [](Device& it, std::uint16_t channel, unsigned) { tell<CISP_CMD_CH_RESET>(it, channel); }},
    {"rest", [](Device& it, std::uint16_t channel,
                unsigned value) { tell<CISP_CMD_CH_STANDBY>(it, channel, {.enter = value % 2}); }},
    {"renew",
     [](Device& it, std::uint16_t channel, unsigned) {
         it.end(channel);
         it.renew(1u << channel);
     }},
    {"shake", [](Device& it, std::uint16_t, unsigned) { it.hand.shake(); }},
    {"burst",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // In "burst wide 4" the mode is 4 % 3, which is 1, and galdrinMode is 4 / 3 % 2, which is
         // 1, too. Both are set before the three values follow.
         tell<CISP_CMD_CH_AE_BRACKETING_MODE_SET>(
             it, channel, {.mode = std::int16_t(value % 3), .galdrinMode = value / 3 % 2});
         tell<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(it, channel,
                                                    {.count = 3, .values = {-256, 0, 256}});
     }},
    {"flash",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_CH_AE_STROBE_PARAM_SET>(
             it, channel, {.delay = 40, .galdrinMode = value % 2, .maxLoad = 0x10000});
     }},
    {"still",
     [](Device& it, std::uint16_t channel, unsigned) {
         tell<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(it, channel, {.retain = 1, .mode = 2});
     }},
    {"together", // a still, a burst or a flash of the pair
     [](Device& it, std::uint16_t channel, unsigned value) {
         // The header's mask names both cameras, though the order is sent to one of them. For
         // camera 0 or 1 it is 3.
         const auto both = static_cast<std::uint16_t>(3 << (channel & ~1));
         const sCIspControllerCmdHdrCh header = {.dest = {.chBitMask = both, .group = 1}};
         if (value % 3 == 0)
             tell<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(it, channel,
                                                       {.header = header, .retain = 1, .mode = 2});
         else if (value % 3 == 1)
             tell<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
                 it, channel, {.header = header, .count = 3, .values = {-256, 0, 256}});
         else
             tell<CISP_CMD_CH_AE_STROBE_PARAM_SET>(
                 it, channel, {.header = header, .delay = 40, .maxLoad = 0x10000});
     }},
    {"focus",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(it, channel,
                                              {.value = {.focusPixelsEnable = value % 2 != 0,
                                                         .lock = value / 2 % 2 != 0,
                                                         .time = 500,
                                                         .secFocus = value / 4 % 3,
                                                         .direction = 1}});
     }},
    {"classify",
     [](Device& it, std::uint16_t channel, unsigned value) {
         sCIspSceneClasses scene = {};
         scene.confidences[value % std::size(scene.confidences)] = 0.9f;
         set<CISP_CMD_SCENE_CLASSIFIER_SET>(it, channel, scene);
     }},
    {"silence", // its sensor sends nothing for a while
     [](Device& it, std::uint16_t channel, unsigned value) {
         // The sensor is unmuted before the act ends, so that later steps don't inherit the
         // silence. The number 5 makes it last for a pass of 100, and a multiple of 32 for one of
         // 0.
         it.system.cameras[channel].mute(true);
         it.pass(20 * (value % 32));
         it.system.cameras[channel].mute(false);
     }},
    {"stall", // the host, which looks at no message and gives nothing back
     [](Device& it, std::uint16_t, unsigned value) {
         // The condition never holds, so it can't end the run before its limit: 5 makes that
         // 1,200,000, and 0 makes it 0. The ull keeps the product in 64 bits.
         it.machine.run_until(10 * 24'000ull * (value % 64), [] { return false; });
     }},
    {"nap",
     [](Device& it, std::uint16_t, unsigned) {
         // If even one camera runs, the step does nothing, so a drawn story can have a nap
         // anywhere.
         for (std::uint16_t each = 0; each < cameras; ++each)
             if (it.runs(each)) return;
         it.nap();
     }},
    {"abandon", [](Device& it, std::uint16_t, unsigned) { it.abandon(); }},
    {"prepare",
     [](Device& it, std::uint16_t channel, unsigned) {
         tell<CISP_CMD_CH_COMMAND_CAPTURE_PREPARE>(it, channel, {.type = 1});
     }},
    {"next",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_CH_CAPTURE_NOW>(it, channel, {.option = value % 2});
     }},
    {"series", burst_as_planned},
    {"replay", replay},
    {"develop", develop},
    {"warp", warp},
    {"torch",
     [](Device& it, std::uint16_t channel, unsigned value) {
         set<CISP_CMD_CH_LED_TORCH_ON>(it, channel, value % 100);
     },
     [](Device& it, std::uint16_t channel) { set<CISP_CMD_CH_LED_TORCH_ON>(it, channel, 0); }},
    {"light",
     [](Device& it, std::uint16_t, unsigned value) {
         constexpr double lux[] = {2, 100, 1000, 20'000};
         // This changes the scene and sends the camera no order; nor is there an undo for it. The
         // number 6 gives 1000 lux at 2800 kelvin, as 6 % 4 is 2 and 6 / 4 % 2 is 1.
         it.system.board.scene().light = {.lux = lux[value % 4],
                                          .kelvin = value / 4 % 2 ? 2800. : 6500.};
     }},
    {"subject",
     [](Device& it, std::uint16_t, unsigned value) {
         it.system.board.scene().surfaces = chip::subjects::wall(value % 2 ? 0.2f : 4);
     }},

    {"pair", [](Device& it, std::uint16_t channel, unsigned value) { pair_up(it, channel, value); },
     [](Device& it, std::uint16_t channel) { pair_up(it, channel, 0); }},
    {"phase",
     [](Device& it, std::uint16_t channel, unsigned) { focus_by_phase(it, channel, true); },
     [](Device& it, std::uint16_t channel) { focus_by_phase(it, channel, false); }},
    {"steady", [](Device& it, std::uint16_t channel, unsigned) { it.steady(channel); },
     [](Device& it, std::uint16_t channel) { it.steady(channel); }},
    {"stabilise",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // The remainder keeps the mode below LC_OIS_MODE_TOT. Undo doesn't bring back an earlier
         // mode but calls steady, as the act of that name does.
         set<CISP_CMD_CH_OIS_RUN_MODE_SET>(it, channel, value % LC_OIS_MODE_TOT);
     },
     [](Device& it, std::uint16_t channel) { it.steady(channel); }},
    {"zoom",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // Sixteen factors from 0x400 to 0x1300; 8 gives 0xC00. A multiple of 16 gives 0x400, the
         // same as undo.
         set<CISP_CMD_CH_ZOOM_FACTOR_SET>(it, channel, 0x400 + 0x100 * (value % 16));
     },
     [](Device& it, std::uint16_t channel) {
         set<CISP_CMD_CH_ZOOM_FACTOR_SET>(it, channel, 0x400);
     }},
    {"meter",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // Windows begin at 0 to 700 in both directions and measure 200, so they stay within the
         // 1000 by 1000 that undo sets. The number 10 begins at 200/100.
         tell<CISP_CMD_VEMRA_CH_AE_WINDOW_PARAM_SET>(it, channel, {.window = somewhere(value)});
     },
     [](Device& it, std::uint16_t channel) {
         tell<CISP_CMD_VEMRA_CH_AE_WINDOW_PARAM_SET>(it, channel, {.window = {0, 0, 1000, 1000}});
     }},
    {"tap",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>(it, channel, {.window = somewhere(value)});
     },
     [](Device& it, std::uint16_t channel) {
         tell<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>(it, channel, {.window = {50, 50, 900, 900}});
     }},
    {"hold",
     [](Device& it, std::uint16_t channel, unsigned) {
         tell<CISP_CMD_CH_AE_UPDATE_SUSPEND>(it, channel);
     },
     [](Device& it, std::uint16_t channel) { tell<CISP_CMD_CH_AE_UPDATE_RESUME>(it, channel); }},
    {"expose",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // Suspended first, so that the automatic exposure doesn't replace the time. That starts
         // at 500 for 0, and 3 gives 2000. The undo is the same as that of "hold", so undoing
         // either ends both.
         tell<CISP_CMD_CH_AE_UPDATE_SUSPEND>(it, channel);
         tell<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(it, channel, {.time = 500 * (1 + value)});
     },
     [](Device& it, std::uint16_t channel) { tell<CISP_CMD_CH_AE_UPDATE_RESUME>(it, channel); }},
    {"white",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_CH_AWB_UPDATE_SUSPEND>(it, channel);
         set<CISP_CMD_CH_AWB_CCT_MANUAL>(it, channel, sCAWBManualCCT{2500 + 100 * value, 0});
     },
     [](Device& it, std::uint16_t channel) { tell<CISP_CMD_CH_AWB_UPDATE_RESUME>(it, channel); }},
    {"pause", pause_all, resume_all},
    {"hide", // the preview
     [](Device& it, std::uint16_t channel, unsigned) {
         tell<CISP_CMD_CH_OUTPUT_ENABLE>(it, channel, {.output = CISP_OUTPUT_SCALER_0});
     },
     [](Device& it, std::uint16_t channel) {
         tell<CISP_CMD_CH_OUTPUT_ENABLE>(it, channel,
                                         {.output = CISP_OUTPUT_SCALER_0, .enable = 1});
     }},
    {"keep", // the host's buffers, instead of giving them back
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_CH_BUFFER_RECYCLE_MODE_SET>(it, channel, {.emptyOnly = value % 2});
         tell<CISP_CMD_CH_BUFFER_RECYCLE_START>(it, channel);
     },
     [](Device& it, std::uint16_t channel) { tell<CISP_CMD_CH_BUFFER_RECYCLE_STOP>(it, channel); }},
    {"choose", choose},
    {"bind", [](Device& it, std::uint16_t channel, unsigned) { bind(it, channel); },
     [](Device& it, std::uint16_t) { it.camera.ask<CISP_CMD_MULTICAM_SESSION_DESTROY>(); }},
    {"attend",
     [](Device& it, std::uint16_t channel, unsigned) {
         set<CISP_CMD_CH_ATTN_ENABLE>(it, channel, 1);
     },
     [](Device& it, std::uint16_t channel) { set<CISP_CMD_CH_ATTN_ENABLE>(it, channel, 0); }},
    {"track", // its own movement
     [](Device& it, std::uint16_t channel, unsigned) {
         set<CISP_CMD_CH_VIO_SET_ENABLE>(it, channel, 1);
     },
     [](Device& it, std::uint16_t channel) { set<CISP_CMD_CH_VIO_SET_ENABLE>(it, channel, 0); }},
    {"bias",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // The remainder binds tighter than the shift, so this is 128, 256 or 512. Undo sets the
         // middle one, so a number like 1 asks for nothing unusual.
         tell<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(it, channel,
                                                {.bias = std::uint16_t(128 << value % 3)});
     },
     [](Device& it, std::uint16_t channel) {
         tell<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(it, channel, {.bias = 256});
     }},
    {"rate",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // The rate is in 256ths, from 10 to 29: the number 5 gives 15 << 8, which is 3840. Undo
         // takes the usual rate from the device, which keeps one for each camera.
         set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(it, channel, (10 + value % 20) << 8);
     },
     [](Device& it, std::uint16_t channel) {
         set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(it, channel, it.usual_rates[channel]);
     }},
    {"pattern",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_CH_SENSOR_TEST_PATTERN_CONFIG>(
             it, channel, {.first = 1, .second = std::uint16_t(value % 4)});
     },
     [](Device& it, std::uint16_t channel) {
         tell<CISP_CMD_CH_SENSOR_TEST_PATTERN_CONFIG>(it, channel);
     }},
    {"gravity",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // An even number still overrides, with 0 in place of 256. Only undo, which sends an empty
         // record, leaves enable out.
         tell<CISP_CMD_CH_FOCUS_GRAVITY_Z_OVERRIDE>(
             it, channel, {.enable = 1, .gravity = std::int16_t(value % 2 ? 256 : 0)});
     },
     [](Device& it, std::uint16_t channel) {
         tell<CISP_CMD_CH_FOCUS_GRAVITY_Z_OVERRIDE>(it, channel);
     }},
    {"fix",
     [](Device& it, std::uint16_t channel, unsigned value) {
         tell<CISP_CMD_CH_FOCUS_ENABLE>(it, channel,
                                        {.enable = 0, .position = std::uint16_t(400 + value)});
     },
     [](Device& it, std::uint16_t channel) {
         tell<CISP_CMD_CH_FOCUS_ENABLE>(it, channel, {.enable = 1});
     }},
    {"film", [](Device& it, std::uint16_t channel, unsigned) { order_replay(it, channel, 2); },
     [](Device& it, std::uint16_t channel) { order_replay(it, channel, 0); }},
    {"darkroom",
     [](Device& it, std::uint16_t channel, unsigned) {
         tell<CISP_CMD_CH_RAW_FRAME_PROCESS_START>(it, channel);
     },
     [](Device& it, std::uint16_t channel) {
         tell<CISP_CMD_CH_RAW_FRAME_PROCESS_STOP>(it, channel);
     }},
    {"tune",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // Adding 1 keeps small numbers apart from 0, which undo passes together with 256, the
         // middle one of the three values here.
         load_set_file(it, channel, 1 + value, std::uint16_t(128 << value % 3));
     },
     [](Device& it, std::uint16_t channel) { load_set_file(it, channel, 0, 256); }},
    {"faces",
     [](Device& it, std::uint16_t channel, unsigned) {
         // Enabled before it is started; undo goes the other way and stops it before it disables
         // it.
         set<CISP_CMD_CH_FACE_DETECTION_ENABLE>(it, channel, 1);
         tell<CISP_CMD_CH_FACE_DETECTION_START>(it, channel);
     },
     [](Device& it, std::uint16_t channel) {
         tell<CISP_CMD_CH_FACE_DETECTION_STOP>(it, channel);
         tell<CISP_CMD_CH_FACE_DETECTION_DISABLE>(it, channel);
     }},
    // In vain, so that the infrared camera's sensor sleeps now and then.
    {"identify",
     [](Device& it, std::uint16_t channel, unsigned value) {
         // For any other camera both functions return at once, so a step drawn for it is empty.
         // The repeated sequence is cancelled before the start.
         if (channel != infrared) return;
         tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>(it, channel);
         tell<CISP_CMD_CH_KVZ_START>(it, channel, {.mode = std::uint8_t(value % 3)});
     },
     [](Device& it, std::uint16_t channel) {
         if (channel != infrared) return;
         tell<CISP_CMD_CH_KVZ_STOP>(it, channel);
         // The act has cancelled the projector's sequence, and the stop doesn't order it again, so
         // light() follows.
         it.light();
     }},
};

} // namespace

std::span<const Act> acts() { return all_acts; }

bool ends_stream(const Act& act) {
    // These are known by their words alone: a row that is renamed in the table has to be renamed
    // here, too, or its camera still counts as streaming.
    constexpr std::string_view names[] = {"end", "renew", "replay", "develop"};
    return std::ranges::count(names, act.name) != 0;
}

Step step(std::string_view act, std::uint16_t camera, unsigned value) {
    // The first row with the word wins, so a setting that shares its name with an act can't be
    // reached from here. The Step keeps a pointer into the table, which has to outlive it. Camera
    // and number are taken unchecked.
    for (const std::span<const Act> among : {acts(), settings(), orders()})
        if (const auto it = std::ranges::find(among, act, &Act::name); it != among.end())
            return {&*it, camera, value};
    // A misspelt word ends here, instead of leaving a step out of the story unnoticed.
    throw std::invalid_argument("no act " + std::string(act));
}

} // namespace camera::test
