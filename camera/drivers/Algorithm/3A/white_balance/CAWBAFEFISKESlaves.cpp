// The colours of other cameras, from this one's.

#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFEFISKE.h"
#include "camera/records/metadata.h"
#include "pellum/objects/CLogger.h"

using namespace awb;

namespace {

/// A slave's table doesn't say how long it is: it ends where temperatures no longer ascend.
Locus locus_of(const AWBLocusTable& table) {
    // Finds the first entry whose successor isn't hotter. That entry still belongs to the locus,
    // hence the + 1 below: for 2300, 4000, 6500, 0 it is 6500, and three entries remain. When the
    // whole table ascends, all of it is used.
    const auto last = std::ranges::adjacent_find(table, std::ranges::greater_equal{},
                                                 &AWBLocusTable::value_type::cct);
    return {{table.begin(), last == table.end() ? last : last + 1}};
}

void log_slave(int level, const char* way, const sSlaveCameraAWBParam& slave) {
    const sSlaveCameraColors& it = slave.colors;
    const s32* const m = it.ccm;
    PELLUM_MESSAGE(level, "%s: rgLogRatio=%f bgLogRatio=%f cct=%d ", way, slave.rgLogRatio,
                   slave.bgLogRatio, it.cct);
    PELLUM_MESSAGE(level, "%s: awbGain = %d %d ccGain=%d %d combo=%d %d ", way, it.awbGain[0],
                   it.awbGain[2], it.ccGain[0], it.ccGain[1], it.combo[0], it.combo[2]);
    PELLUM_MESSAGE(level, "%s: ccm=%d %d %d; %d %d %d; %d %d %d", way, m[0], m[1], m[2], m[3], m[4],
                   m[5], m[6], m[7], m[8]);
}

} // namespace

bool CAWBAFEFISKE::SetSlaveCameraColorMatchingModel(const SlaveModel::Entry& entry) {
    // The copy is what gets checked and stored, so the count that passed the check is the count
    // that is kept, even if the caller's entry changes meanwhile.
    const SlaveModel::Entry model = entry;
    if (!Accepts(model.numSlaveCamera <= CISP_AWB_MAX_SLAVE_CAMERA_ENTRIES,
                 "pSlaveCameraColorMatchingModelSet->numSlaveCamera <= "
                 "CISP_AWB_MAX_SLAVE_CAMERA_ENTRIES"))
        return false;
    slaves.slaveCameraColorMatchingModel = model;
    return true;
}

bool CAWBAFEFISKE::SetSlaveCameraColorConfig(const sSlaveCameraColorConfig& entry) {
    // Tests the same plane that MatchSlave will build from this config, with the same
    // histScaleSel, before it can be used for a division or a logarithm there. A refused config
    // leaves the earlier one in force.
    if (!Accepts(ChromaPlane::of(entry, tuning.plane.histScaleSel).sound(),
                 "green in luma, and scales above 0"))
        return false;
    slaves.slaveCameraColorConfig = entry;
    return true;
}

// Pairs the host's table with the set file version of the other camera, which the model needs to
// find its entry. For the tele camera the other is the wide one; for the wide camera it is the
// tele.
SlaveModel CAWBAFEFISKE::ModelOfOtherChannel() const {
    return {slaves.slaveCameraColorMatchingModel, tuning.setFileVersion[OtherChannel()]};
}

void CAWBAFEFISKE::MatchSlave(const SlaveModel& model, const sSlaveCameraColorConfig& config,
                              const sCSensorCalGain& calibration, u16 lux,
                              sSlaveCameraAWBParam& result) {
    // Everything below follows from this camera's applied gains, carried over to the slave by the
    // model. The order is a chain: the gains give the white point in the slave's own plane, its x
    // gives the temperature, and the temperature picks the module's calibration.
    const FixedGains gains = model.calculateSlaveCameraWBGain(balance.wbGain);
    const Point white = ChromaPlane::of(config, tuning.plane.histScaleSel)
                            .GetBinIndices({float(gains[0]), float(gains[1]), float(gains[2])},
                                           AWB_STAT_GAINS, ChromaPlane::Logarithm::exact);
    result.rgLogRatio = white.x;
    result.bgLogRatio = white.y;
    // The slave looks at the same light, so it inherits this camera's score. `valid` is left to
    // the caller.
    result.daylightScore = photometerAWBMetadata.dayS;

    sSlaveCameraColors& colors = result.colors;
    colors.cct = locus_of(config.histXToCCTLut).GetCCTFromColorRatio(white.x);
    // The calibration lies between a warm and a cool pair, so it can't be had before the
    // temperature. awbGain holds the model's gains without it, and combo holds them with it.
    const CalibrationPair module = GetNewCSensorCalGains(colors.cct, calibration);
    colors.ccGain[0] = module.red;
    colors.ccGain[1] = module.blue;
    std::ranges::copy(gains, colors.awbGain);
    std::ranges::copy(calibrated(gains, module), colors.combo);
    // The matrix is kept as it was before the conversion below. A reused one is then converted to
    // the current colour space once, not twice.
    slaves.lastCCM = MatrixAt(white, lux, config.ccm2DCoefficient, stream.skinCCMDesatFactor)
                         .value_or(slaves.lastCCM);
    // Converts a result for this frame and leaves lastCCM unconverted.
    std::ranges::copy(RGBColorSpaceConversion(tuning.rgbColorspace, slaves.lastCCM), colors.ccm);
}

