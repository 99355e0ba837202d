#pragma once
// The records of the commands for a channel's sensor, its link and its module's memories.

#include "camera/records/devices/sensor.h"
#include "camera/records/lens/optics_calibration.h"
#include "camera/records/lens/place.h"
#include "camera/wire/command_header.h"

#pragma pack(push, 4)

// --- the sensor ----------------------------------------------------------------------------------

/// Written to the sensor behind its configuration's own settings.
struct sCIspCmdChSensorCustomSettingConfig {
    static constexpr std::size_t CISP_CMD_CH_SENSOR_CUSTOM_SETTING_CONFIG_SET_REG_MAX = 64;
    static constexpr std::size_t least = 12 + 0x102;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t count = 0;
    std::uint16_t address[CISP_CMD_CH_SENSOR_CUSTOM_SETTING_CONFIG_SET_REG_MAX] = {};
    std::uint16_t value[CISP_CMD_CH_SENSOR_CUSTOM_SETTING_CONFIG_SET_REG_MAX] = {}; ///< a byte each
};

struct sCIspCmdChSensorConfigurationCreate {
    static constexpr std::size_t least = 22;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t from = 0; ///< the configuration that the new one is made of
    std::uint16_t values[4] = {};
};

struct sCIspCmdChSensorPublicKey {
    enum Operation : std::uint32_t { get, set_key, set_value, set_both, set_with_blocks };
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t operation = get;
    std::uint32_t keyLength = 0;
    std::uint8_t key[128] = {};
    std::uint64_t value = 0;
    std::uint8_t blocks[32] = {};
    std::uint32_t answer[2] = {};
};
static_assert(offsetof(sCIspCmdChSensorPublicKey, answer) == 12 + 0xB0);

struct sCIspISOParams {
    std::uint32_t iso = 0, baseISO = 0;
};
struct sCIspCmdChISOParamsSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t mode = 0;
    sCIspISOParams params = {};
};

/// The model's last two words have changed places against sSensorNoiseModel.
struct sCIspCmdChSensorNoiseModelSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t mode = 0;
    std::uint32_t words[4] = {};
};
struct sCIspCmdChSensorNoiseModelGet : sCIspCmdChSensorNoiseModelSet {
    static constexpr std::size_t least = 16;
};

struct sCIspSensorPresence {
    std::uint32_t present = 0, sensorId = 0;
};

// --- its buses and its link ----------------------------------------------------------------------

inline constexpr std::uint32_t CIC_I2C_SUBADDR_MAX = 4, CIC_I2C_DATA_MAX = 4;

/// The header's channel is the number of the bus.
struct sCIspCmdChI2C {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t address = 0;
    std::uint32_t subaddress = 0, subaddressLen = 0;
    std::uint32_t data = 0; ///< written from its low bytes; read into its high ones
    std::uint32_t dataLen = 0;
};

struct sCIspCmdChErrorCountGet {
    static constexpr std::size_t least = 14;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t source = 0;
    std::uint32_t count = 0;
};

struct sCIspCmdChLpdpEqualization {
    static constexpr std::size_t least = 12 + 0x1E;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t lane = 0;
    std::uint32_t values[5] = {};
    std::uint16_t vmMode = 0, reserved = 0, last = 0;
};
static_assert(offsetof(sCIspCmdChLpdpEqualization, last) == 12 + 0x1C);

struct sCIspLpdpCoefficients {
    std::uint32_t sets[6][12] = {}; ///< by lane
};

// --- the module's memories -----------------------------------------------------------------------

/// The most that one command reads. The host leaves room for as much as it asks for.
inline constexpr std::size_t CISP_NVM_PIECE_MAX = 16384;

struct sCIspCmdChSensorNVMGet {
    static constexpr std::size_t least = 20;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t offset = 0;
    std::uint32_t length = 0; ///< the answer: how much there was
    std::uint8_t data[CISP_NVM_PIECE_MAX] = {};
};

struct sCIspCmdChDeviceNVMGet {
    static constexpr std::size_t least = 24;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t device = 0;
    std::uint32_t offset = 0;
    std::uint32_t length = 0; ///< the answer: how much there was
    std::uint8_t data[CISP_NVM_PIECE_MAX] = {};
};

struct sCIspShadingInfo {
    std::uint8_t columns = 0, rows = 0;
    std::uint16_t bytes = 0;
};

inline constexpr std::size_t CISP_SHADING_COLUMNS_MAX = 19, CISP_SHADING_ROWS_MAX = 15;

/// The host leaves room for as many bytes as sCIspShadingInfo says.
struct sCIspCmdChSensorPerModuleLSCGet {
    static constexpr std::size_t least = 12;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t valid = 0;
    std::uint8_t grid[4 * CISP_SHADING_COLUMNS_MAX * CISP_SHADING_ROWS_MAX] = {};
};

