#pragma once
// For each channel: where its lens has been, along the axis (Z) and across it (XY), and the
// calibration that fits its module. Any task may call. Results are 0, or -1 with the outputs as
// they were.

#include "camera/common/PooledMutex.h"
#include "camera/common/services/CServiceFifo.h"
#include "camera/common/services/Singleton.h"
#include "camera/records/channels.h"
#include "camera/records/lens/actuator.h"
#include "camera/records/lens/place.h"
#include "pellum/objects/CObject.h"

inline constexpr std::size_t MAXSETFILENBRFORLENSCHARACTER = 10;

class CLensService final : public CObject, public Singleton<CLensService> {
  public:
    /// GetAvgZPos's answer for a window that covers no time.
    static constexpr int emptyWindow = -8;

    /// See CServiceFifo; 0 stands for 1024 and 20.
    CLensService(const char* name, CObject* parent, std::uint32_t maxData, std::uint32_t limitData);
    int Info() const override;

    // --- calibration ---
    /// Looks for the module's calibration among the board's own, or else among the host's.
    void SetSensorModuleInfo(std::size_t ch, std::uint32_t sensorId, std::uint32_t lensId,
                             std::uint32_t actuatorId, std::uint32_t integratorId);
    /// Fails when the set would have to be kept, and the list is full.
    int SetLensCalibrationInfo(std::size_t ch, const sCIspCmdChSensorLensCalibrationDataSet* cmd);
    int GetLensCalibrationInfo(std::size_t ch, sCIspCmdChSensorLensCalibrationDataGet* cmd) const;
    /// A default for a channel that has none; null for one that doesn't exist.
    const sLensCharacterizationData* GetLenCharacterizationData(std::size_t ch) const;
    int GetLenPosition(float* position, std::size_t ch, std::uint32_t code, float gravity) const;

    // --- histories: a record that isn't later than the newest is dropped. `predict` allows a time
    // after the newest record, and tells whether it was one. ---
    /// Forgets all of them.
    void Reset();
    int AddLenZPos(const _sLenPositionZ* node, std::size_t channel);
    int GetLenZByIndex(std::uint64_t index, _sLenPositionZ* node, std::size_t channel) const;
    int GetLenZIndexByTs(std::uint64_t ts, std::uint64_t& lower, std::uint64_t& upper,
                         bool& predict, std::size_t channel) const;
    int GetAvgZPos(std::uint64_t start, std::uint64_t end, std::size_t channel,
                   float* pZPosOut) const;
    /// Fills an sLensServiceDebugInfo, which needn't be aligned.
    void GetLenServiceDebugInfo(void* buffer, std::size_t size, std::size_t channel);

    int AddLenXYPos(std::size_t ch, const _sLenPositionXY* lenXY);
    int GetLenXYByIndex(std::size_t ch, std::uint64_t index, _sLenPositionXY* lenXY) const;
    int GetLatestXY(std::size_t ch, float* x, float* y, std::uint64_t* time = nullptr) const;
    int GetLenXYIndexByTs(std::size_t ch, std::uint64_t ts, std::uint64_t& lower,
                          std::uint64_t& upper, bool& predict) const;
    /// Both are 0 when it fails.
    int GetAvgXYPos(std::size_t ch, std::uint64_t start, std::uint64_t end, float* x,
                    float* y) const;
    void ResetLenXY(std::size_t ch);
    /// The lens is no longer where its sensors have seen it.
    void ResetMeasured(std::size_t ch);

    int AddApsPos(std::size_t ch, const sApsPositionSample* apsZ);
    int GetApsPosByIndex(std::size_t ch, std::uint64_t index, sApsPositionSample* node) const;
    // The newest of each; -1 when there is none.
    int GetLatestApsPos(std::size_t ch, sApsPositionSample* node) const;

    /// Where the stabiliser rests, in µm: one place for all channels.
    void SetOisNeutralPosition(float x, float y);
    void GetOisNeutralPosition(float* x, float* y) const;

    // --- settings of the absolute position system ---
    void SetLogicalOLPosFromDAC(std::size_t ch, std::uint16_t position);
    std::uint16_t GetLogicalOLPosFromDAC(std::size_t ch) const;
    void SetApsRunMode(std::size_t ch, eLCAbsolutePositionSystemMode mode);
    eLCAbsolutePositionSystemMode GetApsRunMode(std::size_t ch) const;
    std::uint32_t GetApsType(std::size_t ch) const;

  private:
    struct Module {
        std::uint32_t lensId, actuatorId, sensorId, integratorId;
    };
    struct XYRecord {
        float x, y, xWithoutFudge, yWithoutFudge;
        std::uint64_t ispTimeStamp;
        /// Position summed up over time, in steps of 2^-18 s. They may wrap: only differences are
        /// used.
        std::uint64_t xIntegral, yIntegral;
    };
    struct Channel {
        explicit Channel(HistorySize size) : xy(size, "NULL != pData[ch]"), z(size), aps(size) {}

        std::optional<Module> module;
        std::optional<sLensCharacterizationEntry> calibration;
        CServiceFifo<XYRecord, &XYRecord::ispTimeStamp> xy;
        CServiceFifo<_sLenPositionZ, &_sLenPositionZ::ispTimeStamp> z;
        CServiceFifo<sApsPositionSample, &sApsPositionSample::ispTimeStamp> aps;
        std::uint64_t debugReadIdx = 0;
        eLCAbsolutePositionSystemMode apsRunMode = {};
        std::uint16_t logicalOLPos = 0;
    };

    CLensService(const char* name, CObject* parent, HistorySize size);
    void LogMatch(const Module& module) const;
    static bool Fits(const sLensCharacterizationEntry& entry, const Module& module,
                     std::uint32_t mask);
    std::optional<HistoryBracket> FindXY(std::size_t ch, std::uint64_t ts, bool predict) const;

    PooledMutex mutex;
    float oisNeutral_[2] = {};
    Channel channels_[ISP_CAMERA_CHANNEL_TOT];
    sLensCharacterizationEntry pSetFileList[MAXSETFILENBRFORLENSCHARACTER] = {};
    std::uint32_t nbrOfSetFileSet = 0;
};
