#pragma once
// Creates the services and owns them. Their users don't come here: each has its own `instance`.

#include "pellum/objects/CObject.h"

class CServices final : public CObject {
  public:
    CServices(const char* name, CObject* parent);
    ~CServices() override;

    /// 0 for a channel whose camera looks backward on this board, 1 for one that faces the user.
    static int GetCameraOrientationByChannelId(std::size_t channel);

  private:
    template <typename Service, typename... Arguments>
    CObject* Make(const char* suffix, const char* check, Arguments... arguments);

    CObject *lensService, *motionService, *noiseModeService, *tuningService;
    CObject *pipeDecimationService, *hostMetaDataService, *classifierService;
    CObject *pROIservice, *pProcWindowService, *pPowerControlService;
};
