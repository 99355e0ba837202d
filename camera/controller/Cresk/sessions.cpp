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
    enable ? SyncGroupsForm(*create) : ClockMasterForget();
    const int rc = GroupsAnnounce();
    // Cameras that are still in step go on sharing the pipeline until they leave it.
    return hAlgoControl != nullptr ? rc | StepJoin() : rc;
}

void CDSControllerCresk::SyncGroupsForm(const sCIspCmdMultiCamSessionCreate& create) {
    DataRatesLog(create.chMask);
    ActiveChannelsSet(activeChMask | create.chMask);
    PELLUM_MESSAGE(debugLevel_, "grps %d", create.numGrps);
    syncGroupTot = create.numGrps;
    for (std::uint8_t g = 0; g < syncGroupTot; ++g) {
        const std::uint32_t mask = create.groups[g].chMaskInGrp;
        if (create.groups[g].syncType == 1) {
            SyncGroupForm(g, mask);
        } else if (syncGroupTot == 1 && mask == camera::front_cameras) {
            PELLUM_MESSAGE(debugLevel_, "Mirrok usecase");
            bMirrokPair = true;
        }
        for (const std::size_t leader : {WIDE_CAM_CH, RGB_CAM_CH})
            if (const std::uint32_t pair = camera::pair_of(leader); (mask & pair) != 0)
                inSession[!camera::is_rear(leader)] = activeSyncGroupChMask[g] & pair;
    }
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
