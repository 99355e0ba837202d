/*
 * Drives one camera's stream as a host and keeps a record of what its focus does. Each picture
 * that arrives updates the newest focus section, the count of searches and the lens's path, and
 * only then reaches the caller's callback. The waiting calls let pictures pass and read that
 * record, so they need a started stream.
 */
#include "camera/filters/Algorithm/3A/focus/demo/Viewfinder.h"

namespace camera::demo {

Viewfinder::Viewfinder(chip::CameraSystem& system, std::uint16_t channel)
    : configuration(channel == wide ? 6 : 0), system_(system), channel_(channel),
      stream_(system.camera, channel) {
    stream_.on_picture = [this](const Picture& picture) { take(picture); };
}

bool Viewfinder::start() {
    return stream_.configure(configuration, channel_ == wide ? 1008 : 1056, 756) &&
           stream_.start() && pass(2);
}

bool Viewfinder::focus_continuously(eAFContinuousMode mode, bool new_statistics) {
    return tell<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>({.value = {1}}) &&
           tell<CISP_CMD_CH_AF_NEWCBAFSTATS_SET>({.value = {new_statistics}}) &&
           tell<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>({.value = {.secFocus = mode}}) && await_search(300);
}

void Viewfinder::show_card(float metres) {
    using namespace chip;
    system_.board.scene().surfaces =
        subjects::wall(10) + subjects::textured_card(Area::around(0, 0, 1.3f, 1), metres);
}

double Viewfinder::position_for(float metres) const {
    const chip::Actuator& actuator = system_.cameras.actuator(channel_);
    const chip::ActuatorChip& it = actuator.chip();
    const double focal = actuator.focal_millimetres();
    // Square millimetres over metres give micrometres: a 4 mm lens at 0.3 m lifts 16 / 0.296,
    // about 54 µm.
    const double lift = focal * focal / (metres - focal / 1000); // µm
    const double codes = lift / (it.milliamperes_a_code * it.micrometres_a_milliampere);
    return codes * 255 / (it.macro_code - it.infinity_code);
}

bool Viewfinder::await_search(unsigned most) {
    path.clear();
    // A search already under way counts: with three begun and the third still running, this is 2,
    // and only its end is awaited.
    const unsigned before = searches - busy();
    for (const unsigned end = frames + most; searches == before || busy();)
        if (frames >= end || !pass(1)) return false;
    return true;
}

void Viewfinder::take(const Picture& picture) {
    const HostBlock block(picture.metadata.data(), picture.metadata.size());
    // Read before the section is replaced, since a search is counted where idle turns to busy.
    // Without valid metadata the old section stays, and nothing is counted.
    const bool was_busy = busy();
    ++frames;
    // At high rates focus leaves frames out.
    if (const Section* const it = block.section<Section>(); it && it->metaDataValid) section = *it;
    searches += busy() && !was_busy;
    if (path.empty() || path.back() != section.lensPosition) path.push_back(section.lensPosition);
    if (on_picture) on_picture(picture);
}

} // namespace camera::demo
