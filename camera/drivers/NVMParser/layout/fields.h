#pragma once
// Short names for the fields of the calibration records, for the sources that hold layouts.

#include "camera/drivers/NVMParser/layout/rows.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/optics_calibration.h"
#include "camera/records/lens/stabiliser_calibration.h"

#define APS(member) NVM_FIELD(sApsCalData, member)
#define OIS(member) NVM_FIELD(sOisCalData, member)
#define DISTORTION(member) NVM_FIELD(sDistortionCalData, member)
#define CHART(member) NVM_FIELD(sDistortionChartC3, member)
#define EXTRINSIC(member) NVM_FIELD(sExtBaseCalData, member)
