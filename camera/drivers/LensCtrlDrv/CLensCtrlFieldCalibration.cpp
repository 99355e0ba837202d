// Where the focus rests against its lower stop, found again on the finished device, and how far
// gravity draws the lens.

#include "arch/saturate.h"
#include "camera/common/services/CMotionService.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/drivers/LensCtrlDrv/LensBench.h"
#include "camera/drivers/LensCtrlDrv/edge.h"
#include "camera/records/devices/sensor.h"
#include "camera/records/lens/focus_calibration.h"
#include "pellum/make.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace {

// The sweep ends 198 steps of 5 codes below the rest code, so its last reading is taken at start -
// 990.
constexpr std::int16_t sweep_step = 5;
constexpr std::size_t sweep_steps = 199;

// The signal goes to the edge search. The raw pairs are kept so that the reading at the stop can
// be taken from the sweep afterwards, without driving there again.
struct Sweep {
    std::int16_t west[sweep_steps], east[sweep_steps];
    float signal[sweep_steps];
};

} // namespace

// Drives the focus down from its rest code, has lens::edge_of look for the stop in the recorded
// signal and makes the raw pair at that index pAF's new reference. Each foundNothing is answered
// before pAF's offsets are touched; on success pAF is left with the new stop.
std::uint32_t CLensCtrlDrv::FieldEndstopCalibration(LensBench& bench, sLCApsFieldCalibration& it) {
    constexpr int settling = 50, pause = 5, no_edge = 10;
    constexpr int code_limit = 1500, height_limit = 100 << 8, cross_limit = 10'001;
    // Heights have 8 fraction bits: 5 << 8 is 5 µm, and the limit of 100 << 8 above is 100 µm.
    constexpr int least_way = 5 << 8;
    const auto sweep = pellum::try_make<Sweep>();
    if (sweep == nullptr) return foundNothing;
    // These projects' lenses stand beside a stabilised one.
    const int project = pSensor != nullptr ? pSensor->GetProjectID() : 0;
    const bool hasNeighbour = project == 14 || project == 26;
    const float scale = hasNeighbour ? -0.68392771f : -0.73277968f;
    // Where there is no stabiliser to read, this first value stays; otherwise the reading after
    // the sweep replaces it.
    sLCOISPosition place = hasNeighbour ? apsFieldCalOisPos : sLCOISPosition{};

    bench.Start();
    const std::int16_t start = bench.RestCode();
    pellum::port::sleep(settling);
    const LensBench::Reading atRest = bench.Read();
    for (std::size_t k = 0; k < sweep_steps; ++k) {
        const auto code = static_cast<std::int16_t>(start - sweep_step * static_cast<int>(k));
        bench.DriveFocus(code);
        const auto [west, east, _1, _2] = bench.Read();
        sweep->west[k] = west;
        sweep->east[k] = east;
        // Half the sum or half the difference, by the polarity, less the correction for this code.
        // With 300 and 100 that is 200 or 100 before the correction. The division is done in
        // float, so an odd sum keeps its half.
        sweep->signal[k] =
            static_cast<float>(pAF->apsControl.apsSumPolarity ? west + east : west - east) / 2 -
            pAF->ApsBzCorrection(code);
        pellum::port::sleep(pause);
    }
    // The place has to be read with the lens back at rest, hence the way back and the wait before
    // it.
    bench.DriveFocus(start);
    pellum::port::sleep(settling);
    if (pOis != nullptr) place = bench.Read().withoutFudge;

    // An answer of 10 counts as no edge. A negative one would become a huge index by the cast, and
    // the comparison with sweep_steps turns it away before it can index the arrays.
    const auto edge = static_cast<std::size_t>(lens::edge_of(sweep->signal, scale));
    if (edge == no_edge || edge >= sweep_steps) return foundNothing;
    const LensBench::Reading atStop = {sweep->west[edge], sweep->east[edge], {}, {}};
    const auto code = static_cast<std::int16_t>(start - sweep_step * static_cast<int>(edge));

    // Takes the place by reference and goes through the offsets pAF has at the time of the call.
    // The same reading therefore gives another height after each change of them, which is what the
    // three stop heights below are made of.
    const auto height = [&](const LensBench::Reading& reading, std::int16_t at) {
        return bench.HeightOf(reading, at, place);
    };
    if (std::abs(height(atRest, start) - height(atStop, code)) < least_way)
        return foundNothing; // the lens is stuck, and the edge was noise

    // By what is known of the sensors' shift: nothing, what the host has said, and the new stop.
    // That also takes the place of what a start's search had found.
    const auto take_new_stop = [&] {
        pAF->SetRecalibratedApsRawOffsetValue(atStop.west, atStop.east, bench.Temperature(), code,
                                              place.x, place.y, false);
    };
    take_new_stop();
    // Zeroed after the call above, so that the first height is taken without a shift of the stop.
    // The later calls aren't followed by this, and what they leave in the offset counts.
    pAF->apsControl.endstopOffset = 0;
    it.endStopPosUncorrected = it.endStopPosStored = height(atStop, code);
    it.endStopPosFactory = pAF->apsControl.bottomEndstop;
    // Two zeros mean that the host has given no record; endStopPosStored then stays equal to the
    // uncorrected height.
    if (const RecalibrationRecord& known = apsRecalRecord; known.west != 0 || known.east != 0) {
        pAF->SetRecalibratedApsRawOffsetValue(known.west, known.east, known.temperature,
                                              known.drive, static_cast<int>(known.oisX * 256),
                                              static_cast<int>(known.oisY * 256), true);
        it.endStopPosStored = height(atStop, code);
    }
    // Needed again, as the host's record may have replaced the new stop. The last height and
    // FitGravity below depend on it, and so does whatever uses pAF after the measurement.
    take_new_stop();
    it.endStopPosNew = height(atStop, code);

    // ApsFieldCalibrationSet takes a version of 0 for a record without a stop, so this is set only
    // once a stop is found.
    it.recordVersion = 2;
    it.apsWestRaw = atStop.west;
    it.apsEastRaw = atStop.east;
    it.endStopDac = code;
    it.sensorTempQ8 = arch::saturate<std::int16_t>(bench.Temperature() * 256);
    it.oisPosX = place.x;
    it.oisPosY = place.y;
    FitGravity(static_cast<float>(height(atRest, start)) / 256, it);
    const int cross = bench.CrossOf(atStop);
    it.apsCrossHalf = static_cast<float>(cross / 2);

    // The limits only raise flags. The record stays whole, unlike after foundNothing, where
    // Measure empties it.
    if (std::abs(atStop.west) > code_limit || std::abs(atStop.east) > code_limit)
        it.flags |= LC_CAL_SHIFT_A;
    // Subtracted in 64 bits, so that two far heights can't overflow.
    if (std::abs(std::int64_t{it.endStopPosUncorrected} - it.endStopPosFactory) > height_limit)
        it.flags |= LC_CAL_SHIFT_B;
    if (std::abs(cross) > cross_limit) it.flags |= LC_CAL_SENSORS;
    return 0;
}

