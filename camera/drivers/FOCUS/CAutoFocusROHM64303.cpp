/*
 * Moves a focus coil by signed codes over I2C and works out the lens's height from two sensor
 * halves. IsAttached creates the device only after the image sensor has answered and the chip has
 * given the right identity; the constructor then runs Reset, which restarts the chip, checks the
 * identity again and loads the settings. Measuring goes through frame_: ReadFrame fills it, Halves
 * takes it apart, and the tables turn each half into a height. The tables get their contents from
 * APSCalibrationDataSet, so that has to come before heights are asked for.
 */
#include "camera/drivers/FOCUS/CAutoFocusROHM64303.h"

#include "camera/drivers/FOCUS/height.h"
#include "camera/drivers/FOCUS/report.h"
#include "camera/drivers/FOCUS/rohm6430x_registers.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace {

using focus::word;
namespace rohm = focus::rohm6430x;

constexpr CAutoFocusStabilised::Chip rohm64303 = {.driver = "CAutoFocusROHM64303",
                                                  .id = 0x64303,
                                                  .hallTrims = 0,
                                                  .streamBytes = 5,
                                                  .lowestCode = -1024,
                                                  .fixedBits = 11,
                                                  .stabilises = false};
constexpr std::uint16_t rohm64303_identity = 0x0003;

} // namespace

CAutoFocusDevice* CAutoFocusROHM64303::IsAttached(CSMBusController* ioCtrl, const char* name,
                                                  CObject* parent,
                                                  const sCImageSensorInfo* sensorInfo,
                                                  unsigned long) {
    PELLUM_CHECK(ASSERT, sensorInfo != nullptr);
    // Only whether the image sensor answers matters here; what it answers is dropped.
    if (!focus::read(*ioCtrl, rohm::sensor_address, focus::no_register, 2)) {
        ioCtrl->CounterAdd(-1); // an absent chip is no error of the bus
        return nullptr;
    }
    // The control register is written, and given time, before the identity is asked for. A failed
    // write ends the probe.
    if (focus::send(*ioCtrl, rohm::address, word(rohm::control, 0x0100).awaited()) != 0)
        return nullptr;
    pellum::port::sleep(10);
    // A failed read gives an empty optional, which is unequal to the identity, so silence and a
    // wrong chip both end here.
    if (focus::read(*ioCtrl, rohm::address, rohm::identification, 2) != rohm64303_identity)
        return nullptr;
    CAutoFocusDevice* const hFocus =
        pellum::create<CAutoFocusROHM64303>("hFocus != 0", name, parent, ioCtrl);
    return hFocus;
}

CAutoFocusROHM64303::CAutoFocusROHM64303(const char* name, CObject* parent,
                                         CSMBusController* ioCtrl)
    : CAutoFocusStabilised(name, parent, ioCtrl, rohm::address, rohm64303) {
    apsEnabled_ = 1;
    // A failure is only logged and the object lives on. If the identity was wrong, initFailed_
    // stays set and DriveFocus sends nothing.
    if (CAutoFocusROHM64303::Reset() != 0)
        PELLUM_ERROR(debugLevel_, "%s: Init failed\n", NameGet());
}

int CAutoFocusROHM64303::Reset() {
    static constexpr focus::Write restart[] = {word(rohm::control, rohm::off).then_wait(20),
                                               word(rohm::control, rohm::on)};
    // Sent only once the identity is known to be right. It puts the drive register at no_current,
    // which is code 0 for DriveFocus.
    static constexpr focus::Write startUp[] = {word(rohm::control, rohm::on_softened).queued(),
                                               word(0x17, 0x0216).queued(),
                                               word(0x35, 0x0000).queued(),
                                               word(0x34, 0x0000).queued(),
                                               word(rohm::resonance, 0x027D).queued(),
                                               word(rohm::drive, rohm::no_current).queued(),
                                               word(0x14, 0x0050).queued(),
                                               word(0x15, 0x0050)};
    Send(restart);
    const auto answer = Read(rohm::identification);
    // No answer counts as revision 0, which can't equal the identity 3, so initFailed_ is set.
    // SayUnsupported is kept for a chip that did answer, but with another identity.
    chipRevision_ = answer.value_or(0);
    initFailed_ = chipRevision_ != rohm64303_identity;
    if (!initFailed_)
        Send(startUp);
    else if (answer)
        SayUnsupported();
    return Dropped();
}

