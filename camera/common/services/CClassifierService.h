#pragma once
// Keeps the host's scene classes for exposure and white balance. The range of confidences and the
// news are those of the last set, whichever channel it was for. Any task may call.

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
    struct Mutex : PooledMutex {
        Mutex() : PooledMutex("mutex[ch] != (PELLUMMUTEX)0") {}
    };
    sCIspCmdSceneClassifierSet classes_[ISP_CAMERA_CHANNEL_TOT] = {};
    Mutex mutex[ISP_CAMERA_CHANNEL_TOT];
    bool aeNews_ = false, awbNews_ = false;
    float maximum_ = 0, minimum_ = 0;
};
