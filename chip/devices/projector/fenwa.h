#pragma once
// Fenwa, which drives the dot projector's lasers: two groups of dots and a flood of light. They
// shine while the chip is armed, selected and under a pulse. Any fault disarms it.

#include "chip/devices/i2c/powered_chip.h"
#include "chip/devices/projector/pulsed_laser.h"
#include "chip/devices/scene/scene.h"

namespace chip {

class Fenwa final : public PoweredChip, public Lamp {
  public:
    static constexpr std::uint8_t bus_address = 0x55;
    /// The emitters behind its channels. The last two go with the dots.
    enum Channel { A0, B0, B1, S0, S1 };

    /// It starts without power: connect it to the supplies, or `set(true)`.
    explicit Fenwa(Clock& clock);

    PulsedLaser laser;
    /// The flood, for the scene's lamps.
    Dose dose(std::uint64_t from, std::uint64_t until) const override;
    /// For the scene's dots: sparse ones, and those that make them dense.
    const Lamp& dots(std::size_t group) const { return groups_.at(group); }

    bool is_armed() const { return is_armed_; }
    double celsius() const { return surroundings + laser.warmth(); }
    /// In one of the five status registers, from 0 on. Reading a register clears it.
    void raise_fault(unsigned register_number, std::uint8_t bits);
    bool has_fault() const;

    std::uint8_t identity[3] = {0x01, 0xB6, 0x10};
    std::array<std::uint8_t, 64> otp = {}; ///< at first with limits that allow the usual modes
    double surroundings = 30;
    /// Both its thermometers answer nothing. What the module's has found in standby stays.
    std::function<bool()> are_thermometers_silent = [] { return false; };
    /// The module's has no reading "at work" before the first pulse.
    bool measures_work_by_pulses = false;
    std::uint8_t arm_key = 0xA5, test_key = 0x5A; ///< placeholders

  private:
    struct Group final : Lamp {
        Group(const PulsedLaser& it, Channel its) : laser(it), channel(its) {}
        Dose dose(std::uint64_t from, std::uint64_t until) const override;
        const PulsedLaser& laser;
        const Channel channel;
    };

    void fill_otp();
    /// Ends the run at a pulse that an eye mustn't get.
    void judge(const PulsedLaser::Light& light) const;
    void restart() override;
    void store(std::uint16_t address, std::uint8_t value) override;
    std::uint8_t fetch(std::uint16_t address) override;
    std::uint8_t temperature_byte(unsigned place, bool of_module) const;
    void follow_registers();

    std::array<Group, 2> groups_ = {{{laser, B0}, {laser, A0}}};
    bool is_armed_ = false, is_awake_ = false;
};

} // namespace chip
