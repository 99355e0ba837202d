#pragma once
// The device's recent motion, and the proximity service's states. One task adds motion records;
// any may read them, without a lock. Results are 0, or -1 with the outputs as they were.

#include "alwayson/camera_link_wire.h"
#include "camera/common/PooledMutex.h"
#include "camera/common/services/CServiceFifo.h"
#include "camera/common/services/Singleton.h"
#include "camera/records/motion.h"
#include "pellum/objects/CObject.h"

using eMotionCaptureQuentiMessageType = sQuentiState::Type;
inline constexpr eMotionCaptureQuentiMessageType QUENTI_MESSAGE_TYPE_REPORT =
                                                     sQuentiState::proximity_report,
                                                 QUENTI_MESSAGE_TYPE_DETECTION_MODE =
                                                     sQuentiState::detection_mode;
inline constexpr std::size_t QUENTI_MESSAGE_TYPE_TOT = 2;

class CMotionService final : public CObject, public Singleton<CMotionService> {
  public:
    /// See CServiceFifo; 0 stands for 1024 and 20.
    CMotionService(const char* name, CObject* parent, std::uint32_t maxData,
                   std::uint32_t limitData);
    int Info() const override { return 0; }

    void Reset() { motion_.Reset(); }
    int AddMotionData(const sMotionDataMeta* motion);

    bool GetLatestIndex(std::uint64_t& index) const;
    /// The records that can be read. False, and nothing is answered, while there are none.
    bool GetReadable(std::uint64_t& oldest, std::uint64_t& latest) const;
    /// In place, and valid while it stays readable. Null for a record that isn't processed.
    const sMotionDataMeta* GetRawMotionDataByIndex(std::uint64_t index) const;
    /// `predict` allows a time after the newest record, and tells whether it was one.
    int GetIndexByTs(std::uint64_t ts, std::uint64_t& lower, std::uint64_t& upper,
                     bool& predict) const;
    // Interpolated between two records; a prediction is the newest record's value.
    int GetGravityByTs(std::uint64_t ts, _sVector3d* pG, bool predict) const;
    int GetQuaternionByTs(std::uint64_t ts, _sQuaternion* pQ, bool predict) const;

    /// Drops a state that isn't later than the last of its type.
    int AddQuentiState(const sQuentiState* pNode);
    int GetLatestQuentiState(sQuentiState* pNode, eMotionCaptureQuentiMessageType msgType) const;

  private:
    using States = CServiceFifo<sQuentiState, &sQuentiState::timestamp>;

    CMotionService(const char* name, CObject* parent, HistorySize size);
    std::optional<HistoryBracket> Find(std::uint64_t ts, bool predict) const;
    template <typename Value, typename Blend>
    int ValueAt(std::uint64_t ts, bool predict, Value sMotionDataMeta::*field, Value* out,
                Blend blend) const;

    CServiceFifo<sMotionDataMeta, &sMotionDataMeta::ispTimeStamp> motion_;
    PooledMutex mutex_{"mutex_ != (PELLUMMUTEX)0"}; ///< of the states
    States states_[QUENTI_MESSAGE_TYPE_TOT];
};
