#pragma once
// The time-of-flight front end behind its cover glass. It counts the light that the glass and the
// nearest object send back, and the ambient light, for as long as it is told to.

#include "alwayson/proximity/vl62l0_registers.h"
#include "chip/device.h"
#include "chip/devices/i2c/smbus_wire.h"
#include "chip/surroundings/noise.h"
#include "chip/surroundings/surroundings.h"

#include <optional>

namespace chip::hub {

class ProximityFrontEnd final : public SmbusRegisters, private Alarm {
  public:
    using Nvm = std::array<std::uint8_t, vl62l0::nvm::size>;
    struct Settings {
        std::uint8_t controller_revision = 39;
        double oscillator_error = 0; ///< 0.01: one percent fast
        bool fails_validation = false;
        std::optional<Nvm> nvm{}; ///< in place of the one that describes this chip
    };
    /// Rates are thousands of counts a second, for each whole channel; distances millimetres.
    struct Echo {
        double signal, distance;
    };
    struct Reading {
        double signal, ambient, distance;
    };
    struct Scan {
        double start, end; ///< seconds
    };

    static constexpr char serial_number[] = "FM7K2W9QZ0A4HN8XC";
    /// What its distances are short by.
    static constexpr double distance_offset = 4;
    static constexpr std::uint8_t usual_delay_step = 24; ///< at 25 degrees

    /// The line is low from a scan's end until the status is read.
    ProximityFrontEnd(Clock& clock, const Surroundings& world, Line& interrupt,
                      const Settings& settings);

    /// Where the processor drives the same wire.
    Line& pulse_input() { return pulse_; }
    /// What a long scan would find at 25 degrees.
    Reading reading(const Surroundings::Object& object, double lux, double time = 0) const;
    static double weight(std::uint8_t gainMask);
    double megahertz() const;
    bool is_powered() const { return ready_at_ != Clock::never; }

    Course<Echo> glass{{12.95, 9.054}};
    /// Whether the projector shines at some time between the two.
    std::function<bool(const Scan&)> projector = [](const Scan&) { return false; };
    /// Hears of each scan at its end, and may change the registers then.
    std::function<void(const Scan&)> on_scan = [](const Scan&) {};
    bool is_silent = false, misses_pulses = false, loses_scans = false;

  private:
    struct Pulse final : Line {
        explicit Pulse(ProximityFrontEnd& of) : owner(of) {}
        void set(bool level) override;

        ProximityFrontEnd& owner;
        std::optional<std::uint64_t> rose_at;
    };

    bool acknowledges() override { return !is_silent; }
    void store(std::uint16_t address, std::uint8_t value) override;
    std::uint8_t fetch(std::uint16_t address) override;
    Nvm describe() const;
    void reset();
    void set_status(std::uint8_t status);
    void latch_weight();
    /// Where the delay's count meets its target at the present temperature.
    double ideal_delay_step() const;
    std::uint32_t cycles() const;
    vl62l0::Integration integration() const;
    void start_scan();
    void ring() override;

    Clock& clock_;
    const Surroundings& world_;
    Line& interrupt_;
    const Settings settings_;
    const Nvm nvm_;
    Pulse pulse_{*this};
    Noise noise_{62};
    std::uint64_t ready_at_ = 0;
    Scan scan_{};
};

} // namespace chip::hub
