#pragma once
// What the motion services and their host tell each other. Commands travel as the data of service
// command 32, and start with their opcode; reports are event reports, and start with their kind.
// Times are microseconds.

#include "alwayson/wire.h"

#include <array>

namespace zeph::motion {

inline constexpr std::uint16_t service_command = 32;

struct Vector {
    float x, y, z;

    constexpr float operator[](std::size_t axis) const { return axis == 0 ? x : axis == 1 ? y : z; }
    constexpr float& operator[](std::size_t axis) { return axis == 0 ? x : axis == 1 ? y : z; }
};
/// From the device's axes to those of the reference, whose x is north and whose z is up.
struct Quaternion {
    float x, y, z, w;
};

// --- commands of "vqa" ------------------------------------------------------------------------

enum class Opcode : std::uint8_t {
    ping = 1,
    override_gpio = 2,
    set_alarm = 3,
    charge_state = 4,
    gps = 5,
    configure = 6,
    bluetooth = 9,
    bias_fit = 10,
    on_body_parameters = 12,
    pressure_bias_fit = 14,
    activity_session = 15,
    user_profile = 16,
    geomagnetic_model = 17,
    batch_rates = 18,
    simulate = 19,
    reset_compass = 20,
    bias_reports = 21, ///< byte 1: keep the bias estimation running
    bias_table = 22,
    reset_field_extremes = 23,
    reset_gyro_statistics = 24,
    suppress_driving = 25, ///< byte 1
    pressure_compensation = 30,
    force_value = 34, ///< byte 1 enables, byte 2 is the value
    vision_compass_bias = 35,
    auxiliary_input = 36, ///< byte 1
    seed_compass = 37,
};

/// By opcode; 0 where there is no such command. Some are accepted and used by no module.
inline constexpr auto command_sizes = [] {
    constexpr std::uint8_t rows[][2] = {
        {1, 5},   {2, 3},    {3, 16},  {4, 4},  {5, 24},  {6, 46}, {9, 3},   {10, 28}, {11, 3},
        {12, 81}, {13, 14},  {14, 16}, {15, 5}, {16, 48}, {17, 8}, {18, 13}, {19, 6},  {20, 1},
        {21, 2},  {22, 246}, {23, 1},  {24, 1}, {25, 2},  {26, 2}, {28, 2},  {30, 13}, {32, 41},
        {33, 1},  {34, 3},   {35, 17}, {36, 2}, {37, 29}, {64, 3}};
    std::array<std::uint8_t, 256> sizes{};
    for (const auto& [opcode, size] : rows)
        sizes[opcode] = size;
    return sizes;
}();

struct [[gnu::packed]] Ping {
    Opcode opcode = Opcode::ping;
    std::uint32_t value = 0;
};

/// Values 0 to 4 are motion contexts, 5 to 7 those of the second line.
struct OverrideGpio {
    Opcode opcode = Opcode::override_gpio;
    std::uint8_t enabled = 0, value = 0;
};

/// What has to last for an alarm's duration.
enum Trigger : std::uint32_t {
    trigger_still = 0,
    trigger_moving = 1,
    trigger_walking = 2,
    trigger_running = 3,
    trigger_in_vehicle = 4,
    trigger_not_in_vehicle = 5,
    trigger_moving_after_still = 6,
    trigger_always = 9,
    trigger_walking_after_vehicle = 10,
    trigger_walking_after_still = 11,
    trigger_running_after_walking = 12,
    trigger_on_foot = 13,
    trigger_confirmed_vehicle = 16,
    trigger_count = 19,
};

struct [[gnu::packed]] SetAlarm {
    Opcode opcode = Opcode::set_alarm;
    std::uint8_t clear = 0, unused[2] = {};
    std::uint32_t trigger = 0;
    std::uint64_t duration = 0;
};

struct ChargeState {
    Opcode opcode = Opcode::charge_state;
    std::uint8_t connected = 0, wired = 0, wireless = 0;
};

struct [[gnu::packed]] Gps {
    static constexpr std::uint8_t no_fix = 0, lower_bound = 2, current = 4; ///< sources
    static constexpr float speed_unit = 0x1p-24f;                           ///< metres a second

