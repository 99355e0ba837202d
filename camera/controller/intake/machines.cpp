// The state machines of the camera and of its channels, and their actions.

#include "camera/IspEngine/common/Stock.h"
#include "camera/common/CParallelTaskProc.h"
#include "camera/common/trace.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/intake/CDualStreamControllerBase.h"
#include "camera/controller/milestone.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/lending/CBufferPoolDynamicManagerSynch.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/objects/machine_rows.h"

#include <bit>

using camera::has_channel, camera::must;
using fsm::on, fsm::state;

namespace {

// Against the controller's own; smaller numbers are more urgent.
constexpr int pool_manager_priority = -16, generation_priority = -11;
constexpr std::uint32_t all_channels = 0xFFFFFFFF;

} // namespace

// clang-format off
constinit const sCFSMElem CDualStreamControllerBase::fsmMain[] = {
    sCFSMElem::Header("MAIN"),
    state<OFF>,
        on<POWERON,  IDLE_DEFAULT, &CDualStreamControllerBase::PowerOnEvent>,
    state<IDLE_DEFAULT>,
        on<RESET,    IDLE_DEFAULT, &CDualStreamControllerBase::ResetEvent>,
        on<STOP,     IDLE_DEFAULT>,
        on<START,    PROCESSING,   &CDualStreamControllerBase::StartEvent>,
        on<POWEROFF, OFF,          &CDualStreamControllerBase::PowerOffEvent>,
    state<IDLE>,
        on<RESET,    IDLE_DEFAULT, &CDualStreamControllerBase::ResetEvent>,
        on<STOP,     IDLE>,
        on<START,    PROCESSING,   &CDualStreamControllerBase::StartEvent>,
        on<POWEROFF, OFF,          &CDualStreamControllerBase::PowerOffEvent>,
    state<PROCESSING>,
        on<START,    PROCESSING,   &CDualStreamControllerBase::StartEvent>,
        on<STOP,     PROCESSING,   &CDualStreamControllerBase::StopEvent>,
        on<POWEROFF, OFF,          &CDualStreamControllerBase::ForcePowerOffEvent>,
    sCFSMElem::End(),
};

constinit const sCFSMElem CDualStreamControllerBase::fsmChannel[] = {
    sCFSMElem::Header("STREAM"),
    state<STREAM_OFF>,
        on<STREAM_CMD_APPLY_NOW, STREAM_OFF,          ChannelCmd>,
        on<STREAM_CMD_APPLY,     STREAM_OFF,          ChannelCmdInvalid>,
        on<STREAM_STOP,          STREAM_OFF>,
        on<STREAM_SETUP,         STREAM_IDLE_DEFAULT, ChannelSetup>,
    state<STREAM_IDLE_DEFAULT>,
        on<STREAM_RESET,         STREAM_IDLE_DEFAULT, ChannelReset>,
        on<STREAM_CMD_APPLY_NOW, STREAM_IDLE,         ChannelCmd>,
        on<STREAM_CMD_APPLY,     STREAM_IDLE,         ChannelCmd>,
        on<STREAM_STOP,          STREAM_IDLE_DEFAULT>,
        on<STREAM_START,         STREAM_PROCESSING,   ChannelStart>,
        on<STREAM_TEARDOWN,      STREAM_OFF,          ChannelTearDown>,
    state<STREAM_IDLE>,
        on<STREAM_RESET,         STREAM_IDLE_DEFAULT, ChannelReset>,
        on<STREAM_CMD_APPLY_NOW, STREAM_IDLE,         ChannelCmd>,
        on<STREAM_CMD_APPLY,     STREAM_IDLE,         ChannelCmd>,
        on<STREAM_STOP,          STREAM_IDLE>,
        on<STREAM_START,         STREAM_PROCESSING,   ChannelStart>,
        on<STREAM_TEARDOWN,      STREAM_OFF,          ChannelTearDown>,
    state<STREAM_INSTANDBY>,
        on<STREAM_STOP,          STREAM_IDLE,         ChannelStop>,
        on<STREAM_START,         STREAM_PROCESSING,   ChannelStart>,
        on<STREAM_CMD_APPLY_NOW, STREAM_INSTANDBY,    ChannelCmd>,
        on<STREAM_CMD_APPLY,     STREAM_INSTANDBY,    ChannelCmd>,
    state<STREAM_PROCESSING>,
        on<STREAM_START,         STREAM_PROCESSING>,
        on<STREAM_CMD_APPLY_NOW, STREAM_PROCESSING,   ChannelCmd>,
        on<STREAM_CMD_APPLY,     STREAM_PROCESSING,   ChannelCmd>,
        on<STREAM_STANDBY,       STREAM_INSTANDBY,    ChannelStandby>,
        on<STREAM_STOP,          STREAM_IDLE,         ChannelStop>,
    sCFSMElem::End(),
};
// clang-format on

