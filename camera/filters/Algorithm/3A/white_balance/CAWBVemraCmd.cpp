// What the filter does with each command. Most only reach the core. A channel also notes what a
// master's core has to know about it, once its own core has accepted that.

#include "camera/filters/Algorithm/3A/white_balance/AWBChannel.h"

namespace awb_handlers {

using Core = CAWBAFE;
using u16 = std::uint16_t;
using u32 = std::uint32_t;

/// For a setter that takes what the command points to.
template <auto setter>
constexpr auto pointed = [](Core& core, const auto* it) { return (core.*setter)(*it); };
// Accepts whatever arguments a command carries and does nothing with them, so such a command still
// has a row of its own.
constexpr auto ignore = [](Core&, const auto&...) {};

// The row offers the reply as a reference while the core wants a pointer, so this only converts
// between the two.
constexpr auto property_read = [](Core& core, u32 id, u32& value) {
    return core.PropertyRead(id, &value);
};
constexpr auto manual_cct = [](Core& core, const sCAWBManualCCT& it) {
    core.SetManualCCT(it.cct, it.tag);
};
// The range belongs to the class and not to one core, so the core passed in stays unused. Entry 0
// is the minimum and entry 1 the maximum.
constexpr auto cct_range = [](Core&, u32& minimum, u32& maximum) {
    minimum = Core::GetManualCCTRange()[0];
    maximum = Core::GetManualCCTRange()[1];
};
constexpr auto manual_gains = [](Core& core, const sCAWBManualWBGain& it) {
    using awb::capped;
    // The command's fields are wider than the core's 16 bits. A plain conversion would wrap,
    // turning 65536 into 0, so each gain goes through capped first.
    core.SetManualWBGain(capped<u16>(it.red), capped<u16>(it.green), capped<u16>(it.blue), it.tag);
};
constexpr auto manual_calibration = [](Core& core, const sCAWBManualColorCalGain& it) {
    core.SetManualColorCalGain(awb::capped<u16>(it.rg), awb::capped<u16>(it.bg));
};
constexpr auto manual_second_gain = [](Core& core, const sCAWBManual2ndGain& it) {
    // Any value other than 0 enables the gain. The order red, green, blue has to match that in
    // which second_gain reads the gains back.
    core.SetManual2ndGain(it.enable != 0, {it.red, it.green, it.blue});
};
constexpr auto second_gain = [](Core& core, u32& red, u32& green, u32& blue) {
    const awb::FixedGains gains = core.Get2ndGain();
    red = gains[0], green = gains[1], blue = gains[2];
};
constexpr auto skin_table = [](Core& core,
                               std::span<const sCIspCmdVemraChAWBSkinToWhiteLUTEntry> entries) {
    AWBSkinTable table;
    // The table is replaced as a whole or not at all: a list with one entry too few or too many is
    // refused before the core is touched. The same test keeps the copy below within the table.
    if (entries.size() != table.size()) return false;
    std::ranges::copy(entries, table.begin());
    core.SetSkinToWhiteLut(table);
    return true;
};
constexpr auto calibration_matrices = [](Core& core) {
    const auto [warm, cool] = core.GetCalibrationMatrix();
    // The core pairs a colour temperature with its matrix, whereas the reply holds both
    // temperatures first and then both matrices, warm before cool in each.
    return sAWBCalibrationMatrices{{warm.cct, cool.cct}, {warm.rawToXYZ, cool.rawToXYZ}};
};
constexpr auto flicker = [](Core& core, const sAWBFlickerResult& it) {
    return core.SetFlickerDetectionResult(it.status, it.values, it.irRatio, it.freqConf,
                                          it.waveConf);
};

// Binds a command to what carries it out: a method of the channel, a method of the core, or one of
// the adapters above where the command's arguments don't fit the core's method as they are. The
// target is a template argument, so the table of handlers can be a constant.
template <auto target>
constexpr camera::Handler row(const auto& command) {
    return CAWBVemra::Row<target>(command);
}

using Commands = CAMFBase::Commands;
namespace cmd = awb_command;
// clang-format off
constexpr camera::Handlers<cmd::opcode_count> handlers{
    row<&AWBChannel::CmdReset>(Commands::Reset),
    row<&AWBChannel::CmdUpdateSuspend>(Commands::UpdateSuspend),
    row<&AWBChannel::CmdUpdateResume>(Commands::UpdateResume),
    row<&Core::PropertyWrite>(Commands::PropertyWrite),
    row<property_read>(Commands::PropertyRead),
    row<&AWBChannel::CmdPreflashRunCntSet>(cmd::PreflashRunCntSet),
    row<&AWBChannel::CmdBracketingParamsSet>(cmd::BracketingParamsSet),
    row<flicker>(cmd::FlickerDetectionResultSet),

    // The scheme, manual control and results.
    row<&AWBChannel::CmdSchemeSet>(cmd::SchemeSet),
    row<&Core::GetScheme>(cmd::SchemeGet),
    row<manual_cct>(cmd::ManualCCTSet),
    row<cct_range>(cmd::ManualCCTRangeGet),
    row<manual_gains>(cmd::ManualWBGainSet),
    row<manual_calibration>(cmd::ManualColorCalGainSet),
    row<manual_second_gain>(cmd::Manual2ndGainSet),
    row<second_gain>(cmd::Current2ndGainGet),
    row<&Core::GetCurrentCCT>(cmd::CurrentCCTGet),
    row<&Core::GetStability>(cmd::StableGet),
    row<&Core::GetPreCCMGain>(cmd::PreCCMGainGet),
    row<&Core::GetCCM>(cmd::CCMGet),
    row<calibration_matrices>(cmd::CalibrationMatrixGet),
    row<&Core::SetRgbColorspace>(cmd::RgbColorspaceSet),
    row<&Core::GetRgbColorspace>(cmd::RgbColorspaceGet),

    // What a master has to know of its slaves.
    row<&AWBChannel::CmdMultiCamSessionSet>(cmd::MultiCamSessionSet),
    row<&AWBChannel::CmdSensorCalBiasSet>(cmd::SensorCalBiasSet),
    row<&AWBChannel::CmdSensorCalBiasChannelSet>(cmd::SensorCalBiasChannelSet),
    row<&AWBChannel::CmdMultiSensorColorCalAbsSet>(cmd::MultiSensorColorCalAbsSet),
    row<&AWBChannel::CmdSensorCalIdealChannelSet>(cmd::SensorCalIdealChannelSet),
    row<&AWBChannel::CmdSetFileVersionUpdate>(cmd::SetFileVersionUpdate),
    row<&AWBChannel::CmdCSCConfigUpdate>(cmd::CSCConfigUpdate),
    row<&AWBChannel::CmdColorHistConfigUpdate>(cmd::ColorHistConfigUpdate),
    row<&AWBChannel::CmdProjectionPointSet>(cmd::ProjectionPointSet),
    row<&AWBChannel::CmdHistogramXToCCTLutSet>(cmd::HistogramXToCCTLutSet),
    row<&AWBChannel::CmdCCM2DCoefficientSet>(cmd::CCM2DCoefficientSet),
    row<&AWBChannel::CmdCCMLuxClipSet>(cmd::CCMLuxClipSet),
    row<pointed<&Core::SetSlaveCameraColorMatchingModel>>(cmd::SlaveCameraColorMatchingModelSet),
    row<pointed<&Core::SetSlaveCameraColorConfig>>(cmd::SlaveCameraColorConfigSet),

    // Tuning.
    row<&Core::SetSensorClockFreq>(cmd::SensorClockFreqSet),
    row<&Core::SetHistogramWeight>(cmd::HistogramWeightSet),
    row<&Core::SetDaylightProjectionPoint>(cmd::DaylightProjectionPointSet),
    row<&Core::SetSnowSceneProjectionPoint>(cmd::SnowSceneProjectionPointSet),
    row<&Core::SetPostTintParam>(cmd::PostTintParamSet),
    row<&Core::SetMixLightingXLoc>(cmd::MixLightingXLocSet),
    row<&Core::SetMixLightingCCM>(cmd::MixLightingCCMSet),
    row<&Core::SetTileStatsYThreshold>(cmd::TileStatsYThresholdSet),
    row<&Core::SetRatioSpace2ndGainThreshold>(cmd::RatioSpace2ndGainThresholdSet),
    row<&Core::SetHistogramTrimFilterV>(cmd::HistogramTrimFilterVSet),
    row<&Core::SetHistogramTrimFilterH>(cmd::HistogramTrimFilterHSet),
    row<pointed<&Core::SetHistogramTrimScaleProfile>>(cmd::HistogramTrimScaleProfileSet),
    row<&Core::SetCCMDesatThreshold>(cmd::CCMDesatThresholdSet),
    row<&Core::SetPFMixThreshold>(cmd::PFMixThresholdSet),
    row<skin_table>(cmd::SkinToWhiteLutSet),
    row<&Core::SetLowLightWPBlending>(cmd::LowLightWPBlendingSet),
    row<&Core::SetCCMStrengthTuningTable>(cmd::CCMStrengthTuningTableSet),
    row<pointed<&Core::SetFlashProjectionConfig>>(cmd::FlashProjectionConfigSet),
    row<&Core::SetTemporalCoherenceFilter>(cmd::TemporalCoherenceFilterSet),
    row<&Core::SetFDAWBEnable>(cmd::FDAWBEnableSet),
    row<&Core::SetUnlockWPEnable>(cmd::UnlockWPEnableSet),
    row<&Core::SetSpatialCCMEnable>(cmd::SpatialCCMEnableSet),
    row<&Core::SetFlickerAWBEnable>(cmd::FlickerAWBEnableSet),
    row<&Core::SetCCMDesatForSkinEnable>(cmd::CCMDesatForSkinEnableSet),

    // These have no effect on this chip.
    row<ignore>(cmd::GainsUnderFlashSet),
    row<ignore>(cmd::GainBiasSet),
    row<ignore>(cmd::HRUpdateSuspend),
    row<ignore>(cmd::HRUpdateResume),
    row<ignore>(cmd::HRParamSet),
    row<ignore>(cmd::CSC2ConfigUpdate),
    row<ignore>(cmd::SlaveCameraListColorMatchingModelSet),
};
// clang-format on

} // namespace awb_handlers

