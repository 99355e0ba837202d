#include "camera/test/histories/orders.h"

namespace camera::test {

namespace {

// An order that can't be taken back holds longer.
constexpr const char *held = "with it", *back = "taken back";
constexpr const char* views = "'s ";         // what cameras show, but no lamps
constexpr const char* any = ": ";            // that, and what shines beside it
constexpr const char* follower = "tele's p"; // its pictures and photographs

constexpr Explained effects[] = {
    // Exposure stands still, or finds another value.
    {"AE_SPEED_SET", held, "a speed of 0 holds the exposure"},
    {"AE_2WAYSPEED_SET", held, "likewise, in one direction"},
    {"AE_STABILITY", held, "everything within the limit counts as settled"},
    {"AE_UPDATE_SUSPEND", held, "the host locks it"},
    {"AE_MANUAL_MODE_SET", views, "the time is the host's"},
    {"AE_INTEGRATION_GAIN", views, "likewise, and the gain"},
    {"AE_MODE_SET", views, "a panorama's exposure stays within its limits"},
    {"AE_STOP", held, "nobody measures"},
    {"AE_BIAS_EXPOSURE_SET", held, "pictures are brighter or darker"},
    {"AE_TARGET_SET", held, "likewise"},
    {"AE_CLIP_SET", held, "the brightest parts don't count"},
    {"AE_INTEGRATION_TIME_MAX_SET", held, "pictures get no more light than it allows"},
    {"AE_GAIN_CAP_SET", held, "likewise"},
    {"AE_GAIN_CAP_MAX_WITH_EXP", held, "exposures take longer before they get more gain"},
    {"AE_MS_RATIO_SET", follower, "is how much more light the follower gets"},
    {"AE_PSEUDO_Y_WEIGHT_SET", views, "says which colours are bright"},
    {"AE_PREFLASH_PARAM_SET", held, "so many pulses take seconds"},
    {"AE_STROBE_PARAM_SET", held, "its long exposures go on"},
    // Frames come at another pace, or not at all.
    {"AE_FRAME_RATE", any, "is what it sets"},
    {"SENSOR_FRAME_RATE_SET", held, "likewise"},
    {"SENSOR_FRAME_RATE_SET", back, "likewise, for the frames between two sequences"},
    {"KVZ_START", held, "may set a rate, which the next sequence has"},
    {"KVZ_START", back, "likewise, as its end leaves the rate"},
    {"AE_MAX_FRAMERATE_GAIN_LIMIT", held, "frames get longer before they get more gain"},
    {"FRAME_SKIPPING_RATIO", any, "leaves frames out"},
    {"CAMERA_PROCESSING_CONFIG", views, "leaves pictures out"},
    {"DSC_STREAMING_MODE_SET", views, "some modes want the host's own raw buffers"},
    {"SBS_ENABLE", "", "the widest frames can't be taken otherwise"},
    {"MS_SYNC_SET", any, "a follower waits for its leader"},
    {"YUV_REPLAY_ENABLE", views, "the host draws the pictures"},
    {"SENSOR_TEST_PATTERN", views, "likewise, the sensor does"},
    {"CH_CAPTURE_CONFIG", "photograph", "they wait for buffers for their raw copies, too"},
    {"TIMEMACHINE", "photograph", "photographs come from a history that it changes"},
    {"PROPERTY_WRITE 500 ", any, "some of its bits ask for no frames"},
    {"PROPERTY_WRITE 505 ", any, "is a frame rate"},
    {"PROPERTY_WRITE 509 ", any, "0 switches frames off"},
    {"PROPERTY_WRITE 533 ", any, "waits for a partner"},
    {"PROPERTY_WRITE d05 ", "photograph", "photographs come from a history that it changes"},
    {"PROPERTY_WRITE 1424 ", views, "begins a replay"},
    // The picture shows another part of the scene, or the lens is elsewhere.
    {"CROP_SET", views, "is a zoom"},
    {"CH_ZOOM_FACTOR_SET", views, "likewise, which may bring the tele camera's light and colours"},
    {"AF_PEAK_PREDICT_ENABLE_SET", views, "focus stops between the places that it has tried"},
    {"AF_UPDATE_SUSPEND", held, "the host holds the lens"},
    {"FOCUS_POS_OVERRIDE_SET", "lens", "is where it goes"},
    {"AF_SEARCH_POS_SET", views, "a search stops there"},
    {"AF_FOCUS_POS_OVERRIDE_SET", "lens", "likewise"},
    {"AF_SEARCH_LIMITS_SET", views, "the lens stays within them"},
    {"FOCUS_NATIVE_LIMITS_SET", views, "likewise"},
    {"FOCUS_CAL_BITSHIFT_SET", "lens", "likewise"},
    {"FOCUS_LIMITS_SET", "lens", "likewise"},
    {"GRAVITY_Z_OVERRIDE", "lens", "the host says how the camera is held"},
    {"AF_NEWCBAFSTATS_SET", held, "chooses a search with other steps"},
    {"APS_RAW_OFFSET", "lens", "its place is counted from these readings"},
    {"APS_OFFSET_EST_CALIBRATION_SET", "lens", "may end the lens's loop, for good"},
    // Light and colours.
    {"PROJECTOR_FORCE_OFF", any, "is for good"},
    {"LUX_CALC_PARAMS_SET", "brightness", "tones depend on how bright the scene is said to be"},
    {"HARDWARE_BLOCK_DISABLE", held, "pictures lack what the block does"},
    {"SQRT_TONECURVE_ENABLE", "photograph", "photographs get a square-root tone curve"},
    {"LTM_STOP", held, "dark parts stay dark"},
    {"LTM_UPDATE_SUSPEND", held, "tones stay as they were in another scene"},
    {"REPEAT_SEQUENCE_SET", held, "is what the projector plays"},
    {"SEQUENCE_CANCEL", held, "the projector is dark"},
    {"PROJECTOR_OFF", held, "likewise"},
    {"LED_TORCH_OFF", held, "likewise, as the projector is the infrared camera's torch"},
    {"TORCH_ON", held, "the torch shines"},
    {"TORCH_MANUAL_SET", held, "likewise"},
    {"LED_SELECT_ON", held, "likewise, by one LED"},
    {"PROJECTOR_ON", held, "likewise"},
    {"COLOR_LSC_STOP", held, "corners are darker"},
    {"VEMRA_CH_AWB_", held, "its tables say what is white"},
    {"VEMRA_CH_AWB_", back, "likewise, and the host can't ask for those from before"},
    {"AWB_2D_CCM_SET", "in the next stream", "likewise, until the session ends"},
    {"CSC_CONFIG_SET", held, "is how colours become the picture's"},
    {"COLOR_HIST_CONFIG_SET", held, "white balance measures by it"},
    {"AWB_SLAVE_CAMERA_COLOR", follower, "is how the follower sees colours"},
    {"PROPERTY_WRITE 110 ", views, "is how bright pictures are to be"},
    {"PROPERTY_WRITE 112 ", any, "is the shortest exposure, and longer ones take longer frames"},
    {"PROPERTY_WRITE 300 ", views, "is a part of the shading's correction"},
    {"PROPERTY_WRITE 304 ", views, "likewise"},
    {"PROPERTY_WRITE c03 ", views, "is the sensor's black level"},
    {"PROPERTY_WRITE d01 ", views, "0 leaves the pair's colours unmatched"},
};

} // namespace

std::span<const Explained> explained_effects() { return effects; }

} // namespace camera::test
