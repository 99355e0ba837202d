// Cameras that run in step: who is master, and how many frames the slaves leave out.

#include "camera/controller/commands/forward.h"
#include "camera/filters/Algorithm/3A/CLTM.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/wire/properties.h"

#include <bit>

namespace camera {

namespace {

int several_cameras_enable(BaseCall& call, const wire::Value<wire::u8>& on) {
    call.channel.multiCamEnabled = on.value != 0;
    call.Echo(" multiCam enable [%u]\n", on.value);
    return 0;
}

// --- masters -------------------------------------------------------------------------------------

enum SyncMode : std::uint32_t { alone, with_group, with_front_pair, sensor_follows, sensor_leads };

int sync_mode_set(BaseCall& call, const wire::Value<wire::u32>& asked) {
    CDSControllerBase& it = call.controller;
    CICBase& capture = *call.channel.hIC;
    const std::size_t ch = call.channel.id;
    const SyncMode mode{asked.value};
    if (mode > sensor_leads || (mode == with_front_pair && is_rear(ch)))
        return call.Refuse("it has no such way to run in step");
    if (mode != with_group && mode != with_front_pair) {
        const int rc = it.StepLeave(call.channel);
        if (mode != alone)
            capture.PropertyWrite(ch, property::sensor_sync, mode == sensor_leads ? 1 : 3);
        it.PipelineFrequencyRequest(call.channel); // a slave delivers all its frames again
        return rc;
    }
    if (capture.PropertyWrite(ch, property::sync, 3) != 0) return -1;
    const std::uint32_t joined =
        (mode == with_group ? it.SyncGroupMask(ch) : front_cameras) & pair_of(ch);
    it.pSysConfigurator->SysConfigGet()->syncChannelMask |= joined;
    int rc = call.channel.hLTM->MSControlEnable(mode == with_group);
    // A session has said who is joined.
    if (!it.groups.bMultiCamSession)
        rc |= it.MasterSlaveControlSet(is_rear(ch) ? joined : 0, joined);
    capture.PropertyWrite(ch, property::sensor_sync, 0);
    it.msSyncActive = true;
    return rc;
}

/// A master is one of the channel's own pair.
bool is_no_partner(const BaseCall& call, std::size_t ch) {
    const bool isOne = ch < call.controller.chTot && is_rear(ch) == is_rear(call.channel.id);
    return !isOne && call.Refuse("that channel can't run in step with it") != 0;
}

void masters_set(const BaseCall& call, std::size_t preview) {
    const CSystemConfigurator& board = *call.controller.pSysConfigurator;
    const bool ownForStatistics = board.StatsMasterModeGet() != CISP_STATS_MASTER_OFF &&
                                  board.StatsMasterGet() < call.controller.chTot;
    CSystemConfigurator::MasterChannelSet(call.channel.id, preview);
    CSystemConfigurator::Master3AChannelSet(call.channel.id,
                                            ownForStatistics ? board.StatsMasterGet() : preview);
}

int master_select(BaseCall& call, const wire::Value<wire::u32>& master) {
    if (is_no_partner(call, master.value)) return -1;
    if (const int rc = written<&CICBase::PropertyWrite, property::preview_master>(call, master);
        rc != 0)
        return rc;
    masters_set(call, master.value);
    call.controller.SlaveCameraFrameSkippingControl(call.channel);
    call.controller.PipelineFrequencyRequest(call.channel);
    return 0;
}

int roles_set(BaseCall& call, sCIspCmdChMultiCamMasterSlaveParamsSet& record) {
    CDSControllerBase& it = call.controller;
    const sCICMasterParams& master = record.master;
    if (record.totalSlaves >= MAX_CH_PER_SYNCGROUP || !call.Sent(record.slaves, record.totalSlaves))
        return call.Refuse("too many slaves");
    const std::span slaves(record.slaves, record.totalSlaves);
    const auto is_stranger = [&](const auto& slave) { return is_no_partner(call, slave.channel); };
    const bool ownForStatistics = master.statisticsMode != CISP_STATS_MASTER_OFF;
    if (is_no_partner(call, master.previewMaster) ||
        (ownForStatistics && is_no_partner(call, master.statisticsMaster)) ||
        std::ranges::any_of(slaves, is_stranger))
        return -1;

    // The board has one such choice, and only the rear pair goes by it.
    if (is_rear(call.channel.id)) {
        it.pSysConfigurator->StatsMasterModeSet(eCIspStatsMasterMode{master.statisticsMode});
        if (ownForStatistics) it.pSysConfigurator->StatsMasterSet(master.statisticsMaster);
    }
    for (const sCIspMultiCamSlaveConfig& slave : slaves) {
        sDSCChannelInfo& chDescr = it.channelInfo[slave.channel];
        chDescr.frameSkipAuto = it.msSyncActive && slave.frameSkippingRatio == 0;
        chDescr.frameSkipHostRatio = chDescr.frameSkipAuto
                                         ? it.channelInfo[master.previewMaster].SlaveSkipRatio()
                                         : slave.frameSkippingRatio;
        // Without a ratio, a camera that isn't in step goes on as it is.
        if (chDescr.IsSetUp() && chDescr.frameSkipHostRatio != 0)
            chDescr.hIC->PropertyWrite(chDescr.id, property::frame_skipping,
                                       chDescr.frameSkipHostRatio);
    }
    // The capture filter takes the roles as properties; the record itself tells it nothing.
    CICBase& capture = *call.channel.hIC;
    const int rc =
        capture.PropertyWrite(call.channel.id, property::preview_master, master.previewMaster) |
        capture.MasterSlaveParamsSet(call.channel.id, master, record.totalSlaves, record.slaves);
    masters_set(call, master.previewMaster);
    if (rc == 0) it.PipelineFrequencyRequest(call.channel);
    return rc;
}

int group_roles_set(BaseCall& call, sCIspCmdChMultiCamMasterSlaveParamsSet& record) {
    const int rc = record.header.dest.group ? roles_set(call, record) : 0;
    call.Echo("previewMaster %d statsMasterMode %d statsMasterCh %d totalSlave %d\n",
              record.master.previewMaster, record.master.statisticsMode,
              record.master.statisticsMaster, record.totalSlaves);
    return rc;
}

// --- slaves --------------------------------------------------------------------------------------

int skip_ratio_set(BaseCall& call, const wire::Value<wire::u32>& ratio) {
    CDSControllerBase& it = call.controller;
    sDSCChannelInfo& chDescr = call.channel;
    const bool follows = it.msSyncActive && ratio.value == 0;
    if (!follows) {
        if (const int rc = written<&CICBase::PropertyWrite, property::frame_skipping>(call, ratio))
            return rc;
        chDescr.frameSkipHostRatio = ratio.value;
    }
    chDescr.frameSkipAuto = follows;
    if (follows) it.SlaveCameraFrameSkippingControl(chDescr);
    it.PipelineFrequencyRequest(chDescr);
    return 0;
}

int least_skip_ratio_set(BaseCall& call, const wire::Value<wire::u32>& ratio) {
    call.channel.minFrameSkipRatio = ratio.value;
    return call.controller.hTimeMachine->EnqueueFrameEnable(call.channel.id, ratio.value < 2,
                                                            ratio.header.dest.group);
}

/// How many of a group's slaves, or of its histories, may be at work at once. A history is kept
/// beside those that the host counts.
template <std::uint16_t sDSCChannelSession::*limit, int spare, detail::Text text>
int group_limit_set(BaseCall& call, const wire::Value<wire::u16>& most) {
    CDSControllerBase& it = call.controller;
    const std::uint32_t mask = most.header.dest.group ? it.groups.GroupOf(call.channel.id) : 0;
    const int members = std::popcount(mask);
    if (most.header.dest.group && most.value >= members + spare)
        return call.Refuse("its group isn't as large");
    for (sDSCChannelInfo& member : it.Channels())
        if (has_channel(mask, member.id)) member.*limit = most.value + spare;
    call.Echo(text.chars, most.value, members);
    return 0;
}

constexpr HostHandler<BaseCall> group_handlers[] = {
    on<CISP_CMD_CH_MULTI_CAM_ENABLE, several_cameras_enable>,
    on<CISP_CMD_CH_MS_SYNC_SET, echoed<"MS_SYNC_SET mode [%u] %s\n", sync_mode_set>>,
    on<CISP_CMD_CH_MS_SELECT_MASTER, echoed<"Select Master [%u] %s\n", master_select>>,
    on<CISP_CMD_CH_MS_MINIMUM_GAIN_PRIORITY_ENABLE,
       echoed<"MS MinGain Priority [%u] %s\n",
              written<&CICBase::PropertyWrite, property::gain_priority>>>,
    on<CISP_CMD_CH_MULTICAM_MASTER_SLAVE_PARAMS_SET, group_roles_set>,
    on<CISP_CMD_CH_FRAME_SKIPPING_RATIO,
       echoed<"Frame Skipping Ratio Master [%u] %s\n", skip_ratio_set>>,
    on<CISP_CMD_CH_MIN_FRAME_SKIPPING_RATIO,
       echoed<"Min Frame Skipping Ratio Master [%u] %s\n", least_skip_ratio_set>>,
    on<CISP_CMD_CH_MULTICAM_SLAVE_PROPERTY_SET,
       group_limit_set<&sDSCChannelSession::maxNumActiveSlaveCams, 0,
                       "MultiCam Slave Property: maxNumActiveSlaveCams %d totalChInGroup %d\n">>,
    on<CISP_CMD_CH_MULTICAM_TIMEMACHINE_SET,
       group_limit_set<&sDSCChannelSession::maxNumActiveTimeMachine, 1,
                       "MultiCam TimeMachine: maxNumActiveTM %d totalChInGroup %d\n">>,
};

} // namespace

HostHandlers<BaseCall> group_commands() { return group_handlers; }

} // namespace camera
