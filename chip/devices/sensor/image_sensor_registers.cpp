// The sensor's registers that do more than read back.

#include "chip/devices/sensor/image_sensor.h"

#include <algorithm>
#include <cmath>

namespace chip {

namespace {

constexpr Place fab_revision_place = {0x0002, 1};
constexpr Place revision_place = {0x0008, 1}, silicon_place = {0x1007, 1};
constexpr Place hidden_model_place = {0xd400, 2};
constexpr std::uint8_t first_silicon = 0x10, later_silicon = 0x16;

// The memory's registers, from its first.
constexpr std::uint16_t nvm_status = 1, nvm_page = 2, nvm_data = 4, nvm_page_size = 64;

constexpr struct {
    std::uint16_t address;
    std::uint8_t value;
} access_sequence[] = {{0x30eb, 0x05}, {0x30eb, 0x0c}, {0x300a, 0xff}, {0x300b, 0xff}};

// The auxiliary channel's registers, from its first.
constexpr std::uint16_t auxiliary_command = 3, auxiliary_status = 4, auxiliary_ready = 8;
constexpr std::uint8_t auxiliary_starts = 0x80, auxiliary_writes = 0x40, auxiliary_count = 0x0f;
constexpr std::uint8_t auxiliary_done = 1, auxiliary_unanswered = 2;
constexpr std::uint32_t training_failed = 0x0000'ff01;

/// The byte of `value` that lies at the address, if the place has one there.
std::optional<std::uint8_t> byte_of(Place place, std::uint32_t value, std::uint16_t address) {
    // Counts the bytes of the number that follow this address. For two bytes at 0x0000, address 0
    // has one behind it and gets the high byte, address 1 has none and gets the low one. Address 2
    // gives -1 and is outside, and so is every address for a place without bytes.
    const int behind = place.address + place.bytes - 1 - address;
    if (behind < 0 || behind >= place.bytes) return std::nullopt;
    return static_cast<std::uint8_t>(value >> 8 * behind);
}

// A place the chip hasn't got has address 0, so without the first test it would match register 0.
bool is_at(Place place, std::uint16_t address) { return place && place.address == address; }

} // namespace

void ImageSensor::restart() {
    // Comes first, while `phase_` still tells whether the port has to hear of a broken frame.
    halt();
    if (rom_) rom_->restart();
    select_ = Select::untouched;
    access_steps_ = 0;
    page_.reset();
    auxiliary_busy_ = flash_wanted_ = false;
    frames_ = 0;
    frame_ = {};
    // A driver that never writes its digital gain gets 1.0 from exposure_of() this way, not 0.
    for (const Place gain : {layout_.exposure.digital_gain, layout_.second.digital_gain})
        set_number(gain.address, gain.bytes, layout_.unit_digital_gain);
}

// --- writing ------------------------------------------------------------------------------------

void ImageSensor::store(std::uint16_t address, std::uint8_t value) {
    if (address == layout_.reset.address && layout_.reset.is_on(value)) {
        forget();
        // Comes after forget(), since it writes the unit gains to the registers. The write that
        // resets is not stored itself.
        return restart();
    }
    // Stored before anything else, because the steps below read whole numbers back from the
    // registers and need the new byte in them.
    SmbusRegisters::store(address, value);
    follow_access_sequence(address, value);
    if (rom_) rom_->take(address, value);

    if (address == layout_.start.address)
        select_ = layout_.start.is_on(value) ? Select::streaming : Select::standby;
    if (is_at(layout_.early_start, address) && module.revision < 2)
        select_ = value != 0 ? Select::streaming : Select::standby;
    // The copy goes to the registers themselves, and bytes past the end of the module's memory
    // become zeros.
    if (layout_.fuses.bytes != 0 && address == layout_.fuses.command && value == 1)
        for (std::uint8_t i = 0; i < layout_.fuses.bytes; ++i)
            (*this)[static_cast<std::uint16_t>(layout_.fuses.first + i)] =
                i < module.nvm.size() ? module.nvm[i] : 0;
    const std::uint16_t nvm = layout_.nvm;
    // The page is noted when reading is asked for, together with the time from which nvm_byte()
    // may show it. A command of 0 leaves no page, so the memory reads as not ready.
    if (address == nvm || (address == nvm + nvm_page && !layout_.fetches_pages)) {
        page_ =
            number(nvm) != 0 ? std::optional<std::uint8_t>(number(nvm + nvm_page)) : std::nullopt;
        page_ready_ = clock_.now() + page_ticks;
    }
    if (chip_.has_link() && address == layout_.link.auxiliary + auxiliary_command)
        run_auxiliary_command(value);
    if (is_at(layout_.flash.trigger, address)) {
        flash_wanted_ = value != 0;
        // Writing 0 also ends a pulse that is still on; the minimum leaves one that is already
        // over as it was.
        if (value == 0) frame_.flash_until = std::min(frame_.flash_until, clock_.now());
    }
    // Until a mode is first written nothing can stream, so the writes before that need no
    // update().
    if (select_ != Select::untouched || phase_ != Phase::idle) update();
}

bool ImageSensor::is_open() const {
    return !layout_.is_locked || access_steps_ == std::size(access_sequence);
}

/// Once the sequence is complete, the chip stays open until its reset.
void ImageSensor::follow_access_sequence(std::uint16_t address, std::uint8_t value) {
    const auto is_step = [&](std::size_t step) {
        return access_sequence[step].address == address && access_sequence[step].value == value;
    };
    if (access_steps_ < std::size(access_sequence))
        access_steps_ = is_step(access_steps_) ? access_steps_ + 1 : is_step(0);
}

/// A transaction is over before the next transfer can ask for it.
void ImageSensor::run_auxiliary_command(std::uint8_t command) {
    if (!(command & auxiliary_starts)) return;
    // A stuck channel stays busy until a later command finds `stuck` at `no`; the port isn't asked
    // meanwhile and the status says unanswered.
    auxiliary_busy_ = stuck != Stuck::no;
    const SensorLayout::Link& link = layout_.link;
    const std::uint32_t address = number(link.auxiliary, 3) & 0xfffff;
    // The low four bits hold the length less one: 0 is one byte and 0x0f is sixteen.
    std::vector<std::uint8_t> data((command & auxiliary_count) + 1u);
    const auto buffer = [&](std::size_t i) -> std::uint8_t& {
        return (*this)[static_cast<std::uint16_t>(link.auxiliary_data + i)];
    };

    for (std::size_t i = 0; i < data.size(); ++i)
        data[i] = buffer(i);
    const bool answered =
        port_ != nullptr && !auxiliary_busy_ &&
        (command & auxiliary_writes ? port_->auxiliary_write(address, data)
                                    : port_->auxiliary_read(signal(), address, data));
    // If the port wasn't asked, this puts back the bytes that were loaded above and changes
    // nothing.
    for (std::size_t i = 0; i < data.size(); ++i)
        buffer(i) = data[i];
    set_number(link.auxiliary + auxiliary_status, 1,
               answered ? auxiliary_done : auxiliary_unanswered);
}

// --- reading ------------------------------------------------------------------------------------

std::uint8_t ImageSensor::fetch(std::uint16_t address) {
    // The first to answer wins: a booting chip's ROM hides the registers below it, and the stored
    // bytes come last, for addresses that nothing else computes.
    if (rom_)
        if (const auto byte = rom_->answer(address, phase_ == Phase::sending)) return *byte;
    if (const auto byte = nvm_byte(address)) return *byte;
    if (const auto byte = identity_byte(address)) return *byte;
    if (const auto byte = measured_byte(address)) return *byte;
    if (const auto byte = link_byte(address)) return *byte;
    return SmbusRegisters::fetch(address);
}

std::optional<std::uint8_t> ImageSensor::identity_byte(std::uint16_t address) const {
    if (is_at(revision_place, address)) return module.revision;
    if (is_at(fab_revision_place, address)) return module.fab_revision;
    if (chip_.hidden_model != 0 && is_at(silicon_place, address))
        return module.revision < 2 ? first_silicon : later_silicon;
    // While the chip is locked the place answers with zeros, and doesn't fall through to the bytes
    // stored there.
    if (const auto byte = byte_of(hidden_model_place, is_open() ? chip_.hidden_model : 0, address))
        return byte;
    if (chip_.mark.address != 0 && address == chip_.mark.address) return chip_.mark.value;
    return byte_of(layout_.model, module.model != 0 ? module.model : chip_.model, address);
}

std::optional<std::uint8_t> ImageSensor::nvm_byte(std::uint16_t address) const {
    constexpr std::uint16_t mapped_size = 1024;
    if (layout_.mapped_nvm != 0) {
        // An address below the window wraps to a huge offset, so the one comparison that follows
        // shuts out both sides.
        const std::size_t offset = std::size_t{address} - layout_.mapped_nvm;
        if (offset >= mapped_size) return std::nullopt;
        // A layout with mapped memory must have a boot ROM too, as `rom_` is used here untested.
        // Before the boot, and past the module's bytes, the window reads zeros.
        return rom_->has_booted() && offset < module.nvm.size() ? module.nvm[offset] : 0;
    }
    // Without a bad page the optional is empty and differs from any page that was asked for.
    const bool ready = page_ && page_ != bad_page && clock_.now() >= page_ready_;
    const int place = address - layout_.nvm;
    if (place == nvm_status) return ready;
    if (place < nvm_data || place >= nvm_data + nvm_page_size) return std::nullopt;
    if (!ready) return 0;
    // With page 2 and the eleventh data register, `place` is 14 and the offset 2 * 64 + 14 - 4 =
    // 138.
    const std::size_t offset = std::size_t{*page_} * nvm_page_size + place - nvm_data;
    return offset < module.nvm.size() ? module.nvm[offset] : 0;
}

std::optional<std::uint8_t> ImageSensor::measured_byte(std::uint16_t address) const {
    if (const auto byte = byte_of(layout_.frame_count, frames_, address)) return byte;
    const SensorLayout::Thermometer& thermometer = layout_.thermometer;
    const double span = thermometer.span;
    // By steps, 35 degrees at 256 a degree read 8960, and -1 degree reads 0xff00 in 16 bits. By
    // span, the range starts at `coldest`: with -20 and a span of 210, 35 degrees read 110, and
    // values outside stay at the ends.
    const auto counts = static_cast<std::uint32_t>(
        thermometer.steps != 0
            ? std::lround(celsius * thermometer.steps) & ((1 << thermometer.bits) - 1)
            : std::lround(std::clamp((celsius - chip_.coldest) * span / 105, 0.0, span)));
    if (const auto byte = byte_of(thermometer.place, counts, address)) return byte;
    const SensorLayout::Black& black =
        module.revision < 2 ? layout_.first_silicon_black : layout_.black;
    if (black.total == 0) return std::nullopt;
    int sum = 0;
    Place colour = {black.colours, 2};
    for (const std::int16_t level : black_level) {
        // The cast keeps the sign in two's complement, so a level of -2 reads as 0xff and 0xfe.
        if (const auto byte = byte_of(colour, static_cast<std::uint32_t>(level), address))
            return byte;
        colour.address += black.stride;
        sum += level;
    }
    // Reached only after all four colours were added up. The division cuts towards zero: a sum of
    // -6 gives -1.
    return byte_of({black.total, 2}, static_cast<std::uint32_t>(sum / 4), address);
}

std::optional<std::uint8_t> ImageSensor::link_byte(std::uint16_t address) const {
    const SensorLayout::Link& link = layout_.link;
    if (!chip_.has_link()) return std::nullopt;
    if (is_at(layout_.ready, address)) return stuck != Stuck::always;
    if (address == link.auxiliary + auxiliary_ready)
        return stuck != Stuck::always && !auxiliary_busy_;
    // Tests the address with a dummy value first, so the port is asked to train only when the
    // result itself is read.
    if (!byte_of(link.result, 0, address)) return std::nullopt;
    const bool trained = lanes_are_on() && port_ != nullptr && port_->trains(signal());
    return byte_of(link.result, trained ? link.passed : training_failed, address);
}

} // namespace chip
