#pragma once
// How a board's cameras are wired. In every index -1 is none.

#include <array>
#include <cstddef>
#include <cstdint>

struct sSensorProbe;

enum eI2CDevice : std::size_t {
    I2C_SENSOR,
    I2C_FOCUS,
    I2C_FLASH_STROBE0,
    I2C_FLASH_STROBE1,
    I2C_DEVICE_TOT
};

/// With a channel's number added: the camera's supplies are that channel's.
inline constexpr std::uint32_t POWER_RAIL_KEY = 0x0D1AC000;

/// One camera, as drivers and filters get to see it.
struct sConnectivities {
    std::array<std::int32_t, I2C_DEVICE_TOT> i2c = {-1, -1, -1, -1}; ///< the buses' numbers
    std::int32_t sif = -1;                                           ///< sensor interface
    std::int32_t mipi = -1;                                          ///< receiver

    // --- the way of its pixels over the low-power link ---
    std::int32_t frontEnd = -1;
    std::int32_t decoder = -1;
    std::int32_t sideBand = -1;
    std::array<std::int32_t, 2> SDPOut = {-1, -1};                       ///< by kind of data
    std::array<std::int32_t, 8> phys = {-1, -1, -1, -1, -1, -1, -1, -1}; ///< in order
    std::array<std::uint32_t, 4> laneMap = {0, 1, 2, 3};                 ///< physical by logical
    std::int32_t auxiliaryPhy = -1;
    std::uint32_t lanePolarity = 0;
    std::int32_t link = -1;

    const sSensorProbe* sensors = nullptr; ///< whom to look for, in order; ends with nulls
    std::uint32_t outputLevel = 0;         ///< of the sensor's link, in mV
    std::uint32_t reserved0 = 0;
    std::uint64_t linkRate = 0;                  ///< bits a second
    std::array<std::uint32_t, 4> equaliser = {}; ///< where the link's training starts
    char name[24] = {};
    std::uint64_t reserved1 = 0;
    std::uint32_t powerRail = 0; ///< see POWER_RAIL_KEY; 0: its own
    std::uint32_t reserved2 = 0;
};

struct sVirtualChannel {
    std::uint32_t vc = 0;
    std::int32_t multiChannel = -1; ///< its group, known once the tables are loaded
    sConnectivities connectivities;
};

/// Cameras that can run in step.
struct sMultiChannel {
    std::int32_t master = -1;
    std::int32_t master3A = -1;
    std::uint64_t totSubChannels = 0;
    std::array<std::int32_t, 3> subChannels = {-1, -1, -1};
    std::uint32_t reserved = 0;
};

static_assert(sizeof(sVirtualChannel) == 192 && sizeof(sMultiChannel) == 32);
static_assert(offsetof(sMultiChannel, subChannels) == 16);
#define AT(field) offsetof(sVirtualChannel, connectivities.field)
static_assert(AT(i2c) == 8 && AT(sif) == 24 && AT(frontEnd) == 32 && AT(SDPOut) == 44);
static_assert(AT(phys) == 52 && AT(laneMap) == 84 && AT(auxiliaryPhy) == 100 && AT(link) == 108);
static_assert(AT(sensors) == 112 && AT(outputLevel) == 120 && AT(linkRate) == 128);
static_assert(AT(equaliser) == 136 && AT(name) == 152 && AT(powerRail) == 184);
#undef AT
