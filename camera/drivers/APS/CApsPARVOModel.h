#pragma once
// How a lens on a spring with gel answers to its drive: as a resonance, and by two terms that
// creep. It follows temperature and height, between two sets of what the factory measured.

#include <array>
#include <cstdint>

struct sApsCalData;

struct parvoModel_t {
    float f0 = 0, zeta = 0;
    float gainRatio = 1; ///< the present quality to the calibration's
    float creepGain1 = 0, creepPole1 = 0, creepGain2 = 0, creepPole2 = 0;
    float zPos = 0; ///< µm, for which this was worked out

    /// A module may have been calibrated with nothing, or with nonsense.
    bool IsResonance() const;
};

class CApsPARVOModel {
  public:
    /// By how much a quantity changes with each degree, and with its square.
    struct Slope {
        float square, linear;
    };
    /// For quality, first and second creep.
    using Slopes = std::array<Slope, 3>;
    struct Row {
        std::uint32_t version;
        Slopes oneSet, twoSets;
    };
    /// Null for a version that knows no creep.
    static const Row* Find(std::uint32_t version);

    explicit CApsPARVOModel(const Row& row);

    void setCalibration(const sApsCalData& data);
    void setTemperature(float celsius);
    parvoModel_t useTemperature(float height);
    const parvoModel_t& getUpdatedModelCoeff() const { return model_; }

  private:
    /// Quality and gains, in the order of the slopes, and the poles.
    struct Values {
        std::array<float, 3> scaled;
        float pole1, pole2;
    };
    struct Set {
        Values reference = {}, current = {};
        std::array<float, 3> at30 = {};
        Slopes slopes = {};
        float celsius = 0, mostRise = 0;

        void Calibrate(const Slopes& slopes, bool qualityChanges);
        void Warm(float to);
    };
    static Values values(float quality, const float (&creep)[4]);

    const Row& row_;
    parvoModel_t model_;
    Set low_, high_;
    float zA_ = 100, zB_ = 100;
    bool twoSets_ = false;
};
