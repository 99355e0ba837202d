// The feature reports: what the host may set and read. Their defaults are those of Settings.

#include "alwayson/proximity/QuentiService.h"
#include "alwayson/proximity/log.h"

#include <numeric>

// A row of findFeature's table. serviceRequest6 reads through get or else from offset,
// serviceRequest7 writes through set or else to offset, and a row that has neither for its
// direction is answered as unsupported. So a row with only get can't be written, and one with only
// set can't be read.
struct QuentiService::Feature {
    using Handler = OSPRYResult (*)(QuentiService& self, OSPRYRequest& request);

    std::uint8_t id;
    std::uint8_t length = 0; ///< without the id; 0 also when the handlers see to it
    /// Where the setting lies that it reads and writes, if it is one.
    std::optional<std::size_t> offset{};
    // Sees the copied data without the id, before set or the storing and without the lock. Null
    // lets through whatever has the right length.
    bool (*accepts)(const OSPRYRequest& request) = nullptr;
    /// After the setting has been stored, under the lock.
    void (*effect)(QuentiService& self) = nullptr;
    /// In place of the setting's reading or writing, without the lock.
    Handler get = nullptr, set = nullptr;
};

// Takes size and place from the same member, so that the length check in serviceRequest7 also
// bounds the copy into the settings.
#define QUENTI_SETTING(name) .length = sizeof(Settings::name), .offset = offsetof(Settings, name)

