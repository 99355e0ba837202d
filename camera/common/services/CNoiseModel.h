#pragma once
// Keeps each channel's noise models and makes tables of them (noise_tables.h). A channel's last
// table is cached. Any task may call.

#include "camera/common/HeapArray.h"
#include "camera/common/PooledMutex.h"
#include "camera/common/services/Singleton.h"
#include "camera/common/services/noise_tables.h"
#include "pellum/objects/CObject.h"

#include <optional>

using eCIspCameraConfigModeEnum = std::uint32_t; ///< what GetSensorConfigMode answers

class CNoiseModel final : public CObject, public Singleton<CNoiseModel> {
  public:
    CNoiseModel(const char* name, CObject* parent, std::size_t channels);

    /// The first model's gain tables are those of the model that was set for mode 0.
    void SensorNoiseModelSet(std::uint8_t ch, std::uint32_t sensorId,
                             const sSensorNoiseModel* model, eCIspCameraConfigModeEnum mode,
                             bool secondModel);
    const sSensorNoiseModel* SensorNoiseModelGet(std::uint8_t ch) const; ///< the first

    /// Writes one deviation for each level.
    void GetStdTable(std::uint8_t ch, const noise::Request& request,
                     std::span<const std::uint16_t> levels, std::uint32_t* out,
                     bool forceResample = false);
    /// For the first channel whose model of that kind is for this sensor, or else for channel 0.
    void GetStdTableByID(std::uint32_t sensorId, const noise::Request& request,
                         std::span<const std::uint16_t> levels, std::uint32_t* out,
                         bool forceResample = false);

  private:
    struct Model {
        sSensorNoiseModel model;
        noise::GainTables tables;
    };
    struct Channel {
        Model first, second;
        bool nonMonotonic;
        std::uint32_t sensorId = 0xFFFFFFFF, secondSensorId = 0xFFFFFFFF;
        std::optional<noise::Request> cacheKey;
        noise::Result cached;
    };

    const std::size_t chTot;
    HeapArray<Channel> chParam;
    PooledMutex mutex_;
};
