#pragma once
// Keeps the host's scene classes of each channel for exposure and white balance. Any task may call.

#include "camera/common/PooledMutex.h"
#include "camera/common/services/Singleton.h"
#include "camera/records/channels.h"
#include "camera/records/scene_classes.h"
#include "pellum/objects/CObject.h"

class CClassifierService final : public CObject, public Singleton<CClassifierService> {
  public:
    CClassifierService(const char* name, CObject* parent);

    void CClassifiersSet(std::size_t ch, const sCIspCmdSceneClassifierSet* cmd);
    // Both answer whether the classes are enabled for their caller, and take the news away.
    /// Writes the values only when there is news.
    bool GetSceneClassConfidenceforAWB(std::size_t ch, float* minimum, float* maximum, float* first,
                                       float* second, bool* news);
    bool GetSceneClassConfidenceforAE(std::size_t ch, float* minimum, float* maximum,
                                      float* confidence, bool* news);

    bool aeEnabled = true, awbEnabled = true;

  private:
    struct Channel {
        PooledMutex mutex{"mutex[ch] != (PELLUMMUTEX)0"};
        sCIspCmdSceneClassifierSet classes = {};
        float minimum = 0, maximum = 0; ///< of the confidences
        bool aeNews = false, awbNews = false;
    } channels_[ISP_CAMERA_CHANNEL_TOT];
};