/// The same, and where the grid's points lie as fractions of the picture.
struct sCIspCmdChSensorPerModuleLSCGridGet {
    static constexpr std::size_t least = 12;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t valid = 0;
    float xs[CISP_SHADING_COLUMNS_MAX] = {}, ys[CISP_SHADING_ROWS_MAX] = {};
    std::uint8_t grid[4 * CISP_SHADING_COLUMNS_MAX * CISP_SHADING_ROWS_MAX] = {};
};
static_assert(offsetof(sCIspCmdChSensorPerModuleLSCGridGet, grid) == 12 + 0x8C);

struct sCIspCmdChLSCPolynomialCoeffGet {
    static constexpr std::size_t least = 14;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t index = 0;
    std::int64_t coefficient[7] = {}; ///< 56 fraction bits
};

struct sCIspStaticDefectsInfo {
    std::uint64_t table = 0, size = 0; ///< the ISP's, in the firmware's memory
    std::uint32_t count = 0;
};

/// The host leaves room for as many as sCIspStaticDefectsInfo counts.
struct sCIspCmdChSensorStaticDPCGet {
    static constexpr std::size_t least = 16;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t configuration = 0;
    sCIspStaticDPCData defects[512] = {};
};

struct sCIspFixedPattern {
    std::uint32_t revision = 0, valid = 0;
    std::uint8_t coefficients[56] = {};
};

struct sCIspLensCalibration {
    std::uint32_t valid = 0;
    sLensCalibrationWords data = {};
};

/// Calibration that the host keeps for the module.
struct sCIspCmdChSysCfgKeySet {
    enum Type : std::uint16_t {
        projector_current,
        alignment,
        position_sensor,
        receiver_tuning,
        extended_stroke,
        projector_serial,
        flash_colors,
    };
    static constexpr std::size_t least = 20;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t reserved = 0, type = 0;
    std::uint32_t size = 0;
    std::uint8_t data[4096] = {};
};

struct sSysCfgKeyGavrel {
    std::uint16_t version = 0x200, current = 0;
    std::uint8_t reserved[11] = {};
    std::uint8_t checksum = 0; ///< all bytes add up to 0
};

// --- the lenses' distortion ----------------------------------------------------------------------

/// Millionths, but for the temperature. Polynomials have the orders 0, 2 ... 14.
struct sCICCmdDistortionInfo {
    std::int32_t efl, radius, oc_X, oc_Y, dis_oc_x, dis_oc_y;
    std::int32_t temperature;
    std::int32_t polynomials[4][8]; ///< base and dynamic inverse, base, dynamic
    std::int32_t extrinsicMatrix[3][4];
};
static_assert(sizeof(sCICCmdDistortionInfo) == 204);

/// What the correction makes of a lens's calibration.
struct sCIspDistortionParams {
    std::uint32_t version;
    std::int32_t sizeX, sizeY;
    float pixSizeMM, ratio;
    float optical_cxy[2], optical_disCXY[2], cxy[2], disCXY[2];
    float apsPixPFL;
    std::uint32_t apsPFL;
    std::uint32_t extrinsicMatrix[3][4][2]; ///< doubles, which aren't aligned
    std::uint32_t more[512];
};

struct sCIspDistortionData {
    sDistortionCalData calibration;
    sExtBaseCalData extrinsics;
    sCIspDistortionParams parameters;
};
static_assert(sizeof(sCIspDistortionData) == 1756 + 384 + 2204);

/// Where the capture filter puts the three.
struct sCICCmdDistortionData {
    sDistortionCalData* calibration;
    sCIspDistortionParams* parameters;
    sExtBaseCalData* extrinsics;
};

// --- a sensor that measures the time of flight ---------------------------------------------------

struct sCIspCmdChTofPreloadFrameSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t bank[6] = {}, frame[2050] = {};
};
struct sCIspCmdChTofFrameSet : sCIspCmdChTofPreloadFrameSet {
    std::uint32_t value = 0;
};
struct sCIspCmdChTofOffsetFrameSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t second = 0;
    std::uint8_t bank[6] = {}, shift[2] = {}, data[2] = {}, global[154] = {};
    std::uint32_t first = 0;
};
static_assert(offsetof(sCIspCmdChTofOffsetFrameSet, first) == 12 + 168);

/// Only the drivers look inside; the size is our choice.
struct sCIspCmdChTofBlock {
    static constexpr std::size_t least = 12;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t words[256] = {};
};

struct sCIspCmdChTofComplianceModeSet {
    static constexpr std::size_t least = 17;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t mode = 0;
    std::uint8_t enable = 0;
};

#pragma pack(pop)