const QuentiService::Feature* QuentiService::findFeature(std::uint8_t id) {
    using namespace zeph::proximity;
    using Self = QuentiService;
    using Request = OSPRYRequest;
    namespace f = feature;
    static constexpr auto is_timing = [](const Request& r) {
        return r.read<Timing>().value() <= Timing::longest;
    };
    static constexpr auto from_nvm = [](Self& self, Request& r, std::size_t first,
                                        std::size_t size) {
        return r.answerBytes(OSPRY_bytes_of(self.front_end_.nvm().image).subspan(first, size));
    };
    // The value comes by reference so that a member such as snapshot_ is read only once the lock
    // is held; by value it would be copied before.
    static constexpr auto guarded = [](Self& self, Request& r, const auto& value) {
        const kor_lock_guard guard(self.lock_);
        return r.answer(value);
    };

    // clang-format off
    static constexpr Feature features[] = {
        {.id = f::alternate_timing_enable, QUENTI_SETTING(alternate_timing_enable)},
        {.id = f::gain_control, QUENTI_SETTING(gain),
         .accepts = [](const Request& r) { return r.read<GainControl>().kind < GainControl::kinds; },
         .effect = [](Self& self) {
             if (self.settings_.gain.kind == GainControl::adaptive) self.gain_.restart();
             // chooseSettings uses the host's channel map only for one kind of gain control, so a
             // change of kind can change the map.
             if (!scans(self.mode_)) self.requestConfiguration(); // for the channel map
         }},
        {.id = f::normal_timing, QUENTI_SETTING(normal_timing), .accepts = is_timing},
        {.id = f::alternate_timing, QUENTI_SETTING(alternate_timing), .accepts = is_timing},
        {.id = f::oscillator_channel, QUENTI_SETTING(oscillator_channel),
         .accepts = [](const Request& r) { return r.word() < vl62l0::oscillator_channels; }},
        {.id = f::recalibration_enable, QUENTI_SETTING(recalibration_enable)},
        {.id = f::integration, QUENTI_SETTING(integration)},
        {.id = f::channel_map, QUENTI_SETTING(channel_map),
         .effect = [](Self& self) { if (!scans(self.mode_)) self.requestConfiguration(); }},
        {.id = f::spread_override_enable, QUENTI_SETTING(spread_override_enable)},
        {.id = f::trim_enable, QUENTI_SETTING(trim_enable)},
        {.id = f::window, QUENTI_SETTING(window)},
        {.id = f::mode, QUENTI_SETTING(mode), .set = OSPRY_method<&Self::requestMode>},
        {.id = f::input_mask, QUENTI_SETTING(input_mask)},
        {.id = f::force_state_report, QUENTI_SETTING(force_state_report)},
        {.id = f::status_form, QUENTI_SETTING(status_form),
         .accepts = [](const Request& r) { return r.word() <= 1; }},
        {.id = f::temperature_compensation, QUENTI_SETTING(temperature_compensation)},
        {.id = f::diagnostic_throttle, QUENTI_SETTING(diagnostic_throttle)},
        {.id = f::cross_talk, QUENTI_SETTING(cross_talk)},
        {.id = f::baseline_filter_enable, QUENTI_SETTING(baseline_filter_enable)},
        {.id = f::register_window, QUENTI_SETTING(register_window),
         .accepts = [](const Request& r) { return r.read<Settings::RegisterWindow>().count - 1u < 16; }},
        {.id = f::state_override, QUENTI_SETTING(state_override)},
        {.id = f::calibration, QUENTI_SETTING(calibration), .set = OSPRY_method<&Self::setCalibration>},

        // Actions.
        {.id = f::simulated_windows, .length = sizeof(SimulatedWindows),
         .set = [](Self& self, Request& r) { return self.simulated_projector_.configure(r.read<SimulatedWindows>()); }},
        {.id = f::filter_reset, .length = 1, .set = OSPRY_method<&Self::resetFilters>},
        {.id = f::register_data, .get = OSPRY_method<&Self::readRegisters>, .set = OSPRY_method<&Self::writeRegisters>},
        {.id = f::analytics_flush,
         .set = [](Self& self, Request& r) { return r.data.empty() ? self.statistics_.flush() : OSPRY_ERR_BAD_ARGUMENT; }},
        {.id = f::verbose, .length = 1, .set = [](Self&, Request& r) {
             // Any word but 0 lets debug messages pass, such as the one in startScan; 0 restores
             // the usual threshold.
             Quenti_log_threshold = r.word() ? OSPRY_level::debug : Quenti_usual_log_threshold;
             return OSPRY_OK;
         }},

        // Only to be read. Which bytes of the NVM identify what is a placeholder.
        {.id = f::oscillator_channel_count, .get = [](Self&, Request& r) { return r.answer(std::uint8_t{vl62l0::oscillator_channels}); }},
        {.id = f::gain_mode_count, .get = [](Self&, Request& r) { return r.answer(GainControl::kinds); }},
        {.id = f::module_identification, .get = [](Self& self, Request& r) { return from_nvm(self, r, 0, 32); }},
        {.id = f::test_identification, .get = [](Self& self, Request& r) { return from_nvm(self, r, 92, 16); }},
        {.id = f::part_identification, .get = [](Self& self, Request& r) { return from_nvm(self, r, 116, 5); }},
        {.id = f::coexistence, .get = [](Self& self, Request& r) { return guarded(self, r, self.snapshot_); }},
        {.id = f::curve_x, .get = [](Self& self, Request& r) { return guarded(self, r, self.detector_.curve().x); }},
        {.id = f::curve_y, .get = [](Self& self, Request& r) { return guarded(self, r, self.detector_.curve().y); }},
        {.id = f::derived_calibration, .get = [](Self& self, Request& r) { return guarded(self, r, self.calibration_); }},
        {.id = f::retired_calibration,
         .get = [](Self&, Request& r) { return r.reply.size() < 4 ? OSPRY_ERR_OVERRUN : OSPRY_ERR_UNSUPPORTED; }},
        {.id = f::front_end_calibration, .get = OSPRY_method<&Self::describeFrontEnd>},
        {.id = f::serial_number, .get = OSPRY_method<&Self::readSerialNumber>},
        {.id = f::version, .get = [](Self&, Request& r) { return r.answer(std::array<std::uint16_t, 3>{81, 0, 1}); }},
        {.id = f::error_flags, .get = [](Self& self, Request& r) { return r.answer(self.errors_.read().flags); }},
        {.id = f::error_counters, .get = [](Self& self, Request& r) { return r.answer(self.errors_.read().counters); }},
        {.id = f::front_end_status, .get = [](Self& self, Request& r) {
             return r.answer(std::array<std::uint8_t, 2>{self.front_end_.interruptStatus(), self.front_end_.isPowered()});
         }},
    };
    // clang-format on
    const auto found = std::ranges::find(features, id, &Feature::id);
    return found == std::end(features) ? nullptr : found;
}

#undef QUENTI_SETTING

