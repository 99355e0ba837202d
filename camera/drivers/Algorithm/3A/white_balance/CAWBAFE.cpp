/*
 * Sets up, resets and describes the white balance, and gives its setters a common way to refuse
 * input. InitialReset() renews tuning and all measured state, whereas MinimalReset() clears only
 * what belongs to a stream and the faces, and picks the scheme anew.
 */
#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFE.h"

#include "pellum/objects/CLogger.h"

CAWBAFE::CAWBAFE(const char* name, CObject* parent, const aaa::Services& services)
    : CObject(name, parent), services(services) {}

CAWBAFE::~CAWBAFE() { PELLUM_MESSAGE(awbDebugLevel, "AWB RESET: CAWBAFE::~CAWBAFE"); }

int CAWBAFE::Info() const {
    CObject::Info();
    if (geometry)
        Outputter()("  numTilesX=%d, numTilesY=%d, tileW=%d, tileH=%d, windowSize=%d\n",
                    geometry->numTilesX, geometry->numTilesY, geometry->tileW, geometry->tileH,
                    geometry->windowSize);
    Outputter()("  newCCTEstimate=%d \n", balance.newCCTEstimate);
    return Outputter()(" stable = %s\n", balance.stable ? "YES" : "NO");
}

void CAWBAFE::InitialReset(bool useTileHistogram) {
    PELLUM_MESSAGE(awbDebugLevel, "AWB RESET: CAWBAFE::InitialReset");
    awb::renew(tuning, light, balance, histogram, fdAWBMeta, manual, lastFrame);
    // Has to follow the renewal, since the flag is part of tuning.
    tuning.useTileHistogram = useTileHistogram;
}

void CAWBAFE::MinimalReset() {
    // Goes first because ending a suspension leaves the histogram scheme set, which the next line
    // may replace by grey world.
    Suspend(false);
    awbScheme = isAWBSchemeSet ? AWB_SCHEME_2D_HISTOGRAM : AWB_SCHEME_GRAYWORLD;
    PELLUM_MESSAGE(awbDebugLevel, "AWB RESET: CAWBAFE::MinimalReset isAWBSchemeSet=%d awbScheme=%d",
                   isAWBSchemeSet, awbScheme);
    stream = {};
    fdAWBMeta.fdDescr.faceCount = 0;
    fdAWBMeta.fdHistoryValid = false;
    fdAWBMeta.fdTileProb = {};
}

// Hands the condition back, so a setter can log and bail out in one test.
bool CAWBAFE::Accepts(bool holds, const char* condition) const {
    if (!holds) PELLUM_ERROR(DbgLevelGet(), "%s: refused, since it needs %s", NameGet(), condition);
    return holds;
}