int CAWBVemra::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                            void* arguments) {
    // One block of arguments serves both directions, so its size is the larger of the two. A
    // getter that sends 0 bytes and expects 8 back is taken in with 8.
    return Intake(awb_handlers::handlers[opcode], opcode, std::max(size, replyCapacity), arguments);
}

void AWBChannel::CmdReset() {
    PELLUM_MESSAGE(owner.resetLogLevel,
                   "AWB RESET: ch=%d CAWBVemra::CmdReset calling CAWBAFEx::MinimalReset", int(ch));
    // This reaches the core alone. The machine keeps its state, and sensorConfig keeps what
    // earlier commands noted, so a master can still be told about this camera after a reset.
    core.MinimalReset();
    session = noSession; // it may have ended while the camera was shut down
}

/// Also at rest, the next frame is balanced by it.
bool AWBChannel::CmdSchemeSet(eAWBScheme scheme) {
    const bool accepted = core.SetScheme(scheme);
    // Adds to the mark and never clears it: a refused scheme leaves standing the news that a flash
    // or an earlier scheme has brought.
    lastHadNews |= accepted;
    return accepted;
}

void AWBChannel::CmdMultiCamSessionSet(const MultiCamSession& sessions) {
    // One command, sent to a single channel, sets the session of all of them. The list is indexed
    // by channel number, not by the order of the records, so with channels 0, 1 and 4 it is entry
    // 4 that the third record reads.
    owner.EachRecord([&](AWBChannel& each) { each.session = sessions[each.ch]; });
}

