/*
 * Stores two noise models for each channel and serves tables of deviations computed from them.
 * SensorNoiseModelSet replaces a model and drops the channel's cached table; GetStdTable computes
 * the table again when the request differs from the cached one, then copies or resamples it to the
 * caller's levels. GetStdTableByID only picks the channel and leaves the rest, including the
 * locking, to GetStdTable.
 */
#include "camera/common/services/CNoiseModel.h"

#include "camera/common/services/CTuningParamService.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

CNoiseModel::CNoiseModel(const char* name, CObject* parent, std::size_t channels)
    : CObject(name, parent), chTot(channels), chParam(channels, "chParam != 0") {
    Publish(this);
}

void CNoiseModel::SensorNoiseModelSet(std::uint8_t ch, std::uint32_t sensorId,
                                      const sSensorNoiseModel* model,
                                      eCIspCameraConfigModeEnum mode, bool secondModel) {
    PELLUM_CHECK(PRE, ch < chTot);
    // Looked up before the lock is taken, so mutex_ isn't held during the call into the other
    // service. A channel without tuning counts as monotonic.
    CSensorTuningParam* const tuning = CTuningParamService::OfChannel(ch);

    const CScopedLock guard(mutex_);
    Channel& channel = chParam[ch];
    (secondModel ? channel.secondSensorId : channel.sensorId) = sensorId;
    channel.nonMonotonic = tuning != nullptr && tuning->NoiseModelNonMonotonicGet();
    Model& target = secondModel ? channel.second : channel.first;
    target.model = *model;
    // In another mode the first model is replaced but its gain tables stay, so the two may stem
    // from different calls.
    if (secondModel || mode == 0) noise::fill_gain_tables(target.tables, *model);
    // The key holds the request but not the model, so without this an equal request would still
    // get the old model's table.
    channel.cacheKey.reset();
}

const sSensorNoiseModel* CNoiseModel::SensorNoiseModelGet(std::uint8_t ch) const {
    PELLUM_CHECK(PRE, ch < chTot);
    return &chParam[ch].first.model;
}

void CNoiseModel::GetStdTable(std::uint8_t ch, const noise::Request& request,
                              std::span<const std::uint16_t> levels, std::uint32_t* out,
                              bool forceResample) {
    PELLUM_CHECK(PRE, ch < chTot);
    const CScopedLock guard(mutex_);
    Channel& channel = chParam[ch];
    // An empty key differs from every request, which makes the first question after a new model
    // compute the table.
    if (channel.cacheKey != request) {
        const Model& it = request.useSecondModel ? channel.second : channel.first;
        channel.cached = noise::deviations(request, it.model, it.tables, channel.nonMonotonic);
        channel.cacheKey = request;
    }
    // The cached table is for the standard levels, and the levels aren't part of the key. Asking
    // for other levels therefore resamples the same table instead of computing it again.
    if (!forceResample && std::ranges::equal(levels, noise::standard_levels))
        std::ranges::copy(channel.cached, out);
    else
        noise::resample(channel.cached, levels, out);
}

void CNoiseModel::GetStdTableByID(std::uint32_t sensorId, const noise::Request& request,
                                  std::span<const std::uint16_t> levels, std::uint32_t* out,
                                  bool forceResample) {
    // Selects which identifier to compare, so that a sensor known only by its other model doesn't
    // match. If several channels have the sensor, the lowest one answers.
    const auto id = request.useSecondModel ? &Channel::secondSensorId : &Channel::sensorId;
    for (std::uint8_t ch = 0; ch < chTot; ++ch)
        if (chParam[ch].*id == sensorId)
            return GetStdTable(ch, request, levels, out, forceResample);
    PELLUM_ERROR(debugLevel_, "No matched sensor found for ID=%#x! Choose the default sensorID=%#x",
                 sensorId, chParam[0].sensorId);
    GetStdTable(0, request, levels, out, forceResample);
}
