// A depth camera's projector: its table of pulses, their sequence, and its safety. PROJECTOR_ON and
// PROJECTOR_OFF are a torch's commands, too, and in lights.cpp.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/commands/forward.h"

#include <numeric>

namespace camera {

namespace {

// Bits of ProjectorMode::attributes, which tell what the entry brings.
constexpr std::uint32_t brings_pulses = 1u << 30, brings_attributes = 1u << 31;

int projector_params_set(CreskCall& call, const sCIspCmdChProjectorParamsSet& it) {
    ProjectorMode mode = {};
    mode.attributes = brings_pulses;
    mode.mode = it.mode == 3;
    const auto level = [&](std::uint16_t current) {
        return decltype(mode.low){current != 0xFFFF ? current : 0u, it.delay, it.width};
    };
    mode.low = level(it.low);
    mode.high = level(it.high);
    mode.flood = level(it.flood);
    const int rc = call.channel.hIC->ProjectorLUTSet(call.channel.id, &mode, 0);
    call.Echo("  Projector Params  [mode %d, low %u, high %u, flood %u, delay %d, width %d] %s\n",
              it.mode, it.low, it.high, it.flood, it.delay, it.width, verdict(rc));
    return rc;
}

int projector_pulses_set(CreskCall& call, const sCIspCmdChProjectorLUTEntryParamSet& it) {
    const std::uint32_t *const c = it.current, *const d = it.delay, *const w = it.pulseWidth;
    const ProjectorMode mode = {0,
                                brings_pulses,
                                it.mode,
                                {c[0], d[0], w[0]},
                                {c[1], d[1], w[1]},
                                {c[2], d[2], w[2]},
                                {c[3], d[3], w[3]},
                                {c[4], d[4], w[4]}};
    const int rc = call.channel.hIC->ProjectorLUTSet(call.channel.id, &mode, 0);
    call.Echo("  Projector Mode %d, [curr %u, dly %d, pulse %d], [%d, %d, %d], [%d, %d, %d] %s\n",
              it.mode, c[0], d[0], w[0], c[1], d[1], w[1], c[2], d[2], w[2], verdict(rc));
    return rc;
}

int projector_attribute_set(CreskCall& call, const sCIspCmdChProjectorLUTEntryAttrSet& it) {
    ProjectorMode mode = {};
    mode.mode = it.repeat;
    mode.attributes = brings_attributes | (it.attribute == 0x10000   ? 0xC000
                                           : it.attribute == 0x20000 ? 0xA000
                                           : it.attribute == 0x40000 ? 0x9000
                                                                     : 0);
    const int rc = call.channel.hIC->ProjectorLUTSet(call.channel.id, &mode, it.entry);
    call.Echo("  Projector Entry %d repeat %d times, attr %u %s\n", it.entry, it.repeat,
              it.attribute, verdict(rc));
    return rc;
}

// Older hosts know only sixteen steps; the others are 0.
using WholeSequence = sCIspCmdChProjectorSequenceSet<64>;

template <std::size_t steps>
int projector_pattern_set(CreskCall& call, const sCIspCmdChProjectorPatternSet<steps>& it) {
    WholeSequence all;
    std::iota(std::begin(all.order), std::end(all.order), 0);
    std::ranges::copy(it.pattern, all.pattern);
    const int rc = call.channel.hIC->ProjectorSequenceSet(call.channel.id, all.order, all.pattern);
    const std::uint16_t* const p = it.pattern;
    call.Echo("Projector Pattern  [%u, %u, %u, %u, %u, %u, %u, %u] %s\n", p[0], p[1], p[2], p[3],
              p[4], p[5], p[6], p[7], verdict(rc));
    return rc;
}

template <std::size_t steps>
int projector_sequence_set(CreskCall& call, const sCIspCmdChProjectorSequenceSet<steps>& it) {
    WholeSequence all;
    std::ranges::copy(it.order, all.order);
    std::ranges::copy(it.pattern, all.pattern);
    const int rc = call.channel.hIC->ProjectorSequenceSet(call.channel.id, all.order, all.pattern);
    const std::uint16_t *const o = it.order, *const p = it.pattern;
    call.Echo("Projector Sequence  [%u, %u], [%u, %u], [%u, %u], [%u, %u] %s\n", o[0], p[0], o[1],
              p[1], o[2], p[2], o[3], p[3], verdict(rc));
    return rc;
}

int projector_spec_get(CreskCall& call, wire::Answer<sCIspProjectorSpec>& answer) {
    sCIspProjectorSpec& it = answer.value;
    const int rc = call.channel.hIC->ProjectorSpecGet(call.channel.id, &it.compatClass,
                                                      &it.hwVersion, it.maxCurrent, it.calCurrent,
                                                      it.pulseWidth, &it.moduleBuild);
    it.format = 0x1001;
    call.Echo("  Projector Spec Get v%x c%x %u [%u, %u, %u, %u], %s\n", it.hwVersion,
              it.compatClass, it.moduleBuild, it.maxCurrent[0], it.maxCurrent[1], it.maxCurrent[2],
              it.maxCurrent[3], verdict(rc));
    return rc;
}

int projector_request(CreskCall& call, sCIspCmdChProjectorRequest& it) {
    return call.channel.hIC->ProjectorRequest(call.channel.id, it.request, it.parameter, &it.first,
                                              &it.second, it.more, std::size(it.more));
}

int projector_usage_get(CreskCall& call, wire::Answer<sCIspProjectorUsage>& answer) {
    const int rc = call.channel.hIC->ProjectorUsageGet(call.channel.id, &answer.value.usage);
    answer.value.format = 1;
    const std::uint32_t* const n = answer.value.usage.counters;
    call.Echo("  Projector Usage Get dh %d dl %d sh %d sl %d, fl %d, pa %d, pb %d, sd %d, "
              "cd {%d %d %d %d} %s\n",
              n[0], n[1], n[2], n[3], n[4], n[5], n[6], n[7], n[8], n[9], n[10], n[11],
              verdict(rc));
    return rc;
}

/// The host can give the proximity sensor its windows back, but not take them: that sensor sees for
/// the projector whether it would shine into somebody's eye.
int proximity_off(CreskCall& call, const wire::Value<wire::u32>& off) {
    constexpr std::uint64_t checks = 0, windows = 4;
    if (off.value != 0) return call.Refuse("the projector needs the proximity sensor");
    call.channel.hIC->SpecialFn(checks, windows, 0, 0);
    return 0;
}

constexpr HostHandler<CreskCall> projector_handlers[] = {
    on<CISP_CMD_CH_PROJECTOR_PARAMS_SET, projector_params_set>,
    on<CISP_CMD_CH_PROJECTOR_LUT_ENTRY_PARAM_SET, projector_pulses_set>,
    on<CISP_CMD_CH_PROJECTOR_LUT_ENTRY_ATTR_SET, projector_attribute_set>,
    on<CISP_CMD_CH_PROJECTOR_PATTERN_SET_DEPRECATED, projector_pattern_set<16>>,
    on<CISP_CMD_CH_PROJECTOR_PATTERN_SET, projector_pattern_set<64>>,
    on<CISP_CMD_CH_PROJECTOR_SEQUENCE_SET_DEPRECATED, projector_sequence_set<16>>,
    on<CISP_CMD_CH_PROJECTOR_SEQUENCE_SET, projector_sequence_set<64>>,
    on<CISP_CMD_CH_PROJECTOR_SPEC_GET, projector_spec_get>,
    on<CISP_CMD_CH_PROJECTOR_FORCE_OFF, passed<&CICBase::ProjectorForceOff>>,
    on<CISP_CMD_CH_PROJECTOR_ALLOW_ON, passed<&CICBase::ProjectorAllowOn>>,
    on<CISP_CMD_CH_PROJECTOR_WDT_SET, passed<&CICBase::ProjectorWDTSet>>,
    on<CISP_CMD_CH_PROJECTOR_REQUEST, projector_request>,
    on<CISP_CMD_CH_PROJECTOR_USAGE_GET, projector_usage_get>,
    on<CISP_CMD_CH_PROX_OFF, proximity_off>,
    on<CISP_CMD_CH_PROJECTOR_CHANGE_OTP_PAGE, passed<&CICBase::ProjectorChangeOTPPage>>,
    on<CISP_CMD_CH_PROJECTOR_ENABLE_TEST_MODE, passed<&CICBase::ProjectorEnableTestMode>>,
};

} // namespace

HostHandlers<CreskCall> projector_commands() { return projector_handlers; }

} // namespace camera
