#pragma once
// The records of the commands that tune the pipeline's blocks, or set them by hand.

#include "camera/records/capture/stills.h"
#include "camera/records/pipeline/config.h"
#include "camera/records/pipeline/tuning_controls.h"
#include "camera/wire/command_header.h"

// --- knobs ---------------------------------------------------------------------------------------

/// Use cases: video, stills, and special stills.
struct sCIspCmdChUseCaseKnob {
    static constexpr std::size_t least = 17;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t useCase = 0;
    std::uint8_t knob = 0;
};
struct sCIspCmdChUseCaseKnobGet : sCIspCmdChUseCaseKnob {
    static constexpr std::size_t least = 16;
};

/// A knob over the light; see sLATable and sLATableBias.
struct sCIspCmdChLASetting {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t table = 0;
    std::uint8_t count = 0;
    std::uint16_t lux[8] = {};
    std::uint8_t knob[8] = {};
    std::uint16_t biasType = 0;
    std::int16_t biasValue = 0;
};
static_assert(offsetof(sCIspCmdChLASetting, biasType) == 12 + 0x1C);
struct sCIspCmdChLASettingGet : sCIspCmdChLASetting {
    static constexpr std::size_t least = 14;
};

struct sCIspCmdChLAInputMode {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t reserved = 0;
    std::uint16_t scale = 0; ///< eLuxScale, of all tables
};
struct sCIspCmdChLAInputModeGet : sCIspCmdChLAInputMode {
    static constexpr std::size_t least = 12;
};

// --- noise and defects ---------------------------------------------------------------------------

/// The order of the fields is our choice.
struct sCIspGainAdaptationTable {
    std::uint16_t count = 0;
    std::array<std::uint16_t, GAIN_ADAPTATION_TABLE_ENTRIES> gains = {};
    std::array<std::uint8_t, GAIN_ADAPTATION_TABLE_ENTRIES> knobs = {};
};

struct sCIspCmdChSNFRadialGainSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t radiusScale = 0; ///< a shift
    std::uint16_t gains[257] = {}; ///< over half the diagonal; 12 fraction bits
};

struct sCIspCmdChMBNREnable {
    static constexpr std::size_t least = 21;
    sCIspControllerCmdHdrCh header = {};
    eCIspNoiseReductionUseCase useCase = {};
    eCIspMBNRMode mbnrMode = {};
    std::uint8_t enChrom = 0;
};

struct sCIspCmdChMBNRConfig {
    static constexpr std::size_t least = 31;
    sCIspControllerCmdHdrCh header = {};
    eCIspNoiseReductionUseCase useCase = {};
    std::uint8_t strength[5][2] = {}; ///< by band: luma, chroma
    std::uint8_t present[5] = {};
};

using sCIspMBNRConfigs = std::array<sIspMBNRConfigInfo, CISP_NOISE_REDUCTION_USE_CASE_TOT>;

struct sCIspCmdChDPCOverride {
    static constexpr std::size_t least = 17;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t value = 0;
    std::uint8_t enable = 0;
};

/// An override holds for the colours of its mask.
struct sCIspCmdChDPCThresholdOverride {
    static constexpr std::size_t least = 21;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t values[3] = {}, reserved = 0;
    std::uint8_t mask = 0;
};
struct sCIspCmdChDPCMaximumOverride {
    static constexpr std::size_t least = 17;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t mask = 0, values[4] = {};
};

// --- manual control ------------------------------------------------------------------------------

enum eCIspManualControlType : std::uint32_t {
    CISP_MANUAL_CONTROL_WB,      ///< red, green and blue; 12 fraction bits
    CISP_MANUAL_CONTROL_CCM,     ///< nine coefficients, likewise
    CISP_MANUAL_CONTROL_GTC,     ///< 257 points
    CISP_MANUAL_CONTROL_LTM,     ///< whether cells have matrices; a line's bytes; the lines
    CISP_MANUAL_CONTROL_LTM_GTC, ///< 257 points
    CISP_MANUAL_CONTROL_LTM_STRENGTH,
    CISP_MANUAL_CONTROL_LTM_SPARE,
    CISP_MANUAL_CONTROL_FLASH_WB,
    CISP_MANUAL_CONTROL_REPLAY_OPTION,
};

struct sCIspCmdChManualControlEnable {
    sCIspControllerCmdHdrCh header = {};
    eCIspManualControlType type = {};
    eControlMode mode = {};
};

/// It may end behind the last value of its type.
struct sCIspCmdChManualControlConfig {
    static constexpr std::size_t least = 16;
    sCIspControllerCmdHdrCh header = {};
    eCIspManualControlType type = {};
    std::uint16_t values[2 + MANUAL_LTM_LINES * MANUAL_LTM_MAX_STRIDE / 2] = {};
};

// --- outputs and their distortion ----------------------------------------------------------------

enum eCIspOutput : std::uint32_t {
    CISP_OUTPUT_SCALER_0,
    CISP_OUTPUT_SCALER_1,
    CISP_OUTPUT_YCC,
    CISP_OUTPUT_TOT,
};

struct sCIspCmdChOutputEnable {
    static constexpr std::size_t least = 17;
    sCIspControllerCmdHdrCh header = {};
    eCIspOutput output = {};
    std::uint8_t enable = 0;
};

struct sCIspCmdChChromaSampleOffset {
    static constexpr std::size_t least = 15;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t output = 0, offsetH = 0, offsetV = 0;
};

/// In an older and shorter record the first switch stands for stills, too.
struct sCIspCmdChTileGDCEnable {
    static constexpr std::size_t least = 15;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t preview = 0, options[2] = {}, still = 0;
    std::uint32_t reserved = 0;
};

using sCIspVisAlgParameters = std::array<std::int32_t, 4>;

struct sCIspCmdChMaxGDCStrengthGet {
    static constexpr std::size_t least = 64;
    sCIspControllerCmdHdrCh header = {};
    sAlgoCtrlGDCGeometry geometry = {};
    std::uint32_t reserved[4] = {};
    float strength = 0;
};
static_assert(offsetof(sCIspCmdChMaxGDCStrengthGet, strength) == 12 + 0x44);

/// The layout is our choice.
struct sCIspCmdChBESOutputValidRectGet {
    static constexpr std::size_t least = 64;
    sCIspControllerCmdHdrCh header = {};
    sAlgoCtrlGDCGeometry geometry = {};
    std::uint32_t reserved = 0;
    sCIspRect validRect = {};
};

struct sCIspCmdOutputBufferInfoGet {
    static constexpr std::size_t least = 16;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t type = 0;
    std::uint16_t ratioH = 0, ratioV = 0, bytesPerPixel = 0, width = 0, height = 0;
    std::uint32_t alignment = 0;
};

// --- small pictures; the order of the fields is our choice ---------------------------------------

struct sCIspCmdChVisionResCropSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t resID = 0;
    sCIspRect crop = {};
};

struct sCIspCmdChVisionResSizeSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t resID = 0;
    std::uint16_t width = 0, height = 0;
};

struct sCIspCmdChVisionRawResizeOutputSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t format = 0; ///< eDMAPixelFormat, a raw one
    std::uint16_t width = 0, height = 0;
    std::uint32_t stride = 0; ///< a multiple of 64
};

// --- odometry ------------------------------------------------------------------------------------

struct sCIspVioInputConfig {
    std::uint32_t format = 0, width = 0, stride = 0, height = 0;
};

struct sCIspCmdChVioDownScaleFactorSet {
    static constexpr std::size_t least = 15;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t factor = 0; ///< 10 fraction bits
    std::uint8_t bEnableFD = 0;
};
