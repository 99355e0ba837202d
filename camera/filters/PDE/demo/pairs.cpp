// ./run camera-depth-pairs: a knock has turned the projector, and a wall reads all distances. One
// call to the host sets it right. Then something covers the camera, and the dots go out. Last, the
// two rear cameras measure cards without a projector, and find out that they have drifted.

#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/PDE/demo/readings.h"
#include "camera/filters/PDE/demo/rear_pairs.h"
#include "pellum/link/CEnvironment.h"

namespace {

constexpr DepthCard wall = {0, 0, depth_wall};

void save(const DepthMaps& maps, const char* name) {
    ask_host(depth_map_format, name, static_cast<std::size_t>(pellum::board.address_of(maps.map())),
             maps.width, maps.height, maps.stride);
    SAY("    see build/%s", name);
}

// Measures the same scene twice, and nothing in the loop asks for the mending: it has to happen
// between the two measurements. The card's share must be bad at first and good afterwards.
bool show_knock(DepthMaps& maps, RawCamera& camera) {
    SAY("A knock turns the projector by 12 and -10 mrad. What the far wall and a card read:");
    ask_host(depth_knock_format, 12, -10);
    const char* const names[] = {"camera-depth-bent.png", "camera-depth-mended.png"};
    unsigned shares[2];
    for (int i = 0; i < 2; ++i) {
        if (!measure_next(maps, camera)) return false;
        const DepthCard& card = depth_cards[3];
        // Place 0, 0 shows the wall, whose reading tells whether the far distance is wrong as well
        // as the card's.
        const MapPlace on_wall(0, 0), on_card(card.x, card.y);
        shares[i] = right_share(maps, card);
        SAY("    %s: %u mm for %u, and %u mm for %u; %u.%u %% of the card are right",
            i == 0 ? "bent  " : "mended", maps.at(on_wall.x, on_wall.y), wall.millimetres,
            maps.at(on_card.x, on_card.y), card.millimetres, shares[i] / 10, shares[i] % 10);
        save(maps, names[i]);
    }
    const sCIspMetaDataSharedDepth& report = maps.report();
    // The scores are in pixels, and the cast cuts off the rest: 1.257 is printed as 125. They come
    // from the second measurement's report.
    SAY("    The host has brought the matches from %d to %d hundredths of a pixel",
        static_cast<int>(100 * report.scoreBefore), static_cast<int>(100 * report.scoreAfter));
    // The first share has to be bad. Otherwise a knock without any effect would pass for a mended
    // one.
    return shares[0] < good_share && shares[1] >= good_share;
}

/// In how many of the next frames there are strong dots.
unsigned lit_frames(RawCamera& camera, unsigned frames) {
    // Dark frames and weak dots count as unlit, since shows() asks for exactly the sparse pattern.
    unsigned lit = 0;
    for (unsigned i = 0; i < frames; ++i)
        lit += shows(camera.Next(), sparse);
    return lit;
}

// Joins the depth filter's output to the capture filter's input, so that what the one finds can
// reach the projector through the other. With the card at 50 mm none of the 33 counted frames may
// have strong dots, and at 500 mm all of them must.
bool show_cover(DepthMaps& maps, RawCamera& camera) {
    constexpr unsigned frames = 33, allowed = 60; ///< pulses before the projector goes out
    SAY("");
    SAY("Something covers the camera, and might be a face:");
    CPipe to_capture("PDE2IC", nullptr, 4);
    maps.filter.BindOutput(IR_CAM_CH, 0, CPDEPROC_OUTPUT_IC, &to_capture);
    camera.filter.BindInput(0, 0, CIC_INPUT_PDE, &to_capture);
    const auto show = [&](unsigned millimetres, Dots dots) {
        ask_host(raw_card_format, millimetres, 0u);
        // 34 is neither 0 nor 33, so a failed measurement fails both comparisons below.
        if (!measure_next(maps, camera, dots)) return frames + 1;
        // These 60 frames are thrown away, as the projector may still pulse, or not pulse yet,
        // while the change takes effect.
        lit_frames(camera, allowed);
        const unsigned lit = lit_frames(camera, frames);
        SAY("    a card at %3u mm: %6u matches, and then strong dots in %2u of %u frames",
            millimetres, maps.report().matches, lit, frames);
        return lit;
    };
    // Now and then the projector tries weak ones, which show that the view is free again.
    const bool good = show(50, sparse) == 0 && show(500, weak) == frames;
    // The pipe is a local variable. Both filters must let go of it before the function returns,
    // whether the check has passed or not.
    camera.filter.BindInput(0, 0, CIC_INPUT_PDE, nullptr);
    maps.filter.BindOutput(IR_CAM_CH, 0, CPDEPROC_OUTPUT_IC, nullptr);
    return good;
}

bool show_rear_pair(DepthMaps& maps) {
    SAY("");
    SAY("The rear cameras, without a projector:");
    // Nothing deletes the pairs here: their pipes and pools stay bound to the filter after the
    // return.
    auto& pairs = *new (std::nothrow) RearPairs(maps.filter);
    bool good = pairs.request() && pairs.measure();
    if (!good) return false;
    // The cards meet at column 320 of 640, so these two places lie in the middle of each.
    const unsigned left = pairs.at(160, 240), right = pairs.at(480, 240);
    SAY("    a card at 500 mm reads %u mm, and one at 2000 mm %u mm", left, right);
    // The far card gets more room because a disparity step of 1/32 pixel weighs more there: about
    // 10 mm at 2000 mm, where the shift is 6.5 pixels, but 0.6 mm at 500 mm, where it is 26.1.
    good = left >= 490 && left <= 510 && right >= 1900 && right <= 2100;

    SAY("The tele camera drifts by 1.5 rows, and its picture becomes 0.4 %% larger. What is left:");
    PairedCards drifted;
    drifted.low = 1.5;
    drifted.large = 0.004;
    // Each turn draws the drifted cards with the newest correction, prints what is left and
    // measures, which fetches the next correction. Turn 0 thus shows the whole drift: 150
    // hundredths of a row and 400 thousandths of a percent.
    for (unsigned i = 0; i <= 3; ++i) {
        pairs.show(drifted);
        const int low = static_cast<int>(100 * pairs.cards().low),
                  large = static_cast<int>(100'000 * pairs.cards().large);
        SAY("    after %u corrections %d hundredths of a row, and %d thousandths of a percent", i,
            low, large);
        if (i == 3) good = good && std::abs(low) < 30 && std::abs(large) < 50;
        // measure() stands before good, so that it runs even when an earlier check has failed.
        good = pairs.measure() && good;
    }
    return good;
}

} // namespace

bool raw_script(CImageCaptureWrapper& cameras) {
    constexpr std::uint32_t binned = 8;
    constexpr int priority = 56;
    auto* const client = new (std::nothrow)
        CRPCClient("RPCDaemon", nullptr, priority, CEnvironment::ChannelManagerGet("IO_T2H"),
                   CEnvironment::ChannelIndexGet("IO_T2H"));
    // A call to the host mends the knocked projector, so the client is enabled before anything is
    // measured.
    client->Enable(1);
    RawCamera* const camera =
        lit_camera(cameras, {fenwa::modes[1]}, binned, {infrared_width, infrared_height});
    if (camera == nullptr) return false;
    ask_host("%s", depth_cards_line);
    auto& maps = *new (std::nothrow) DepthMaps;
    using namespace chip::calibration;
    // show_knock() comes before show_cover(), which puts another card before the camera.
    const bool good = maps.load({sparse_references}) && settle(*camera) &&
                      show_knock(maps, *camera) && show_cover(maps, *camera) &&
                      show_rear_pair(maps);
    return camera->Stop() == 0 && good;
}
