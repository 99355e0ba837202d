#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"

#include "arch/saturate.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/records/focus_calibration.h"
#include "camera/records/stabiliser_calibration.h"
#include "pellum/check.h"

#include <algorithm>
#include <memory>
#include <new>

CLensCtrlDrv::CLensCtrlDrv(const char* name, CObject* parent, CAutoFocusDevice* af, COisDevice* ois,
                           CImageSensor* sensor, void*, Semaphores semas, std::uint32_t,
                           std::uint32_t timerPeriodInMs, _sLensCtrlDrvEventHandler*)
    : CObject(name, parent), pAF(af), pOis(ois), pSensor(sensor) {
    PELLUM_CHECK(ASSERT, NULL != pAF);
    PELLUM_CHECK_TEXT(ASSERT, "pOisIn == pAFIn", pOis == nullptr || pOis == pAF);
    PELLUM_CHECK(ASSERT, semas.notify != (SEMA)0);
    PELLUM_CHECK(ASSERT, semas.oisModeSwitch != (SEMA)0);
    PELLUM_CHECK(ASSERT, 1000 == timerPeriodInMs);
    pAF->ControllerHandleSet(semas.notify);
    if (pSensor == nullptr) return;

    // The stabiliser's record comes second: its chip's start writes what the first has brought.
    const std::unique_ptr<sApsCalData> aps(new (std::nothrow) sApsCalData());
    if (aps != nullptr && pSensor->ApsCalDataGet(aps.get()) == 0)
        pAF->APSCalibrationDataSet(aps.get());
    const std::unique_ptr<sOisCalData> calibration(new (std::nothrow) sOisCalData());
    if (pOis == nullptr || calibration == nullptr) return;
    pSensor->OisCalDataGet(calibration.get());
    pOis->OisCalibrationDataSet(calibration.get());
}

void CLensCtrlDrv::Start(bool) {
    pAF->Reset();
    pAF->Start();
}

void CLensCtrlDrv::TemperatureReadout() {
    if (pSensor != nullptr) temperature = pSensor->SensorTemperatureReadGet();
}

int CLensCtrlDrv::MoveToPosition(std::uint16_t position, std::uint16_t fraction, bool fine) {
    return fine ? pAF->MoveToPosition(position, fraction) : pAF->MoveToPosition(position);
}

int CLensCtrlDrv::ApsPositionSet(std::int32_t height) {
    constexpr std::int32_t farthest = 1000 << 8;
    int applied = 0;
    pAF->APSMoveToPositionOL(std::clamp(height, -farthest, farthest), &applied);
    return 0;
}

int CLensCtrlDrv::ApsPositionGet(sLCApsPosition& position) {
    int x = 0, y = 0, height = 0, resistance = 0;
    std::int16_t west = 0, east = 0;
    if (pOis != nullptr) pOis->OisGetPosition(&x, &y, true);
    // A chip without a thermometer of its own answers 0.
    const float warmth = pAF->GetLensTemperture();
    pAF->TemperatureSet(std::max(warmth != 0 ? warmth : temperature, 1.0f));
    pAF->APSDeltaGetPosition(&height, x, y, 0.0f, pOis == nullptr, false);
    pAF->ApsGetRawSensorMeasurement(&west, &east, &resistance, false);
    position = {.position = height,
                .endStopFeedback = static_cast<std::int32_t>(pAF->EndStopClampFlagGet()),
                .east = east,
                .west = west,
                .reserved = {},
                .status = 0,
                .temperature = arch::saturate<std::int32_t>(temperature * 256),
                .oisX = x,
                .oisY = y};
    return 0;
}

int CLensCtrlDrv::PWMModeset(std::int8_t ois, std::int8_t af) {
    pAF->SetPWM(ois, af);
    return 0;
}

int CLensCtrlDrv::EnableAFRingingControlSet(std::uint8_t on) {
    return pAF->EnableAFRingingControlSet(on);
}

int CLensCtrlDrv::EnableAFRingingControlGet(std::uint8_t& on) {
    return pAF->EnableAFRingingControlGet(&on);
}

sLCOISPosition CLensCtrlDrv::GetLensPosition() {
    if (pOis == nullptr) return {};
    sLCOISPosition position = {};
    pOis->Reset();
    pOis->SetOISBias(true);
    pOis->Start();
    pellum::port::sleep(5);
    pOis->OisTriggerPositionRead();
    pOis->OisGetPosition(&position.x, &position.y, false);
    pOis->OisGetLastPositionWoFudge(&position.x, &position.y);
    pOis->Reset();
    pOis->SetOISBias(false);
    return position;
}