    Opcode opcode = Opcode::gps;
    std::uint8_t source = no_fix, unused[2] = {};
    std::int32_t speed = 0, speedUncertainty = 0;
    float course = -1, courseUncertainty = -1; ///< degrees
    float age = 0;                             ///< seconds
};

struct [[gnu::packed]] Configure {
    static constexpr std::int8_t log_off = -1;
    static constexpr std::uint16_t never = 0xffff;
    static constexpr std::uint8_t isp_host_reports = 1, isp_timing = 2; ///< modes

    Opcode opcode = Opcode::configure;
    std::uint8_t enableActivity = 0, enableStepCounting = 0;
    std::uint8_t activityForceCodeTransition = 0, stepCountingForceCodeTransition = 0;
    std::uint8_t enableThreshold = 0; ///< has to be 0
    std::uint8_t enableOnBodyDetection = 0;
    std::uint8_t stickyISP = 0, ISPEnable = 0, ISPMode = 0;
    std::int8_t LogLevel = log_off;
    std::uint16_t proactiveBiasInterval = 900; ///< seconds
    float ISPInterval = 0, ISPPrediction = 0;  ///< seconds; 0: the usual ones
    float ISPUncertaintyOffset = 0;            ///< degrees a second
    std::uint8_t disableDynamicBias = 0, reportElevationState = 0, unused = 0, sendState = 0;
    std::uint64_t lastReplyZephTimestamp = 0;
    std::uint8_t fallStatsMode = 0, fallStatsSensorRecordingActive = 0, simulateEvent = 0;
    std::uint8_t userStudyPressureDataCollection = 0, detectorEnabled = 0, unused_2[3] = {};
    std::uint8_t consumeBasebandSpeedInActivity = 0;
};
static_assert(offsetof(Configure, sendState) == 28);

struct Bluetooth {
    Opcode opcode = Opcode::bluetooth;
    std::uint8_t connected = 0, disconnected = 0;
};

/// The gyroscope's bias in degrees a second, over degrees Celsius.
struct BiasLine {
    Vector slope, intercept;
};

struct BiasFit {
    Opcode opcode = Opcode::bias_fit;
    std::uint8_t hours = 0; ///< the fit's age
    std::uint8_t unused[2] = {};
    BiasLine line{};
};

/// Line i holds up to centre i, and blends into line i + 1 within the half width around it.
struct [[gnu::packed]] BiasTable {
    Opcode opcode = Opcode::bias_table;
    std::uint8_t unused[3] = {};
    BiasLine lines[8] = {};
    float centres[7] = {};
    float halfWidth = 0;
    std::uint8_t errors[18] = {}; ///< hundredths of a degree a second, at 2, 6, 10... degrees
};

struct [[gnu::packed]] OnBodyDetectionParams {
    struct Band {
        std::uint8_t first, last; ///< bins of 100/256 Hz
    };
    Opcode opcode = Opcode::on_body_parameters;
    std::uint8_t unused[3] = {};
    float coefficients[6] = {};
    float lowerLimitA = 0, upperLimitA = 0, limitB = 0;
    float voteThreshold = 0, decisionThreshold = 0, variabilityLimit = 0;
    std::uint8_t typeCode = 0; ///< 0 disables
    std::uint8_t useHysteresis = 0, useVariability = 0, voteLength = 0;
    Band bandA{}, bandB{};
    std::uint8_t reserved[21] = {};
};

struct PressureBiasFit {
    Opcode opcode = Opcode::pressure_bias_fit;
    std::uint8_t unused[3] = {};
    float fMedianTemperatureOffsetCoefficient = 0, fPressureMedToc_FactoryTemp = 0;
    float temperatureLimit = __FLT_MAX__;
};

struct [[gnu::packed]] ActivitySession {
    Opcode opcode = Opcode::activity_session;
    std::int32_t type = 0;
};

struct [[gnu::packed]] UserProfile {
    Opcode opcode = Opcode::user_profile;
    std::uint8_t state[2] = {}, unused = 0; ///< the hub keeps these and `kept` for the host
    float height = 1.7f;                    ///< metres
    std::uint8_t kept[32] = {};
    std::uint8_t indexA = 0, indexB = 0; ///< of the step length's model: below 4, and below 2
    std::uint8_t treadmill = 0, forcedMode = 0, unused_2[4] = {};
};

struct GeomagneticModel {
    Opcode opcode = Opcode::geomagnetic_model;
    std::uint8_t unused[3] = {};
    float fMagnitude = 0; ///< microtesla
};

/// In hertz. 0 stops a sensor's batches, 1 leaves them as they are.
struct [[gnu::packed]] BatchRates {
    Opcode opcode = Opcode::batch_rates;
    std::int32_t accel = 1, gyro = 1, pressure = 1;
};

struct [[gnu::packed]] SimulateMotionState {
    Opcode opcode = Opcode::simulate;
    std::uint8_t enabled = 0;
    std::uint32_t value = 0;
};

struct [[gnu::packed]] PressureCompensation {
    Opcode opcode = Opcode::pressure_compensation;
    Vector pascalPerG{};
};

struct [[gnu::packed]] VisionCompassBias {
    Opcode opcode = Opcode::vision_compass_bias;
    double CompassBias = 0, EstimatedBiasUncertainty = 0; ///< degrees
};

/// The calibrated field, of length 1, is scale * (raw - offset).
struct [[gnu::packed]] SeedCompass {
    Opcode opcode = Opcode::seed_compass;
    Vector offset{}, scale{};
    float confidence = 0;
};

template <typename... Commands>
inline constexpr bool have_their_sizes =
    ((sizeof(Commands) == command_sizes[static_cast<std::size_t>(Commands{}.opcode)]) && ...);
static_assert(
    have_their_sizes<Ping, OverrideGpio, SetAlarm, ChargeState, Gps, Configure, Bluetooth, BiasFit,
                     BiasTable, OnBodyDetectionParams, PressureBiasFit, ActivitySession,
                     UserProfile, GeomagneticModel, BatchRates, SimulateMotionState,
                     PressureCompensation, VisionCompassBias, SeedCompass>);

// --- its properties and messages --------------------------------------------------------------

inline constexpr std::uint32_t camera_enabled = 212, camera_interval = 213, charger = 214;

/// The value of the property `charger`.
struct [[gnu::packed]] Charger {
    static constexpr std::uint8_t transferring = 2;
    std::uint8_t state = 0, unused[3] = {};
    std::int32_t value = 0;
};

/// From the modem's service, which gets the result back, followed by the code.
struct [[gnu::packed]] BasebandUartConfig {
    static constexpr std::uint8_t own_code = 0x40;
    static constexpr std::uint16_t context_notices = 1 << 0, line_notices = 1 << 1;
    std::uint8_t code = own_code;
    std::uint16_t config = 0;
};

/// Reports for the modem's service, not for the host.
struct [[gnu::packed]] BasebandNotice {
    static constexpr std::uint16_t type = 0xf4;
    static constexpr std::uint32_t flags = 4;
    static constexpr std::uint8_t context = 0x41, started = 0x42, line = 0x43; ///< codes

