#include "camera/filters/DCN/devices.h"

#include "pellum/link/CEnvironment.h"
#include "pellum/objects/CLogger.h"

SysPlatformId this_device(int level) {
    const std::uint32_t board = CEnvironment::instance->PlatformIdGet();
    const SysPlatformId id = SysPlatformIdFromBoard(board);
    if (level >= 30) {
        if (id == kSysPlatformIdUnknown) PELLUM_ERROR(level, "Fw platform %d", id);
        CLogger::Debug("MSG: ", nullptr, 0, "platform %d %s", board, SysPlatformName(id));
    }
    return id;
}
