#pragma once
// The control model of one channel's stabiliser: a controller for each axis, which the module's
// calibration names, and the detector of the lens's oscillation at its stops. Integers are places
// with 8 fraction bits of a µm.

#include "camera/drivers/OIS/COisControllerLoad.h"
#include "camera/drivers/OIS/COisControllerPositionStabilization.h"
#include "camera/records/lens/control.h"

#include <array>

struct sOisCalData;

/// What the stabiliser does when its sensors fail.
struct sOisSafeModeParams {
    float decay;
    std::int16_t mode;
    std::int32_t startX, startY, endX, endY;
};

class COisModelDrv : public CObject {
  public:
    /// And above: none.
    static constexpr std::uint32_t none = 26;

    COisModelDrv(const char* name, CObject* parent);

    using CObject::Info;
    int Info() const override;

    void SetCalibrationData(const sOisCalData* cal);
    /// True: one that was fitted to the module.
    bool SelectController(std::uint32_t version);
    std::uint32_t SelectedControllerVer() const { return selectedVersion_; }
    bool QueryUseWithInnerLoop() const { return useWithInnerLoop_; }
    void QueryInnerLoopParam(sInnerLoopParams* x, sInnerLoopParams* y) const;

    void SetMode(eLCOpticalImageStabilizationMode mode);
    void ResetController();
    void Step(int targetX, int targetY, int posX, int posY, int& driveX, int& driveY);

    void LoadSafeStateParams(sOisSafeModeParams params);
    void SafeStateStep(int& posEstX, int& posEstY, int& driveX, int& driveY);

    // What is known beside the samples.
    void UpdateTemperatureModel(float celsius);
    void SetMotionDataRate(eZephMotionRate rate);
    void SetUseFFWOverride(bool on);

    /// Answers the detector's state. With a buffer it pulls in the stops where the lens swings.
    int EsDetection(int targetX, int targetY, int rawTargetX, int rawTargetY, int errX, int errY,
                    int posX, int posY, sLCDynamicEsBuffer* buffer);
    void ResetEsDetection();
    void SetOisEsdRecoveryMode(int startX, int startY, int goalX, int goalY);
    /// Each counts from zero again when it was asked for.
    void GetEsDetectionCounters(std::uint32_t* occurrences, std::uint32_t* sections);

  private:
    enum Axis : unsigned { x, y };
    using Codes = std::array<int, 2>;

    bool IsTunable() const { return selectedVersion_ >= 9 && selectedVersion_ < none; }
    float Run(Axis axis, int target, int position);
    void EsSection(const Codes& codes, sLCDynamicEsBuffer* buffer);
    void EsCountDown();

    COisControllerPositionStabilization fixed_[2];
    COisControllerLoad pTunableController_x, pTunableController_y;
    COisControllerLoad* const tunable_[2] = {&pTunableController_x, &pTunableController_y};
    std::uint32_t selectedVersion_ = 0;
    bool useWithInnerLoop_ = false;
    sInnerLoopParams innerLoopParams_[2] = {};
    sNVMUpdateParams module_[2] = {};
    sLCOisEsDetection es_;
};
