#pragma once
// The photometer sees flicker and infrared. Daylight has much infrared and doesn't flicker; a lamp
// that flickers steadily is still the same lamp, whatever comes into the picture.

#include "camera/drivers/Algorithm/3A/white_balance/estimator/histogram.h"

struct sPhotometerAWBMetadata {
    static constexpr std::size_t slots = 8;
    template <typename T>
    using Ring = std::array<T, slots>;

    struct Reading {
        float now = 0, mean = 0, deviation = 0;
    };

    struct {
        bool update = false; ///< the slot has a sample that hasn't been scored
    } input;
    awb::u8 curPtr = 0;   ///< the slot of the next sample
    awb::u8 pastSize = 0; ///< how many have been scored
    Ring<awb::u16> luxSqrt = {};
    Ring<float> freqConf = {}, irRatio = {}, waveConf = {};

    struct {
        bool update = false; ///< the scores have a past
    } output;
    // 0 to 1.
    float dayS = 0;             ///< it is daylight
    float lightS = 0;           ///< it is a lamp that flickers
    float lightChangeScore = 0; ///< it has just changed
    struct {
        Reading irRatio, freqConf, luxSqrt;
    } photometerResults;

    void Restart() {
        input.update = output.update = false;
        curPtr = pastSize = 0;
        dayS = lightS = lightChangeScore = 0;
    }
};

class CAWBAFEPhotometerAssist {
  public:
    /// Scores the sample at `curPtr`, and moves on to the next slot.
    static void updatePhotometerDetectionOutput(sPhotometerAWBMetadata& it);

    /// The weight of the histogram's past under a lamp that flickers.
    static float calcTemproalFilterForChromaHist(const sPhotometerAWBMetadata& it,
                                                 const awb::Histogram& chromaHist,
                                                 const awb::Histogram& chromaHistCur,
                                                 const awb::Mask& mask, awb::u16 prevLux,
                                                 awb::u16 lux, float wpX);
};
