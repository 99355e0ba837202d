/*
 * Turns one frame's focus statistics into scores, in one of two ways. Without new statistics the
 * shared frame scores its windows and nothing more. Otherwise enabled tile grids and blur objects
 * are scored, the light is measured, the filter bank runs, and the sensor gets luma weights that
 * suit the measured noise.
 */
#include "camera/drivers/Algorithm/3A/focus/CAFAFEESKO.h"

#include "camera/drivers/Algorithm/3A/focus/report_rows.h"
#include "camera/records/metadata.h"
#include "pellum/check.h"

using namespace aaa::focus;

void CAFAFEESKO::ComputeWeightedAFScore(Host* host, const sMetaData& meta, bool newStats,
                                        sCIspMetaDataSharedCBAFDebug* debug, bool tiles,
                                        bool blur) {
    const Scoring scoring = ScoringFor(host, debug);
    Frame& frame = core_.frame;
    if (!newStats) {
        frame.ScoreLegacy(scoring);
        return LogScores();
    }
    const auto configured = core_.services.bayer_to_luma(meta.sensorId);
    PELLUM_CHECK_TEXT(ASSERT, "pAfStatsConfigParams != 0", configured.has_value());
    if (tiles) ProcessAFTileStats();
    if (blur) ProcessBlurMTileStats();
    // Must come before ScoreBank(), which picks its divisors by light.normalise. Only a flash
    // search normalises, and it decides as its curve begins: a change halfway would put one
    // curve's scores on two scales.
    frame.MeasureLight(!core_.run.state.roiRestartEnabled ? Frame::Normalise::never
                       : search_.BeginsCurve()            ? Frame::Normalise::decide
                                                          : Frame::Normalise::keep);
    frame.ScoreBank(scoring);
    LogScores();

    // With no usable window the configured weights are set again, so those of an earlier frame
    // don't linger.
    const aaa::BayerToLuma luma = frame.BestLumaWeights().value_or(*configured);
    core_.services.set_bayer_to_luma(meta.sensorId, luma);
    if (host == nullptr || debug == nullptr) return;
    put(debug->bayerToLuma, luma);
    put(debug->windowNoiseWeights, frame.light.noiseWeights);
    put(debug->windowMeans, frame.light.means);
    put(debug->windowCountPercent, frame.light.countPercent);
    put(debug->windowNormalise, frame.light.normalise);
}

void CAFAFEESKO::ProcessAFTileStats() {
    for (std::size_t grid = 0; grid < tile_grids; ++grid)
        if (core_.frame.grids[grid].enabled) core_.frame.GetObjAFTileScore(grid);
}

void CAFAFEESKO::ProcessBlurMTileStats() {
    for (std::size_t object = 0; object < BLURM_OBJECTS; ++object)
        if (core_.frame.blurObjects[object].enabled) core_.frame.GetObjBlurMTileScore(object);
}
