#pragma once
// Develops a raw picture with the blocks' drivers alone, for the demonstration, the benchmark and
// the tests. It is the short form of what algorithm control does for each frame.

#include "camera/IspEngine/demo/EngineUser.h"
#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPCLRProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPMSProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPNOIProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPRawProcDrvFiske.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/CTuningParamService.h"

/// Develops a frame of 10 bits, black at 64, and green twice as strong as red and three times as
/// blue.
struct Recipe {
    eFEFirstPixelType firstPixel = FE_FIRST_PIXEL_R;
    sBTRect crop = {};       ///< empty: all of the picture
    bool scaleEarly = false; ///< by the full-resolution scaler, not the one at the end
    bool twoRawScalers = false;
    bool splitBands = false;
};

/// A noise model and a tuning for the first channel.
struct PlainSensor {
    PlainSensor() {
        static constexpr sSensorNoiseModel model = {{0, 1 << 16, 2 << 16, 2 << 16}};
        noise.SensorNoiseModelSet(0, 0, &model, 0, false);
        tunings.TuningParamRegister(0, &tuning);
    }
    ~PlainSensor() { tunings.TuningParamUnregister(0); }

    CNoiseModel noise{"Noise", nullptr, 4};
    CTuningParamService tunings{"Tunings", nullptr};
    CSensorTuningParam tuning{"Tuning", nullptr};
};

class Developer {
  public:
    enum Channel : unsigned int {
        rawInput = 20,
        secondRawInput = 22,
        lumaOutput = 158,
        chromaOutput = 159
    };

    /// The output is 4:2:0; `chroma` has the size of `luma`. The user needs a free request.
    Developer(EngineUser& user, const RawPicture& in, const RawPicture& luma,
              const RawPicture& chroma);
    ~Developer() { user_.Return(job); }

    /// From the drivers' defaults to a picture in full range, behind a square-root curve.
    void Program(const Recipe& recipe);
    /// Fits all filters to a frame's noise. Needs a `PlainSensor`.
    void Calculate(const sMetaData& frame);
    /// A digest of the registers and tables that a series of frames leaves, once it has been
    /// programmed.
    std::uint32_t DigestOfCalculations();
    /// For an input of 4032 x 3024 and the plain recipe. Both processors have to arrive at it.
    static constexpr std::uint32_t knownDigest = 685805079;
    void Run() { user_.Run(job); }

    CISPLogicalDMAFiske& Dma(unsigned int channel) const {
        return *job.dma->GetDma(channel, false);
    }

    const EngineUser::Job job;
    CISPRawProcDrvFiske raw{"Raw", nullptr, job.image};
    CISPMSProcDrvFiske scales{"Scales", nullptr, job.image};
    CISPNOIProcDrvFiske noise{"Noise", nullptr, job.image};
    CISPCLRProcDrvFiske colour{"Colour", nullptr, job.image};
    CISPBESProcDrvFiske scaler{"Scaler", nullptr, job.image, job.dma};

  private:
    void ProgramInput(bool twoRawScalers);
    void ProgramSizes(const Recipe& recipe);
    void ProgramColours();

    EngineUser& user_;
    const RawPicture &in_, &luma_, &chroma_;
};

/// 6 x 4 patches as that sensor sees them.
struct RawChart {
    static constexpr unsigned int columns = 6, rows = 4;
    using Light = std::array<unsigned int, 3>; ///< linear red, green and blue; 959 is white

    static constexpr Light light_of(unsigned int column, unsigned int row) {
        const unsigned int high = 900 - 220 * row, low = 60 - 12 * row, grey = 24 + 168 * column;
        if (row == rows - 1) return {grey, grey, grey};
        const unsigned int bits = column + 1;
        return {bits & 1 ? high : low, bits & 2 ? high : low, bits & 4 ? high : low};
    }
    static constexpr unsigned int raw_of(Light light, eFEFirstPixelType first, unsigned int x,
                                         unsigned int y) {
        const unsigned int channel = first ^ (x & 1) ^ (y & 1) << 1;
        return 64 + (channel == COLOR_CHANNEL_R   ? light[0] / 2
                     : channel == COLOR_CHANNEL_B ? light[2] / 3
                                                  : light[1]);
    }
    /// Red comes first. The picture's memory is still zero.
    static void draw(const RawPicture& picture);
};
