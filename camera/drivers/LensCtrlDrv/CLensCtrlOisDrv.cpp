#include "camera/drivers/LensCtrlDrv/CLensCtrlOisDrv.h"

#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/records/stabiliser_calibration.h"

#include <memory>
#include <new>

void CLensCtrlOisDrv::OisInit() {
    const std::unique_ptr<sOisCalData> calibration(new (std::nothrow) sOisCalData());
    if (pOis == nullptr || calibration == nullptr) return;
    if (pSensor != nullptr) pSensor->OisCalDataGet(calibration.get());
    pOis->OisCalibrationDataSet(calibration.get());
}

sLCOISPosition CLensCtrlOisDrv::GetLensPosition() {
    if (pOis == nullptr) return {};
    sLCOISPosition position = {};
    pOis->Reset();
    pOis->SetOISBias(true);
    pOis->Start();
    pellum::port::sleep(5);
    pOis->OisTriggerPositionRead();
    pOis->OisGetPosition(&position.x, &position.y, true);
    pOis->OisGetLastPositionWoFudge(&position.x, &position.y);
    pOis->Reset();
    pOis->SetOISBias(false);
    return position;
}