int CAutoFocusROHM64303::Info() const {
    CAutoFocusStabilised::Info();
    focus::Report(Outputter()).Sensors(data_);
    return 0;
}

// --- the focus coil ------------------------------------------------------------------------------

int CAutoFocusROHM64303::DriveFocus(int code) {
    if (initFailed_) return 0; // nobody would hear it
    // Codes are signed around the point without current: code 0 writes no_current itself, and -10
    // writes ten less.
    return Send(word(rohm::drive, static_cast<unsigned>(code + rohm::no_current)));
}

// Takes ten-bit limits and doubles them for the eleven-bit coil, keeping off both ends: 0 to 1023
// becomes 1 to 2046, and 300 to 500 becomes 600 to 1000. The upper limit is clamped from low
// upwards, so the pair stays in order.
int CAutoFocusROHM64303::FocusLimitsSet(unsigned short min, unsigned short max) {
    PELLUM_CHECK(ASSERT, min <= max);
    constexpr int lowest = 1, highest = 2046;
    const int low = std::clamp(2 * min, lowest, highest);
    // The base must be named here. A plain call would reach this class's NativeFocusLimitsSet,
    // which calls back into this method without end.
    return CAutoFocusStabilised::NativeFocusLimitsSet(
        static_cast<unsigned short>(low),
        static_cast<unsigned short>(std::clamp(2 * max, low, highest)));
}

int CAutoFocusROHM64303::NativeFocusLimitsSet(unsigned short min, unsigned short max) {
    return FocusLimitsSet(min, max);
}

void CAutoFocusROHM64303::NativeFocusLimitsGet(unsigned short* min, unsigned short* max,
                                               unsigned short* units) {
    FocusLimitsGet(min, max);
    *units = dacBits;
}

void CAutoFocusROHM64303::SoftwareSlewRateControlConfigGet(
    CAutoFocusSoftwareSlewRateConfigGet* config, bool towardInfinity) {
    // Names CAutoFocusDevice directly, which passes over any override in the classes between.
    CAutoFocusDevice::SoftwareSlewRateControlConfigGet(config, towardInfinity);
}

void CAutoFocusROHM64303::APSGetLastDriveValue(int* last_z) {
    PELLUM_CHECK_TEXT(PRE, "last_z != NULL", last_z != nullptr, return );
    *last_z = 0; // nobody moves it to a height
}

// --- the lens's height ---------------------------------------------------------------------------

void CAutoFocusROHM64303::APSCalibrationDataSet(const sApsCalData* data) {
    CLogger::Print("CAutoFocusROHM64303::APSCalibrationDataSet \n ");
    data_ = *data;
    // Both tables are calibrated from the copy just stored in data_, so the copy has to be made
    // first.
    west_.Calibrate(data_.APS_West);
    east_.Calibrate(data_.APS_East);
}

CAutoFocusStabilised::Drives CAutoFocusROHM64303::Halves() const {
    // The first four bytes of the frame hold West and then East, high byte first. West travels as
    // x and East as y.
    return {TwelveBits(frame_[0] << 8 | frame_[1]), TwelveBits(frame_[2] << 8 | frame_[3])};
}

void CAutoFocusROHM64303::ApsGetRawSensorMeasurement(short* west, short* east, int* resistance,
                                                     bool readNow) {
    // Without readNow the values come from the last frame, however old it is.
    if (readNow) ReadFrame();
    const Drives halves = Halves();
    *west = halves.x;
    *east = halves.y;
    *resistance = 0; // it can't measure that
}

void CAutoFocusROHM64303::APSGetPosition(int* out, int, int, float, bool readNow) {
    if (readNow) ReadFrame();
    // Each half goes through its own table at the same temperature_, and the mean is the result:
    // heights of 100 and 140 give 120, before focus::z converts it.
    const auto [west, east] = Halves();
    *out = focus::z(
        (west_.HeightOf(west, temperature_).height + east_.HeightOf(east, temperature_).height) /
        2);
}
