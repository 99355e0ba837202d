// A channel's sensor: its rate, its settings, its noise and its second configuration.

#include "camera/controller/commands/forward.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/wire/properties.h"

namespace camera {

namespace {

int sensor_rate_set(BaseCall& call, const wire::Value<wire::u16>& rate) {
    constexpr eCICManualFrameRateMode of_sensor{2};
    if (!call.NeedsConfiguration()) return 0;
    const int rc =
        call.channel.hIC->ManualFrameRateSet(call.channel.id, rate.value, of_sensor, true);
    call.Echo("  Sensor Frame rate Set [%u] %s\n", rate.value, verdict(rc));
    return rc;
}

int test_pattern_set(BaseCall& call, const wire::Pair<wire::u16>& it) {
    const int rc = call.channel.hIC->TestPatternConfig(call.channel.id, it.first, it.second, true);
    call.Echo("  Sensor Test Pattern Config [%d] %s\n", it.first, verdict(rc));
    return rc;
}

int custom_settings_set(BaseCall& call, const sCIspCmdChSensorCustomSettingConfig& record) {
    std::uint8_t values[std::extent_v<decltype(record.value)>];
    if (record.count > std::size(values)) return call.Refuse("too many settings");
    std::ranges::copy(record.value, values);
    return call.channel.hIC->SensorCustomSettingsSet(call.channel.id, record.count, record.address,
                                                     values);
}

int sensor_temperature_get(BaseCall& call, wire::Answer<wire::s32>& answer) {
    sCICSensorTemp reading = {};
    const int rc = call.channel.hIC->SensorTemperatureGet(call.channel.id, &reading);
    answer.value = reading.temperature;
    return rc;
}

int sensor_install(BaseCall& call, const wire::Value<wire::u32>& sensor) {
    if (call.channel.IsBusy()) return call.Refuse("frames are flowing");
    const int rc = call.channel.hIC->SensorInstall(call.channel.id, sensor.value);
    if (rc == 0) call.channel.sensorID = sensor.value;
    return rc;
}

int sensor_presence_get(BaseCall& call, wire::Answer<sCIspSensorPresence>& answer) {
    sCICSensorInfo info = {};
    const int rc = call.channel.hIC->SensorInfoGet(call.channel.id, &info);
    answer.value = {info.present, info.sensorId};
    return rc;
}

int binning_mode_set(BaseCall& call, const wire::Value<wire::u16>& selector) {
    constexpr std::uint32_t types[] = {SENSOR_BINNING_SUM, SENSOR_BINNING_AVERAGE, 4};
    if (selector.value < 1 || selector.value > 9) return call.Refuse("no such binning");
    return call.channel.hIC->SensorBinningModeSet(
        call.channel.id, eImageSensorBinningType{types[(selector.value - 1) / 3]});
}

int configuration_create(BaseCall& call, const sCIspCmdChSensorConfigurationCreate& record) {
    const auto [a, b, c, d] = record.values;
    return call.channel.hIC->CreateNewConfig(call.channel.id, record.from, a, b, c, d);
}

int public_key_exchange(BaseCall& call, sCIspCmdChSensorPublicKey& it) {
    if (it.operation > it.set_with_blocks) return 0;
    if (it.keyLength > sizeof(it.key)) return call.Refuse("the key is too long");
    CICBase& capture = *call.channel.hIC;
    const std::size_t ch = call.channel.id;
    if (it.operation == it.get) {
        std::uint32_t halves[2] = {};
        const int rc =
            capture.SensorPublicKey(ch, true, it.key, &it.keyLength, 0,
                                    reinterpret_cast<std::uint8_t*>(halves), sizeof(halves));
        for (const int i : {0, 1})
            it.answer[i] = __builtin_bswap32(halves[i]);
        return rc;
    }
    const bool key = it.operation != it.set_value, blocks = it.operation == it.set_with_blocks;
    std::uint32_t length = key ? it.keyLength : 0;
    return capture.SensorPublicKey(ch, false, key ? it.key : nullptr, &length,
                                   it.operation == it.set_key ? 0 : it.value,
                                   blocks ? it.blocks : nullptr, blocks ? sizeof(it.blocks) : 0);
}

int stream_standby(BaseCall& call, const wire::Value<wire::u8>& on) {
    const int rc = call.channel.hIC->SensorStreamingStandby(call.channel.id, on.value != 0);
    call.controller.Print("[%s] CISP_CMD_CH_SENSOR_STREAM_PAUSE CH = 0x%x enabled %u, %s\n",
                          call.controller.NameGet(), on.header.dest.word(), on.value, verdict(rc));
    return rc;
}

// --- what the host has measured ------------------------------------------------------------------

bool is_no_sensor_mode(const BaseCall& call, std::uint32_t mode) {
    return mode >= CISP_CAMERA_CONFIG_MODE_TOTAL && call.Refuse("no such mode") != 0;
}

int iso_set(BaseCall& call, const sCIspCmdChISOParamsSet& record) {
    if (is_no_sensor_mode(call, record.mode)) return -1;
    call.channel.isoParams[record.mode] = record.params;
    return call.channel.hIC->ISOChareterizationSet(call.channel.id, record.mode, record.params.iso,
                                                   record.params.baseISO);
}

int iso_get(BaseCall& call, wire::Entry<sCIspISOParams>& entry) {
    if (is_no_sensor_mode(call, entry.index)) return -1;
    entry.value = call.channel.isoParams[entry.index];
    return 0;
}

int noise_model_set(BaseCall& call, const sCIspCmdChSensorNoiseModelSet& record) {
    if (is_no_sensor_mode(call, record.mode)) return -1;
    const auto [a, b, c, d] = record.words;
    sSensorNoiseModel& model = call.channel.sensorModel[record.mode] = {{a, b, d, c}};
    return call.channel.hIC->SensorChareterizationSet(call.channel.id, record.mode, &model);
}

int noise_model_get(BaseCall& call, sCIspCmdChSensorNoiseModelGet& record) {
    if (is_no_sensor_mode(call, record.mode)) return -1;
    const auto [a, b, d, c] = call.channel.sensorModel[record.mode].words;
    std::ranges::copy(std::array{a, b, c, d}, record.words);
    return 0;
}

// --- the switch to a second configuration for a still --------------------------------------------

int context_switch_configure(BaseCall& call, std::uint32_t variant) {
    call.channel.contextSwitchEnabled = variant != 0;
    return call.channel.hAE->ContextSwitchConfig(call.channel.id, eContextSwitchMode{variant},
                                                 true);
}

int context_switch_enable(BaseCall& call, const wire::Value<wire::u16>& mode) {
    int rc = 0;
    if (call.channel.contextSwitchConfigNum == CIMAGESENSOR_CONFIG_INVALID)
        rc = -1;
    else if (call.channel.quadraMode == 1) // the capture filter switches by itself then
        call.channel.contextSwitchEnabled = true;
    else
        rc = context_switch_configure(call, mode.value <= 2 ? mode.value + 1u : 1u);
    call.Echo("  Context Switch Mode Enable [%u]\n", mode.value);
    return rc;
}

int context_switch_disable(BaseCall& call) { return context_switch_configure(call, 0); }

int context_switch_set(BaseCall& call, const wire::Value<wire::u16>& mode) {
    int rc = -1;
    if (mode.value == 1 || mode.value == 2) rc = context_switch_configure(call, mode.value + 1u);
    if (mode.value == 3 || mode.value == 4)
        rc = call.channel.hIC->PropertyWrite(call.channel.id, property::full_resolution,
                                             mode.value == 3);
    call.Echo("  Context Switch Mode Set [%u]\n", mode.value);
    return rc;
}

// --- the time of flight --------------------------------------------------------------------------

/// The sensor's driver knows what is in it.
struct Opaque {
    void* bytes;
    template <typename T>
    operator T*() const {
        return static_cast<T*>(bytes);
    }
};

int tof_preload(BaseCall& call, sCIspCmdChTofPreloadFrameSet& it) {
    return call.channel.hIC->TofPreloadFrameSet(call.channel.id, Opaque{it.bank}, Opaque{it.frame});
}
int tof_frame_set(BaseCall& call, sCIspCmdChTofFrameSet& it) {
    return call.channel.hIC->TofFrameSet(call.channel.id, Opaque{it.bank}, Opaque{it.frame},
                                         it.value);
}
int tof_offset_frame_set(BaseCall& call, sCIspCmdChTofOffsetFrameSet& it) {
    return call.channel.hIC->TofOffsetFrameSet(call.channel.id, Opaque{it.bank}, Opaque{it.shift},
                                               it.data, Opaque{it.global}, it.first, it.second);
}
int tof_sequences_set(BaseCall& call, sCIspCmdChTofBlock& it) {
    return call.channel.hIC->TofFrameSequenceSet(call.channel.id, Opaque{it.words});
}
int tof_compliance_mode_set(BaseCall& call, const sCIspCmdChTofComplianceModeSet& it) {
    return call.channel.hIC->TofComplianceModeSet(call.channel.id, it.mode, it.enable != 0);
}
int tof_compliance_get(BaseCall& call, sCIspCmdChTofBlock& it) {
    return call.channel.hIC->TofProjectorComplianceGet(call.channel.id, Opaque{it.words});
}

constexpr HostHandler<BaseCall> sensor_handlers[] = {
    on<CISP_CMD_CH_ISO_PARAMS_SET, iso_set>,
    on<CISP_CMD_CH_ISO_PARAMS_GET, iso_get>,
    on<CISP_CMD_CH_HW_INFO_GET, sensor_presence_get>,
    on<CISP_CMD_CH_SENSOR_FRAME_RATE_SET, sensor_rate_set>,
    on<CISP_CMD_CH_SENSOR_TEST_PATTERN_CONFIG, test_pattern_set>,
    on<CISP_CMD_CH_SENSOR_WARM_STARTUP_CONFIG, passed<&CICBase::WarmStartupSet, true>>,
    on<CISP_CMD_CH_SENSOR_CUSTOM_SETTING_CONFIG, custom_settings_set>,
    on<CISP_CMD_CH_SENSOR_TEMPERATURE_GET,
       echoed<"  Sensor Temperature Get [%d] %s\n", sensor_temperature_get>>,
    on<CISP_CMD_CH_SENSOR_BLC_UPDATE_SUSPEND, passed<&CICBase::SensorBLCUpdateSuspend>>,
    on<CISP_CMD_CH_SENSOR_BLC_UPDATE_RESUME, passed<&CICBase::SensorBLCUpdateResume>>,
    on<CISP_CMD_CH_SENSOR_INSTALL, sensor_install>,
    on<CISP_CMD_CH_SENSOR_HDR_RATIO_SET, passed<&CICBase::SensorHdrRatioSet>>,
    on<CISP_CMD_CH_SENSOR_BINNING_MODE_SET, binning_mode_set>,
    on<CISP_CMD_CH_SENSOR_SIDEBAND_ENABLE_SET, passed<&CICBase::SensorEnableSideband, true>>,
    on<CISP_CMD_CH_SENSOR_CONFIGURATION_CREATE, configuration_create>,
    on<CISP_CMD_CH_DYNAMIC_BLC_ENABLE, passed<&CICBase::DynamicBLCEnable>>,
    on<CISP_CMD_CH_DYNAMIC_BLC_CONFIG, passed<&CICBase::DynamicBLCConfig>>,
    on<CISP_CMD_CH_SENSOR_BLC_READ_ENABLE, passed<&CICBase::SensorBLCReadEnable>>,
    on<CISP_CMD_CH_SENSOR_POWER_ON, passed<&CICBase::SensorPowerOnCmd>>,
    on<CISP_CMD_CH_SENSOR_POWER_OFF, passed<&CICBase::SensorPowerOffCmd>>,
    on<CISP_CMD_CH_SENSOR_PUBLIC_KEY, public_key_exchange>,
    on<CISP_CMD_CH_SENSOR_STREAM_STANDBY, stream_standby>,
    on<CISP_CMD_CH_TOF_PRELOAD_FRAME_SET, tof_preload>,
    on<CISP_CMD_CH_TOF_FRAME_SET, tof_frame_set>,
    on<CISP_CMD_CH_TOF_OFFSET_FRAME_SET, tof_offset_frame_set>,
    on<CISP_CMD_CH_TOF_FRAME_SEQUENCE_SET, tof_sequences_set>,
    on<CISP_CMD_CH_TOF_COMPLIANCE_MODE_SET, tof_compliance_mode_set>,
    on<CISP_CMD_CH_TOF_PROJECTOR_COMPLIANCE_GET, tof_compliance_get>,
    on<CISP_CMD_CH_SPD_ENABLE, written<&CICBase::PropertyWrite, 0x580>>,
    on<CISP_CMD_VEMRA_CH_CONTEXTSWITCH_ENABLE, context_switch_enable>,
    on<CISP_CMD_VEMRA_CH_CONTEXTSWITCH_DISABLE, context_switch_disable>,
    on<CISP_CMD_VEMRA_CH_CONTEXTSWITCH_SET, context_switch_set>,
    on<CISP_CMD_VEMRA_CH_SENSOR_NOISE_MODEL_SET, noise_model_set>,
    on<CISP_CMD_VEMRA_CH_SENSOR_NOISE_MODEL_GET, noise_model_get>,
};

} // namespace

HostHandlers<BaseCall> sensor_commands() { return sensor_handlers; }

} // namespace camera
