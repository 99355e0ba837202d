// The settings of automatic exposure, exposures by hand, and the flash.

#include "camera/common/SysUtil.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/commands/forward.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/Algorithm/3A/CLTM.h"
#include "camera/filters/Algorithm/3A/CToneCurve.h"
#include "camera/filters/Algorithm/LensShading/CLSC.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/wire/properties.h"

#include <bit>

namespace camera {

namespace {

using wire::u8, wire::u16, wire::u32;

// Rates are in 256ths of a frame per second, which is why a second's microseconds are multiplied
// by 256 here. 30 frames per second are 7680, and 256000000 / 7680 gives about 33333 us.
constexpr u32 period_us(u32 rate) { return quotient(256'000'000u, rate); }

// --- on and off ----------------------------------------------------------------------------------

/// Each start of a stream starts the filter, too, which then restores an exposure that is locked.
/// Started already, it would take the sensor's first one for that.
template <bool on>
int exposure_enable(BaseCall& call) {
    // On a channel that isn't busy, a start sets the flag and answers 0 without calling AEEnable.
    // A stop calls AEEnable in either state.
    if (on && !call.channel.IsBusy()) return call.channel.aeEnabled = true, 0;
    return call.controller.AEEnable(call.channel.id, on);
}

// Locks or releases the exposure of a channel. Both directions first ask the filter whether it has
// suspended itself, since a change by the host would then cut across the start of the slave.
template <bool lock>
int exposure_lock(BaseCall& call) {
    sDSCChannelInfo& chDescr = call.channel;
    u8 mask = 0;
    if (chDescr.hAE->suspendMaskGet(chDescr.id, &mask) != 0) return -1;
    // A master holds its exposure until the slave has started.
    if (mask != 0) {
        CLogger::Log(lock ? "WRN:AE suspend not supported during startup of slave channel "
                            "(autoSuspendMask = 0x%x)\n"
                          : "WRN:AE resume not supported during startup of slave channel "
                            "(autoSuspendMask = 0x%x)\n",
                     mask);
        // During that startup a lock is turned down. So is a release, if the host has locked the
        // exposure before; if it hasn't, there is nothing to release and the answer is 0.
        return lock || chDescr.aeSuspended ? -1 : 0;
    }
    // The last frames before a rest have come behind its beginning.
    if (lock && chDescr.standby) chDescr.hAE->BracketingDrop(chDescr.id);
    // This comes after the bracketing has been dropped. The other way round, the lock would be
    // taken with those late frames still pending.
    const int rc = lock ? chDescr.hAE->UpdateSuspend(chDescr.id, true)
                        : chDescr.hAE->UpdateResume(chDescr.id, true);
    // The flag follows calls that succeeded, so it keeps saying what the host last achieved. The
    // branch for the startup above decides by it.
    if (rc == 0) chDescr.aeSuspended = lock;
    return rc;
}

/// A panorama keeps its exposure and its tones near those of its first frame.
int exposure_mode_set(BaseCall& call, const wire::Value<u16>& mode) {
    // The panorama property is written before the channel is known to run, so the pipeline learns
    // of the mode even ahead of a start. AE_MODE_EV_LOCK turns it on, and every other mode turns
    // it off.
    const sDSCChannelInfo& chDescr = call.channel;
    call.controller.hAlgoControl->PropertyWrite(chDescr.id, property::panorama_pipeline,
                                                mode.value == AE_MODE_EV_LOCK);
    // Without a running stream the exposure filter isn't given the mode: the call returns 0 and
    // leaves 1 in its status.
    if (!chDescr.started) return call.status = 1, 0;
    if (chDescr.hLTM != nullptr)
        chDescr.hLTM->PropertyWrite(property::panorama_tones, mode.value, PELLUM_FOR_EVER);
    const int rc = chDescr.hAE->OperationModeSet(chDescr.id, eAEMode{mode.value}, true);
    call.Echo("  AE Mode %d %s\n", mode.value, verdict(rc));
    return rc;
}

// The property number is itself the order, and the 1 written with it is the same for both orders.
// A channel without a tone curve answers -1.
template <u32 property>
int highlight_ratio_order(BaseCall& call) {
    CToneCurve* const tones = call.channel.hGammaCurve;
    return tones != nullptr ? tones->PropertyWrite(property, 1, PELLUM_FOR_EVER) : -1;
}

// --- limits --------------------------------------------------------------------------------------

template <bool isMax>
int frame_rate_limit_set(BaseCall& call, const wire::Value<u32>& rate) {
    // Sets one end of the range of frame rates. The filters are asked first, and the channel's own
    // record is changed once they have agreed, so a failure leaves the old limit on record.
    sDSCChannelInfo& chDescr = call.channel;
    if (!call.NeedsConfiguration()) return 0;
    // The filter takes 16 bits. Without this check 73216 would be cut to 7680 and quietly become
    // 30 frames per second.
    if (rate.value > 0xFFFF) return call.Refuse("no such frame rate");
    int rc = call.controller.AEMinMaxFrameRateSet(chDescr, u16(rate.value), isMax);
    // The upper limit also goes to the capture filter, as its initial frame rate. The lower one
    // concerns automatic exposure alone.
    if (rc == 0 && isMax) rc = chDescr.hIC->InitFrameRateSet(chDescr.id, rate.value);
    if (rc != 0) return rc;
    (isMax ? chDescr.frameRateMax : chDescr.frameRateMin) = chDescr.AttainableRate(u16(rate.value));
    // Both calls are handed the channel, so they come after its frameRateMax has been brought up
    // to date.
    if (isMax) {
        call.controller.SlaveCameraFrameSkippingControl(chDescr);
        call.controller.PipelineFrequencyRequest(chDescr);
    }
    return 0;
}

// If there is no configuration to ask about, the answer's value is left untouched and the call
// still returns 0.
template <bool isMax>
int frame_rate_limit_get(BaseCall& call, wire::Answer<u32>& rate) {
    if (call.NeedsConfiguration())
        rate.value = call.controller.AEMinMaxFrameRateGet(call.channel, isMax);
    return 0;
}

/// The capture filter keeps a slave camera within the same limit.
template <auto set, u32 property>
int matched_limit_set(BaseCall& call, const wire::Value<u32>& limit) {
    sDSCChannelInfo& chDescr = call.channel;
    // Zero is turned away before either filter hears of it.
    if (limit.value == 0) return call.Refuse("nothing could be exposed");
    // A single bar, not a double one: both filters are told even if one of them fails, and the
    // result is nonzero if either did. The language leaves open which of the two calls runs first,
    // so neither may depend on the other.
    return (chDescr.hAE->*set)(chDescr.id, limit.value, true) |
           chDescr.hIC->PropertyWrite(chDescr.id, property, limit.value);
}

// The cap is noted in the channel before the filters are asked, and stays there whatever they
// answer. Zero isn't noted, and matched_limit_set then refuses it.
int gain_cap_set(BaseCall& call, const wire::Value<u32>& cap) {
    if (cap.value != 0) call.channel.aeGainCap = cap.value;
    return matched_limit_set<&CAEBase::GainCapSet, property::follower_gain_cap>(call, cap);
}

// The longest exposure is a whole frame at the lowest rate, the shortest is the time that one line
// takes to read out.
template <bool longest>
int sensor_time_get(BaseCall& call, wire::Answer<u32>& time) {
    const sCICConfigurationGet& config = call.channel.sensorConfig;
    // Until a configuration is chosen, sensorConfig has no rates or clock to calculate with.
    if (call.channel.configNum == CIMAGESENSOR_CONFIG_INVALID)
        return call.Refuse("it has no configuration");
    // The factor is 64 bits wide because the product outgrows 32: a line of 5000 pixels gives
    // 5000000000. At a pixel clock of 500 MHz that comes to 10 us.
    time.value = longest ? period_us(config.minFrameRate)
                         : u32(quotient(config.lineLength * 1'000'000ull, config.pixelClock));
    return 0;
}

// --- tables of exposures and gains ---------------------------------------------------------------

using TableRecord = sCIspCmdChAEIntegrationTable;

// Takes over a table of exposure times and gains: checks the record, copies its entries into the
// filter's own form, hands them over, and then brings the channel's record and the lens shading
// into line with it.
int exposure_table_set(BaseCall& call, const TableRecord& record) {
    constexpr u32 preview_table = 4;
    constexpr std::uint64_t ninetieth_of_a_second = 11'111'111;
    sDSCChannelInfo& chDescr = call.channel;
    if (record.type >= record.types) {
        call.Echo("AE ExpGainTable Set invalid type %u, count %u, %d, %s\n", record.type,
                  record.count, record.format, verdict(-1));
        return -1;
    }
    // Entries are read for the one format that carries them. In any other format the table goes to
    // the filter with a count of 0, whatever the record's count says.
    const bool listed = record.format == record.withEntries;
    sDSCChannelInfo::ExposureTable table = {record.format, listed ? record.count : u16{0}};
    // Checked before an entry is touched: the count has to fit the local array, and the command
    // has to be long enough for the entries that will be read. A format without entries may
    // therefore come as a short command.
    if (record.count > table.entries.size() ||
        call.insize < offsetof(TableRecord, entries) + table.count * sizeof(TableRecord::Entry))
        return call.Refuse("too many entries");
    for (std::size_t i = 0; i < table.count; ++i) {
        table.entries[i] = {record.entries[i].nanoseconds, record.entries[i].gain};
        call.Echo("AE ExpGainTable Set exp %llu,  gain 0x%x\n",
                  static_cast<unsigned long long>(record.entries[i].nanoseconds),
                  record.entries[i].gain);
    }
    // If the filter refuses the table, the channel keeps its former one and the lens shading stays
    // as it is.
    if (const int rc =
            chDescr.hAE->ExpGainTableSet(chDescr.id, eCAETableType(record.type), table.count,
                                         table.entries.data(), table.format, true))
        return rc;

    // The channel keeps its own copy of the preview table, and an empty one replaces the former
    // copy too.
    if (record.type == preview_table) chDescr.aeCustomTable = table;
    // Built-in modulation takes both a preview table and shading of its own in it. Each other case
    // selects modulation by tables. A channel may have no shading filter.
    if (chDescr.hLSC != nullptr)
        chDescr.hLSC->LensShadingModulationModeSelect(
            record.type == preview_table && table.HasOwnShading() ? LS_MODULATION_BUILT_IN
                                                                  : LS_MODULATION_BY_TABLES);
    // An empty table has no last entry: count - 1 would index outside the array.
    if (table.count == 0) return 0;
    // The last entry is taken for the longest exposure. At 10000000 ns it is below the limit of
    // 11111111 ns and is warned about, but the table stays set and the answer is 0.
    if (const unsigned long long last = table.entries[table.count - 1].integrationTime;
        last <= ninetieth_of_a_second)
        call.Echo(
            "AE ExpGainTable Set range too small to be flicker free!!! last entry exp %llu ns "
            "smaller than 1/90s\n",
            last);
    return 0;
}

// The record is both question and answer: its type says which table is wanted, and the rest is
// overwritten. The filter fills a local table first, as its entries have a different type from
// those of the record.
int exposure_table_get(BaseCall& call, TableRecord& record) {
    if (record.type >= record.types) return call.Refuse("no such table");
    sDSCChannelInfo::ExposureTable table;
    const int rc =
        call.channel.hAE->ExpGainTableGet(call.channel.id, eCAETableType(record.type), &table.count,
                                          table.entries.data(), &table.format);
    record.count = table.count;
    record.format = table.format;
    for (std::size_t i = 0; i < table.count; ++i)
        record.entries[i] = {table.entries[i].integrationTime, table.entries[i].gain};
    call.Echo("AE ExpGainTable Get type %u, count %u, %d, %s\n", record.type, record.count,
              record.format, verdict(rc));
    return rc;
}

// --- the way to the target -----------------------------------------------------------------------

int exposure_bias_set(BaseCall& call, const sCIspCmdChAEBiasExposureSet& record) {
    const int rc =
        call.channel.hAE->ExposureBiasSet(call.channel.id, record.bias, record.ramp, true);
    call.Echo("  AE Bias Exposure Set [%u] %s\n", record.bias, verdict(rc));
    return rc;
}

// The two speeds are for the two directions, first l2s and then s2l, as the echo in the table of
// handlers names them. The tone mapping's filter strength is set to 128 along with them, whatever
// they are, and its result isn't reported.
int exposure_speeds_set(BaseCall& call, const wire::Pair<u8>& speeds) {
    constexpr u16 usual_strength = 128;
    const sDSCChannelInfo& chDescr = call.channel;
    const int rc = chDescr.hAE->ConvergenceSpeedSet(chDescr.id, speeds.first, speeds.second, true);
    if (chDescr.hLTM != nullptr) chDescr.hLTM->FilterStrengthSet(usual_strength, true);
    return rc;
}

// One speed for both directions. The header is passed along because the pair is a whole command
// record of its own.
int exposure_speed_set(BaseCall& call, const wire::Value<u8>& speed) {
    return exposure_speeds_set(call, {speed.header, speed.value, speed.value});
}

// Both directions are read into the same value. That loses nothing after exposure_speed_set, which
// makes them equal; after different speeds one of the two is answered.
int exposure_speed_get(BaseCall& call, wire::Answer<u8>& speed) {
    return call.channel.hAE->ConvergenceSpeedGet(call.channel.id, &speed.value, &speed.value);
}

/// Serves a method that answers two values.
template <auto get>
constexpr auto exposure_pair_get = [](BaseCall& call, auto& answer) -> int {
    // The answer's value is indexed, so a record fits if it holds at least two elements of the
    // type that the method writes.
    return (call.channel.hAE->*get)(call.channel.id, &answer.value[0], &answer.value[1]);
};

// The answer is the leading bytes of the filter's own structure, so the two have to agree in
// layout from the start. It is zeroed first, lest a failed call answer whatever was on the stack.
int exposure_params_get(BaseCall& call, wire::Answer<sCIspAEParams>& answer) {
    sAEControlParam params = {};
    const int rc = call.channel.hAE->ControlParamGet(call.channel.id, &params);
    answer.value = load<sCIspAEParams>(&params);
    return rc;
}

// The filter writes over before under, while the echo prints under before over. The arguments of
// each follow its own order.
int exposure_stability_get(BaseCall& call, wire::Answer<sCIspAEStability>& answer) {
    sCIspAEStability& it = answer.value;
    const int rc = call.channel.hAE->StableGet(call.channel.id, &it.stable, &it.over, &it.under);
    call.Echo("  AE Stable Get [stable:%u under:%u over:%u]  %s\n", it.stable, it.under, it.over,
              verdict(rc));
    return rc;
}

// The filter writes an eAEMode and the answer is a u32, so the mode goes through a local variable
// instead of a cast pointer.
int exposure_mode_get(BaseCall& call, wire::Answer<u32>& answer) {
    eAEMode mode = {};
    const int rc = call.channel.hAE->OperationModeGet(call.channel.id, &mode);
    answer.value = mode;
    return rc;
}

// The step lives in the property AE_PROPERTY_SPARE. panorama_step_get reads the same one, so the
// two have to change together.
int panorama_step_set(BaseCall& call, const wire::Value<u32>& step) {
    return call.channel.hAE->PropertyWrite(call.channel.id, AE_PROPERTY_SPARE, step.value,
                                           PELLUM_FOR_EVER);
}

int panorama_step_get(BaseCall& call, wire::Answer<u32>& step) {
    return call.channel.hAE->PropertyRead(call.channel.id, AE_PROPERTY_SPARE, &step.value);
}

// --- by hand -------------------------------------------------------------------------------------

int manual_mode_set(BaseCall& call, const wire::Value<u8>& mode) {
    return call.channel.hAE->ManualModeSet(call.channel.id, eAEManualMode{mode.value}, true);
}

/// This one is the whole gain: the capture filter sets the other two to 1.
int analog_gain_set(BaseCall& call, const wire::Value<u16>& gain) {
    // The capture filter goes first. If it refuses the gain, automatic exposure isn't told of one
    // that the sensor doesn't have.
    const sDSCChannelInfo& chDescr = call.channel;
    const int rc = chDescr.hIC->ManualAnalogGainSet(chDescr.id, gain.value, true);
    return rc != 0 ? rc : chDescr.hAE->GainSet(chDescr.id, gain.value, true);
}

// A running stream limits the time to a frame at its lowest rate: with 30 frames per second, 50000
// us become about 33333. Before the start there is no such limit, and ~0u lets every time through.
int integration_time_set(BaseCall& call, const wire::Value<u32>& asked) {
    const sDSCChannelInfo& chDescr = call.channel;
    const u32 longest = chDescr.started ? period_us(chDescr.sensorConfig.minFrameRate) : ~0u;
    const u32 time = std::min(asked.value, longest);
    // With exposure by hand the sensor gets the time first, and a failure there ends the call.
    // With automatic exposure the sensor is left to the filter, which alone is told.
    if (!chDescr.ExposureIsAutomatic())
        if (const int rc = chDescr.hIC->ManualExposureTimeSet(chDescr.id, time, true)) return rc;
    return chDescr.hAE->IntegrationTimeSet(chDescr.id, time, true);
}

using ManualExposure = sCIspCmdChAEIntegrationGainSet;

// Multiplies three gains in which 256 stands for 1, taking 8 bits off after each product. 512, 256
// and 384 give 512, then 196608 >> 8 = 768, which is a gain of 3. The second product can exceed 32
// bits, so it is made in 64, and the result stops at 0xFFFF instead of wrapping.
u16 total_gain(const ManualExposure& it) {
    const std::uint64_t total =
        (u32{it.analogGain} * it.ispGain >> 8) * std::uint64_t{it.digitalGain};
    return u16(std::min<std::uint64_t>(total >> 8, 0xFFFF));
}

/// The time that it is to have. Nothing: it can't be had at that rate, or exposure is automatic.
std::optional<u32> manual_time(const sDSCChannelInfo& chDescr, const ManualExposure& it,
                               bool checksRate) {
    if (chDescr.ExposureIsAutomatic()) return {};
    // Without the check the time is passed on just as it was asked for, and sensorConfig isn't
    // consulted.
    if (!checksRate) return it.time;
    const sCICConfigurationGet& config = chDescr.sensorConfig;
    // Rounded to the nearest whole frame per second, so that a sensor with 29.97 can be asked for
    // 30: 7672 + 128 = 7800, and without its low byte that is 7680.
    const u32 fastest = (config.maxFrameRate + 0x80) & ~0xFF;
    // A rate of 0 asks for none in particular and skips these tests. Otherwise it has to lie
    // within the sensor's range and its frame has to hold the exposure: 40000 us don't fit into
    // the 33333 of 30 frames per second.
    if (it.frameRate != 0 && (it.frameRate < config.minFrameRate || it.frameRate > fastest ||
                              it.time > period_us(it.frameRate)))
        return {};
    // This shortens a time that came without a rate. One that came with a rate has already been
    // found to fit a frame no longer than this.
    return std::min(it.time, period_us(config.minFrameRate));
}

/// So that automatic exposure goes on from there.
int manual_exposure_tell(const sDSCChannelInfo& chDescr, u32 time, const ManualExposure& it) {
    // Automatic exposure takes a single gain, so the three are combined. Both calls are made even
    // if one fails, and either failure shows in the result.
    return chDescr.hAE->IntegrationTimeSet(chDescr.id, time, true) |
           chDescr.hAE->GainSet(chDescr.id, total_gain(it), true);
}

// Picks the filter that carries out an exposure by hand. Either way, nothing is sent if
// manual_time has no time to give.
int manual_exposure_apply(const sDSCChannelInfo& chDescr, const ManualExposure& it) {
    // The rate is checked for a stream that has started. Before that, the time is taken as it is.
    const auto time = manual_time(chDescr, it, chDescr.started);
    if (!time) return -1;
    // With the exposure filter enabled on a running stream, the whole setting goes through it.
    // Otherwise it goes straight to the capture filter, and the exposure filter is told
    // afterwards, once the capture filter has accepted it.
    if (chDescr.aeEnabled && chDescr.started)
        return chDescr.hAE->ManualExposureGainSet(chDescr.id, *time, it.analogGain, it.ispGain,
                                                  it.digitalGain, it.frameRate, it.tag, true);
    const int rc = chDescr.hIC->ManualExposureGainSet(chDescr.id, *time, it.analogGain, it.ispGain,
                                                      it.digitalGain, it.frameRate, it.tag, true);
    return rc != 0 ? rc : manual_exposure_tell(chDescr, *time, it);
}

int manual_exposure_set(BaseCall& call, const ManualExposure& it) {
    // Printed before anything is tried, so a refused exposure is in the log too, along with its
    // combined gain.
    call.controller.Print("[%s] CH = %u cfg %d, Manual AE  [EXP %d, GAIN 0x%x (AG: 0x%x, ISP: 0x%x "
                          "DG: 0x%x), FRAMERATE %f fps, tag %u]\n",
                          call.controller.NameGet(), unsigned(call.channel.id),
                          call.channel.configNum, it.time, total_gain(it), it.analogGain,
                          it.ispGain, it.digitalGain, real(it.frameRate), it.tag);
    const int rc = manual_exposure_apply(call.channel, it);
    if (rc != 0) call.Echo("  Manual AE set %s\n", verdict(rc));
    return rc;
}

// Like manual_exposure_set, but with a projector mode, and sent to the capture filter whether or
// not automatic exposure is enabled.
int manual_projector_set(BaseCall& call, const sCIspCmdChAEIntegrationGainProjectorSet& it) {
    const sDSCChannelInfo& chDescr = call.channel;
    call.Echo("  Manual AE Projector  [EXP %d, GAIN 0x%x (AG: 0x%x, ISP: 0x%x DG: 0x%x), FRAMERATE "
              "%d, tag %u]\n",
              it.time, total_gain(it), it.analogGain, it.ispGain, it.digitalGain, it.frameRate,
              it.tag);
    // The cast compiles only if both types have the same size, so a change to either of them shows
    // at once. It is a local copy because the filter takes a pointer.
    auto mode = std::bit_cast<ProjectorMode>(it.projectorMode);
    // Here the rate is checked even before the stream has started, unlike in
    // manual_exposure_apply.
    const auto time = manual_time(chDescr, it, true);
    int rc = !time ? -1
                   : chDescr.hIC->ManualExposureGainProjectorSet(chDescr.id, *time, it.analogGain,
                                                                 it.ispGain, it.digitalGain,
                                                                 it.frameRate, &mode, it.tag, true);
    // The time may be dereferenced here: without one, rc is -1 and this is skipped.
    if (rc == 0) rc = manual_exposure_tell(chDescr, *time, it);
    if (rc != 0) call.Echo("  Manual AE-Projector set %s\n", verdict(rc));
    return rc;
}

// --- the flash -----------------------------------------------------------------------------------

int preflash_runs_set(BaseCall& call, const wire::Value<sCIspAEPreflashRuns>& record) {
    // Replaces the run limits of the pre-flash and leaves the other flash parameters as they are.
    // Each minimum may equal its maximum.
    const sCIspAEPreflashRuns& runs = record.value;
    if (runs.most1 < runs.least1 || runs.most2 < runs.least2)
        return call.Refuse("a maximum is below its minimum");
    sAEMainFlashParams params = {};
    // The present parameters are read first because they are written back as a whole. If they
    // can't be read, nothing is written, or the rest would be set to zero.
    if (const int rc = call.channel.hAE->MainFlashParamsGet(call.channel.id, &params)) return rc;
    // The runs overwrite the beginning of the parameters, so the layout of sCIspAEPreflashRuns has
    // to match the first fields of sAEMainFlashParams.
    std::memcpy(&params, &runs, sizeof(runs));
    return call.channel.hAE->MainFlashParamsSet(call.channel.id, &params, true);
}

// The filter writes a bool, which then becomes 0 or 1 in the answer's byte.
int slow_sync_get(BaseCall& call, wire::Answer<u8>& answer) {
    bool on = false;
    const int rc = call.channel.hAE->SlowSyncFlashGet(call.channel.id, &on);
    answer.value = on;
    return rc;
}

/// Whether the lens is to search under the pre-flash.
bool flash_focuses(BaseCall& call, bool asked) {
    const CDSControllerBase& controller = call.controller;
    const sDSCChannelInfo& chDescr = call.channel;
    const sCIspCmdDestination dest = call.command.chHdr.dest;
    u32 byHint = 0, always = 0;
    if (chDescr.hAF == nullptr) return false;
    // The result isn't looked at: if the read fails, byHint stays 0 and the request decides as it
    // does without a hint.
    chDescr.hAF->PropertyRead(chDescr.id, AF_PROPERTY_FIRMWARE_HINT, &byHint);
    // Without the hint, a search happens if it was asked for or if single_search is set. The
    // property is read when the request alone doesn't settle it. With the hint, the request plays
    // no part.
    if (byHint == 0)
        return asked || (chDescr.hAF->PropertyRead(chDescr.id, property::single_search, &always),
                         always != 0);

    const bool together = dest.group || (controller.msSyncActive && controller.groupOneShotAF);
    // Which cameras focus along with this one: none if it acts alone, those that the command
    // names, or else its whole sync group. In a group command with an empty mask, the sync group
    // steps in.
    const u32 cameras = !together             ? 0
                        : dest.chBitMask != 0 ? dest.chBitMask
                                              : controller.SyncGroupMask(chDescr.id);
    const auto lenses = std::ranges::count_if(controller.Channels(), [&](const auto& it) {
        return has_channel(cameras, it.id) && it.afAvailable && it.started;
    });
    // The hint is told whether exactly two of those cameras have a lens that can focus and are
    // running. A camera acting alone counts none, so it gets false.
    sAFFocusNowHintPreFlashFWParams hint = {0, lenses == 2};
    // If the hint can't be had, the lens searches, just as when the hint says so.
    return chDescr.hAF->FocusNowHintPreFlashFWGet(chDescr.id, &hint) != 0 || hint.hint != 0;
}

// A flash needs both measurements from its pre-flash: exposure that the channel controls itself,
// and a white balance that exists and is enabled.
bool is_metered(const sDSCChannelInfo& chDescr) {
    return exposes_itself(chDescr) && chDescr.hAWB != nullptr && chDescr.awbEnabled;
}

// Fires a flash in three stages: it turns down what can't work, gathers the parameters, and then
// prepares the filters before DoFlash. The refusals come first, so that a refused flash has
// written nothing to the filters.
int flash_fire(BaseCall& call, const sCIspCmdChAEStrobeParamSet& it) {
    sDSCChannelInfo& chDescr = call.channel;
    const std::size_t ch = chDescr.id;
    const sCIspCmdDestination dest = it.header.dest;
    const int level = call.controller.DbgLevelGet();
    if (!chDescr.started) return call.status = 1, 0;
    // An exposure by hand needs both a time and an analog gain. In an automatic one the two may be
    // zero.
    if (it.manual != 0 && (it.time == 0 || it.analogGain == 0))
        return call.Refuse("that can't be exposed");
    // The pre-flash would burn on, and no still would come.
    if (!is_metered(chDescr)) return call.Refuse("nobody would measure its light");
    // The rear cameras share a lamp.
    if (std::ranges::any_of(call.controller.Channels(), [&](const auto& other) {
            return other.started && has_channel(pair_of(ch), other.id) && flash_is_under_way(other);
        }))
        return call.Refuse("one is under way, and keeps its own exposure and light");
    // Modes 0 to 8 are known, except 3. An unknown one doesn't stop the flash: it is logged, and 0
    // is used in its place.
    const bool known = it.galdrinMode != 3 && it.galdrinMode <= 8;
    if (!known) PELLUM_ERROR(level, "Invalid OIS bracketing mode  0x%08x\n", it.galdrinMode);
    // A command of a different size is served too, but its auxFrameType isn't read and counts as
    // 0.
    if (call.insize != sizeof(it))
        PELLUM_TRACE(level, " %d, %ld, flashAuxFrameType=0", call.insize, long{sizeof(it)});
    const sCICFlashParam flash = {.multiCamera = u8(dest.group),
                                  .autofocus = flash_focuses(call, it.autofocus != 0),
                                  .stabiliserBracketingMode = known ? it.galdrinMode : 0,
                                  .delay = it.delay,
                                  .mainFlashLevel = it.mainFlashLevel,
                                  .maxLoad = it.maxLoad,
                                  .manual = it.manual,
                                  .skipCount = it.skipCount,
                                  .auxFrameType = call.insize == sizeof(it) ? it.auxFrameType : 0};
    PELLUM_MESSAGE(level, "Flash param Skip %d delay %d multicam %d aux frame %d\n",
                   flash.skipCount, flash.delay, flash.multiCamera, flash.auxFrameType);

    // The history has to know which cameras' stills belong together. It would wait for those of a
    // camera that isn't in step.
    const bool together = dest.group && call.controller.RunsInStep(ch);
    // Does nothing and reports success for a camera that isn't in step or wasn't addressed as a
    // group, so the calls below need no condition of their own.
    const auto group_set = [&](u32 mask) {
        return together ? call.controller.hTimeMachine->PropertyWrite(
                              ch, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, mask)
                        : 0;
    };
    // The first write of all: if it fails, the other filters haven't been touched and nothing has
    // to be taken back.
    if (const int rc = group_set(dest.chBitMask)) return rc;
    const sAEFlashManualExposure manual = {it.manual, it.skipCount, it.time, it.analogGain,
                                           it.digitalGain};
    // Called for an automatic flash as well, with manual at 0, so that the filter hears of each
    // flash which kind it is.
    int rc = chDescr.hAE->ManualFlashExposureSet(ch, &manual, true);
    if (rc == 0 && chDescr.hAF != nullptr)
        chDescr.hAF->PropertyWrite(ch, property::flash_hold, 1, PELLUM_FOR_EVER);
    // A capture prepared beforehand has converged already, and that holds for one flash: the
    // exchange uses the deadline up. With a deadline of 5000, a flash at 4000 skips the
    // convergence, and the next one finds 0 and converges. If an earlier step failed, the deadline
    // is kept.
    if (rc == 0 && IspTimeCodeGet() >= std::exchange(chDescr.capturePreparedUntil, 0))
        rc = chDescr.hAE->ConvergeAndSaveAEParams(ch, false, true);
    // Written before DoFlash, so that it is in place when the stills come. A camera on its own
    // names just itself: channel 2 gives the mask 4.
    chDescr.hIC->PropertyWrite(ch, property::captured_cameras,
                               dest.group ? dest.chBitMask : 1u << ch);
    if (rc == 0) rc = chDescr.hIC->DoFlash(ch, &flash);
    // Without a flash the stills of the group won't come, so the mask is cleared again and the
    // history doesn't wait for them.
    if (rc != 0) group_set(0);
    call.Echo("(IC %d, AE %d)  Flash Param Set [AF %u, Galdrin %u camML: 0x%x] %s\n", int(ch),
              int(ch), flash.autofocus, flash.stabiliserBracketingMode, flash.maxLoad, verdict(rc));
    return rc;
}

// --- the table -----------------------------------------------------------------------------------

int lux_calibration_set(BaseCall& call, const wire::Value<sLuxCalcParams>& params) {
    return call.channel.hAE->LuxCalcParamsSet(call.channel.id, &params.value, true);
}

// For a setter of CAEBase that takes one number. The literals are joined into a single format,
// which prints that number and then the verdict.
#define AE_SET(label, method) echoed<"  " label " [%u] %s\n", passed<&CAEBase::method, true>>
// For a handler of any kind. It is variadic because template arguments contain commas, at which
// the preprocessor would otherwise split them.
#define AE_ECHO(label, ...) echoed<"  " label " [%u] %s\n", __VA_ARGS__>

// Ties each command to its handler. Where a value needs no checking or converting, the filter's
// method is named directly through passed or written. The sensor's digital gain and the digital
// gain go to the capture filter alone, whereas analog_gain_set also tells automatic exposure.
constexpr HostHandler<BaseCall> exposure_handlers[] = {
    on<CISP_CMD_CH_AE_START, exposure_enable<true>>,
    on<CISP_CMD_CH_AE_STOP, exposure_enable<false>>,
    on<CISP_CMD_CH_AE_UPDATE_SUSPEND, exposure_lock<true>>,
    on<CISP_CMD_CH_AE_UPDATE_RESUME, exposure_lock<false>>,
    on<CISP_CMD_CH_AE_MODE_SET, exposure_mode_set>,
    on<CISP_CMD_CH_AE_MODE_GET, exposure_mode_get>,
    on<CISP_CMD_CH_AE_PARAM_GET, exposure_params_get>,
    on<CISP_CMD_CH_AE_STABLE_GET, exposure_stability_get>,
    on<CISP_CMD_CH_AE_EXPOSURE_RATIO_UPDATE_SUSPEND, highlight_ratio_order<0xA01>>,
    on<CISP_CMD_CH_AE_EXPOSURE_RATIO_UPDATE_RESUME, highlight_ratio_order<0xA02>>,

    on<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET,
       AE_ECHO("AE Frame Rate Max Set", frame_rate_limit_set<true>)>,
    on<CISP_CMD_CH_AE_FRAME_RATE_MAX_GET, frame_rate_limit_get<true>>,
    on<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET,
       AE_ECHO("AE Frame Rate Min Set", frame_rate_limit_set<false>)>,
    on<CISP_CMD_CH_AE_FRAME_RATE_MIN_GET, frame_rate_limit_get<false>>,
    on<CISP_CMD_CH_AE_INTEGRATION_TIME_MAX_SET,
       AE_ECHO("AE Integration Time Max Set",
               matched_limit_set<&CAEBase::MaxIntegrationTimeSet,
                                 property::follower_longest_exposure>)>,
    on<CISP_CMD_CH_AE_INTEGRATION_TIME_MAX_GET, passed<&CAEBase::MaxIntegrationTimeGet>>,
    on<CISP_CMD_CH_AE_SENSOR_INTEGRATION_TIME_MIN_GET, sensor_time_get<false>>,
    on<CISP_CMD_CH_AE_SENSOR_INTEGRATION_TIME_MAX_GET, sensor_time_get<true>>,
    on<CISP_CMD_CH_AE_GAIN_CAP_SET, AE_ECHO("AE Gain Cap Set", gain_cap_set)>,
    on<CISP_CMD_CH_AE_GAIN_CAP_GET, passed<&CAEBase::GainCapGet>>,
    on<CISP_CMD_CH_AE_GAIN_CAP_MIN_SET, AE_SET("AE Gain Cap Min Set", GainCapMinSet)>,
    on<CISP_CMD_CH_AE_GAIN_CAP_MIN_GET, passed<&CAEBase::GainCapMinGet>>,
    on<CISP_CMD_CH_AE_GAIN_CAP_MAX_WITH_EXP_SET,
       AE_SET("AE Gain Cap Max w/ EXP Set", GainCapInIntegrationSet)>,
    on<CISP_CMD_CH_AE_GAIN_CAP_MAX_WITH_EXP_GET, passed<&CAEBase::GainCapInIntegrationGet>>,
    on<CISP_CMD_CH_AE_GAIN_CAP_OFF_SET,
       AE_SET("AE Gain Cap Off Time Set", GainCapMinOffExpTimeSet)>,
    on<CISP_CMD_CH_AE_GAIN_CAP_OFF_GET, passed<&CAEBase::GainCapMinOffExpTimeGet>>,
    on<CISP_CMD_CH_AE_INTEGRATION_TABLE_SET, exposure_table_set>,
    on<CISP_CMD_CH_AE_INTEGRATION_TABLE_GET, exposure_table_get>,

    on<CISP_CMD_CH_AE_TARGET_SET, AE_SET("AE Target Set", TargetBrightnessSet)>,
    on<CISP_CMD_CH_AE_TARGET_GET, passed<&CAEBase::TargetBrightnessGet>>,
    on<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET, exposure_bias_set>,
    on<CISP_CMD_CH_AE_BIAS_EXPOSURE_GET, passed<&CAEBase::ExposureBiasGet>>,
    on<CISP_CMD_CH_AE_SPEED_SET, AE_ECHO("AE Speed Set", exposure_speed_set)>,
    on<CISP_CMD_CH_AE_SPEED_GET, exposure_speed_get>,
    on<CISP_CMD_CH_AE_2WAYSPEED_SET,
       echoed<"  AE Two Way Speed Set: l2s [%u], s2l [%u] %s\n", exposure_speeds_set>>,
    on<CISP_CMD_CH_AE_2WAYSPEED_GET, exposure_pair_get<&CAEBase::ConvergenceSpeedGet>>,
    on<CISP_CMD_CH_AE_STABILITY_SET, AE_SET("AE Stability Set", StabilityToUnstableSet)>,
    on<CISP_CMD_CH_AE_STABILITY_GET, passed<&CAEBase::StabilityToUnstableGet>>,
    on<CISP_CMD_CH_AE_STABILITY_TO_STABLE_SET, AE_SET("AE Stability Set", StabilityToStableSet)>,
    on<CISP_CMD_CH_AE_STABILITY_TO_STABLE_GET, passed<&CAEBase::StabilityToStableGet>>,
    on<CISP_CMD_CH_AE_EVMINUS_MINMAX_SET,
       echoed<"AE EVMinus Set [%u, %u] %s\n", passed<&CAEBase::EVMinusMinMaxSet, true>>>,
    on<CISP_CMD_CH_AE_EVMINUS_MINMAX_GET, exposure_pair_get<&CAEBase::EVMinusMinMaxGet>>,
    on<CISP_CMD_CH_AE_PANO_LIMIT_SET,
       echoed<"  Pano Limits [up %d, down %d] %s\n", passed<&CAEBase::PanoAELimitSet, true>>>,
    on<CISP_CMD_CH_AE_PANO_MAX_EXP_ADJUSTMENT_SET,
       echoed<"  Max Exposure Adjustment %d %s\n", panorama_step_set>>,
    on<CISP_CMD_CH_AE_PANO_MAX_EXP_ADJUSTMENT_GET, panorama_step_get>,

    on<CISP_CMD_CH_AE_CLIP_SET, AE_SET("AE Clip Set", OutlierClipCountSet)>,
    on<CISP_CMD_CH_AE_CLIP_GET, passed<&CAEBase::OutlierClipCountGet>>,
    on<CISP_CMD_CH_AE_LUX_CALC_PARAMS_SET, lux_calibration_set>,
    on<CISP_CMD_CH_AE_STAGE_DETECT_ENABLE_SET, passed<&CAEBase::StageDetectEnableSet>>,
    on<CISP_CMD_CH_AE_STAGE_DETECT_ENABLE_GET, passed<&CAEBase::StageDetectEnableGet>>,
    on<CISP_CMD_CH_AE_FDAE_WEIGHT_MULTIPLIER_SET,
       AE_SET("Fdae Weight Multiplier Set", FdaeWeightMultiplierSet)>,

    on<CISP_CMD_CH_AE_MANUAL_MODE_SET, manual_mode_set>,
    on<CISP_CMD_CH_AE_INTEGRATION_TIME_SET,
       AE_ECHO("AE Integration Time Set", integration_time_set)>,
    on<CISP_CMD_CH_AE_AGC_PARAM_SET, AE_ECHO("AE AGC param Set", analog_gain_set)>,
    on<CISP_CMD_CH_AE_SDGC_PARAM_SET,
       AE_ECHO("AE SDGC param Set", passed<&CICBase::ManualSensorDigitalGainSet, true>)>,
    on<CISP_CMD_CH_AE_DGC_PARAM_SET,
       AE_ECHO("AE DGC param Set", passed<&CICBase::ManualDigitalGainSet, true>)>,
    on<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET, manual_exposure_set>,
    on<CISP_CMD_CH_AE_INTEGRATION_GAIN_PROJECTOR_SET, manual_projector_set>,
    on<CISP_CMD_CH_AE_MS_RATIO_SET,
       echoed<"  AE M/S ratio  [0x%x] %s\n",
              written<&CICBase::PropertyWrite, property::exposure_ratio>>>,

    on<CISP_CMD_CH_AE_PREFLASH_PARAM_SET, preflash_runs_set>,
    on<CISP_CMD_CH_AE_SLOW_SYNC_FLASH_SET, AE_SET("Slow Sync Flash Set", SlowSyncFlashSet)>,
    on<CISP_CMD_CH_AE_SLOW_SYNC_FLASH_GET, slow_sync_get>,
    on<CISP_CMD_CH_AE_STROBE_PARAM_SET, flash_fire>,
};

#undef AE_SET
#undef AE_ECHO

} // namespace

// Hands out the table above, which has static storage and so outlasts every user of the result.
HostHandlers<BaseCall> exposure_commands() { return exposure_handlers; }

} // namespace camera