    std::uint8_t unused = 0, length = 0;
    std::uint64_t time = 0;
    std::uint8_t code = 0, value = 0;
};

struct SpeedPacket {
    static constexpr std::uint8_t letter = 'A', in_vehicle = 16;
    std::uint8_t first = 0, state = 0, rest[3] = {};
};

// --- its reports ------------------------------------------------------------------------------

enum class Kind : std::uint8_t {
    ping = 1,
    log = 2,
    activity = 3,
    steps = 4,
    alarm = 5,
    refused = 6,
    wake = 8,
    on_body = 13,
    bias_details = 17,
    bias_run = 18,
    profile = 21,
    stabilisation = 22,
    elevation_state = 23,
    compass = 24,
    batch = 25,
    version = 27,
    step_state = 28,
    bias = 29,
    field_extremes = 31,
    speed = 33,
    gyro_statistics = 38,
    episode = 42,
};

/// Activity words, and the groups of their bits.
namespace word {
inline constexpr std::uint32_t unknown = 0, at_rest = 1, settling = 2, moving = 4;
inline constexpr std::uint32_t semi_stationary = 0xc, walking = 0x10, walking_slowly = 0x20;
inline constexpr std::uint32_t running = 0x40, cycling = 0x80;
inline constexpr std::uint32_t vehicle_at_rest = 0x100, vehicle_settling = 0x200, driving = 0x1000;
inline constexpr std::uint32_t stationary_group = 0x303, pedestrian_group = 0x70;
inline constexpr std::uint32_t vehicle_group = 0x7300;
} // namespace word

/// Those that carry four bytes at most.
struct [[gnu::packed]] ShortReport {
    Kind kind{};
    std::uint32_t value = 0;
    std::uint8_t unused[3] = {};
};

/// Words of the compact log. A record is its arguments, and then a header with their number in the
/// top byte and the address of its format below. So a series of blocks is read from its end.
struct LogBlock {
    static constexpr std::uint8_t last = 1 << 0, overran = 1 << 1; ///< flags
    Kind kind = Kind::log;
    std::uint8_t flags = 0;
    std::uint16_t count = 0;
    std::uint32_t sequence = 0;
    std::uint32_t words[16] = {};
};

struct [[gnu::packed]] ActivityReport {
    Kind kind = Kind::activity;
    std::uint8_t code = 0, steady = 0, steadyLevel = 0;
    std::uint32_t word = 0;
    std::uint8_t reserved = 0, inVehicle = 0, moving = 0, reserved_2 = 0;
    std::uint32_t sequence = 0;
    std::uint64_t time = 0, sampleTime = 0;
    std::uint32_t firstWord = 0; ///< of the machine that knows no context
    std::uint8_t firstCode = 0, contextFlags = 0, reserved_3[30] = {};
    float stowedSum = 0, armSum = 0, semiStationarySum = 0;
    std::uint8_t reserved_4[20] = {};
    std::uint8_t vehicleKind = 0, forcedValue = 0, reserved_5 = 0;
};

struct [[gnu::packed]] StepReport {
    Kind kind = Kind::steps;
    std::uint8_t stepLength = 0; ///< centimetres, over the latest steps
    std::uint8_t updates = 0, unused = 0;
    std::uint32_t count = 0;
    std::uint32_t floorsUp = 0, floorsDown = 0, centimetresUp = 0, centimetresDown = 0;
    std::uint32_t sequence = 0;
    float pace = 0;             ///< seconds a metre
    std::uint32_t distance = 0; ///< centimetres, of the latest steps
    std::uint8_t latestSteps = 0, walkState = 0, mode = 0, unused_2 = 0;
    float cadence = 0; ///< steps a second
    std::uint32_t sinceLastStep = 0;
    std::int8_t direction = 0;
    std::uint16_t elevationFlags = 0;
    std::int16_t temperature = 0; ///< tenths of a degree
    float pressureSpread = 0, meanPressure = 0, gait = 0;
};

struct AlarmReport {
    Kind kind = Kind::alarm;
    std::uint8_t hostAwake = 0, unused[2] = {};
    std::uint32_t trigger = 0;
    std::uint64_t elapsed = 0;
};

/// How a run of the bias estimation ended.
enum class BiasRunEnd : std::uint8_t { none, converged, unconverged, learnt, moved, timed_out };

struct [[gnu::packed]] BiasDetailsReport {
    Kind kind = Kind::bias_details;
    std::uint8_t version = 1, wasProactive = 0;
    BiasRunEnd state{};
    std::uint16_t gyroInterval = 0, unused = 0;
    float temperature = 0;
    Vector bias{}, variance{};
};

struct [[gnu::packed]] BiasRunReport {
    Kind kind = Kind::bias_run;
    BiasRunEnd state{};
    std::uint8_t reason = 0, unused = 0; ///< 1: the run was a proactive one
    std::uint32_t length = 0;
    float leastTemperature = 0, mostTemperature = 0;
    float biasChange = 0, largestBiasChange = 0; ///< its length, and its largest component
};

struct [[gnu::packed]] ElevationStateReport {
    Kind kind = Kind::elevation_state;
    std::uint64_t start = 0, end = 0;
    std::int32_t direction = 0;
};

/// How a compass calibration came about.
enum class CalibrationLevel : std::int8_t {
    none = 0,
    planar = 2,
    first = 4,
    selected = 5,
    fit = 6
};

struct [[gnu::packed]] CompassReport {
    Kind kind = Kind::compass;
    CalibrationLevel level{};
    std::uint8_t wasReset = 0, supported = 0, hostAwake = 0;
    Vector offset{}, scale{}, gravity{};
    float confidence = 0, residual = 0, coverage = 0, magnitudeError = 0, flatness = 0;
};

struct [[gnu::packed]] BatchChunk {
    enum Sensor : std::uint8_t { accel = 1, gyro = 2, pressure = 5 };
    Kind kind = Kind::batch;
    std::uint8_t index = 0;
    std::uint32_t sequence = 0; ///< of the packet
    std::uint16_t length = 0;
    std::uint64_t time = 0; ///< of the packet's last sample
    Sensor sensor{};
    std::uint8_t isLast = 0;
    std::uint8_t bytes[200] = {};
};

/// A packet is a stream of bits. Each sample has a time code, the class of its width in three
/// bits, and for each value the difference to the one before.
struct BatchFormat {
    BatchChunk::Sensor sensor;
    std::size_t values;
    float scale;
    std::array<std::uint8_t, 8> widths;
    std::size_t full; ///< bytes
};
inline constexpr BatchFormat accel_batches{
    BatchChunk::accel, 3, 4096, {5, 6, 7, 8, 9, 10, 13, 24}, 982};
/// Less the bias, and with the temperature.
inline constexpr BatchFormat gyro_batches{BatchChunk::gyro, 4, 16, {4, 5, 6, 7, 8, 9, 11, 20}, 981};
/// Kilopascal above 90, and tens of degrees.
inline constexpr BatchFormat pressure_batches{
    BatchChunk::pressure, 2, 4096, {4, 5, 6, 7, 8, 10, 13, 17}, 988};
/// In place of the four bits of an interval's change: the whole time follows.
inline constexpr int batch_time_escape = -8;

struct VersionReport {
    Kind kind = Kind::version;
    char version[111] = {};
    std::uint8_t identifier[16] = {};
};

struct [[gnu::packed]] BiasReport {
    Kind kind = Kind::bias;
    std::uint8_t ready = 0, unused[2] = {};
    Vector bias{}; ///< radians a second
    std::uint64_t time = 0;
    float variance = 0, temperature = 0;
};

struct FieldExtremesReport {
    Kind kind = Kind::field_extremes;
    std::uint8_t unused[3] = {};
    float most = 0, least = 0;
};

struct [[gnu::packed]] GyroStatisticsReport {
    Kind kind = Kind::gyro_statistics;
    std::uint64_t runningTime = 0;
    std::uint8_t unused[3] = {};
    float peakRate = 0;
};

/// A time without motion has ended.
struct [[gnu::packed]] EpisodeReport {
    Kind kind = Kind::episode;
    std::uint8_t orientation = 0;
    std::uint64_t start = 0, duration = 0;
};

static_assert(sizeof(LogBlock) == 72 && sizeof(ActivityReport) == 103 && sizeof(StepReport) == 65 &&
              sizeof(AlarmReport) == 16 && sizeof(BiasDetailsReport) == 36 &&
              sizeof(BiasRunReport) == 24 && sizeof(ElevationStateReport) == 21 &&
              sizeof(CompassReport) == 61 && sizeof(BatchChunk) == 218 &&
              sizeof(VersionReport) == 128 && sizeof(BiasReport) == 32 &&
              sizeof(GyroStatisticsReport) == 16 && sizeof(EpisodeReport) == 18);
static_assert(offsetof(ActivityReport, stowedSum) == 68 && offsetof(StepReport, direction) == 48);

/// For the camera's image stabiliser. The host's copy follows a byte with its kind.
struct [[gnu::packed]] StabilisationRecord {
    static constexpr std::uint8_t learning = 1, converged = 2, uncertain = 4, worst_case = 64;
    static constexpr std::uint8_t has_acceleration = 1 << 0, every_sample = 1 << 1; ///< flags