/// A line through the heights at which the lens has rested, by how far the device was turned from
/// looking up.
void CLensCtrlDrv::FitGravity(float height, sLCApsFieldCalibration& it) const {
    constexpr float smallest = 1e-5f;
    const auto factory = pellum::try_make<sApsCalData>();
    if (factory != nullptr) pAF->APSCalibrationDataGet(factory.get());
    // Without the factory's data the sag counts as 0, and the fit starts from a flat line.
    const float sag = factory != nullptr ? std::abs(factory->VCMSag_um) : 0;
    const auto neutralQ8 = static_cast<float>(pAF->ApsGetNeutralPositionValue(false));
    const float neutral = neutralQ8 / 256;

    _sVector3d gravity = {};
    if (const CMotionService* const motion = CMotionService::instance)
        motion->GetGravityByTs(0, &gravity, false);
    it.gravityZQ16 = arch::saturate<std::int32_t>(gravity.z * 65536);
    // 0 when looking up, 1 when gravity.z is 0 and 2 when looking down. Without a motion service
    // gravity stays zero, and the device counts as turned by 1.
    const float turned = 1 - gravity.z;

    // Before the first run, the factory's two rests count.
    const bool isFirst = apsFieldCalRecord.fitCount <= 0;
    // The means over two rests, at 0 with the height neutral and at 2 with neutral + sag. The
    // squares of the turns average (0 + 4) / 2 = 2, the heights sag / 2 + neutral, and turn times
    // height (0 + 2 * (neutral + sag)) / 2.
    const float usualMatrix[] = {1, 1, 1, 2}, usualVector[] = {sag / 2 + neutral, sag + neutral};
    const float* const matrix = isFirst ? usualMatrix : apsFieldCalRecord.fitMatrix;
    const float* const vector = isFirst ? usualVector : apsFieldCalRecord.fitVector;
    const std::int32_t count = isFirst ? 2 : apsFieldCalRecord.fitCount;

    // A running mean, which needs no list of earlier rests: a mean of 2 over two rests, extended
    // by 1, becomes (2 * 2 + 1) / 3.
    const auto extended = [&](float mean, float value) {
        const auto weight = static_cast<float>(count);
        return (weight * mean + value) / (weight + 1);
    };
    const float newMatrix[] = {1, turned, turned, turned * turned};
    const float newVector[] = {height, turned * height};
    std::ranges::transform(std::span(matrix, 4), newMatrix, it.fitMatrix, extended);
    std::ranges::transform(std::span(vector, 2), newVector, it.fitVector, extended);
    // Limited before the addition, so that the count stays at the largest value instead of
    // overflowing.
    it.fitCount = std::min(count, std::numeric_limits<std::int32_t>::max() - 1) + 1;

    const auto [m00, m01, m10, m11] = it.fitMatrix;
    const auto [b0, b1] = it.fitVector;
    const float exact = m00 * m11 - m01 * m10;
    // Rests that all had the same turn don't define a line, and the determinant goes to 0. The
    // small divisor keeps the estimates from being divided by zero.
    const float determinant = std::abs(exact) < smallest ? smallest : exact;
    // Cramer's rule for height = neutral + slope * turned. The sag is twice the slope, since
    // looking down is a turn of 2. For neutral 100 and sag 20 the first means are 110 and 120: 2 *
    // 110 - 120 = 100, and 2 * (120 - 110) = 20.
    it.neutralEstimateQ8 = 256 * (m11 * b0 - m01 * b1) / determinant;
    it.sagEstimateQ8 = 256 * 2 * (m00 * b1 - m10 * b0) / determinant;
    it.neutralShiftQ8 = it.neutralEstimateQ8 - neutralQ8;
    it.sagShiftQ8 = it.sagEstimateQ8 - 256 * sag;
}

