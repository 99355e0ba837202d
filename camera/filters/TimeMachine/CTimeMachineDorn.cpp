#include "camera/filters/TimeMachine/CTimeMachineDorn.h"

int CTimeMachineDorn::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                                   void* arguments) {
    namespace c = tm_command;
    using T = CTimeMachineDorn;
    static constexpr camera::Handlers<c::total> handlers{
        c::PropertyWrite.on<&T::CmdPairingWrite>(),
        c::PropertyRead.on<&T::CmdPairingRead>(),
        c::MSControlEnable.on<&T::CmdMSControlEnable>(),
        c::SuspendQueue.on<&T::CmdSuspendAll>(),
        c::CmdReleaseInternalBuffers.on<&T::CmdRelease>(),
        c::EnqueueFrameEnable.on<&T::CmdEnqueueFrameEnable>(),
    };
    const auto handler = handlers[opcode];
    if (handler == nullptr) return CTimeMachine::CmdProcessor(opcode, size, replyCapacity, arguments);
    handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    return 0;
}

void CTimeMachineDorn::ParamReset(std::size_t channel) {
    CTimeMachine::ParamReset(channel);
    syncGroup_ &= ~(1u << channel);
}

void CTimeMachineDorn::CmdPairingWrite(const Head& head, u32 id, u32 value) {
    if (id == ISP_PROPERTY_TM_MS_SYNC_ENABLE)
        bMSSyncEnable = value != 0;
    else if (id != ISP_PROPERTY_TM_MULTICAM_SYNC_MASK)
        CmdPropertyWrite(head, id, value);
    else if (multiCamsSyncBitMask != 0)
        CAMERA_REFUSE("%s: channels %#x still owe a frame", NameGet(), multiCamsSyncBitMask);
    else
        multiCamsSyncBitMask = multiCamsSyncBitMaskInit = value;
}

void CTimeMachineDorn::CmdPairingRead(const Head& head, u32 id, u32& value) {
    if (id == ISP_PROPERTY_TM_MS_SYNC_ENABLE)
        value = bMSSyncEnable;
    else if (id == ISP_PROPERTY_TM_MULTICAM_SYNC_MASK)
        value = multiCamsSyncBitMask;
    else
        CmdPropertyRead(head, id, value);
}

void CTimeMachineDorn::CmdMSControlEnable(const Head&, u32 channelMask) {
    syncGroup_ = channelMask;
    for (const Descr& descr : chDescr)
        if (InSyncGroup(descr.ch)) PELLUM_MESSAGE(debugLevel_, "TM: ch %zu in sync group", descr.ch);
}

void CTimeMachineDorn::CmdSuspendAll(const Head&, u16 on) {
    for (Descr& descr : chDescr)
        descr.bSuspendQueue = descr.bSuspendHold = on != 0;
}

void CTimeMachineDorn::CmdRelease(const Head& head) {
    if (Descr* const descr = DescrOf(head)) descr->ReleaseInternalBuffers();
}

void CTimeMachineDorn::CmdEnqueueFrameEnable(const Head& head, bool enable, bool all) {
    if (DescrOf(head) == nullptr) return;
    const bool group = all && InSyncGroup(head.channel);
    for (Descr& descr : chDescr)
        if (descr.ch == head.channel || (group && InSyncGroup(descr.ch))) descr.bEnqueueAll = enable;
}
