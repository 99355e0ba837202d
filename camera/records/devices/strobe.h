#pragma once
// What flashes and projectors say about themselves.

#include <array>
#include <cstdint>
#include <optional>

/// What kind of light a strobe is. White balance knows the colours of each.
enum eFlashLEDType : std::uint32_t {
    FLASH_LED_TYPE_NONE = 0,
    FLASH_LED_TYPE_PROJECTOR = 4, ///< of structured light
    FLASH_LED_TYPE_PROJECTOR_2 = 5,
    FLASH_LED_TYPE_GPIO = 6,
    FLASH_LED_TYPE_SINGLE_LED = 9,
    FLASH_LED_TYPE_DUAL_LED = 10, ///< a warm one and a cool one
    FLASH_LED_TYPE_DISPLAY = 11,
    FLASH_LED_TYPE_TOF_PROJECTOR = 12,
};

/// What a projector does in one frame. From 4 to 7 it has patterns, for short frames.
enum eStrobeType : std::uint32_t {
    STROBE_TYPE_NONE = 0,
    STROBE_TYPE_FLOOD = 3,
    STROBE_TYPE_OFF = 8,
};

/// One of the chips of a projector; 0 is its driver.
enum eProjectorComponent : std::uint32_t {};

/// The white points of a module's warm and cool LED: red and blue over green.
struct sPerModuleLEDCalibData {
    std::uint8_t version, valid;
    float WW_RG, WW_BG, CW_RG, CW_BG;
};
static_assert(sizeof(sPerModuleLEDCalibData) == 20);

struct sProjectorPulse {
    std::uint32_t current, delay, pulseWidth;
};

/// An entry of a projector's table: when it shines, and how.
struct ProjectorMode {
    enum Attribute : std::uint32_t {
        loopEnd = 0xA000,
        loopStart = 0xC000,
        applied = 1u << 28,
        inSequence = 1u << 29, ///< it is a step of the sequence, too
        keepsAttributes = 1u << 30,
        withoutPulses = 1u << 31,
    };

    std::uint32_t index;
    std::uint32_t attributes;
    std::uint32_t mode; ///< its place in the table; for the driver, its pulse width in µs
    sProjectorPulse low, high, flood, fourth, fifth;

    static constexpr sProjectorPulse ProjectorMode::*pulses[] = {
        &ProjectorMode::low, &ProjectorMode::high, &ProjectorMode::flood, &ProjectorMode::fourth,
        &ProjectorMode::fifth};
};
static_assert(sizeof(ProjectorMode) == 72);

/// What a projector is, and was calibrated for. Each array is by pulse: high, low, flood, others.
struct ProjectorSpec {
    std::uint16_t compatClass, hwVersion;
    std::uint32_t maxCurrent[5], calCurrent[5];
    std::uint32_t pulseWidth[5]; ///< µs; the third is that of the calibration
    std::uint32_t limits[4];
    std::uint16_t moduleBuild;
};

/// What a projector's next pulse meets. It lasts as long as its frame is exposed, to that one's
/// start.
struct sNextPulse {
    std::uint64_t end;                     ///< µs
    std::uint32_t period;                  ///< of the frames, in µs
    std::optional<std::uint32_t> exposure; ///< µs; nothing: it isn't known
    bool limitsFloods = true;              ///< their number and their distance
    bool sparesFloods = true;              ///< too, while the driver protects somebody
};

/// Why a flood of light mustn't follow those before it. Bits.
enum eFloodFault : std::uint32_t { FLOOD_IS_FINE = 0, FLOOD_TOO_CLOSE = 1, FLOOD_TOO_MANY = 2 };

struct sProjectorTemperature {
    std::uint8_t useCached;
    float temperatures[7]; ///< degrees Celsius
    std::uint16_t shutdownCause;
    std::uint8_t warning, readBrell;
};

/// What the chips of a projector have found wrong. Of a projector for time of flight only the first
/// three registers are there, with other bits.
struct ProjectorError {
    struct Fault {
        std::uint8_t place, bits; ///< of the register, and in it
    };
    // Pulses that follow each other too fast are a DC error in the log, and too many a PC error.
    static constexpr Fault throttled_2 = {1, 0x04}, too_many = {1, 0x20}, of_tuskin = {1, 0x40},
                           of_brell = {1, 0x80}, too_fast_1 = {2, 0x50}, too_fast_2 = {3, 0x05},
                           throttled_1 = {3, 0x10};
    /// Bits of Brell's status.
    static constexpr std::uint32_t brell_too_fast = 0x08, brell_too_many = 0x10;

    bool Has(Fault fault) const { return (faults[fault.place] & fault.bits) != 0; }

    std::array<std::uint8_t, 5> faults; ///< registers of the lasers' driver
    std::uint8_t unused_1[3];
    std::uint8_t ccState, ccStatus; ///< of the block that keeps its currents constant
    std::uint8_t hsmState;          ///< of its sequence
    std::uint8_t unused_2[5];
    std::uint32_t tuskinStatus, tuskinCapacitance, brellStatus;
    std::uint32_t unused_3;
    std::array<std::uint16_t, 2> throttle;
};
static_assert(sizeof(ProjectorError) == 36);
