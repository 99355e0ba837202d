// The stabiliser: two coils move the lens sideways, two Hall sensors see it.

#include "camera/drivers/FOCUS/CAutoFocusAD584x.h"

#include "arch/saturate.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstdlib>

namespace {

// Shared by OisMoveToPosition, which has the codes fitted to it, and by the saturation test.
constexpr int drive_budget = 2046; // codes of both coils

std::int16_t whole_degrees(float temperature) { return arch::saturate<std::int16_t>(temperature); }

} // namespace

void CAutoFocusAD584x::OisCalibrationDataSet(const sOisCalData* data) {
    // Both are in 256ths of a micrometre: a margin of 35 and a farthest reach of 175.
    constexpr float usual_margin = 35 * 256, farthest = 175 * 256;
    oisData_ = *data;
    stabiliser_.Calibrate(oisData_, Bends());
    // Contact stops, with their own margin, are used only if the module knows the later fields and
    // the data is flagged as having them.
    const bool contact = row_.position.laterFields && (oisData_.flags & OIS_CAL_CONTACT_STOPS) != 0;
    const float margin =
        contact ? static_cast<float>(oisData_.videoHardStopMargin) * 256 : usual_margin;
    for (unsigned i = 0; i < OIS_STOPS; ++i) {
        stops_[i] = contact ? oisData_.contactHardStop[i] : oisData_.hardStop[i];
        const bool positive = i == OIS_STOP_PX || i == OIS_STOP_PY;
        // The margin moves each stop towards the centre. A positive stop at 200 micrometres gives
        // 165 for video. One at 230 would give 195 and is cut to 175. Negative stops mirror this.
        const float inner = static_cast<float>(stops_[i]) + (positive ? -margin : margin);
        videoStops_[i] =
            arch::saturate<int>(positive ? std::min(inner, farthest) : std::max(inner, -farthest));
    }
    StabiliserCalibrated();
    Reset();
    OisStandby();
    // Position reading takes the neutral Hall value off, so a Hall reading of zero stands at minus
    // the neutral one. Hence the negative divisor.
    const focus::Pair centre =
        stabiliser_.PlaceOfHall({static_cast<float>(oisData_.neutralHallPosition[0]) / -256,
                                 static_cast<float>(oisData_.neutralHallPosition[1]) / -256});
    neutralOis_ = {focus::limit(centre.x / 256, -500.0f, 500.0f),
                   focus::limit(centre.y / 256, -500.0f, 500.0f)};
}

void CAutoFocusAD584x::OisCalibrationDataGet(sOisCalData* data) { *data = oisData_; }

// --- where it is ---------------------------------------------------------------------------------

void CAutoFocusAD584x::OisTriggerPositionRead() {
    PELLUM_CHECK_TEXT(PRE, "notificationSema != 0", oisHandle_ != 0, return );
    // Returns before the data is in. The frame is a member, so it outlives the call while the bus
    // fills it, and methods called without readNow then use it.
    if (smbusCtrl_->ReadAsync(StreamAddress(), nullptr, 0, frame_.data(),
                              row_.registers.stream_bytes, oisHandle_, 1) != 0)
        PELLUM_ERROR(debugLevel_, "%s: the bus takes no read", NameGet());
}

void CAutoFocusAD584x::OisGetRawSensorMeasurement(short* x, short* y, bool readNow, short* west,
                                                  short* east) {
    lastOisTemperature_ = whole_degrees(temperature_);
    if (readNow) ReadFrame();
    // Three bytes hold two twelve-bit values: 0x12, 0x34 and 0x56 are 0x123 and 0x456. HallOrder
    // then assigns them to the axes.
    const Drives hall = HallOrder({TwelveBits(frame_[0] << 4 | frame_[1] >> 4),
                                   TwelveBits((frame_[1] & 0x0Fu) << 8 | frame_[2])});
    *x = hall.x;
    *y = hall.y;
    // The focus halves from the same frame are given only if both outputs are there.
    if (west != nullptr && east != nullptr) {
        const Drives halves = Halves();
        *west = halves.x;
        *east = halves.y;
    }
}