bool AWBChannel::TellEveryCore(auto tell) const {
    bool accepted = true;
    // After the first refusal the remaining cores aren't asked, because the && stops before tell.
    // With channels 0, 1 and 4, a refusal by 0 means that 1 and 4 never see the value. The callers
    // write to sensorConfig only after a true result.
    owner.EachRecord([&](AWBChannel& each) { accepted = accepted && tell(each.core); });
    return accepted;
}

void AWBChannel::CmdSensorCalBiasSet(const sCIspColorCalRatios& bias) {
    core.SensorCalBiasSet(bias);
    // Noted without a test, as this setter's result plays no part here; the setters below that can
    // refuse note their value only once it is accepted.
    sensorConfig.bias = bias;
    PELLUM_MESSAGE(owner.DbgLevelGet(), "ch=%d gain=%d %d %d %d", int(ch), bias.lowCCTrg,
                   bias.lowCCTbg, bias.hiCCTrg, bias.hiCCTbg);
}

bool AWBChannel::CmdSensorCalBiasChannelSet(const sCIspColorCalRatios& bias) {
    // The cores are told whose bias it is by this channel's number, not their own. Nothing is
    // noted in sensorConfig: its bias stays as CmdSensorCalBiasSet left it.
    return TellEveryCore([&](CAWBAFE& each) { return each.SensorCalBiasChannelSet(ch, bias); });
}

