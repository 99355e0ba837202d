#pragma once
// Knows the tuning of each channel's sensor. The objects stay their owners', who unregister them
// before they go. No lock: a pointer is one word.

#include "camera/common/services/Singleton.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/records/channels.h"

class CTuningParamService final : public CObject, public Singleton<CTuningParamService> {
  public:
    CTuningParamService(const char* name, CObject* parent) : CObject(name, parent) {
        Publish(this);
    }

    void TuningParamRegister(std::size_t ch, CSensorTuningParam* tuning) {
        PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
        channels_[ch] = tuning;
    }
    void TuningParamUnregister(std::size_t ch) { TuningParamRegister(ch, nullptr); }
    void DefaultTuningParamRegister(CSensorTuningParam* tuning) { default_ = tuning; }

    /// Null when the channel has none.
    CSensorTuningParam* TuningParams(std::size_t ch) const {
        PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
        return channels_[ch];
    }
    /// Those of the first channel that has this sensor; or else the default, which may be null.
    CSensorTuningParam* TuningParamsByID(std::uint32_t sensorId) const {
        for (CSensorTuningParam* const tuning : channels_)
            if (tuning != nullptr && tuning->IDGet() == sensorId) return tuning;
        return default_;
    }

    // What most ask. Also null while there is no service.
    static CSensorTuningParam* OfChannel(std::size_t ch) {
        return instance != nullptr && ch < ISP_CAMERA_CHANNEL_TOT ? instance->TuningParams(ch)
                                                                  : nullptr;
    }
    static CSensorTuningParam* OfSensor(std::uint32_t sensorId) {
        return instance != nullptr ? instance->TuningParamsByID(sensorId) : nullptr;
    }

  private:
    CSensorTuningParam* channels_[ISP_CAMERA_CHANNEL_TOT] = {};
    CSensorTuningParam* default_ = nullptr;
};
