#pragma once
// Learns the line slave = offset + slope x master between two cameras' focus values. A Kalman
// filter refines one of the two at a time. It rejects outliers, but when several in a row agree
// with each other, the offset has jumped and is fitted to them.

#include "camera/records/tuning.h"

struct MasterSlaveAFEstimatorInputs {
    float master, slave;
    float time; ///< seconds
};

struct MasterSlaveAFEstimatorOutputs {
    enum Mode : std::uint32_t { refinesOffset = 0, refinesSlope = 1 };
    enum Status : std::uint32_t { accepted = 0, rejected = 3, refitted = 4 };

    float slope, offset, slopeVariance, offsetVariance;
    float slopeGain, offsetGain; ///< 0 for the one that wasn't refined
    Mode updateMode;
    float innovation, innovationVariance, normalizedInnovationSquared;
    float lastUpdateTime;
    Status measurementStatus;
};

class MasterSlaveAFEstimator {
  public:
    using Outputs = MasterSlaveAFEstimatorOutputs;
    enum Error : std::uint32_t { unconfigured = 0x10, masterRange = 0x20, slaveRange = 0x40 };
    enum RefitFlag : std::uint32_t { tooLong = 1, tooShort = 2, refitDisabled = 4 };

    void setDefaultConfigParams();
    /// A window's length outside 3 to 5 is limited, and doesn't switch the re-fit on.
    void setConfigParams(const MasterSlaveAFEstimatorConfigParams* params);
    /// The outputs show the initial values again, but the next update goes on from what was learnt.
    void reset();
    void update(const MasterSlaveAFEstimatorInputs* in);

    const Outputs& outputs() const { return outputs_; }
    /// Errors that have ever occurred.
    std::uint32_t errorFlags() const { return errorFlags_; }
    std::uint32_t refitFlags() const { return window_.flags; }

  private:
    static constexpr std::uint32_t minWindow = 3, maxWindow = 5;

    struct Line {
        float slope, offset, slopeVariance, offsetVariance;
    };
    /// The latest outliers.
    struct Window {
        float master[maxWindow], slave[maxWindow];
        std::uint32_t count, flags;
    };

    Line initial() const;
    Line predict(float time);
    bool inRange(const MasterSlaveAFEstimatorInputs& in);
    void accept(const Line& predicted, float master);
    Outputs::Status reject(const MasterSlaveAFEstimatorInputs& in);
    bool refit();
    void clearWindow();
    void chooseMode();
    void publish(const Line& line);

    Outputs outputs_ = {};
    std::uint32_t errorFlags_ = 0;
    MasterSlaveAFEstimatorConfigParams config_;
    bool configured_ = false, refitEnabled_ = false;
    std::uint32_t refitLength_ = minWindow;
    float refitSlope_ = 0;
    Window window_ = {};
    Line state_ = {};
    float stateTime_ = 0;     ///< of the last measurement that changed the state; 0: none yet
    float maxMasterSeen_ = 0; ///< among those accepted
};
