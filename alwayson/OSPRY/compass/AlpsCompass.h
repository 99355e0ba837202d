/*
 * Holds the state and steps that both magnetometer drivers build on, between them and Compass. A
 * driver hands its Model to the constructor, calls configureBus() before its first register access
 * in probe() and finishes there with endProbe(). Its setUp() then reads the factory matrix,
 * settles the sensitivity and ties its own handler to results. Scripts on the bus run read_steps
 * and complete through signalResults(), and the driver's handler passes samples to takeSample().
 */
#pragma once
// What the drivers of the two magnetometers share: the way from counts to microtesla, on which the
// device's own fields and the chip's cross-axis terms are taken out.

#include "alwayson/OSPRY/bus/SCMClient.h"
#include "alwayson/OSPRY/compass/Compass.h"
#include "alwayson/OSPRY/compass/hscdt_registers.h"

class AlpsCompass : public Compass {
  public:
    // The gap at 215 is deliberate ground to keep: Compass serves that id as hard_iron, and 24 and
    // 29 are taken there too.
    enum Property : std::uint32_t {
        no_offsets = 31,
        compensates_charger = 211,
        charger_version = 212,
        charger_input = 213,
        charger_coefficients = 214,
        high_sensitivity = 216,
        signed_coefficients = 217,
        signed_input = 218,
        late_soft_iron_enabled = 219,
        late_offset_enabled = 220,
        late_soft_iron = 221,
        late_offset = 222,
        late_lock = 223,
        temperature_coefficients = 224,
        temperature_input = 225,
    };

    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    std::int32_t convertCounts(std::int32_t count) const override;
    OSPRYResult readRegisters(std::uint32_t address, std::span<std::byte> data) override {
        return bus.readRegister(address, data);
    }
    OSPRYResult writeRegisters(std::uint32_t address, OSPRYBytes data) override {
        return bus.writeRegister(address, data);
    }

  protected:
    using Field = std::array<float, 3>;
    using Counts = std::array<std::int16_t, 3>;
    // The drivers fill this by position, so the order of the fields matters, above all that of the
    // two flags: the 601A passes true, false and the 602A false, true.
    struct Model {
        const char* name;
        zeph::board::Channels channels;
        OSPRYPin pin;
        bool has_charger_levels, follows_temperature;
    };

    explicit AlpsCompass(const Model& own);
    ~AlpsCompass() = default;

    void configureBus();
    // These log a failure.
    OSPRYResult get(std::uint8_t address, std::uint8_t& value);
    OSPRYResult put(std::uint8_t address, std::uint32_t value);
    OSPRYResult readFactoryMatrix(std::uint8_t address);
    /// Logs how the probe has ended, and answers its result.
    OSPRYResult endProbe(OSPRYResult readResult, bool isKnown);

    Field microtesla(const Counts& counts) const;
    // Time is in microseconds. The drivers scale the raw temperature first, and the 602A passes 0
    // for a packet that has none.
    void takeSample(std::uint64_t time, std::int32_t temperature, const Counts& counts);
    /// Completion handler of the script.
    dev_scm::Handler signalResults();

    const Model model;
    SCMClient bus;
    RunLoopEventSource results;
    // First the register address to read from, then the read with its length. The 602A also takes
    // its packet count from that length.
    BusOperation read_steps[2];
    // Coarse until setUp() knows better: the 601A always changes to fine, the 602A only for some
    // revisions.
    float sensitivity = hscdt_registers::coarse_sensitivity;
    std::uint8_t identity = 0;

  private:
    // 65536 is 1.0 in 16.16, so SoftIron::times() gives back the axes it got: 65536 * 7 >> 16 is
    // 7.
    static constexpr std::array<Axes, 3> unit_matrix{{{65536, 0, 0}, {0, 65536, 0}, {0, 0, 65536}}};
    static constexpr std::uint8_t by_levels = 1, proportional = 2; ///< the charger's versions
    static constexpr std::uint8_t one_set = 0, two_sets = 1;       ///< of the signed input

    Field compensate(Field field) const;
    // Compass::publishField() calls this last before publishing, after the host's soft iron, and
    // not at all for uncalibrated output.
    void postProcess(Axes& axes) const override;
    OSPRYBytes diagnose(const Field& measured, std::span<std::byte> room) const;
    OSPRYResult getChargerInput(OSPRYRequest& request);
    OSPRYResult setChargerVersion(OSPRYRequest& request);
    OSPRYResult setChargerInput(OSPRYRequest& request);
    OSPRYResult setSignedCoefficients(OSPRYRequest& request);

    std::array<Field, 3> factory_matrix_{};
    std::uint8_t charger_version_ = 0;
    float charger_input_ = 0;
    Field charger_coefficients_{}, charger_level_offset_{};
    std::uint8_t signed_kind_ = one_set;
    float signed_input_ = 0;
    Field when_negative_{}, when_positive_{};
    std::uint32_t follows_temperature_ = 0;
    Field temperature_coefficients_{};
    std::optional<float> temperature_;

    // The last steps, in the device's axes.
    bool has_late_offset_ = false, has_late_soft_iron_ = false;
    std::uint8_t late_lock_ = 0;
    Axes late_offset_{};
    // Only the matrix is set here; kind stays 0, so applies() is false for it.
    SoftIron late_soft_iron_{.matrix = unit_matrix};
};
