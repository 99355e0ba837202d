/*
 * Turns a magnetic sensor's counts into axes to publish, and serves the settings that shape them.
 * takeSample scales the counts, compensate corrects them for charger, signed input, cross-axis
 * effects and temperature, and publishField gets the result in 16.16. postProcess is a separate
 * correction of such axes in whole numbers. The property handlers turn most of the host's
 * fixed-point values into floats and store them, so a change counts from the next sample. The
 * register helpers, endProbe and readFactoryMatrix deal with the chip itself.
 */
#include "alwayson/OSPRY/compass/AlpsCompass.h"

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "arch/saturate.h"

#include <utility>

namespace {

using Floats = std::array<float, 3>;
using Words = VemraAxisSensor::Axes;
// What 1.0 is in the two fixed-point formats, with 16 and 8 bits of fraction.
constexpr float unit_16_16 = 65536, unit_24_8 = 256;

// In 16.16, 1.5 becomes 98304. Values from 32768 upwards don't fit and are held at the limit
// instead of wrapping.
Words to_words(const Floats& values, float unit = unit_16_16) {
    Words words;
    std::ranges::transform(values, words.begin(), [unit](float each) {
        return arch::saturate<std::int32_t>(each * unit);
    });
    return words;
}

Floats to_floats(const Words& words, float unit = unit_16_16) {
    Floats values;
    std::ranges::transform(words, values.begin(),
                           [unit](std::int32_t each) { return static_cast<float>(each) / unit; });
    return values;
}

void add_scaled(Floats& to, const Floats& values, float factor) {
    for (std::size_t i = 0; i < to.size(); ++i)
        to[i] += values[i] * factor;
}

// The first level that the input reaches is taken, so the rows have to run from high to low: 800
// misses 5001 and 1000 and gets the row of 750. From 5001 up and below 300 there is no offset.
Floats offset_of_charger_level(std::int32_t input) {
    struct Level {
        std::int32_t from;
        Floats offset;
    };
    constexpr Level levels[] = {{5001, {}},
                                {1000, {1.8f, 0.6f, 3.0f}},
                                {750, {1.6f, 0.6f, 2.7f}},
                                {520, {1.3f, 0.4f, 2.1f}},
                                {300, {0.8f, 0.3f, 1.4f}}};
    for (const Level& level : levels)
        if (input >= level.from) return level.offset;
    return {};
}

// Answers 64 bits, though these inputs are set with 32, and loses the fraction.
OSPRYResult answer_wide(OSPRYRequest& request, float value) {
    return request.answer(arch::saturate<std::int64_t>(value));
}

} // namespace

// Writes go out with the read bit and whatever lies above it masked off, reads with the bit added.
// A read bit of 0x80, for example, would make the mask 0x7f.
AlpsCompass::AlpsCompass(const Model& own)
    : model(own),
      bus(&OSPRY_spi_bus,
          {.addressMask = hscdt_registers::read_bit - 1u, .readBits = hscdt_registers::read_bit},
          own.channels.immediate, own.channels.script, own.pin) {}

// --- the chip ---------------------------------------------------------------------------------

void AlpsCompass::configureBus() {
    bus.submit(SCMClient::immediate, &OSPRY_sensor_spi);
    bus.submit(SCMClient::script, &OSPRY_sensor_spi);
    bus.armPinTrigger(true);
}

OSPRYResult AlpsCompass::get(std::uint8_t address, std::uint8_t& value) {
    return OSPRY_logged(model.name, __LINE__,
                        readRegisters(address, std::as_writable_bytes(std::span(&value, 1))));
}

OSPRYResult AlpsCompass::put(std::uint8_t address, std::uint32_t value) {
    // One byte goes out, on a little-endian core the lowest of the value.
    return OSPRY_logged(model.name, __LINE__,
                        writeRegisters(address, OSPRY_bytes_of(value).first(1)));
}

// A failed read counts before the identity, which means nothing then. An unknown identity is
// logged in place of the found line, and either failure closes the bus.
OSPRYResult AlpsCompass::endProbe(OSPRYResult readResult, bool isKnown) {
    const OSPRYResult result = readResult != OSPRY_OK ? readResult
                               : isKnown              ? OSPRY_OK
                                                      : OSPRY_ERR_NO_DEVICE;
    if (readResult == OSPRY_OK && !isKnown)
        OSPRY_log(OSPRY_level::information, model.name, __LINE__,
                  "%s::probe -- Unknown device ID 0x%x", model.name, identity);
    else
        OSPRY_log(OSPRY_level::information, model.name, __LINE__, "%s device %sfound.", model.name,
                  result == OSPRY_OK ? "" : "NOT ");
    if (result != OSPRY_OK) bus.close();
    return result;
}