/// What the coils' own fields add is known.
focus::Pair CAutoFocusAD584x::HallWithoutDrives(Drives hall) const {
    // The coupling is in 65536ths of a count for each code. At 32768 a drive of 100 adds 50, so a
    // reading of 700 becomes 650.
    const auto without = [this](int value, int drive, unsigned axis) {
        return static_cast<float>(value) -
               static_cast<float>(oisData_.emCoupling[axis]) / 65536 * static_cast<float>(drive);
    };
    return {without(hall.x, drives_.x, 0), without(hall.y, drives_.y, 1)};
}

focus::Pair CAutoFocusAD584x::LensField() const {
    const auto field = [this](unsigned axis) {
        return lastCode_ * model_.Coupling().blend(oisData_.gld_BzH_emCoupling_n[axis],
                                                   oisData_.gld_BzH_emCoupling_p[axis], lastCode_);
    };
    return {field(0), field(1)};
}

void CAutoFocusAD584x::OISGetAFInterOffset(float* x, float* y) {
    const focus::Pair field = LensField();
    *x = field.x;
    *y = field.y;
}

void CAutoFocusAD584x::OisGetPosition(int* x, int* y, bool readNow) {
    Drives measured;
    OisGetRawSensorMeasurement(&measured.x, &measured.y, readNow, nullptr, nullptr);
    focus::Pair hall = HallWithoutDrives(measured);
    const focus::Pair lens = LensField();
    // After the stabiliser's own drives, the focus coil's field and the neutral reading come off,
    // leaving only displacement. From 650, with a field of 20 and a neutral of 2560 / 256, 620 is
    // left.
    hall.x -= lens.x + static_cast<float>(oisData_.neutralHallPosition[0]) / 256;
    hall.y -= lens.y + static_cast<float>(oisData_.neutralHallPosition[1]) / 256;
    const focus::Pair place = stabiliser_.PlaceOf(hall);
    *x = arch::saturate<int>(place.x);
    *y = arch::saturate<int>(place.y);
    // Kept for OisGetLastPositionWoFudge, which then needs neither the bus nor a new calculation.
    OisGetPositionWoFudge(*x, *y, &lastWoFudge_[0], &lastWoFudge_[1]);
}

void CAutoFocusAD584x::OisGetPositionWoFudge(int x, int y, int* outX, int* outY) {
    const focus::Pair place =
        stabiliser_.WithoutFudge({static_cast<float>(x), static_cast<float>(y)});
    *outX = arch::saturate<int>(place.x);
    *outY = arch::saturate<int>(place.y);
}

void CAutoFocusAD584x::OisGetLastPositionWoFudge(int* x, int* y) {
    PELLUM_CHECK_TEXT(PRE, "x != NULL", x != nullptr, return );
    PELLUM_CHECK_TEXT(PRE, "y != NULL", y != nullptr, return );
    *x = lastWoFudge_[0];
    *y = lastWoFudge_[1];
}

void CAutoFocusAD584x::GetNeutralOisPosition(float* x, float* y) {
    *x = neutralOis_.x;
    *y = neutralOis_.y;
}

void CAutoFocusAD584x::OisHardStopLimitsGet(int* xMax, int* xMin, int* yMax, int* yMin,
                                            bool video) {
    // The video limits are the stops less their margin, and never beyond the farthest reach.
    const auto& stops = video ? videoStops_ : stops_;
    *xMax = stops[OIS_STOP_PX];
    *xMin = stops[OIS_STOP_NX];
    *yMax = stops[OIS_STOP_PY];
    *yMin = stops[OIS_STOP_NY];
}

int CAutoFocusAD584x::OisTemperatureGet(unsigned short* temperature) {
    *temperature = static_cast<unsigned short>(whole_degrees(temperature_));
    return 0;
}

// --- where it is to be ---------------------------------------------------------------------------