OSPRYResult QuentiService::serviceRequest6(OSPRYRequest& request) {
    if (request.data.size() != 1) return OSPRY_ERR_BAD_ARGUMENT;
    const Feature* const feature = findFeature(request.read<std::uint8_t>());
    if (!feature || !(feature->get || feature->offset)) return OSPRY_ERR_UNSUPPORTED;
    // The id comes first in the reply and the value after it, which is why readRegisters starts
    // its room at replyLength.
    OSPRYResult result = request.answer(feature->id);
    if (result == OSPRY_OK && feature->get) {
        result = feature->get(*this, request);
    } else if (result == OSPRY_OK) {
        const kor_lock_guard guard(lock_);
        result = request.answerBytes(
            OSPRY_bytes_of(settings_).subspan(*feature->offset, feature->length));
    }
    // Gives a reply buffer that is too small one code, whether answer or a handler such as
    // readRegisters noticed it.
    return result == OSPRY_ERR_NO_SPACE ? OSPRY_ERR_OVERRUN : result;
}

OSPRYResult QuentiService::serviceRequest7(OSPRYRequest& request) {
    if (request.data.empty()) return OSPRY_ERR_BAD_ARGUMENT;
    const Feature* const feature = findFeature(request.read<std::uint8_t>());
    if (!feature || !(feature->set || feature->offset)) return OSPRY_ERR_UNSUPPORTED;

    // A copy, since the host could change its memory between the check and the use.
    std::byte data[sizeof(zeph::proximity::CalibrationBlock)];
    const OSPRYBytes given = request.data.subspan(1);
    // The first test keeps the copy within data. A length of 0 in the table leaves the exact size
    // to the handler: writeRegisters, for instance, compares it with the count of its window.
    if (given.size() > sizeof data || (feature->length != 0 && given.size() != feature->length))
        return OSPRY_ERR_BAD_ARGUMENT;
    // From here on the request's data is the copy, so accepts, set and the storing work on the
    // same bytes.
    request.data = {data, OSPRY_iovec_copy(data, {&given, 1})};
    if (feature->accepts && !feature->accepts(request)) return OSPRY_ERR_BAD_ARGUMENT;
    if (feature->set) return feature->set(*this, request);

    const kor_lock_guard guard(lock_);
    std::ranges::copy(request.data, &OSPRY_room_of(settings_)[*feature->offset]);
    if (feature->effect) feature->effect(*this);
    return OSPRY_OK;
}

OSPRYResult QuentiService::requestMode(OSPRYRequest& request) {
    using enum zeph::proximity::Mode;
    // Triggered and high_frequency are missing because chooseMode enters them itself, from the
    // detector's result.
    constexpr Mode open_to_host[] = {off, standby, monitor, active, low_power, packet, special};
    const auto wanted = request.read<Mode>();
    if (std::ranges::count(open_to_host, wanted) == 0) return OSPRY_ERR_BAD_ARGUMENT;
    // settings_.mode is what the host last asked for, not what is in force. If active was asked
    // for and the detector has since led to triggered, asking for active again changes nothing.
    if (wanted == settings_.mode) return OSPRY_OK;
    clients_.sendMode(wanted);
    const kor_lock_guard guard(lock_);
    // Also when that mode is in force: it replaces a request that is still waiting.
    requested_mode_ = settings_.mode = wanted;
    // Comes after the request is stored: chooseMode clears wants_configuration_ first and takes
    // the request afterwards, so one that arrives in between isn't lost.
    requestConfiguration();
    return OSPRY_OK;
}

OSPRYResult QuentiService::setCalibration(OSPRYRequest& request) {
    namespace flag = zeph::proximity::error_flag;
    const auto block = request.read<zeph::proximity::CalibrationBlock>();
    // A version from the first to the third entry also assures derive_calibration of a level of at
    // least 1. A block refused here leaves the stored one as it was.
    if (block.magic != block.mark || block.version < block.levels[0] ||
        block.version > block.levels[2]) {
        errors_.set(flag::calibration_header);
        return OSPRY_ERR_GENERAL;
    }

    const kor_lock_guard guard(lock_);
    // Stored before its sum is checked: after a bad sum the host reads back the new block, while
    // calibration_ and the detector keep their earlier values.
    settings_.calibration = block;
    // The sum is kept in eight bits, so it wraps at 256. The whole block, its header included,
    // must come to 0: bytes of 240, 12 and 4 add up to 256 and would pass.
    const auto add = [](std::uint8_t sum, std::byte each) {
        return sum + std::to_integer<int>(each);
    };
    if (std::accumulate(request.data.begin(), request.data.end(), std::uint8_t{0}, add) != 0) {
        errors_.set(flag::calibration_header | flag::calibration_sum);
        return OSPRY_ERR_GENERAL;
    }
    calibration_ = quenti::derive_calibration(block, front_end_.weights().of(block.gain_mask));
    errors_.clear(flag::calibration_header | flag::calibration_sum | flag::uncalibrated);
    detector_.reload(calibration_);
    return OSPRY_OK;
}