// Inverts the matrix that six cross-axis bytes describe, with ones on its diagonal. A failed read
// leaves the old matrix in place.
OSPRYResult AlpsCompass::readFactoryMatrix(std::uint8_t address) {
    hscdt_registers::CrossAxisBytes bytes;
    if (const OSPRYResult result = readRegisters(address, std::as_writable_bytes(std::span(bytes))))
        return OSPRY_fail(model.name, __LINE__, result);
    const auto b = [&bytes](std::size_t i) { return bytes[i] * hscdt_registers::cross_axis_unit; };
    const float a[3][3] = {{1, b(0), b(1)}, {b(2), 1, b(3)}, {b(4), b(5), 1}};
    // Indices that go round modulo 3 bring the sign with them, so no factor of -1 is needed:
    // cofactor(0, 1) is a[1][2] * a[2][0] - a[1][0] * a[2][2].
    const auto cofactor = [&a](std::size_t row, std::size_t column) {
        const auto at = [&](std::size_t i, std::size_t j) {
            return a[(row + i) % 3][(column + j) % 3];
        };
        return at(1, 1) * at(2, 2) - at(1, 2) * at(2, 1);
    };
    // Bytes are too small to bring it near 0.
    const float determinant = cofactor(0, 0) + b(0) * cofactor(0, 1) + b(1) * cofactor(0, 2);
    // Row and column are swapped, since the inverse is the transposed cofactors over the
    // determinant. If b(0) alone isn't 0, element [0][1] comes out as -b(0).
    for (std::size_t i = 0; i < 9; ++i)
        factory_matrix_[i / 3][i % 3] = cofactor(i % 3, i / 3) / determinant;
    return OSPRY_OK;
}

// The handler does no more than signal the source, so the interrupt stays short. results has to
// outlive the script that carries it.
dev_scm::Handler AlpsCompass::signalResults() {
    return {[](void* source) { static_cast<RunLoopEventSource*>(source)->signal(); }, &results};
}

// --- samples ----------------------------------------------------------------------------------

std::int32_t AlpsCompass::convertCounts(std::int32_t count) const {
    return arch::saturate<std::int32_t>(static_cast<float>(count) * sensitivity);
}

AlpsCompass::Field AlpsCompass::microtesla(const Counts& counts) const {
    return {counts[0] * sensitivity, counts[1] * sensitivity, counts[2] * sensitivity};
}

// Works on its own copy, in a fixed order: the offsets come off before the matrix mixes the axes,
// and the temperature term follows it. Another order would give other results.
AlpsCompass::Field AlpsCompass::compensate(Field field) const {
    constexpr float usual_temperature = 25;
    // An input of 2 with a coefficient of 0.5 takes 1 off the axis.
    if (charger_version_ == proportional) add_scaled(field, charger_coefficients_, -charger_input_);
    if (charger_version_ == by_levels) add_scaled(field, charger_level_offset_, -1);
    // The input keeps its sign as the factor: -2 with 0.5 in when_negative_ adds -1. Kinds above
    // two_sets switch this off.
    if (signed_kind_ <= two_sets)
        add_scaled(field, signed_input_ < 0 ? when_negative_ : when_positive_, signed_input_);
    // The lambda captures a copy, because the transform overwrites the axes one by one and the
    // later rows still need the old values. The factory matrix is left out while the host's own
    // applies.
    if (!host_soft_iron.applies())
        std::ranges::transform(factory_matrix_, field.begin(), [field](const Field& row) {
            return row[0] * field[0] + row[1] * field[1] + row[2] * field[2];
        });
    // At 35 degrees the factor is -10, at 25 it is 0. Until a temperature has been set, nothing is
    // added.
    if (follows_temperature_ && temperature_)
        add_scaled(field, temperature_coefficients_, usual_temperature - *temperature_);
    return field;
}

void AlpsCompass::postProcess(Axes& axes) const {
    // Back to 16.16, in 64 bits so that the product below can't overflow. An offset of 65536 at an
    // input of 2 gives 65536 * 131072 >> 16 = 131072, and the difference is clamped instead of
    // wrapping.
    const std::int64_t input = arch::saturate<std::int32_t>(charger_input_ * unit_16_16);
    for (std::size_t i = 0; has_late_offset_ && i < axes.size(); ++i)
        axes[i] = static_cast<std::int32_t>(std::clamp<std::int64_t>(
            axes[i] - (late_offset_[i] * input >> 16), INT32_MIN, INT32_MAX));
    // Follows the offset, so that the matrix acts on axes already corrected.
    if (has_late_soft_iron_) axes = late_soft_iron_.times(axes, false);
}