void CAutoFocusAD584x::OisSetRawActuatorValue(short x, short y) {
    // Each coil is limited by itself here. The budget for both together is kept in
    // OisMoveToPosition.
    const Drives codes = {Limited(x), Limited(y)};
    if (chipRevision_ == 0)
        CLogger::Print("ERROR: deprecated hardware.  This device is not supported \n");
    else if (DriveStabiliser(codes) == 0)
        drives_ = codes;
    else
        CLogger::Print("%s: %s: Dac write failed!\n", NameGet(), __func__);
    // Runs whether or not the write succeeded. drives_ changes only on success, so it tells what
    // the coils really have.
    TrackDriveCurrents();
}

// Each call moves the tracked value by one towards eight times the code, which smooths it: from
// rest, a code of 100 takes 800 calls. At its goal it steps down by one and up again.
void CAutoFocusAD584x::TrackDriveCurrents() {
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

void CAutoFocusAD584x::OisMoveToPosition(int x, int y, int* appliedX, int* appliedY) {
    const focus::Pair codes = stabiliser_.CodesFor({static_cast<float>(x), static_cast<float>(y)},
                                                   galdrinBoost_, drive_budget);
    // The drive is applied first, because Applied works from drives_. After a failed write it
    // therefore reports the old place and not the requested one.
    OisSetRawActuatorValue(static_cast<short>(codes.x), static_cast<short>(codes.y));
    Applied(appliedX, appliedY);
}

void CAutoFocusAD584x::Applied(int* x, int* y) {
    const focus::Pair place =
        stabiliser_.PlaceOfCodes({static_cast<float>(drives_.x), static_cast<float>(drives_.y)});
    *x = lastOisDrive_[0] = arch::saturate<int>(place.x);
    *y = lastOisDrive_[1] = arch::saturate<int>(place.y);
}

void CAutoFocusAD584x::OisGetLastDriveValue(int* x, int* y) {
    PELLUM_CHECK_TEXT(PRE, "x != NULL", x != nullptr, return );
    PELLUM_CHECK_TEXT(PRE, "y != NULL", y != nullptr, return );
    *x = lastOisDrive_[0];
    *y = lastOisDrive_[1];
}

void CAutoFocusAD584x::OisGetRawActuatorValue(short* b1, short* b2) {
    PELLUM_CHECK_TEXT(PRE, "b1 != NULL", b1 != nullptr, return );
    PELLUM_CHECK_TEXT(PRE, "b2 != NULL", b2 != nullptr, return );
    *b1 = drives_.x;
    *b2 = drives_.y;
}

bool CAutoFocusAD584x::OisGetActuatorIsSaturated() {
    const int x = std::abs(drives_.x), y = std::abs(drives_.y);
    const int most = galdrinBoost_ ? fullScale : focus::StabiliserModel::usualLimit;
    // Either coil at its own limit is enough, and so is their sum: codes of 1200 and 846 use up
    // the 2046.
    return std::max(x, y) >= most || x + y >= drive_budget;
}

int CAutoFocusAD584x::OisGetMeanGaldrinCurrent() {
    constexpr float milliamperes = 0.0977f; // for a code
    // The shift takes out the factor of eight from TrackDriveCurrents. Steady codes of 400 and 200
    // give 4800 >> 3, or 600, and so 58 mA once the fraction is dropped.
    return static_cast<int>(static_cast<float>((driveCurrents_.x + driveCurrents_.y) >> 3) *
                            milliamperes);
}

void CAutoFocusAD584x::OisStandby() {
    OisSetRawActuatorValue(0, 0);
    // Cleared at once, as the tracker would otherwise need many calls to come down. This must
    // follow the zero drive, which steps it once more.
    driveCurrents_ = {};
    // The control word is cleared only when focusing is off too, so standby of the stabiliser
    // doesn't disturb the focus drive.
    if (!focusEnabled_) Send(focus::word(focus::ad584x::control, 0));
}