void CDualStreamControllerBase::EventPost(void* fsm, int event, void (*callback)(void*, int)) {
    must(CFSM::PostCallback(fsm, event, callback));
}

// --- the camera ----------------------------------------------------------------------------------

int CDualStreamControllerBase::PowerOnEvent() {
    TracePoint(KTRACE_EVENT_POWER_ON_START);
    Print("[%s] POWERON (this=%p)\n", NameGet(), static_cast<void*>(this));
    char name[nameSize];
    hPoolMan_ = pellum::create<CBufferPoolDynamicManagerSynch>(
        "h->hPoolMan != 0", NameAppend(name, "PoolMan"), this, priority_ + pool_manager_priority,
        links_.bufH2T.manager, links_.bufH2T.index, links_.bufT2H.manager, links_.bufT2H.index,
        CISP_POOL_IDS_PER_CHANNEL * chTot_, poolManagerFlag_);
    TracePoint(KTRACE_EVENT_DYNPOOL_CREATED);

    hCtrl_ =
        ControllerCreate("MSC", priority_ + generation_priority, hPoolMan_, sharedCached_, chTot_);
    PELLUM_CHECK_TEXT(ASSERT, "h->hCtrl != 0", hCtrl_ != nullptr);
    hPoolMan_->InstallCallback(CDSControllerBase::BuffersToHost, hCtrl_);

    // The sensors were powered to be found. The infrared camera's rails stay as they are.
    if (CPowerSupply* const supply = CPowerSupply::instance)
        supply->TurnOffSelRail(((1u << chTot_) - 1) & ~(1u << IR_CAM_CH), chTot_);

    Print("[%s] CTRL READY\n", NameGet());
    camera::milestone(1);
    TracePoint(KTRACE_EVENT_MSC_READY);
    CLogger::Log("[%s] CTRL READY\n", NameGet());
    return 0;
}

int CDualStreamControllerBase::ResetEvent() {
    hCtrl_->Reset();
    return 0;
}

/// Nothing of it can be undone half-way, so the memory that it takes is there first.
int CDualStreamControllerBase::StartEvent() {
    // A mask of four channels or more is for all of them, whether they have a sensor or not. A
    // board with fewer cameras may have no register images for the others, and they would wait for
    // ever.
    constexpr std::uint32_t at_most_three_channels = 14, images_for_all = 42;
    const bool inPairs = channelMask_ > at_most_three_channels &&
                         chTot_ == ISP_CAMERA_CHANNEL_TOT &&
                         camera::board_traits().register_images >= images_for_all;
    std::uint32_t joining = 0;
    for (const Channel& channel : Channels()) {
        if (has_channel(channelsSetUp_, channel.id)) continue;
        // A capture filter that has been torn down doesn't tell of the sensor that it had.
        if (!hCtrl_->SensorAvailable(channel.id)) hCtrl_->SensorInfoUpdate(channel.id);
        if (!inPairs && !hCtrl_->SensorAvailable(channel.id)) {
            PELLUM_WARNING(debugLevel_, "\033[31m\"ch[%zu] sensor not available\"\033[39m",
                           std::size_t{channel.id});
        } else if (inPairs || has_channel(channelMask_, channel.id)) {
            joining |= 1u << channel.id;
        }
    }

    const bool firstStart = !backEndRuns_ && channelMask_ != 0;
    isp::Stock stock;
    if (!hCtrl_->MemoryStock(stock, firstStart, static_cast<std::size_t>(std::popcount(joining)))) {
        PELLUM_ERROR(debugLevel_, "[%s] the host has no memory for the cameras\n", NameGet());
        return -1;
    }
    for (const Channel& channel : Channels()) {
        if (!has_channel(joining, channel.id)) continue;
        hCtrl_->HardwareSetup(channel.id);
        TracePoint(KTRACE_EVENT_IMAGEFLOW_HW_STARTED);
    }
    if (firstStart) must(hCtrl_->Setup(channelMask_));
    if (inPairs) {
        ChannelsSetUpInPairs();
    } else {
        for (const Channel& channel : Channels())
            if (has_channel(joining, channel.id)) EventPost(channel.fsm, STREAM_SETUP);
    }
    channelsSetUp_ |= joining;
    if (firstStart) must(hCtrl_->Start());
    backEndRuns_ |= firstStart;
    return 0;
}

