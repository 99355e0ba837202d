#include "camera/controller/intake/CDualStreamController.h"

#include "camera/controller/Fiske/CDSControllerFiske.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/objects/CLogger.h"

namespace {
constexpr std::size_t controller_stack = 14336;
} // namespace

const char* GetString_eCIspCmdID(unsigned long id) {
    const camera::wire::CommandRow* const row = camera::wire::find(id);
    return row != nullptr ? row->name : nullptr;
}

CDualStreamController::CDualStreamController(const char* name, CObject* parent, int priority,
                                             const Links& links, bool sharedCached,
                                             bool poolManagerFlag, std::size_t chTot,
                                             bool configFlag)
    : CDualStreamControllerBase(name, parent, priority, controller_stack, links, sharedCached,
                                poolManagerFlag, chTot, configFlag) {
    Setup();
}

auto CDualStreamController::LinksOfPlatform() -> Links {
    const auto link = [](const char* name) {
        return Link{CEnvironment::ChannelManagerGet(name), CEnvironment::ChannelIndexGet(name)};
    };
    return {link("IO"), link("IO_T2H"), link("BUF_H2T"), link("BUF_T2H")};
}

const char* CDualStreamController::CmdStringGet(std::uint32_t id) const {
    if (const char* const name = GetString_eCIspCmdID(id)) return name;
    PELLUM_ERROR(debugLevel_, "ID 0x%x not supported!", id);
    return "UNKNOWN ID";
}

CDSControllerBase* CDualStreamController::ControllerCreate(const char* name, int priority,
                                                           CBufferPoolDynamicManager* poolManager,
                                                           bool sharedCached, std::size_t chTot) {
    return CDSControllerFiske::ControllerCreate(name, this, priority, sharedCached, poolManager,
                                                chTot, printEnable_, configFlag_);
}

void CDualStreamController::ControllerDelete(CDSControllerBase* controller) { delete controller; }
