#pragma once
// An image sensor in its module. It streams as its registers say, once it has power, the access
// sequence, a mode and its lanes. At the start of a frame it takes over gains and frame length for
// that frame, and the exposure for the next: that one's first rows are exposed meanwhile.

#include "chip/devices/i2c/powered_chip.h"
#include "chip/devices/sensor/boot_rom.h"
#include "chip/devices/sensor/frame.h"
#include "chip/devices/sensor/sensor_chip.h"

namespace chip {

/// What is fixed when a module is made. Changes show at once.
struct SensorModule {
    std::vector<std::uint8_t> nvm = {}; ///< zeros follow
    std::uint8_t revision = 2;          ///< register 8; below 2 is the first silicon
    std::uint8_t fab_revision = 0;      ///< register 2
    std::uint16_t model = 0;            ///< not 0: in place of the chip's own
    std::vector<StuckPixel> stuck = {};
    bool has_global_shutter = false;
    BootFuses boot = {};
};

class ImageSensor final : public PoweredChip, private Alarm {
  public:
    /// It starts without power: connect it to the supplies, or `set(true)`.
    ImageSensor(Clock& clock, const SensorChip& chip, SensorModule module = {},
                unsigned camera = 0);
    ~ImageSensor() override;

    const SensorChip& chip() const { return chip_; }
    void connect(SensorPort* port) { port_ = port; }
    /// Wires the two chips' sync pins. Their registers decide who leads.
    void pair_with(ImageSensor& other);

    /// Since its last reset.
    std::uint32_t frames() const { return frames_; }
    /// The latest that has started.
    const SensorFrame& frame() const { return frame_; }
    /// Called at the start of each, whether a receiver takes it or not.
    void listen(std::function<void(const SensorFrame&)> listener) {
        listener_ = std::move(listener);
    }
    /// What the registers would make of a frame now; nothing while they hold no mode.
    std::optional<SensorFrame> programmed() const;
    bool is_streaming() const;
    /// Only for a chip that boots.
    const BootRom& rom() const { return *rom_; }
    bool acknowledges() override {
        return !(rom_ && rom_->is_silent()) && PoweredChip::acknowledges();
    }

    SensorModule module;
    double celsius = 35;
    /// What the dark pixels of the four colours measure, in the order of their registers.
    std::array<std::int16_t, 4> black_level = {};

    // --- what can go wrong ---
    std::optional<std::uint8_t> bad_page; ///< of the NVM: it never gets ready
    std::uint64_t page_ticks = 0;         ///< until any other page of it is ready
    /// The auxiliary channel and the firmware's loader are never ready, or the channel never
    /// ends a transaction.
    enum class Stuck { no, always, after_command } stuck = Stuck::no;
    /// It answers on its bus, but begins no frame.
    void mute(bool muted);

  private:
    // --- registers: image_sensor_registers.cpp ---
    void restart() override;
    void store(std::uint16_t address, std::uint8_t value) override;
    std::uint8_t fetch(std::uint16_t address) override;
    std::uint32_t get(Place place) const { return number(place.address, place.bytes); }
    bool is_on(Switch it) const { return it.is_on(static_cast<std::uint8_t>(number(it.address))); }
    bool is_open() const;
    void follow_access_sequence(std::uint16_t address, std::uint8_t value);
    void run_auxiliary_command(std::uint8_t command);
    std::optional<std::uint8_t> identity_byte(std::uint16_t address) const;
    std::optional<std::uint8_t> nvm_byte(std::uint16_t address) const;
    std::optional<std::uint8_t> measured_byte(std::uint16_t address) const;
    std::optional<std::uint8_t> link_byte(std::uint16_t address) const;

    // --- frames: image_sensor.cpp ---
    struct Timing {
        std::uint32_t line_clocks, frame_lines;
        double clock_seconds;
    };
    std::uint64_t input_clock() const; ///< Hz
    std::optional<Timing> timing() const;
    Exposure exposure_of(const ExposurePlaces& places, const Timing& timing) const;
    LaneSignal signal() const;
    bool lanes_are_on() const;
    bool follows() const;
    void ring() override;
    void update();
    void start_frame(double time);
    void pulse_flash(SensorFrame& frame);
    void take_sync_pulse(double time);
    void halt();

    Clock& clock_;
    const SensorChip& chip_;
    const SensorLayout& layout_ = chip_.layout;
    const unsigned camera_;
    const std::unique_ptr<BootRom> rom_ = layout_.rom ? layout_.rom(module.boot) : nullptr;
    SensorPort* port_ = nullptr;
    ImageSensor* partner_ = nullptr;
    std::function<void(const SensorFrame&)> listener_;
    bool muted_ = false;

    // What a reset clears.
    enum class Select { untouched, standby, streaming } select_ = Select::untouched;
    std::size_t access_steps_ = 0;
    std::optional<std::uint8_t> page_;
    std::uint64_t page_ready_ = 0;
    bool auxiliary_busy_ = false;
    bool flash_wanted_ = false;
    std::uint32_t frames_ = 0;
    SensorFrame frame_;

    enum class Phase { idle, waking, sending, blanking } phase_ = Phase::idle;
    std::optional<SensorFrame> exposing_; ///< as programmed when the frame before started
    double next_start_ = 0;               ///< in ticks; the fraction keeps the rate exact
};

} // namespace chip
