// The stabiliser: two coils move the lens sideways, two Hall sensors see it.

#include "camera/drivers/FOCUS/CAutoFocusStabilised.h"

#include "arch/saturate.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstdlib>

namespace {

std::int16_t whole_degrees(float temperature) { return arch::saturate<std::int16_t>(temperature); }

} // namespace

void CAutoFocusStabilised::OisCalibrationDataSet(const sOisCalData* data) {
    oisData_ = *data;
    stabiliser_.Calibrate(oisData_, Bends(), chip_.stabiliser);
    const focus::StabiliserChip& it = chip_.stabiliser;
    const bool contact = it.hasContactStops && (oisData_.flags & OIS_CAL_CONTACT_STOPS) != 0;
    const float margin = contact ? static_cast<float>(oisData_.videoHardStopMargin) : it.margin;
    for (unsigned i = 0; i < OIS_STOPS; ++i) {
        stops_[i] = contact ? oisData_.contactHardStop[i] : oisData_.hardStop[i];
        const bool positive = i == OIS_STOP_PX || i == OIS_STOP_PY;
        const float inner = static_cast<float>(stops_[i]) / 256 + (positive ? -margin : margin);
        videoStops_[i] = arch::saturate<int>(
            256 * (positive ? std::min(inner, it.farthest) : std::max(inner, -it.farthest)));
    }
    StabiliserCalibrated();
    Reset();
    OisStandby();
    const focus::Pair centre = stabiliser_.PlaceOfZero();
    neutralOis_ = {focus::limit(centre.x / 256, -500.0f, 500.0f),
                   focus::limit(centre.y / 256, -500.0f, 500.0f)};
}

void CAutoFocusStabilised::OisCalibrationDataGet(sOisCalData* data) { *data = oisData_; }

// --- where it is ---------------------------------------------------------------------------------

void CAutoFocusStabilised::OisTriggerPositionRead() {
    PELLUM_CHECK_TEXT(PRE, "notificationSema != 0", oisHandle_ != 0, return );
    if (smbusCtrl_->ReadAsync(StreamAddress(), nullptr, 0, frame_.data(), NextFrame(), oisHandle_,
                              1) != 0)
        PELLUM_ERROR(debugLevel_, "%s: the bus takes no read", NameGet());
}

void CAutoFocusStabilised::ReadFrame() {
    std::array<unsigned char, sizeof(frame_)> fresh = frame_;
    if (smbusCtrl_->Read(StreamAddress(), nullptr, 0, fresh.data(), chip_.streamBytes,
                         CIOController::defaultTimeout) == 0)
        frame_ = fresh;
    else
        PELLUM_ERROR(debugLevel_, "%s: the sensors don't answer", NameGet());
}

CAutoFocusStabilised::Drives CAutoFocusStabilised::Halves() const {
    return {TwelveBits(frame_[3] << 4 | frame_[4] >> 4),
            TwelveBits((frame_[4] & 0x0Fu) << 8 | frame_[5])};
}

void CAutoFocusStabilised::OisGetRawSensorMeasurement(short* x, short* y, bool readNow, short* west,
                                                      short* east) {
    lastOisTemperature_ = whole_degrees(temperature_);
    if (readNow) ReadFrame();
    const Drives hall = HallOrder({TwelveBits(frame_[0] << 4 | frame_[1] >> 4),
                                   TwelveBits((frame_[1] & 0x0Fu) << 8 | frame_[2])});
    *x = hall.x;
    *y = hall.y;
    if (west != nullptr && east != nullptr) {
        const Drives halves = Halves();
        *west = halves.x;
        *east = halves.y;
    }
}

focus::Pair CAutoFocusStabilised::HallWithoutDrives(Drives hall) const {
    const focus::Pair field =
        stabiliser_.FieldOf({static_cast<float>(drives_.x), static_cast<float>(drives_.y)});
    return {hall.x - field.x, hall.y - field.y};
}

void CAutoFocusStabilised::OisGetPosition(int* x, int* y, bool readNow) {
    Drives measured;
    OisGetRawSensorMeasurement(&measured.x, &measured.y, readNow, nullptr, nullptr);
    focus::Pair hall = HallWithoutDrives(measured);
    lensField_ = LensField();
    hall.x -= lensField_.x + stabiliser_.Centre().x;
    hall.y -= lensField_.y + stabiliser_.Centre().y;
    const focus::Pair place = stabiliser_.PlaceOf(hall);
    *x = arch::saturate<int>(place.x);
    *y = arch::saturate<int>(place.y);
    OisGetPositionWoFudge(*x, *y, &lastWoFudge_[0], &lastWoFudge_[1]);
}