void CDualStreamControllerBase::ChannelsSetUpInPairs() {
    const auto set_up_pair = [](void* first, void* second) {
        for (void* const channel : {first, second})
            if (void* const fsm = static_cast<Channel*>(channel)->fsm; CFSM::Get(fsm) == STREAM_OFF)
                EventPost(fsm, STREAM_SETUP);
    };
    for (const std::size_t first : {0, 2})
        chDescr_[first].hParallelTask->Submit(set_up_pair, &chDescr_[first], &chDescr_[first + 1]);
    for (const std::size_t first : {0, 2})
        chDescr_[first].hParallelTask->Wait();
}

int CDualStreamControllerBase::StopEvent() {
    const std::uint32_t leaving = channelsSetUp_ & channelMask_;
    for (const Channel& channel : Channels())
        if (has_channel(leaving, channel.id)) EventPost(channel.fsm, STREAM_STOP);
    channelsSetUp_ &= ~leaving;

    const bool lastStop = backEndRuns_ && channelsSetUp_ == 0;
    if (lastStop) must(hCtrl_->Stop());
    for (const Channel& channel : Channels())
        if (has_channel(leaving, channel.id)) EventPost(channel.fsm, STREAM_TEARDOWN);
    if (lastStop) {
        must(hCtrl_->TearDown(channelMask_));
        backEndRuns_ = false;
    }
    return 0;
}

int CDualStreamControllerBase::PowerOffEvent() {
    ControllerDelete(std::exchange(hCtrl_, nullptr));
    delete std::exchange(hPoolMan_, nullptr);
    return 0;
}

int CDualStreamControllerBase::ForcePowerOffEvent() {
    channelMask_ = all_channels;
    StopEvent();
    return PowerOffEvent();
}

// --- a channel: what fails here leaves it in its state -------------------------------------------

int CDualStreamControllerBase::ChannelSetup(const Channel& channel) {
    PELLUM_CHECK_TEXT(PRE, "chDescr->id < ISP_CAMERA_CHANNEL_TOT",
                      channel.id < ISP_CAMERA_CHANNEL_TOT);
    must(channel.owner->hCtrl_->ChannelSetup(channel.id));
    must(channel.owner->hCtrl_->NotificationPipeInstall(channel.id, channel.notificationPipe));
    return 0;
}

int CDualStreamControllerBase::ChannelTearDown(const Channel& channel) {
    must(channel.owner->hCtrl_->ChannelTearDown(channel.id));
    must(channel.owner->hCtrl_->NotificationPipeInstall(channel.id, nullptr));
    return 0;
}

int CDualStreamControllerBase::ChannelReset(const Channel& channel) {
    return channel.owner->hCtrl_->ChannelReset(channel.id, 0);
}

int CDualStreamControllerBase::ChannelStart(const Channel& channel) {
    return channel.owner->hCtrl_->ChannelStart(channel.id);
}

int CDualStreamControllerBase::ChannelStop(const Channel& channel) {
    return channel.owner->hCtrl_->ChannelStop(channel.id, false);
}

int CDualStreamControllerBase::ChannelStandby(const Channel& channel) {
    return channel.owner->hCtrl_->ChannelStop(channel.id, true);
}