bool AWBChannel::CmdMultiSensorColorCalAbsSet(const sCIspColorCalRatios& ratios) {
    // Only this channel's core is asked, though the call carries the channel number. A refusal
    // returns before the note, so sensorConfig never holds ratios that the core has turned down.
    if (!core.MultiSensorColorCalAbsSet(ch, ratios)) return false;
    sensorConfig.absolute = ratios;
    return true;
}

bool AWBChannel::CmdSensorCalIdealChannelSet(const sCIspColorCalRatios& ratios) {
    // Each core gets the ratios under this channel's number, and the note for a master follows
    // only when all have agreed. Noting first would leave sensorConfig ahead of the cores after a
    // refusal.
    if (!TellEveryCore([&](CAWBAFE& each) { return each.SensorCalIdealChannelSet(ch, ratios); }))
        return false;
    sensorConfig.ideal = ratios;
    PELLUM_MESSAGE(owner.DbgLevelGet(), "ch=%d idealCC=%d %d %d %d", int(ch), ratios.lowCCTrg,
                   ratios.lowCCTbg, ratios.hiCCTrg, ratios.hiCCTbg);
    return true;
}

bool AWBChannel::CmdSetFileVersionUpdate(std::uint32_t mainVersion, std::uint32_t subVersion) {
    // Both halves of the version travel in one call and are noted together, so the pair in
    // sensorConfig can't mix an old main version with a new sub version.
    if (!TellEveryCore(
            [&](CAWBAFE& each) { return each.SetFileVersionUpdate(ch, mainVersion, subVersion); }))
        return false;
    sensorConfig.setFileMainVersion = mainVersion;
    sensorConfig.setFileSubVersion = subVersion;
    PELLUM_MESSAGE(owner.DbgLevelGet(), "ch=%d setFileMainVersion=0x%x setFileSubVersion=0x%x",
                   int(ch), mainVersion, subVersion);
    return true;
}

bool AWBChannel::CmdCSCConfigUpdate(const sFEStatCSCConfig& config) {
    if (!core.UpdateCSCConfig(config)) return false;
    sSlaveCameraColorConfig& colour = sensorConfig.colorConfig;
    std::ranges::copy(config.ccm, colour.ccm);
    std::ranges::copy(config.csc, colour.csc);
    // The histogram offsets are entries 1 and 2 of the config; entry 0 isn't noted. The scales
    // that go with them arrive by another command, CmdColorHistConfigUpdate, so either command may
    // change its half of colorConfig alone.
    colour.histOffsetX = config.offset[1];
    colour.histOffsetY = config.offset[2];

    const int level = owner.DbgLevelGet();
    const std::int16_t *const m = config.ccm, *const c = config.csc;
    PELLUM_MESSAGE(level, "ch=%d CSCSoffset = %d %d", int(ch), config.offset[1], config.offset[2]);
    PELLUM_MESSAGE(level, "ch=%d CCMCoef = %d %d %d; %d %d %d; %d %d %d ", int(ch), m[0], m[1],
                   m[2], m[3], m[4], m[5], m[6], m[7], m[8]);
    PELLUM_MESSAGE(level, "ch=%d CSCCoef = %d %d %d; %d %d %d; %d %d %d", int(ch), c[0], c[1], c[2],
                   c[3], c[4], c[5], c[6], c[7], c[8]);
    return true;
}

