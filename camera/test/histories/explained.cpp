/*
 * Answers whether a change seen in a camera is what the host asked for. A change comes as a name,
 * whose words say in which look it was seen, what kind of effect it is and, if it is one camera's,
 * whose. is_meant reads look and effect out of the name, walks the orders from the last to the
 * first, and searches the table for a row that fits order, look, effect and camera. The first such
 * row decides, for yes or for no. Nothing is kept between calls: the words in the names and in the
 * table are all that ties the two together.
 */
#include "camera/test/histories/explained.h"

#include <algorithm>
#include <ranges>

namespace camera::test {

namespace {

/// In the order of the looks. What can't be taken back ends with its stream or session.
constexpr const char* looks[] = {"with it", "taken back", "stream", "session"};
// Each value is the index in looks of the first look that the order no longer explains, so a row
// holds while look < until. next_stream is 2: it still explains "taken back", which is 1, but not
// "stream". for_good is 4, the number of looks, and covers them all. A look that is added or moved
// has to shift these values with it.
enum Until : std::ptrdiff_t { taken_back = 1, next_stream, next_session, for_good };

/// What an order changes of its camera.
enum Effect : unsigned {
    tones = 1,       // how bright pictures and photographs are, and of which colours
    photographs = 2, // whether they come
    frames = 4,      // how many come
    lens = 8,
    start = 16,     // whether there is a stream at all
    light = 32,     // a lamp shines,
    dark = 64,      // or doesn't
    // This bit and leader say whose change it may be, not what changes. effects_of returns
    // neither, so they can't make a row fit by themselves: only reaches asks for them.
    follower = 128, // also the tele camera's, behind an order to the wide one,
    leader = 256,   // or the other way round
    exposure = tones | follower,
    // Has no dark in it: a lamp that was switched on doesn't explain one that is out.
    lamp = light | exposure | leader,                      // it lights what both see
    // Without start: an order that slows or stops frames doesn't explain a camera that has no
    // stream.
    pace = frames | tones | photographs | lens | follower, // what needs frames, too
};

struct Row {
    // Searched for anywhere in the order, so VEMRA_CH_AWB_ covers a family of commands. The
    // property numbers end in a space, or 500 would also fit a longer number that begins with it.
    const char* order; ///< a part of its name, or a property's number as it is printed
    Until until;
    unsigned effects;
    const char* reason;
};
// A row that fails one of the tests is passed over for a later one, so an order may have two.
// LED_SELECT_ON explains light and tones by its first row while it holds; once it is taken back, 1
// < 1 fails there, and the second row still explains tones, as 1 < 2. TIMEMACHINE also fits
// TIMEMACHINE_SUSPEND_QUEUE, whose own row is needed where an order to the tele camera changes the
// wide one: only that row has leader.
constexpr Row rows[] = {
    // Exposure stands still, or finds another value.
    {"AE_SPEED_SET", taken_back, exposure, "a speed of 0 holds the exposure"},
    {"AE_2WAYSPEED_SET", taken_back, exposure, "likewise, in one direction"},
    {"AE_STABILITY", taken_back, exposure, "everything within the limit counts as settled"},
    {"AE_UPDATE_SUSPEND", taken_back, exposure, "the host locks it"},
    {"AE_MANUAL_MODE_SET", next_session, exposure, "the time is the host's"},
    {"AE_INTEGRATION_GAIN", next_session, exposure, "likewise, and the gain"},
    {"AE_MODE_SET", taken_back, exposure, "a panorama's exposure stays within its limits"},
    {"AE_STOP", taken_back, exposure | dark, "nobody measures"},
    {"AE_BIAS_EXPOSURE_SET", taken_back, pace, "brighter pictures may take longer frames"},
    {"AE_TARGET_SET", taken_back, pace, "likewise"},
    {"AE_CLIP_SET", taken_back, pace, "likewise, as the brightest parts don't count"},
    {"AE_INTEGRATION_TIME_MAX_SET", taken_back, exposure,
     "pictures get no more light than it allows"},
    {"AE_GAIN_CAP_SET", taken_back, exposure | frames, "likewise, and frames get longer instead"},
    {"AE_GAIN_CAP_MAX_WITH_EXP", taken_back, frames | follower,
     "exposures get longer before they get more gain"},
    {"AE_MS_RATIO_SET", next_session, exposure, "is how much more light the follower gets"},
    {"AE_PSEUDO_Y_WEIGHT_SET", next_session, pace, "says which colours are bright"},
    {"AE_PREFLASH_PARAM_SET", taken_back, pace, "so many pulses take seconds"},
    {"AE_STROBE_PARAM_SET", taken_back, pace | light, "its long exposures go on"},
    // Frames come at another pace, or not at all.
    {"AE_FRAME_RATE", next_session, pace, "is what it sets"},
    {"SENSOR_FRAME_RATE_SET", next_stream, pace, "likewise"},
    {"KVZ_START", next_stream, pace, "may set a rate, which its end leaves to the next sequence"},
    {"AE_MAX_FRAMERATE_GAIN_LIMIT", taken_back, frames,
     "frames get longer before they get more gain"},
    {"FRAME_SKIPPING_RATIO", next_session, pace, "leaves frames out"},
    {"CAMERA_PROCESSING_CONFIG", next_session, pace, "leaves pictures out"},
    {"DSC_STREAMING_MODE_SET", for_good, pace, "some modes want the host's own raw buffers"},
    {"SBS_ENABLE", for_good, start, "the widest frames can't be taken otherwise"},
    {"MS_SYNC_SET", next_session, pace, "a follower goes by its leader"},
    {"YUV_REPLAY_ENABLE", next_session, tones | photographs, "the host draws the pictures"},
    {"SENSOR_TEST_PATTERN", next_session, exposure | lens, "likewise, the sensor does"},
    {"CH_CAPTURE_CONFIG", next_session, photographs,
     "they wait for buffers for their raw copies, too"},
    {"TIMEMACHINE", next_session, photographs | exposure,
     "photographs come from a history that it changes"},
    {"TIMEMACHINE_SUSPEND_QUEUE", next_session, photographs | exposure | leader,
     "holds the histories of all cameras"},
    {"PROPERTY_WRITE 500 ", for_good, pace, "some of its bits ask for no frames"},
    {"PROPERTY_WRITE 509 ", next_session, pace, "0 switches frames off"},
    {"PROPERTY_WRITE 533 ", next_session, pace, "waits for a partner"},
    {"PROPERTY_WRITE d05 ", next_session, photographs | exposure,
     "photographs come from a history that it changes"},
    {"PROPERTY_WRITE 1424 ", next_session, tones | photographs, "begins a replay"},
    // The picture shows another part of the scene, or the lens is elsewhere.
    {"CROP_SET", next_session, tones, "is a zoom"},
    {"CH_ZOOM_FACTOR_SET", next_session, tones,
     "likewise, which may bring the tele camera's light and colours"},
    {"AF_PEAK_PREDICT_ENABLE_SET", next_session, lens,
     "focus stops between the places that it has tried"},
    {"AF_UPDATE_SUSPEND", taken_back, lens | follower | leader, "the host holds all lenses"},
    {"FOCUS_POS_OVERRIDE_SET", next_session, lens, "is where it goes"},
    {"AF_SEARCH_POS_SET", taken_back, lens, "a search stops there"},
    {"AF_SEARCH_LIMITS_SET", next_session, lens, "the lens stays within them"},
    {"FOCUS_NATIVE_LIMITS_SET", next_session, lens,
     "likewise, and gravity narrows them again only when the camera turns"},
    {"FOCUS_LIMITS_SET", next_session, lens, "likewise"},
    {"FOCUS_CAL_BITSHIFT_SET", next_session, lens, "says how far a step is"},
    {"GRAVITY_Z_OVERRIDE", next_session, lens, "the host says how the camera is held"},
    {"AF_NEWCBAFSTATS_SET", taken_back, lens | follower, "chooses a search with other steps"},
    {"OIS_ACTUATOR_SET", next_session, lens, "focus sees another part of the scene"},
    {"APS_RAW_OFFSET", next_session, lens, "its place is counted from these readings"},
    {"APS_OFFSET_EST_CALIBRATION_SET", for_good, lens, "may end the lens's loop"},
    // Light and colours.
    {"PROJECTOR_FORCE_OFF", for_good, tones | dark, "as it says"},
    {"LUX_CALC_PARAMS_SET", next_session, tones,
     "tones depend on how bright the scene is said to be"},
    {"HARDWARE_BLOCK_DISABLE", taken_back, tones, "pictures lack what the block does"},
    {"SQRT_TONECURVE_ENABLE", next_session, tones, "photographs get a square-root tone curve"},
    {"ISP_MANUAL_CONTROL_ENABLE", next_session, exposure, "tones and colours are the host's"},
    {"LTM_STOP", taken_back, tones, "dark parts stay dark"},
    {"LTM_UPDATE_SUSPEND", taken_back, tones, "tones stay as they were in another scene"},
    {"REPEAT_SEQUENCE_SET", taken_back, light | dark | tones, "is what the projector plays"},
    {"SEQUENCE_CANCEL", taken_back, dark | tones, "as it says"},
    {"PROJECTOR_OFF", taken_back, dark | tones, "as it says"},
    {"PROJECTOR_WDT_SET", next_stream, dark, "its time is over, and nobody has set it again"},
    {"LED_TORCH_OFF", taken_back, dark | tones, "the projector is the infrared camera's torch"},
    {"TORCH_ON", taken_back, lamp, "as it says"},
    {"TORCH_MANUAL_SET", taken_back, lamp, "likewise"},
    {"LED_SELECT_ON", taken_back, lamp, "likewise, by one LED"},
    {"PROJECTOR_ON", taken_back, lamp, "likewise"},
    {"LED_SELECT_ON", next_stream, tones, "white balance takes a while behind it"},
    {"COLOR_LSC_STOP", taken_back, tones, "corners are darker"},
    {"VEMRA_CH_AWB_", next_session, tones, "its tables say what is white"},
    {"CSC_CONFIG_SET", taken_back, tones, "is how colours become the picture's"},
    {"COLOR_HIST_CONFIG_SET", taken_back, tones, "white balance measures by it"},
    {"AWB_SLAVE_CAMERA_COLOR", next_session, tones | follower, "is how the follower sees colours"},
    {"PROPERTY_WRITE 110 ", next_session, pace, "is how bright pictures are to be"},
    {"PROPERTY_WRITE 112 ", next_session, pace,
     "is the shortest exposure, and longer ones take longer frames"},
    {"PROPERTY_WRITE 300 ", next_session, tones, "is a part of the shading's correction"},
    {"PROPERTY_WRITE 304 ", next_session, tones, "likewise"},
    {"PROPERTY_WRITE c03 ", next_session, tones, "is the sensor's black level"},
    {"PROPERTY_WRITE d01 ", next_session, tones, "0 leaves the pair's colours unmatched"},
};

bool contains(const std::string& text, const char* part) { return text.find(part) != text.npos; }

// The order of the list decides, not that of the name: one with both photographs and frames counts
// as photographs. A name with none of the words is taken for a matter of brightness or colour.
unsigned effects_of(const std::string& name) {
    constexpr std::pair<const char*, unsigned> words[] = {
        {"streams", start},     {"photographs", photographs},      {"frames", frames},
        {"lens", lens},         {"pulses", frames | light | dark}, {"torch", light | dark},
        {"flash", light | dark}};
    for (const auto& [word, effects] : words)
        if (contains(name, word)) return effects;
    return tones;
}

/// The torch and the flash belong to all cameras.
bool reaches(const Row& row, const std::string& order, const std::string& name) {
    if (!contains(name, "'s ")) return true;
    // The order's first word: "wide CISP_CMD_CH_AE_STOP: done" gives wide. That row has follower,
    // so it reaches " tele's " as well, while the same order to the tele camera doesn't reach "
    // wide's ", for want of leader.
    const std::string camera = order.substr(0, order.find(' '));
    return contains(name, (" " + camera + "'s ").c_str()) ||
           ((row.effects & follower) != 0 && camera == "wide" && contains(name, " tele's ")) ||
           ((row.effects & leader) != 0 && camera == "tele" && contains(name, " wide's "));
}

} // namespace

bool is_meant(std::span<const std::string> orders, const std::string& name,
              const std::string& value) {
    const auto has_name = [&](const char* look) { return contains(name, look); };
    // A name with none of the looks gives 4, the end of the array. No until is greater, so nothing
    // explains it.
    const auto look = std::ranges::find_if(looks, has_name) - std::begin(looks);
    // The bit in other speaks against the value, and is masked out of what row and name share. Say
    // LED_TORCH_OFF is the last order and the name is the torch's: they share dark, 64. For "0"
    // light is masked, 64 remains, and the change is meant. For another value dark is masked,
    // nothing remains, and the answer is no, even if TORCH_ON came earlier. Other effects pass the
    // mask, whatever the value.
    const unsigned effects = effects_of(name), other = value == "0" ? light : dark;
    // A lamp is as the last of them wants it.
    for (const std::string& order : orders | std::views::reverse)
        for (const Row& row : rows)
            if (look < row.until && (row.effects & effects) != 0 && order.ends_with(": done") &&
                contains(order, row.order) && reaches(row, order, name))
                return (row.effects & effects & ~other) != 0;
    // Also the answer for an empty list, and for orders that were not answered with "done".
    return false;
}

} // namespace camera::test