void CAutoFocusStabilised::OisGetPositionWoFudge(int x, int y, int* outX, int* outY) {
    const focus::Pair place =
        stabiliser_.WithoutFudge({static_cast<float>(x), static_cast<float>(y)});
    *outX = arch::saturate<int>(place.x);
    *outY = arch::saturate<int>(place.y);
}

void CAutoFocusStabilised::OisGetLastPositionWoFudge(int* x, int* y) {
    PELLUM_CHECK_TEXT(PRE, "x != NULL", x != nullptr, return );
    PELLUM_CHECK_TEXT(PRE, "y != NULL", y != nullptr, return );
    *x = lastWoFudge_[0];
    *y = lastWoFudge_[1];
}

void CAutoFocusStabilised::GetNeutralOisPosition(float* x, float* y) {
    *x = neutralOis_.x;
    *y = neutralOis_.y;
}

void CAutoFocusStabilised::OisHardStopLimitsGet(int* xMax, int* xMin, int* yMax, int* yMin,
                                                bool video) {
    const auto& stops = video ? videoStops_ : stops_;
    *xMax = stops[OIS_STOP_PX];
    *xMin = stops[OIS_STOP_NX];
    *yMax = stops[OIS_STOP_PY];
    *yMin = stops[OIS_STOP_NY];
}

int CAutoFocusStabilised::OisTemperatureGet(unsigned short* temperature) {
    *temperature = static_cast<unsigned short>(whole_degrees(temperature_));
    return 0;
}

// --- where it is to be ---------------------------------------------------------------------------

void CAutoFocusStabilised::OisSetRawActuatorValue(short x, short y) {
    const Drives codes = {Limited(x), Limited(y)};
    if (IsSample())
        CLogger::Print("ERROR: deprecated hardware.  This device is not supported \n");
    else if (DriveStabiliser(codes) == 0)
        drives_ = codes;
    else
        CLogger::Print("%s: %s: Dac write failed!\n", NameGet(), __func__);
    TrackDriveCurrents();
}

void CAutoFocusStabilised::TrackDriveCurrents() {
    const auto follow = [](std::int16_t& tracked, int code) {
        const int current = 8 * std::abs(code);
        if (tracked < current)
            ++tracked;
        else if (tracked > 0)
            --tracked;
    };
    follow(driveCurrents_.x, drives_.x);
    follow(driveCurrents_.y, drives_.y);
}

void CAutoFocusStabilised::OisMoveToPosition(int x, int y, int* appliedX, int* appliedY) {
    const focus::Pair codes = stabiliser_.CodesFor({static_cast<float>(x), static_cast<float>(y)},
                                                   galdrinBoost_, driveBudget_);
    OisSetRawActuatorValue(static_cast<short>(codes.x), static_cast<short>(codes.y));
    Applied(appliedX, appliedY);
}

void CAutoFocusStabilised::Applied(int* x, int* y) {
    const focus::Pair place =
        stabiliser_.PlaceOfCodes({static_cast<float>(drives_.x), static_cast<float>(drives_.y)});
    *x = lastOisDrive_[0] = arch::saturate<int>(place.x);
    *y = lastOisDrive_[1] = arch::saturate<int>(place.y);
}

void CAutoFocusStabilised::OisGetLastDriveValue(int* x, int* y) {
    PELLUM_CHECK_TEXT(PRE, "x != NULL", x != nullptr, return );
    PELLUM_CHECK_TEXT(PRE, "y != NULL", y != nullptr, return );
    *x = lastOisDrive_[0];
    *y = lastOisDrive_[1];
}

void CAutoFocusStabilised::OisGetRawActuatorValue(short* b1, short* b2) {
    PELLUM_CHECK_TEXT(PRE, "b1 != NULL", b1 != nullptr, return );
    PELLUM_CHECK_TEXT(PRE, "b2 != NULL", b2 != nullptr, return );
    *b1 = drives_.x;
    *b2 = drives_.y;
}

bool CAutoFocusStabilised::OisGetActuatorIsSaturated() {
    const int x = std::abs(drives_.x), y = std::abs(drives_.y);
    const int most = galdrinBoost_ ? fullScale : chip_.stabiliser.usualLimit;
    return std::max(x, y) >= most || x + y >= driveBudget_;
}

int CAutoFocusStabilised::OisGetMeanGaldrinCurrent() {
    constexpr float milliamperes = 0.0977f; // for a code
    return static_cast<int>(static_cast<float>((driveCurrents_.x + driveCurrents_.y) >> 3) *
                            milliamperes);
}

/// The chip stays on: it may hold its lens where the host has fixed it, and the next still needs
/// it.
void CAutoFocusStabilised::OisStandby() {
    OisSetRawActuatorValue(0, 0);
    driveCurrents_ = {};
}
