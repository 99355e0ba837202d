#pragma once
// The two rear cameras: wide and tele. In step, the one that leads the 3A gives the other its
// exposure, its colours and the distance to focus on. The bodies are in pairs/rear*.cpp.

#include "camera/drivers/Algorithm/ORNAF/CORNAFWrapper.h"
#include "camera/drivers/Distortion/CDistDrv.h"
#include "camera/filters/IC/CImageCaptureFiskePair.h"

#include <memory>

class CImageCaptureFiskeDualPrime final : public CImageCaptureFiskePair {
  public:
    CImageCaptureFiskeDualPrime(const char* name, CObject* parent, int priority,
                                std::size_t channelBase, std::size_t chTot);
    ~CImageCaptureFiskeDualPrime() override { Retire(); }

    CDistDrv* DistortionDriverGet() const { return hDist.get(); }
    /// Before Run().
    void DistortionDriverSet(std::unique_ptr<CDistDrv> driver) { hDist = std::move(driver); }

    int SignalProcessor(SEMA semaphore) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;

  private:
    using Self = CImageCaptureFiskeDualPrime;
    static constexpr std::size_t CICWRAPPER_CAM_WIDE = 0, CICWRAPPER_CAM_TELE = 1;
    static constexpr unsigned LensOf(std::size_t ch) { return ch == CICWRAPPER_CAM_WIDE; }

    // --- rear.cpp ---
    static const sCFSMElem MasterFSMDefinition[], SlaveFSMDefinition[];
    bool GroupCommand(std::size_t ch, std::int32_t opcode, void* arguments) override;
    void CommandDone(std::size_t ch, std::int32_t opcode) override;
    void PreviewMasterChanged() override;
    std::size_t RolesAssign() override;
    std::size_t MeteredCam(std::size_t ch) const override { return InStep() ? ReferenceCam() : ch; }
    std::size_t ReferenceCam() const;
    bool WideLeadsStatistics() const;
    bool MasterFrameIsOpen() const;
    void LostFrameCount();
    void MasterSignal(ic::Signal signal);
    void SlaveSignal(ic::Signal signal);
    void HeldFrameEnd();

    // --- rear_exposure.cpp ---
    void SlaveStart(std::size_t reference) override;
    void ExposuresApply(std::size_t reference, bool both) override;
    void BracketApply(std::size_t reference, sAEMetaDataExt& request, bool both) override;
    void ProcessBracketingRequest(std::size_t reference, const sAEMetaDataExt& request);
    ic::MatchRules Rules(std::size_t reference, u32 flicker) const;
    /// Into the other camera's deferred update.
    void ExposureMatch(std::size_t reference, const sAEMetaData& from);
    bool WantsSecondExposure(std::size_t ch) const;

    // --- rear_focus.cpp ---
    void EstimatorDefaultsLoad();
    void EstimatorStart();
    float LensTemperature(std::size_t ch) const;
    void MasterSlaveSyncForAF(std::size_t reference);
    void FocusSample(std::size_t reference);
    void FocusHistoryAppend(std::size_t ch, sMultiStepAFUpdate entry);

    // --- rear_distortion.cpp ---
    void AllChannelsReady() override;
    void CalibrationLoad(std::size_t ch, sDistortionCalData& calibration);
    void GetDistortionInfo(std::size_t ch, sCICCmdDistortionInfo& info);
    void GetDistortionData(std::size_t ch, const sCICCmdDistortionData& places);
    void CentresUpdate();
    void CropWindowsUpdate();

    std::unique_ptr<CDistDrv> hDist;
    CORNAFWrapper hORNAFWrapper{"ORNAFDrv", nullptr};
    MasterSlaveAFEstimatorConfigParams estimatorDefaults_;
    ic::u64 estimatorStart_ = 0;
    std::array<bool, cameras> focusDone_ = {}; ///< each one's search, as of the last frame

    u32 masterFrameEnded_ = ic::none32; ///< the last whose end has been handled
    u32 sifrSkipRatio_ = 0;             ///< as it was last asked for, also by hand
};