/// All that has gone into a sample, so that the host can work it out again.
OSPRYBytes AlpsCompass::diagnose(const Field& measured, std::span<std::byte> room) const {
    constexpr std::uint32_t version = 2;
    OSPRYRequest out{.reply = room};
    // Appends values one behind another, so the order of the calls below is the layout that the
    // host has to know. The second word is the size of the whole room; the span returned covers
    // the part in use.
    const auto add = [&out](const auto&... values) { (out.answer(values), ...); };
    add(version, static_cast<std::uint32_t>(room.size()), measured);
    add(std::uint32_t{charger_version_}, charger_input_, charger_coefficients_);
    add(std::uint32_t{signed_kind_}, signed_input_, when_negative_, when_positive_);
    add(host_soft_iron.kind, factory_matrix_, to_floats(offsets));
    add(mountingBytes(), hostVector(), host_soft_iron.matrix);
    return room.first(out.replyLength);
}

void AlpsCompass::takeSample(std::uint64_t time, std::int32_t temperature, const Counts& counts) {
    const Field measured = microtesla(counts);
    // Without calibration the axes are plain counts in 16.16: 3 becomes 196608. That keeps the
    // value of counts within 16 signed bits.
    const Axes axes = isCalibrated() ? to_words(compensate(measured))
                                     : Axes{counts[0] << 16, counts[1] << 16, counts[2] << 16};
    // Lives on this stack, so publishField has to be done with the bytes when it returns.
    std::byte diagnosis[181];
    publishField(time, temperature, axes,
                 wantsDiagnostics() ? diagnose(measured, diagnosis) : OSPRYBytes{});
}

// --- properties -------------------------------------------------------------------------------

OSPRYResult AlpsCompass::getChargerInput(OSPRYRequest& request) {
    // Answers in the unit that setChargerInput takes: 1.5 goes out as 98304, a level of 800 as
    // 800.
    if (charger_version_ == proportional) return answer_wide(request, charger_input_ * unit_16_16);
    if (charger_version_ != by_levels || !model.has_charger_levels) return OSPRY_ERR_UNSUPPORTED;
    return answer_wide(request, charger_input_);
}

OSPRYResult AlpsCompass::setChargerVersion(OSPRYRequest& request) {
    // Setting the same version again keeps the input. One that is neither proportional nor
    // by_levels makes compensate leave the charger out.
    const auto version = request.read<std::uint8_t>();
    // Each has a unit of its own for the input.
    if (std::exchange(charger_version_, version) != version) {
        charger_input_ = 0;
        charger_level_offset_ = {};
    }
    OSPRY_log(OSPRY_level::information, model.name, __LINE__,
              "Enable Charger Compensation - Version %u", charger_version_);
    return OSPRY_OK;
}

OSPRYResult AlpsCompass::setChargerInput(OSPRYRequest& request) {
    const auto input = request.read<std::int32_t>();
    if (charger_version_ == proportional) {
        charger_input_ = static_cast<float>(input) / unit_16_16;
        return OSPRY_OK;
    }
    if (charger_version_ != by_levels || !model.has_charger_levels) return OSPRY_ERR_UNSUPPORTED;
    charger_input_ = static_cast<float>(input);
    // Looked up here once, so that compensate needn't search the levels for each sample.
    charger_level_offset_ = offset_of_charger_level(input);
    return OSPRY_OK;
}

OSPRYResult AlpsCompass::setSignedCoefficients(OSPRYRequest& request) {
    const auto kind = request.read<std::uint8_t>();
    // Word 6 is the last of the second set, at bytes 24 to 27, beyond the 16 that the table names.
    // The test precedes the first store, so a refused request changes nothing.
    if (kind == two_sets && !request.hasWord(6))
        return OSPRY_fail(model.name, model.has_charger_levels ? 607 : 539, OSPRY_ERR_BAD_ARGUMENT);
    signed_kind_ = kind;
    when_negative_ = to_floats(request.read<Axes>(4));
    // With one set, both signs share the coefficients.
    if (kind == one_set) when_positive_ = when_negative_;
    if (kind == two_sets) when_positive_ = to_floats(request.read<Axes>(16));
    return OSPRY_OK;
}