OSPRYResult QuentiService::resetFilters(OSPRYRequest& request) {
    const kor_lock_guard guard(lock_);
    if (request.word() & zeph::proximity::filter_reset::minimum)
        detector_.minimumResetRequested = true;
    // Sets flags only, so the baseline pushed here is still the one from before the restart.
    if (request.word() & zeph::proximity::filter_reset::baseline) {
        detector_.restartRequested = detector_.events.resetRequested = true;
        statistics_.push(QuentiStatistics::baseline_at_reset, detector_.record().baseline);
    }
    return OSPRY_OK;
}

// Only the host's thread changes the settings, so these read them without the lock.

OSPRYResult QuentiService::readRegisters(OSPRYRequest& request) {
    const auto [first, count] = settings_.register_window;
    const std::span room = request.reply.subspan(request.replyLength);
    if (room.size() < count) return OSPRY_ERR_OVERRUN;
    // Counted before the bus is read; if the read fails, the result tells it and not the length.
    request.replyLength += count;
    return front_end_.bus.read(first, room.first(count));
}

OSPRYResult QuentiService::writeRegisters(OSPRYRequest& request) {
    const auto [first, count] = settings_.register_window;
    if (request.data.size() != count) return OSPRY_ERR_BAD_ARGUMENT;
    if (settings_.mode != Mode::standby) return OSPRY_ERR_LOCKED_WRITE;
    // Checks the whole window before the one write, so a single protected register keeps all of
    // them unchanged. A window of 4 from 16 covers 16 to 19.
    for (std::size_t i = 0; i < count; ++i)
        if (VL62L0::isProtected(first + i)) return OSPRY_ERR_NOT_WRITABLE;
    return front_end_.bus.write(first, request.data);
}

OSPRYResult QuentiService::readSerialNumber(OSPRYRequest& request) {
    // configure holds this lock while it changes the mode and the front end. Trying instead of
    // waiting gives the host its busy answer at once, and holding the lock keeps standby in force
    // until the read is over.
    if (KOR_lock_try(&configuration_lock_) != KOR_ST_OK) return OSPRY_ERR_BUSY;
    VL62L0Nvm::SerialNumber serial;
    const OSPRYResult result =
        mode_ == Mode::standby ? front_end_.readSerialNumber(serial) : OSPRY_ERR_BUSY;
    KOR_lock_unlock(&configuration_lock_);
    // serial is a local copy, so answering needs no lock.
    return result == OSPRY_OK ? request.answer(serial) : result;
}

OSPRYResult QuentiService::describeFrontEnd(OSPRYRequest& request) {
    const VL62L0Nvm& nvm = front_end_.nvm();
    // The layout is a placeholder.
    struct {
        std::array<std::uint8_t, 20> frequency_block;
        VL62L0Nvm::ChannelMap good, enabled;
        std::uint8_t enabled_count, base_step, step_count, grade, delay_step, channel, trim;
    } all{{},
          nvm.goodMap,
          nvm.enabledMap,
          nvm.enabledCount,
          nvm.baseStep,
          nvm.stepCount,
          nvm.grade,
          front_end_.delayStep(),
          front_end_.channel(),
          front_end_.oscillator().trim};
    // The reply is the struct's bytes as they lie. An odd size forces an alignment of 1, hence no
    // padding: 20 bytes, two maps of 18 and seven single bytes make 63. A new member changes what
    // the host has to parse.
    static_assert(sizeof all == 63);
    std::copy_n(&nvm.image[vl62l0::nvm::frequency_block], all.frequency_block.size(),
                all.frequency_block.begin());
    return request.answer(all);
}