bool AWBChannel::CmdColorHistConfigUpdate(const sFEStatColorHistConfig& config) {
    if (!core.UpdateColorHistConfig(config)) return false;
    sSlaveCameraColorConfig& colour = sensorConfig.colorConfig;
    // Each scale is a 32-bit value read from the address of entry 24 or 28, not the value of that
    // one entry, so indexing the array in place of load would give a different number.
    colour.histScaleX = camera::load<std::uint32_t>(&config.words[24]);
    colour.histScaleY = camera::load<std::uint32_t>(&config.words[28]);
    // The offsets in entries 23 and 26 are only logged. Those that a master gets were noted by
    // CmdCSCConfigUpdate.
    PELLUM_MESSAGE(owner.DbgLevelGet(), "ch=%d HistConfigOffset=%d %d HistConfigScale=%d %d",
                   int(ch), config.words[23], config.words[26], colour.histScaleX,
                   colour.histScaleY);
    return true;
}

bool AWBChannel::CmdProjectionPointSet(
    std::span<const sCIspCmdVemraChAWBProjectionPointEntry> points) {
    if (!core.SetProjectionPoint(points)) return false;
    AWBProjectionPoints& kept = sensorConfig.colorConfig.projectionPoints;
    // Copies as many points as the command brought, so there must not be more of them than the
    // table holds. The core has the first say on the list, and a refused one never gets here.
    std::ranges::copy(points, kept.begin());
    PELLUM_MESSAGE(owner.DbgLevelGet(), "ch=%d projPos[0]=%d %d projPos[29]=%d %d", int(ch),
                   kept.front().x, kept.front().y, kept.back().x, kept.back().y);
    return true;
}

bool AWBChannel::CmdHistogramXToCCTLutSet(
    std::span<const sCIspCmdVemraChAWBHistogramXToCCTLutEntry> rows) {
    if (!core.SetHistogramXToCCTLut(rows)) return false;
    AWBLocusTable& kept = sensorConfig.colorConfig.histXToCCTLut;
    // The kept table has a fixed size and no count of its own, so the last row is repeated to the
    // end. If 8 rows are followed by a command with 5, entries 5 to 7 would otherwise still hold
    // the older rows. There must be at least one row, since back() on an empty span is undefined.
    std::fill(std::ranges::copy(rows, kept.begin()).out, kept.end(), rows.back());
    PELLUM_MESSAGE(owner.DbgLevelGet(), "ch=%d x=%d %d cct=%d %d", int(ch), kept.front().x,
                   kept.back().x, kept.front().cct, kept.back().cct);
    return true;
}

void AWBChannel::CmdCCM2DCoefficientSet(const AWBMatrixCoefficients* coefficients) {
    // Here the note comes first, as the core has no refusal to wait for. The name refers to the
    // kept copy, so the core is given coefficients that live as long as the channel and not the
    // command's own memory.
    const AWBMatrixCoefficients& sets = sensorConfig.colorConfig.ccm2DCoefficient = *coefficients;
    core.SetCCM2DCoefficient(sets);
    PELLUM_MESSAGE(owner.DbgLevelGet(), "ch=%d ccmCoeff[][0]=%d %d %d %d %d %d", int(ch),
                   sets[0][0], sets[1][0], sets[2][0], sets[3][0], sets[4][0], sets[5][0]);
}

void AWBChannel::CmdCCMLuxClipSet(std::uint16_t lux) {
    core.SetCCMLuxClip(lux);
    // Like the coefficients, the limit is noted unconditionally; it becomes part of the colour
    // config that describes this camera to a master.
    sensorConfig.colorConfig.ccmLuxClip = lux;
}