OSPRYResult AlpsCompass::getProperty(std::uint32_t id, OSPRYRequest& request) {
    using S = AlpsCompass;
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<S> properties[] = {
        {no_offsets, 0, [](S&, R& r) { return r.answer(Axes{}); }},
        {compensates_charger, 0, [](S&, R& r) { return r.answer(true); }},
        {charger_input, 0, OSPRY_method<&S::getChargerInput>},
        {charger_coefficients, 0,
         [](S& s, R& r) { return r.answer(to_words(s.charger_coefficients_)); }},
        {high_sensitivity, 0,
         [](S& s, R& r) { return r.answer(s.sensitivity > hscdt_registers::fine_sensitivity); }},
        {signed_coefficients, 0,
         [](S& s, R& r) {
             // Negative first, as they are set, but without the kind.
             return r.answer(std::array{to_words(s.when_negative_), to_words(s.when_positive_)});
         }},
        {signed_input, 0,
         [](S& s, R& r) {
             if (s.signed_kind_ > two_sets) return OSPRY_ERR_UNSUPPORTED;
             return answer_wide(r, s.signed_input_ * unit_16_16);
         }},
        {late_soft_iron_enabled, 0, [](S& s, R& r) { return r.answer(s.has_late_soft_iron_); }},
        {late_offset_enabled, 0, [](S& s, R& r) { return r.answer(s.has_late_offset_); }},
        {late_soft_iron, 0, [](S& s, R& r) { return r.answer(s.late_soft_iron_.matrix); }},
        {late_offset, 0, [](S& s, R& r) { return r.answer(s.late_offset_); }},
        {late_lock, 0, [](S& s, R& r) { return r.answer(s.late_lock_); }},
        {temperature_coefficients, 0,
         [](S& s, R& r) {
             if (!s.model.follows_temperature) return OSPRY_ERR_UNSUPPORTED;
             // Laid out as for setting: a word for the switch, then coefficients in 24.8, where
             // 0.5 is 128.
             r.answerWord(s.follows_temperature_);
             return r.answer(to_words(s.temperature_coefficients_, unit_24_8));
         }},
    };
    // An error from the table is returned as well; Compass gets the request just when the table
    // has no result.
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return Compass::getProperty(id, request);
}

OSPRYResult AlpsCompass::setProperty(std::uint32_t id, OSPRYRequest& request) {
    using S = AlpsCompass;
    using R = OSPRYRequest;
    // The number beside an ID matches the bytes that its handler reads in any case, so the two
    // have to change together.
    static constexpr OSPRYHandler<S> properties[] = {
        {charger_version, 1, OSPRY_method<&S::setChargerVersion>},
        {charger_input, 4, OSPRY_method<&S::setChargerInput>},
        {charger_coefficients, 12,
         [](S& s, R& r) {
             s.charger_coefficients_ = to_floats(r.read<Axes>());
             return OSPRY_OK;
         }},
        {signed_coefficients, 16, OSPRY_method<&S::setSignedCoefficients>},
        {signed_input, 4,
         [](S& s, R& r) {
             if (s.signed_kind_ > two_sets) return OSPRY_ERR_UNSUPPORTED;
             s.signed_input_ = static_cast<float>(r.read<std::int32_t>()) / unit_16_16;
             return OSPRY_OK;
         }},
        {late_soft_iron_enabled, 1,
         [](S& s, R& r) {
             s.has_late_soft_iron_ = r.read<std::uint8_t>() != 0;
             // Switching off also forgets the matrix, so switching on again starts from the unit
             // matrix.
             if (!s.has_late_soft_iron_) s.late_soft_iron_.matrix = unit_matrix;
             return OSPRY_OK;
         }},
        {late_offset_enabled, 1,
         [](S& s, R& r) {
             s.has_late_offset_ = r.read<std::uint8_t>() != 0;
             // The offset is likewise zero when it is switched on again.
             if (!s.has_late_offset_) s.late_offset_ = {};
             return OSPRY_OK;
         }},
        {late_soft_iron, sizeof(SoftIron),
         [](S& s, R& r) {
             s.late_soft_iron_ = r.read<SoftIron>();
             return OSPRY_OK;
         }},
        {late_offset, 16,
         [](S& s, R& r) {
             // The offsets start at byte 4, and the word before them isn't used here.
             s.late_offset_ = r.read<Axes>(4);
             return OSPRY_OK;
         }},
        {late_lock, 1,
         [](S& s, R& r) {
             s.late_lock_ = r.read<std::uint8_t>();
             return OSPRY_OK;
         }},
        {temperature_coefficients, 16,
         [](S& s, R& r) {
             if (!s.model.follows_temperature) return OSPRY_ERR_UNSUPPORTED;
             s.follows_temperature_ = r.word();
             s.temperature_coefficients_ = to_floats(r.read<Axes>(4), unit_24_8);
             return OSPRY_OK;
         }},
        {temperature_input, 8,
         [](S& s, R& r) {
             if (!s.model.follows_temperature) return OSPRY_ERR_UNSUPPORTED;
             // 1638400 is 25 degrees, where the temperature term is 0.
             s.temperature_ = static_cast<float>(r.read<std::int64_t>()) / unit_16_16;
             return OSPRY_OK;
         }},
    };
    // Under the lock these settings can still be read, but not changed. The test is on a range, so
    // an ID numbered between the two is locked as well.
    if (late_lock_ && id >= late_soft_iron_enabled && id <= late_offset) return OSPRY_ERR_BUSY;
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    return Compass::setProperty(id, request);
}