    std::uint8_t state = learning, size = 94;
    std::uint64_t time = 0;
    Quaternion attitude{};
    Quaternion predicted{}; ///< in the timing mode: when the sample came, and when this was made
    Vector gravity{};
    std::uint8_t unused[3] = {}, flags = 0;
    std::uint64_t accelerationTime = ~std::uint64_t{0};
    Vector acceleration{};
    float biasUncertainty = 0;
    Vector rotationRate{};
};
static_assert(sizeof(StabilisationRecord) == 94);

// --- "devmotion", "devmotion6" and "devmotion10" ----------------------------------------------

struct DeviceMotionConfiguration {
    std::uint8_t command = 2, alwaysOn = 0, VisionCompassBiasCorrection = 0;
};

/// Those of the low byte tell what has happened since the sample before.
namespace status {
inline constexpr std::uint16_t gyro_saturated = 0x1, accel_saturated = 0x2, gravity_applied = 0x4;
inline constexpr std::uint16_t field_fused = 0x8, bias_updated = 0x10, course_aided = 0x20;
inline constexpr std::uint16_t quiescent = 0x40, vision_bias = 0x80, attitude_valid = 0x100;
inline constexpr std::uint16_t has_bias = 0x200, calibrated = 0x400, course_mode = 0x800;
inline constexpr std::uint16_t calibrated_in_vehicle = 0x1000, has_heading = 0x2000;
inline constexpr std::uint16_t field_disturbed = 0x4000;
} // namespace status

struct [[gnu::packed]] AttitudeSample {
    std::uint8_t kind = 3;
    std::uint16_t flags = 0;
    std::uint8_t unused[9] = {};
    Quaternion attitude{};
    Vector rotationRate{};     ///< radians a second
    Vector userAcceleration{}; ///< g
};

struct [[gnu::packed]] DeviceMotionSample {
    std::uint8_t kind = 2;
    CalibrationLevel level{};
    std::uint16_t flags = 0;
    std::uint64_t unused = 0;
    float confidence = 0;
    Vector field{}; ///< microtesla, as measured
    Quaternion attitude{};
    Vector rotationRate{}, userAcceleration{};
    float heading = 0, headingAccuracy = 0; ///< degrees east of north, of the device's y axis
    Vector hardIron{};
    float visionBias = 0;
};
static_assert(sizeof(AttitudeSample) == 52 && sizeof(DeviceMotionSample) == 92);

// --- "orientation" ----------------------------------------------------------------------------

/// Named by the axis along which gravity points.
enum class Orientation : std::uint8_t {
    none,
    minus_y,
    plus_y,
    minus_x,
    plus_x,
    face_up,
    face_down,
    undetermined
};

namespace orientation_command {
inline constexpr std::uint8_t cached = 2;      ///< the reply is the latest report
inline constexpr std::uint8_t form_factor = 4; ///< then that, and whether a cover has been seen
inline constexpr std::uint8_t keyboard = 5;
} // namespace orientation_command

struct [[gnu::packed]] OrientationReport {
    std::uint8_t id = 2;
    Orientation orientation = Orientation::undetermined;
    std::uint64_t time = 0;
};

// --- "gesture" --------------------------------------------------------------------------------

enum class Gesture : std::uint8_t {
    none = 0,
    raised = 1,
    put_down = 2,
    started = 4,
    cancelled = 7
};

struct [[gnu::packed]] ScheduleGesture {
    std::uint8_t command = 3;
    Gesture code{}; ///< none empties the schedule
    std::uint64_t delay = 0;
};

struct GestureControl {
    static constexpr std::uint8_t dismissed = 5, reset = 7; ///< modes
    std::uint8_t command = 5, mode = 0, options = 0, unused = 0;
};

struct GestureReport {
    std::uint8_t id = 6;
    Gesture code{};
    std::uint8_t mode = 0, startPose = 0, endPose = 0, hostAwake = 0;
    std::uint8_t direction = 0; ///< as an Orientation; 0 when it isn't clear
    std::uint8_t unused = 0;
};

} // namespace zeph::motion
