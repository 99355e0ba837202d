#include "camera/application.h"
#include "camera/controller/intake/CDualStreamController.h"
#include "pellum/objects/CRoot.h"

CObject* camera::create_controller() {
    constexpr int priority = 56;
    return new (std::nothrow) CDualStreamController("ISP", CRoot::Instance(), priority,
                                                    CDualStreamController::LinksOfPlatform(), false,
                                                    false, ISP_CAMERA_CHANNEL_TOT, false);
}
