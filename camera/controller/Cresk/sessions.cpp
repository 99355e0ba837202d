// A session binds cameras into groups whose frames, algorithms and histories run in step.

#include "camera/bases/CICBase.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/wire/properties.h"

#include <bit>

using camera::has_channel;

int CDSControllerCresk::EnableMultiCamSession(bool enable,
                                              const sCIspCmdMultiCamSessionCreate* create) {
    if (enable && hAlgoControl == nullptr)
        return Refuse(channelInfo[0], "a session needs a started camera");
    const auto joined = groups.joined;
    CDSControllerBase::EnableMultiCamSession(enable, create);
    if (!enable) {
        const int rc = GroupsAnnounce(nullptr);
        if (!msSyncActive) return rc | StepEnd();
        // Cameras that are still in step go on sharing the pipeline until they leave it, also with
        // one that is set up later.
        groups.joined = joined;
        return rc;
    }
    DataRatesLog(create->chMask);
    groups.activeChMask = create->chMask;

    PELLUM_MESSAGE(debugLevel_, "grps %d", create->numGrps);
    groups.syncGroupID.fill(groups.noGroup);
    std::uint32_t ofRear = 0, ofFront = 0;
    for (std::uint8_t g = 0; g < create->numGrps; ++g) {
        const std::uint32_t mask = create->groups[g].chMaskInGrp;
        if (create->groups[g].syncType == 1) {
            SyncGroupForm(g, mask);
        } else if (create->numGrps == 1 && mask == camera::front_cameras) {
            PELLUM_MESSAGE(debugLevel_, "Mirrok usecase");
            groups.bMirrokPair = true;
        }
        // Each pair counts its own frames, so a front camera isn't joined with rear ones.
        if (const std::uint32_t rear = mask & ~camera::front_cameras; rear != 0)
            ofRear = groups.activeSyncGroupChMask[g] & rear;
        else if (mask != 0)
            ofFront = groups.activeSyncGroupChMask[g];
    }
    // Only the rear cameras share the pipeline as master and slave.
    return GroupsAnnounce(groups.syncGroupID.data()) |
           MasterSlaveControlSet(ofRear, ofRear != 0 ? ofRear : ofFront);
}

/// Its first camera gives the others their clock.
void CDSControllerCresk::SyncGroupForm(std::uint8_t group, std::uint32_t mask) {
    SyncGroupJoin(group, mask);
    if (mask == 0) return;
    const int first = std::countr_zero(mask);
    PELLUM_MESSAGE(debugLevel_, "SyncGroup:%d, SyncChMask %x, ClockMaster %d", group, mask, first);
    channelInfo[first].hIC->PropertyWrite(first, camera::property::clock_master, first);
}

/// What the capture filter has from the host would last until both cameras' sessions end.
void CDSControllerCresk::PairReset(const Channel& chDescr) {
    const std::size_t ch = chDescr.id, first = ch & ~std::size_t{1};
    chDescr.hIC->PropertyWrite(ch, camera::property::preview_master,
                               static_cast<std::uint32_t>(first));
    chDescr.hIC->PropertyWrite(ch, camera::property::gain_priority, 0);
}
