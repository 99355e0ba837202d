/*
 * Drives a focus and its stabiliser by raw codes and reads them back. The constructor takes the
 * temperature and the serial number; Start switches the bias on, resets the focus and keeps its
 * rest code, to which the destructor returns before it takes the bias away. In between, the caller
 * drives, reads and turns readings into heights, which are worked out with the last driven code,
 * unless another is given, and with the temperature from the constructor.
 */
#include "camera/drivers/LensCtrlDrv/LensBench.h"

#include "camera/common/SysUtil.h"
#include "camera/common/services/CMotionService.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/records/devices/sensor.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <cmath>

RearCameraPower::RearCameraPower()
    : isSwitched_(ChipIDGet() == 9 && CPowerSupply::Instance() != nullptr) {
    if (!isSwitched_) return;
    CPowerSupply::Instance()->TurnOnDevicePower(POWER_GROUPS_REAR);
    pellum::port::sleep(20);
}

RearCameraPower::~RearCameraPower() {
    if (!isSwitched_) return;
    CPowerSupply& supply = *CPowerSupply::Instance();
    // A camera that streams keeps its power.
    for (const unsigned long ch : {0ul, 1ul})
        if (!supply.IsPowerOn(ch, POWER_RAIL_SENSOR))
            supply.TurnOffDevicePower(supply.ConvertPowerRailBitfields(ch, POWER_RAIL_SENSOR));
    pellum::port::sleep(10);
}

LensBench::LensBench(CAutoFocusDevice& focus, COisDevice* stabiliser, CImageSensor* sensor)
    : focus_(focus), stabiliser_(stabiliser) {
    // The answer is dropped; the call only moves nextMotion_ past the records that exist by now.
    WasShaken(); // before, when the device was put down
    if (sensor == nullptr) return;
    // The first reading only starts the next measurement.
    sensor->TemperatureForcedSet(true);
    sensor->SensorTemperatureReadGet();
    pellum::port::sleep(10);
    temperature_ = sensor->SensorTemperatureReadGet();
    sensor->TemperatureForcedSet(false);
    sCImageSensorInfo info = {};
    sensor->InfoGet(&info);
    // The whole array is copied, so it must not be longer than the 18 bytes of serial_.
    std::ranges::copy(info.moduleInfo.SerialNumberString, serial_);
}

LensBench::~LensBench() {
    if (!isStarted_) return;
    if (stabiliser_ != nullptr) stabiliser_->OisSetRawActuatorValue(0, 0);
    // The bias goes off only after the rest code has had 10 ms to act.
    DriveFocus(restCode_);
    pellum::port::sleep(10);
    focus_.SetAPSBias(false);
    if (stabiliser_ != nullptr) stabiliser_->SetOISBias(false);
}

void LensBench::Start() {
    isStarted_ = true;
    focus_.SetAPSBias(true);
    if (stabiliser_ != nullptr) stabiliser_->SetOISBias(true);
    focus_.Reset();
    focus_.Start();
    // Some chips' codes have a sign, and others' have no current in the middle.
    focus_.APSGetRawActuatorValue(&restCode_);
    DriveFocus(restCode_);
}

void LensBench::DriveFocus(std::int16_t code) {
    // Kept for HeightOf, which takes a reading to belong to this code; one that was read before
    // the change needs the overload with a code.
    code_ = code;
    focus_.ApsSetRawActuatorValue(code);
}

void LensBench::MoveStabiliser(sLCOISPosition place) {
    int appliedX, appliedY;
    if (stabiliser_ != nullptr)
        stabiliser_->OisMoveToPosition(place.x, place.y, &appliedX, &appliedY);
}

// --- readings ------------------------------------------------------------------------------------

LensBench::Reading LensBench::Read() {
    Reading it;
    if (stabiliser_ == nullptr) {
        // Only this one asks the chip.
        int height, resistance;
        focus_.APSDeltaGetPosition(&height, 0, 0, 0, true, false);
        focus_.ApsGetRawSensorMeasurement(&it.west, &it.east, &resistance, true);
        return it;
    }
    std::int16_t hallX, hallY;
    stabiliser_->OisGetRawSensorMeasurement(&hallX, &hallY, true, &it.west, &it.east);
    stabiliser_->OisGetPosition(&it.place.x, &it.place.y, false);
    // Set first, so that it holds the plain place if the next call leaves it alone.
    it.withoutFudge = it.place;
    stabiliser_->OisGetLastPositionWoFudge(&it.withoutFudge.x, &it.withoutFudge.y);
    return it;
}

LensBench::Reading LensBench::ReadAfterMillisecond() {
    pellum::port::sleep(1);
    return Read();
}

int LensBench::HeightOf(const Reading& reading, sLCOISPosition place) const {
    return HeightOf(reading, code_, place);
}

int LensBench::HeightOf(const Reading& reading, std::int16_t code, sLCOISPosition place) const {
    int height = 0;
    // Nothing is measured here: the reading, the temperature and the code are put into the focus,
    // which then works out the height from them. They have to be set before the position is asked
    // for, since they replace what an earlier call left there.
    focus_.SetAPSRaw(reading.west, reading.east, temperature_);
    focus_.ApsSetRawActuatorValueManual(code);
    focus_.APSDeltaGetPosition(&height, place.x, place.y, 0, false, true);
    return height;
}

int LensBench::CrossOf(const Reading& reading) const {
    return focus_.apsControl.apsSumPolarity ? reading.west - reading.east
                                            : reading.west + reading.east;
}

bool LensBench::WasShaken() {
    // Each axis counts by itself: at rest gravity gives at most about 1 g along one of them, which
    // stays below, while -1.3 g along a single axis is enough.
    constexpr float shaken = 1.2f; // g
    const CMotionService* const motion = CMotionService::instance;
    std::uint64_t oldest, latest;
    // Here nextMotion_ stays as it is, so a later call still covers the records from there on.
    if (motion == nullptr || !motion->GetReadable(oldest, latest)) return false;
    float strongest = 0;
    for (std::uint64_t i = std::max(nextMotion_, oldest); i <= latest; ++i)
        if (const sMotionDataMeta* const it = motion->GetRawMotionDataByIndex(i))
            for (const float along : {it->acceleration.x, it->acceleration.y, it->acceleration.z})
                strongest = std::max(strongest, std::abs(along));
    nextMotion_ = latest + 1;
    return strongest > shaken;
}
