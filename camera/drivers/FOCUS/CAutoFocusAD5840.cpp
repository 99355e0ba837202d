/*
 * Drives a focus coil and shares its drive range with the image stabiliser. IsAttached recognises
 * the chip and creates the driver, whose constructor sets default calibration and then resets the
 * chip. A successful focus write works out how much drive is left, and OisPositionConstrained
 * later shrinks stabiliser positions to fit that budget. The softening word is kept in memory, so
 * Reset and DriveFocus must agree on it.
 */
#include "camera/drivers/FOCUS/CAutoFocusAD5840.h"

#include "arch/saturate.h"
#include "camera/drivers/FOCUS/ad584x_registers.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstdlib>

namespace {

using focus::word;
namespace regs = focus::ad584x;

// The lowest code, -1024, is the least that fits the 11 signed bits which DriveFocus sends.
constexpr CAutoFocusWithoutAps::Row ad5840 = {
    .chip = {.driver = "CAutoFocusAD5840",
             .id = 0x5840,
             .hallTrims = 0x09,
             .streamBytes = 5,
             .limitBits = 10,
             .lowestCode = -1024,
             .oldestRevision = 2,
             .stabiliser = {.records = focus::StabiliserChip::Records::oldest,
                            .usualLimit = 1023,
                            .margin = 0,
                            .farthest = 100}},
    .thermometer = 0x15,
    .countsAtZero = 1953.76f,
    .countsADegree = 7.1917f};

/// How the focus coil's steps are softened, and its code.
enum : std::uint8_t { softening = 0x0A, focus_code = 0x0D, focus_sign = 0x0F };

constexpr std::uint16_t farthest_code = 267, nearest_code = 792;

} // namespace

CAutoFocusDevice* CAutoFocusAD5840::IsAttached(CSMBusController* ioCtrl, const char* name,
                                               CObject* parent, const sCImageSensorInfo* sensorInfo,
                                               unsigned long) {
    PELLUM_CHECK(ASSERT, sensorInfo != nullptr);
    const auto answer = Ask(ioCtrl, regs::identification);
    // No answer means no chip here. Just the low byte has to match; the upper bits are ignored.
    if (!answer || (*answer & 0xFF) != 0x01) return nullptr;
    CAutoFocusDevice* const hFocus =
        pellum::create<CAutoFocusAD5840>("hFocus != 0", name, parent, ioCtrl);
    return hFocus;
}

CAutoFocusAD5840::CAutoFocusAD5840(const char* name, CObject* parent, CSMBusController* ioCtrl)
    : CAutoFocusWithoutAps(name, parent, ioCtrl, ad5840) {
    minPosition_ = window_.infinity = farthest_code;
    maxPosition_ = window_.macro = nearest_code;
    window_.Limit(farthest_code, nearest_code);
    oisPwmMode_ = 0;
    oisData_.flags = 0;
    for (unsigned axis = 0; axis < 2; ++axis) { // with 8 fraction bits
        // As fractions of 256, these are about 0.16 and 0.94.
        oisData_.hToMicrons[axis] = 41;
        oisData_.emCoupling[axis] = 241;
    }
    // Exchanges the two axes of the angles already in the data. It must come before Calibrate,
    // which works from them.
    std::swap(oisData_.radiansFromXtoH[0], oisData_.radiansFromXtoH[1]);
    stabiliser_.Calibrate(oisData_, Bends(), chip_.stabiliser);
    // A failed reset is logged, but the object still exists. The class is named because a
    // constructor cannot dispatch to an override further down.
    if (CAutoFocusAD5840::Reset() != 0) PELLUM_ERROR(debugLevel_, "%s: Init failed\n", NameGet());
}

int CAutoFocusAD5840::Reset() {
    static constexpr focus::Write restart[] = {word(focus_code, 0).then_wait(20),
                                               word(regs::control, 0x0100)};
    static constexpr focus::Write startUp[] = {
        word(regs::control, 0x0000).queued(), word(0x04, 0x0020).queued(),
        word(0x05, 0x0000).queued(),          word(0x06, 0x0000).queued(),
        word(0x07, 0x1919).queued(),          word(0x08, 0x7809).queued(),
        word(regs::control, 0x00BF).queued(), word(regs::start, 0xE003).queued(),
        word(0x04, 0x003F).queued(),          word(0x09, 0xC3CA).queued(),
        word(softening, 0x0268).queued(),     word(0x0B, 0x0000).queued(),
        word(0x0C, 0x0000).queued(),          word(focus_code, 0x0000)};
    Send(restart);
    // The start-up words are sent only if the revision can be read.
    if (ReadRevision()) {
        Send(startUp);
        // The same value that the list wrote to the softening register. DriveFocus keeps its low
        // byte.
        focusArcImage_ = 0x0268;
        readings_ = 0;
        Send(HallTrims(chip_.hallTrims).then_wait(1));
    }
    return Dropped();
}

/// A long step is softened more, but for moves of the host's.
int CAutoFocusAD5840::DriveFocus(int code) {
    // Compares with the position before this move, so currentDac_ must not be updated yet.
    const int step = std::abs(DacOf(code) - currentDac_);
    // With a low byte of 0x68, a step of 99 sends 0x268 and one of 100 sends 0x368.
    focusArcImage_ = (step < 100 ? 0x200 : 0x300) | (focusArcImage_ & 0xFF);
    Send(word(softening, focusArcImage_).queued());
    // A sample takes the sign in a register of its own, written first, and ten bits of code. For
    // -5 that is 0x00FF and 0x3FB, where other chips get 0x7FB in one word.
    if (IsSample()) Send(word(focus_sign, code < 0 ? 0x00FF : 0).queued());
    const int err = Send(word(focus_code, code & (IsSample() ? 0x3FF : 0x7FF)));
    // Changed only when the code was written, so the budget matches what the coil was last given.
    // Code 1000 leaves 183.8 * 10.24, about 1882, while codes near zero are capped at 2046.
    if (err == 0)
        driveBudget_ =
            std::min(2046, static_cast<int>((262 - 0.07820137f * std::abs(code)) * 10.24f));
    return err;
}

void CAutoFocusAD5840::OisPositionConstrained(int& x, int& y) {
    focus::Pair codes =
        stabiliser_.ToCodes() * focus::Pair{static_cast<float>(x), static_cast<float>(y)};
    bool isLimited = false;
    // Scales both axes by one share, which keeps the direction. The size is a function because an
    // earlier limit may already have shrunk the codes.
    const auto limit = [&](auto size, int most) {
        if (size() <= static_cast<float>(most)) return;
        const float share = static_cast<float>(most) / size();
        codes = {codes.x * share, codes.y * share};
        isLimited = true;
    };
    limit([&] { return std::abs(codes.x); }, fullScale);
    limit([&] { return std::abs(codes.y); }, fullScale);
    // With a budget of 800, codes of 600 and 400 add up to 1000 and shrink to 480 and 320.
    limit([&] { return std::abs(codes.x) + std::abs(codes.y); }, driveBudget_);
    // Converts back only after a change, so a position within the limits is not disturbed by
    // rounding.
    if (isLimited) {
        const focus::Pair place = stabiliser_.PlaceOfCodes(codes);
        x = arch::saturate<int>(place.x);
        y = arch::saturate<int>(place.y);
    }
    int xMax, xMin, yMax, yMin;
    OisHardStopLimitsGet(&xMax, &xMin, &yMax, &yMin, true);
    // The hard stops come last and bind whatever the scaling gave, axis by axis.
    x = focus::limit(x, xMin, xMax);
    y = focus::limit(y, yMin, yMax);
}
