// Exposure, frame length and gains, also of the second exposure.

#include "camera/drivers/SENSOR/family/CImageSensorSifr.h"

#include <algorithm>

using namespace imx::linked;

namespace {

constexpr imx::Field sifr_skip_ratio{0x0111};

} // namespace

unsigned int CImageSensorSifr::MinEITGet(unsigned int configNum) {
    return FineIntegrationGet(configNum) +
           coarseIntLinesMinGet(configNum) * ConfigGet(configNum)->lineLength;
}

unsigned int CImageSensorSifr::SensorShutterValueQuery(unsigned int exposure) {
    // INT32_MAX leaves out the frame's limit. Lines are cut to a multiple of 4, 1003 to 1000, and
    // the minimum is applied after that.
    const unsigned int lines = LinesOf(exposure, 0, INT32_MAX) / 4 * 4;
    return FineIntegrationGet(currentConfig_) +
           std::max(lines, coarseIntLinesMinGet(currentConfig_)) * totalH_;
}

unsigned int CImageSensorSifr::FrameSizeQuery(unsigned int lines, bool roundUp) const {
    // Both ways give an even number: 5 becomes 6 or 4. The mask also keeps just bits 1 to 18, so a
    // length above 0x7FFFF loses its upper bits and isn't clamped.
    return roundUp ? (lines + 1) & ~1u : lines & 0x7FFFE;
}

unsigned int CImageSensorSifr::FrameLengthCode(unsigned int totalV) const {
    return FrameSizeQuery(totalV, false);
}

unsigned int CImageSensorSifr::CoarseLines(unsigned int totalV, unsigned int exposure,
                                           unsigned int step) const {
    // The difference has to be signed: for a frame shorter than the margin it is negative and wins
    // the minimum, where an unsigned one would be huge and give maxCoarse_.
    const int most = std::min<int>(static_cast<int>(totalV - integrationMargin_), maxCoarse_);
    // Rounding down comes last, so the result stays within the limit. With a step of 4, 1003 lines
    // become 1000. The step must not be 0.
    return LinesOf(exposure, step, most) / step * step;
}

unsigned int CImageSensorSifr::QueueExposure(unsigned int totalV, unsigned int exposure) {
    const unsigned int lines = CoarseLines(totalV, exposure, coarseStep_);
    Queue({registers_.exposure(lines)});
    return lines;
}

int CImageSensorSifr::ExposureUpdate(unsigned int exposure, unsigned int second) {
    // Each exposure is limited by half the frame, less the margin: with totalV_ at 3000, room is
    // 1500. That holds for the first even if second is 0, which leaves the second's register as it
    // was.
    const unsigned int room = totalV_ / 2;
    QueueExposure(room, exposure);
    if (second != 0) Queue({second_exposure(CoarseLines(room, second, 2))});
    return Trigger(I2C_UPDATE_EXPOSURE);
}

void CImageSensorSifr::QueueSecond(unsigned int totalV, unsigned int secondTotalV,
                                   unsigned int second) {
    if (secondTotalV == 0 || second == 0) return;
    Queue({second_exposure(CoarseLines(totalV, second, 2)),
           second_frame_length(secondTotalV & secondLengthMask_)});
}

// Called once Trigger has succeeded, so the members hold lengths that were sent. A second length
// of 0 means no change.
void CImageSensorSifr::FrameLengthsTake(unsigned int totalV, unsigned int secondTotalV) {
    totalV_ = totalV;
    if (secondTotalV == 0 || secondTotalV == secondFrameLength_) return;
    secondFrameLength_ = secondTotalV;
    UpdateSifrQuietTime(); // the sensor keeps still around the second exposure's rows
}

int CImageSensorSifr::ExposureWithTotalVUpdate(unsigned int totalV, unsigned int secondTotalV,
                                               unsigned int exposure, unsigned int second) {
    // The new totalV sets the limit, as totalV_ keeps the old length until the transfer succeeds.
    QueueExposure(totalV, exposure);
    QueueSecond(totalV, secondTotalV, second);
    Queue({registers_.frameLength(FrameLengthCode(totalV))});
    if (const int failure = Trigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH)) return failure;
    FrameLengthsTake(totalV, secondTotalV);
    return 0;
}

int CImageSensorSifr::TotalVSizeSet(unsigned int totalV, unsigned int secondTotalV) {
    Queue({registers_.frameLength(FrameLengthCode(totalV))});
    if (secondTotalV != 0) Queue({second_frame_length(secondTotalV & 0xFFFFFF)});
    if (const int failure = Trigger(I2C_UPDATE_FRAME_LENGTH)) return failure;
    FrameLengthsTake(totalV, secondTotalV);
    return 0;
}

void CImageSensorSifr::QueueAnalogGain(unsigned int code) {
    CImageSensorLinked::QueueAnalogGain(code);
    // Forgetting the code makes the next AnalogGainUpdate with a second gain queue it again, even
    // if it is the same.
    if (sifrOn_) secondGainCode_ = noGainCode; // it goes with the first
}

imx::Write CImageSensorSifr::SkipRatioWrite() const {
    return sifr_skip_ratio(sifrSkipRatio_ & 0xFF);
}

int CImageSensorSifr::AnalogGainUpdate(uBTColorEntry16 gain, uBTColorEntry16 second) {
    CheckGains();
    const unsigned int code = SensorAnalogGainQuery(gain);
    // Without a second gain the old code is taken, so the comparison below finds no change.
    const unsigned int secondCode = second != 0 ? SensorAnalogGainQuery(second) : secondGainCode_;
    if (code != analogGainCode_) Queue({registers_.analogGain(code)});
    if (secondCode != secondGainCode_) Queue({second_analog_gain(secondCode)});
    // Queued unconditionally, so Trigger has a write to send even if neither code has changed.
    Queue({SkipRatioWrite()});
    if (const int failure = Trigger(I2C_UPDATE_ANALOG_GAIN)) return failure;
    // Stored after success: when a transfer fails, the next call still sees the difference and
    // queues the codes again.
    analogGainCode_ = code;
    secondGainCode_ = secondCode;
    return 0;
}

int CImageSensorSifr::DigitalGainUpdate(uBTColorEntry16 gain, uBTColorEntry16 second) {
    Queue({registers_.digitalGain(DigitalGainCode(gain))});
    if (second != 0) Queue({second_digital_gain(DigitalGainCode(second))});
    return Trigger(I2C_UPDATE_DIGITAL_GAIN);
}

void CImageSensorSifr::SifrSkipRatioSet(unsigned int ratio) {
    if (ratio == sifrSkipRatio_) return;
    // Nothing here queues the ratio; AnalogGainUpdate does. Both members are set before the quiet
    // time is worked out.
    sifrSkipRatio_ = ratio;
    sifrOn_ = ratio != 0;
    UpdateSifrQuietTime();
}
