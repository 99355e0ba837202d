// What a channel's filters report through the controller.

#include "camera/common/rpc/CRPCClient.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/intake/CDualStreamControllerBase.h"
#include "camera/records/notification.h"
#include "pellum/filters/CPipe.h"
#include "pellum/objects/CLogger.h"

int CDualStreamControllerBase::SignalProcessor(SEMA semaphore) {
    for (const Channel& channel : Channels()) {
        if (channel.notificationSema != semaphore) continue;
        pellumMsg message;
        camera::must(channel.notificationPipe->Pend(&message, 0));
        return NotificationProcessor(channel.id, &message);
    }
    return -1;
}

int CDualStreamControllerBase::NotificationProcessor(std::size_t channel, const pellumMsg* pMsg) {
    PELLUM_CHECK_TEXT(ASSERT, "PELLUMMSG_TYPE_GET(pMsg) == PELLUMMSG_TYPE_DATA",
                      pMsg->kind() == pellumMsgKind::data);
    const auto notification = camera::load<sNotificationMsg>(pMsg->data.bytes);
    PELLUM_CHECK_TEXT(ASSERT, "pNotificationMsg->id < NOTIFICATION_TOT",
                      notification.id < NOTIFICATION_TOT);
    if (notification.id == NOTIFICATION_FRAMEDONE_TIMEOUT)
        return HostNotify(channel, CISP_CMD_CH_FRAMEDONE_TIMEOUT, notification.id);

    // The others call filters of the channel, which may be gone by now.
    const bool setUp = camera::has_channel(channelsSetUp_, channel);
    if (notification.id == NOTIFICATION_CONTEXT_SWITCH) {
        if (setUp) hCtrl_->ContextSwitchNotificaiton(channel, &notification.contextSwitch);
        return 0;
    }
    const int rc = HostNotify(channel, CISP_CMD_CH_FOCUS_DRIVER_INIT_FAILED, notification.id);
    return rc == 0 && setUp ? hCtrl_->NotificationAckProcess(channel, notification.id) : rc;
}

/// The channel to the host is the RPC client's, so its task carries the message.
int CDualStreamControllerBase::HostNotify(std::size_t channel, eCIspCmdID command,
                                          std::uint32_t notification) {
    auto* const message = new (notificationBlock_)
        sCIspControllerCmdHdrCh{.id = command, .dest = {static_cast<std::uint16_t>(channel)}};
    PELLUM_ERROR(debugLevel_, "%s: Notification (%d) sent back to the host.\n", NameGet(),
                 notification);
    return hRpc_->Notify(message);
}