// An answer of 0 doesn't mean that the record was taken: one with another module's serial is
// passed over with 0 as well.
int CLensCtrlDrv::ApsFieldCalibrationSet(sLCApsFieldCalibration record) {
    Trace("ApsFieldCalibrationSet");
    if (pSensor == nullptr || record.recordVersion == 0) return missing; // 0: it found no stop
    sCImageSensorInfo info = {};
    pSensor->InfoGet(&info);
    if (std::strncmp(info.moduleInfo.SerialNumberString, record.moduleSerial,
                     sizeof(record.moduleSerial)) != 0)
        return 0; // another module's
    if (!HasAps()) return missing;
    pAF->SetRecalibratedApsRawOffsetValue(record.apsWestRaw, record.apsEastRaw,
                                          static_cast<float>(record.sensorTempQ8) / 256,
                                          record.endStopDac, record.oisPosX, record.oisPosY, false);
    // FitGravity extends the means kept here. A measurement doesn't store its own, so they count
    // in the next one after the host has handed the record back.
    apsFieldCalRecord = record;
    return 0;
}

// --- clamping ------------------------------------------------------------------------------------

int CLensCtrlDrv::APSClampingModeSet(eLCAPSClampingMode mode) {
    Trace("APSClampingModeSet");
    if (!HasAps()) return missing;
    pAF->setEndStopClampFlag(static_cast<int>(mode));
    return 0;
}

// Leaves mode as it was when the answer is missing.
int CLensCtrlDrv::APSClampingModeGet(eLCAPSClampingMode& mode) {
    Trace("APSClampingModeGet");
    if (!HasAps()) return missing;
    mode = eLCAPSClampingMode{pAF->EndStopClampFlagGet()};
    return 0;
}
