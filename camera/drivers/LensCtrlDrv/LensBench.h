#pragma once
// A lens that is being measured: out of its loops, driven and read by the millisecond, and at rest
// again when the bench goes. The lens controller's task waits meanwhile, and so do all its lenses.

#include "camera/records/lens/control.h"

class CAutoFocusDevice;
class CImageSensor;
class COisDevice;

/// On the oldest chip's boards the rear cameras have their power only as long as this lives.
class RearCameraPower {
  public:
    RearCameraPower();
    ~RearCameraPower();
    RearCameraPower(const RearCameraPower&) = delete;
    RearCameraPower& operator=(const RearCameraPower&) = delete;

  private:
    const bool isSwitched_;
};

class LensBench {
  public:
    struct Reading {
        std::int16_t west = 0, east = 0; ///< codes of the focus's sensors
        /// Where the stabiliser is; the second without the correction of a later calibration.
        sLCOISPosition place = {}, withoutFudge = {};
    };

    /// `stabiliser` and `sensor` may be null.
    LensBench(CAutoFocusDevice& focus, COisDevice* stabiliser, CImageSensor* sensor);
    ~LensBench();
    LensBench(const LensBench&) = delete;
    LensBench& operator=(const LensBench&) = delete;

    float Temperature() const { return temperature_; }
    const char (&Serial() const)[18] { return serial_; }

    void Start();
    /// The focus's code as a reset leaves it: without a current.
    std::int16_t RestCode() const { return restCode_; }
    void DriveFocus(std::int16_t code);
    void MoveStabiliser(sLCOISPosition place);

    Reading Read();
    Reading ReadAfterMillisecond();
    /// What the focus's height is by a reading, with the stabiliser at `place`.
    int HeightOf(const Reading& reading, sLCOISPosition place) const;
    int HeightOf(const Reading& reading) const { return HeightOf(reading, reading.withoutFudge); }
    /// The same for a code that it had at another time.
    int HeightOf(const Reading& reading, std::int16_t code, sLCOISPosition place) const;
    /// The two sensors together say nothing of the height, only whether they are sound.
    int CrossOf(const Reading& reading) const;

    /// Whether the device has been shaken since the last time.
    bool WasShaken();

  private:
    CAutoFocusDevice& focus_;
    COisDevice* const stabiliser_;
    std::uint64_t nextMotion_ = 0; ///< the first record of it that wasn't looked at
    float temperature_ = 0;
    char serial_[18] = {};
    std::int16_t restCode_ = 0, code_ = 0;
    bool isStarted_ = false;
};