/// For the host alone, from the tables that it has given to this core.
void CAWBAFEFISKE::processSlaveCameraWB(const sAWBMetaData& own, sCIspMetaDataSharedAWB& host) {
    const SlaveModel model = ModelOfOtherChannel();
    // No measured module of the slave is at hand here, so its calibration is derived from the
    // ideal ratios of both channels and the other channel's bias. ProcessMatchSlaveAWB has the
    // slave's own measurements and uses those.
    const sCSensorCalGain slaveCameraCalGain = slave_calibration_by_ideals(
        model, tuning.sensorCalIdeal[channel], tuning.sensorCalIdeal[OtherChannel()],
        tuning.sensorCalBiasChannel[OtherChannel()]);
    sSlaveCameraAWBParam slaveCameraAWBParam = {};
    // The ambient level keeps a flash that comes or goes from choosing the strength of the slave's
    // matrix.
    MatchSlave(model, slaves.slaveCameraColorConfig, slaveCameraCalGain,
               ComputeAmbientLuxLevel(light.scene.mean), slaveCameraAWBParam);

    const sSlaveCameraColors& other = slaveCameraAWBParam.colors;
    host.otherCamera = other;
    PELLUM_MESSAGE(DbgLevelGet(),
                   "AWB: wbGain=%5d %5d s_WBGain=%5d %5d CCM=%5d %5d %5d s_CCM=%5d %5d %5d \n",
                   own.gains[0], own.gains[3], other.combo[0], other.combo[2], own.ccm[0],
                   own.ccm[4], own.ccm[8], other.ccm[0], other.ccm[4], other.ccm[8]);
    log_slave(DbgLevelGet(), "old", slaveCameraAWBParam);
}

void CAWBAFEFISKE::setSlaveCameraCSensorCalGain(SensorConfigAWBParams& slave,
                                                const SlaveModel& model) const {
    // A channel beyond the table gets empty ratios instead of a read past its end.
    const sCIspColorCalRatios ideal =
        channel < ISP_CAMERA_CHANNEL_TOT ? tuning.sensorCalIdeal[channel] : sCIspColorCalRatios{};
    // calGain is renewed before the return below, so the slave gets its calibration even when one
    // side isn't measured. What follows the return just logs how well the model's gains meet the
    // slave's.
    const sCSensorCalGain& it = slave.calGain = slave_calibration_by_module(model, ideal, slave);
    if (!is_measured(ideal) || !is_measured(slave.absolute)) return;

    const auto log = [&](const char* name, auto pair) {
        const FixedGains master = gains_of_ratios(pair(ideal)),
                         needed = gains_of_ratios(pair(slave.absolute));
        const FixedGains matched = model.calculateSlaveCameraWBGain(master);
        PELLUM_MESSAGE(DbgLevelGet(), "New %s: mGain=%6d %6d sGain=%6d %6d sGainMatch=%6d %6d",
                       name, master[0], master[2], needed[0], needed[2], matched[0], matched[2]);
    };
    log("lowCCT", warm_pair);
    log("hiCCT ", cool_pair);
    PELLUM_MESSAGE(DbgLevelGet(), "New cc    : %6d %6d %6d %6d setfile=0x%x ", it.lowCCTrg,
                   it.lowCCTbg, it.hiCCTrg, it.hiCCTbg, slave.setFileMainVersion);
}

void CAWBAFEFISKE::ProcessMatchSlaveAWB(u8 slaveChannel, SensorConfigAWBParams& slave,
                                        sSlaveCameraAWBParam& result,
                                        sCIspMetaDataSharedAWB* host) {
    // The version comes from the slave itself, not from this camera's tuning, so one table of
    // models serves whichever slave is passed in.
    const SlaveModel model(slaves.slaveCameraColorMatchingModel, slave.setFileMainVersion);
    // Must precede MatchSlave, which reads the calGain that this call renews.
    setSlaveCameraCSensorCalGain(slave, model);
    MatchSlave(model, slave.colorConfig, slave.calGain, ComputeAmbientLuxLevel(light.scene.mean),
               result);
    result.valid = 1;
    log_slave(DbgLevelGet(), "new", result);
    if (host == nullptr) return;

    // The count lies in the host's memory: it is read once.
    const u8 count = *static_cast<const volatile u8*>(&host->slaveCount);
    // When the host's list is full the slave is left out of it, but `result` is already complete
    // for the caller.
    if (count >= std::size(host->slaves)) return;
    host->slaveChannelId[count] = slaveChannel;
    host->slaves[count] = result.colors;
    // Raised after the entry is filled. It is computed from the count that was checked, not from a
    // second look at the host's memory.
    host->slaveCount = count + 1;
}

/// The tele camera's LEDs were measured with the wide one, and the model links ideal modules.
sPerModuleLEDCalibData CAWBAFEFISKE::IdealLEDs(const sPerModuleLEDCalibData& measured) const {
    // Other cameras, and a calibration that isn't valid, take the base's way.
    if (!measured.valid || channel != TELE_CAM_CH) return CAWBAFE::IdealLEDs(measured);
    const SlaveModel model = ModelOfOtherChannel();
    PELLUM_MESSAGE(
        DbgLevelGet(), "slaveCh=%d setfile=0x%x slaveId=%2d rgGCorr=%6.4f rgGCorr=%6.4f ",
        int(OtherChannel()), tuning.setFileVersion[OtherChannel()] & SlaveModel::setFileMask,
        int(model.index()), model.correction().red, model.correction().blue);
    // The wide camera's bias is taken out first, since its module made the measurement. The model
    // can then carry the ideal values over to the tele camera.
    return model.calculateSTRBkeyForTeleCamera(
        Unbiased(measured, tuning.sensorCalBiasChannel[OtherChannel()]));
}
