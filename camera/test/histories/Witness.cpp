/*
 * Turns one camera's stream, and its answers to queries, into a Sight by which two runs can be
 * compared. A Witness hooks take into the device's frame callback, and watch sets last_, the frame
 * at which the closing notes are written. Until then take goes through stages counted back from
 * last_: it gathers the exposure, notes the picture, starts the shaking and counts what is
 * measured. Reports and queries are noted apart from the frames, when the caller asks for them.
 */
#include "camera/test/histories/Witness.h"

#include "camera/bases/command.h"
#include "camera/records/host/section_of_pulse.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_lens.h"
#include "camera/records/host/sections_pipeline.h"
#include "camera/records/host/sections_stabiliser.h"

#include <sstream>

namespace camera::test {

Witness::Witness(Device& device, std::uint16_t channel, Sight& sight)
    : device_(device), channel_(channel), sight_(sight) {
    // The callback keeps this object's address, so a Witness must stay where it is until its
    // destructor clears the callback. The device has one such callback: a second Witness takes it
    // from the first.
    device.on_frame = [this](std::uint16_t it, const Device::Frame& frame) {
        if (it == channel_) take(frame);
    };
    forget_reports();
}

bool Witness::watch(unsigned frames) {
    // Frames are counted from the construction on: after 40 of them, watch(60) makes last_ 100.
    // The peak is cleared because take raises it outside a watch, too; the counts of measured
    // frames and of light run on from one watch to the next.
    last_ = seen_ + frames;
    brightest_ = 0;
    return device_.wait_for_frames(channel_, frames);
}

void Witness::forget_reports() {
    device_.camera.rpc().notifications.clear();
    device_.camera.rpc().errors.clear();
}

void Witness::note_reports() {
    // Only how often each number came is noted, not the order. One that never came has no entry at
    // all, rather than a zero.
    std::map<std::string, unsigned> counts;
    for (const auto& it : device_.camera.rpc().notifications)
        ++counts["notification " + std::to_string(it.id)];
    for (const auto& it : device_.camera.rpc().errors)
        ++counts["error " + std::to_string(it.code)];
    for (const auto& [name, count] : counts)
        note(name, count);
}

void Witness::ask_for_sections() {
    for (const std::uint16_t section :
         {CISP_META_DATA_OIS, CISP_META_DATA_APS, CISP_META_DATA_OIS_STATS,
          CISP_META_DATA_APS_STATS, CISP_META_DATA_MOTION_STATS, CISP_META_DATA_VIS_TRANSFORM})
        device_.camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(channel_,
                                                         {.section = section, .enable = 1});
}

void Witness::take(const Device::Frame& frame) {
    constexpr unsigned measured = 16, shaken = 8;
    constexpr unsigned patterns = 3; // of the infrared camera's, each with its own exposure
    constexpr double codes_a_millisecond = 6000;
    ++seen_;
    const HostBlock block(frame.metadata.data(), frame.metadata.size());
    const auto* const ae = block.section<sCIspMetaDataSharedAE>();
    if (ae == nullptr) return;
    const std::uint64_t before = std::exchange(before_, block.header()->timestamp.value());
    // The sums on the left keep these unsigned comparisons from wrapping while last_ is still 0.
    // With last_ at 100, the peak is taken over frames 90, 91 and 92, so it doesn't matter with
    // which pattern the three begin.
    if (seen_ + shaken + patterns > last_) {
        const double gain = ae->gainAnalog / 256.0 * ae->gainSensor / 256 * ae->gainDigi / 256;
        brightest_ = std::max(brightest_, ae->exposureTime * gain);
    }
    // Frame 92 of 100: the picture has to be noted before the hand moves. The shake gets this
    // frame's own timestamp, which before_ already holds.
    if (seen_ + shaken == last_) {
        note_measured("exposure's logarithm", std::log2(brightest_), 0.15);
        if (frame.picture != nullptr) note_picture(*frame.picture);
        device_.hand.shake(before_);
    }
    // Frames 85 to 100 pass, sixteen of them. Before the first watch last_ is 0, so every frame is
    // turned away here.
    if (seen_ + measured <= last_ || seen_ > last_) return;
    exposed_ += ae->aeValid != 0;
    balanced_ += block.section<sCIspMetaDataSharedAWB>()->valid != 0;
    focused_ += block.section<sCIspMetaDataSharedAF>()->scoresValid != 0;
    note_light(block);
    if (seen_ != last_) return;
    // 200,000 ticks are 33.3 milliseconds, noted as 2667; 0.2 more or less shifts that by 16.
    note_measured("milliseconds since the frame before",
                  static_cast<double>(before_ - before) / codes_a_millisecond, 0.2);
    note("frames that exposure measures", exposed_);
    // Every second one, and the one in which the hand begins to shake.
    note_measured("frames that white balance measures", balanced_, 1.5);
    note("frames that focus measures", focused_);
    note_input(block);
    note_lens(block);
}

void Witness::note_input(const HostBlock& block) {
    using Input = sCIspMetaDataSharedInput;
    // What the lens's driver measures, which its sections tell, too, and what nobody writes.
    constexpr std::pair<std::size_t, std::size_t> spared[] = {
        {offsetof(Input, lensOisTrackingError), offsetof(Input, lensOisBoost)},
        {offsetof(Input, lensOisGravityOffset), offsetof(Input, rawDMASrcCropRect)},
        {offsetof(Input, lensApsPosition), offsetof(Input, pairScale)},
        {offsetof(Input, strobeTimes) + sizeof(Input::strobeTimes), offsetof(Input, statScale)},
        {offsetof(Input, lensOisMeanPosition), offsetof(Input, strobeStatus)},
        {offsetof(Input, lensApsZOffset), offsetof(Input, readOutCrop3)},
        {offsetof(Input, lensApsZOffsetA), offsetof(Input, imageDataRegion)}};
    // Goes through the section in words of four bytes, each named by its offset and compared
    // exactly. A spared range ends before its second offset, so the field named there is compared
    // again.
    const std::span<std::byte> input = block.bytes(CISP_META_DATA_INPUT);
    for (std::size_t at = 0; at < input.size(); at += 4)
        if (std::ranges::none_of(spared,
                                 [at](const auto& it) { return at >= it.first && at < it.second; }))
            note("input section " + std::to_string(at), load<std::uint32_t>(&input[at]));
}

void Witness::note_lens(const HostBlock& block) {
    if (const auto* const it = block.section<sCIspMetaDataSharedOis>()) {
        note_measured("stabiliser's samples", it->count, 2);
        note_measured("motion samples", it->motionCount, 2);
    }
    if (const auto* const it = block.section<sCIspMetaDataSharedAps>())
        note_measured("lens's samples", it->count, 2);
    if (const auto* const it = block.section<sCIspMetaDataSharedOisStats>()) {
        note("stabiliser measures", it->valid);
        note_measured("stabiliser's farthest", it->radiusMax, 5);
        note_measured("stabiliser's error", it->errorMax, 5);
    }
    if (const auto* const it = block.section<sCIspMetaDataSharedApsStats>()) {
        note("focus is a closed loop", it->isClosedLoop);
        note_measured("lens's height", it->positionMean, 3);
    }
    if (const auto* const it = block.section<sCIspMetaDataSharedToneCurve>())
        note_measured("its tone curve's scale", it->scale, 16);
    if (const auto* const it = block.section<sCIspMetaDataSharedMotionStats>())
        note("motion is known", it->valid);
    if (const auto* const it = block.section<sCIspMetaDataSharedVisTransform>())
        note("video stabiliser's slices", it->count);
}

/// The host's sequence of patterns begins in one of the first frames.
void Witness::note_light(const HostBlock& block) {
    const auto* const it = block.section<sCIspMetaDataSharedProjector>();
    if (it == nullptr) return;
    const std::string name = "light of kind " + std::to_string(it->frameType) + ", pattern " +
                             std::to_string(it->pattern);
    // Each of the sixteen frames overwrites its note with the growing count, and the last one
    // stays. Three patterns in turn come five or six times each, depending on which is first;
    // these are noted as 53 and 64, less than 16 apart.
    note_measured("frames with " + name, ++lights_[name], 1.5);
    if (it->pattern != 0)
        note_measured("logarithm of the pulse of " + name, std::log2(it->pulseWidth), 0.15);
}

void Witness::note_picture(const chip::PreviewStream::Picture& picture) {
    // Samples a grid with steps of 88 and 94 pixels, from 44/47 on. The ~ is written out here
    // because the components go in unscaled: they may differ by 16 as they are.
    for (std::uint32_t y = 47; y < picture.height; y += 94)
        for (std::uint32_t x = 44; x < picture.width; x += 88)
            for (const std::size_t part : {0, 1, 2})
                note("~picture at " + std::to_string(x) + "/" + std::to_string(y) + " " +
                         "yuv"[part],
                     picture.ycc(x, y)[part]);
}

void Witness::ask_all(std::span<const char* const> spared_names) {
    // These measure, or begin something.
    constexpr eCIspCmdID spared[] = {CISP_CMD_CH_GENERAL_PROCESS_START,
                                     CISP_CMD_CH_META_DATA_ENABLE,
                                     CISP_CMD_CH_FOCUS_ENABLE,
                                     CISP_CMD_VEMRA_SET_FILE_LOAD,
                                     CISP_CMD_CH_CAMERA_APS_FIELD_CALIBRATION,
                                     CISP_CMD_CH_CAMERA_GLD_IDENT_CALIBRATION,
                                     CISP_CMD_CH_CAMERA_AF_IDENT_CALIBRATION,
                                     CISP_CMD_CH_CAMERA_APS_GLD_INTR_CALIBRATION,
                                     CISP_CMD_CH_CAMERA_GLD_ENDSTOP_CALIBRATION};
    // The first words of these are measured, and so much is visible.
    constexpr std::pair<eCIspCmdID, double> measured[] = {{CISP_CMD_CH_FOCUS_DAC_POSITION_GET, 8},
                                                          {CISP_CMD_CH_APS_POSITION_GET, 3 << 8}};
    for (const wire::CommandRow& row : wire::commands) {
        const auto is_in_name = [&](const char* part) { return std::strstr(row.name, part); };
        if (!row.is(wire::query) || row.is(wire::system) ||
            std::ranges::count(spared, row.id) != 0 ||
            std::ranges::any_of(spared_names, is_in_name))
            continue;
        std::vector<std::uint32_t> words(row.size / 4 + 1);
        // The answer comes back in the same words, behind the identifier and the channel, so it is
        // read from word 3 on.
        words[1] = row.id, words[2] = channel_;
        const auto status =
            device_.camera.ask(std::as_writable_bytes(std::span(words)).first(row.size));
        const auto limit =
            std::ranges::find(measured, row.id, &std::pair<eCIspCmdID, double>::first);
        // A measured value is only taken from an answer that succeeded. Otherwise the command
        // falls through, and its status is noted as text under the name without ~.
        if (limit != std::end(measured) && status == done) {
            note_measured(row.name, static_cast<std::int32_t>(words[3]), limit->second);
            continue;
        }
        std::ostringstream text;
        // No status at all is told as -1. The status is decimal, the words after it are
        // hexadecimal, and a failed command adds none of them.
        text << (status ? int(*status) : -1) << std::hex;
        for (std::size_t i = 3; status == done && i < words.size(); ++i)
            text << " " << words[i];
        sight_[row.name] = text.str();
    }
}

} // namespace camera::test
