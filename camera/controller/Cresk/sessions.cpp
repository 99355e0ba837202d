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
    CDSControllerBase::EnableMultiCamSession(enable, create);
    bMirrokPair = false;
    // Cameras that are still in step go on sharing the pipeline until they leave it.
    if (!enable) return GroupsAnnounce(nullptr) | (msSyncActive ? 0 : StepEnd());
    DataRatesLog(create->chMask);
    ActiveChannelsSet(create->chMask);

    PELLUM_MESSAGE(debugLevel_, "grps %d", create->numGrps);
    syncGroupID.fill(noGroup);
    syncGroupTot = create->numGrps;
    activeSyncGroupChMask = {};
    std::uint32_t ofRear = 0, ofFront = 0;
    for (std::uint8_t g = 0; g < syncGroupTot; ++g) {
        const std::uint32_t mask = create->groups[g].chMaskInGrp;
        if (create->groups[g].syncType == 1) {
            SyncGroupForm(g, mask);
        } else if (syncGroupTot == 1 && mask == camera::front_cameras) {
            PELLUM_MESSAGE(debugLevel_, "Mirrok usecase");
            bMirrokPair = true;
        }
        // Each pair counts its own frames, so a front camera isn't joined with rear ones.
        if (const std::uint32_t rear = mask & ~camera::front_cameras; rear != 0)
            ofRear = activeSyncGroupChMask[g] & rear;
        else if (mask != 0)
            ofFront = activeSyncGroupChMask[g];
    }
    // Only the rear cameras share the pipeline as master and slave.
    return GroupsAnnounce(syncGroupID.data()) |
           MasterSlaveControlSet(ofRear, ofRear != 0 ? ofRear : ofFront);
}

/// Its first camera gives the others their clock.
void CDSControllerCresk::SyncGroupForm(std::uint8_t group, std::uint32_t mask) {
    for (const Channel& chDescr : Channels()) {
        const int ch = static_cast<int>(chDescr.id);
        if (!has_channel(mask, ch)) continue;
        syncGroupID[ch] = group;
        activeSyncGroupChMask[group] |= 1u << ch;
        PELLUM_MESSAGE(debugLevel_, "syncGroupID[%d] = %d syncGroupChMask[%d] = 0x%x", ch, group,
                       group, activeSyncGroupChMask[group]);
        if (ch != std::countr_zero(mask)) continue;
        PELLUM_MESSAGE(debugLevel_, "SyncGroup:%d, SyncChMask %x, ClockMaster %d", group, mask, ch);
        chDescr.hIC->PropertyWrite(ch, camera::property::clock_master, ch);
    }
}

/// What the capture filter has from the host would last until both cameras' sessions end.
void CDSControllerCresk::PairReset(const Channel& chDescr) {
    const std::size_t ch = chDescr.id, first = ch & ~std::size_t{1};
    chDescr.hIC->PropertyWrite(ch, camera::property::preview_master,
                               static_cast<std::uint32_t>(first));
    chDescr.hIC->PropertyWrite(ch, camera::property::gain_priority, 0);
}
