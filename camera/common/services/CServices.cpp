#include "camera/common/services/CServices.h"

#include "camera/common/services/CClassifierService.h"
#include "camera/common/services/CHostMetaDataService.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/common/services/CPowerControlServiceFiske.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/make.h"

template <typename Service, typename... Arguments>
CObject* CServices::Make(const char* suffix, const char* check, Arguments... arguments) {
    char name[nameSize];
    return pellum::create<Service>(check, NameAppend(name, suffix), this, arguments...);
}

CServices::CServices(const char* name, CObject* parent) : CObject(name, parent) {
    constexpr unsigned samples = 1024, sample_margin = 20, regions = 35, region_margin = 5;
    constexpr unsigned rate_classes = 6, slots = 26;
    constexpr std::uint16_t frames_of_geometry = 32;

    motionService = Make<CMotionService>("motion", "motionService != 0", samples, sample_margin);
    lensService = Make<CLensService>("lens", "lensService != 0", samples, sample_margin);
    noiseModeService =
        Make<CNoiseModel>("NoiseModel", "noiseModeService != 0", ISP_CAMERA_CHANNEL_TOT);
    tuningService = Make<CTuningParamService>("tuning", "tuningService != 0");
    pipeDecimationService = Make<CPipelineDecimationService>(
        "Decimation", "pipeDecimationService != 0", rate_classes, slots);
    hostMetaDataService = Make<CHostMetaDataService>("HostMetaData", "hostMetaDataService != 0");
    classifierService = Make<CClassifierService>("Classifier", "classifierService != 0");
    pROIservice = Make<CROIService>("ROI", "NULL != pROIservice", regions, region_margin);
    pProcWindowService = Make<CProcWindowService>("ProcWin", "NULL != pProcWindowService",
                                                  ISP_CAMERA_CHANNEL_TOT, frames_of_geometry);
    pPowerControlService =
        Make<CPowerControlServiceFiske>("ProcPower", "NULL != pPowerControlService");
}

CServices::~CServices() {
    for (CObject* const service : {pPowerControlService, classifierService, hostMetaDataService,
                                   pipeDecimationService, tuningService, noiseModeService,
                                   lensService, motionService, pROIservice, pProcWindowService})
        delete service;
}

int CServices::GetCameraOrientationByChannelId(std::size_t channel) {
    return channel >= 32 || (camera::board_traits().rear_cameras >> channel & 1) == 0;
}
