// The controller's state machine, and that of each stream.

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/framework/CRPCClient.h"
#include "neural/common/misc/time_code.h"
#include "neural/controller/target/CNEXOController.h"
#include "pellum/lending/CBufferPoolDynamicManagerSynch.h"

#define STATE(state) sCFSMElem::State(state, #state)
#define ON(event, next, ...)                                                                       \
    sCFSMElem::Transition(event, #event, next, #next __VA_OPT__(, ) __VA_ARGS__)

struct CNEXOController::Machines {
    static constexpr std::size_t events = 32, history = 0;
    static constexpr int debugLevel = 10;

    static int Succeed(void*) { return 0; }
    static int PowerOn(void* it) { return static_cast<CNEXOController*>(it)->PowerOnEvent(); }
    static int PowerOff(void* it) { return static_cast<CNEXOController*>(it)->PowerOffEvent(); }
    static constexpr sCFSMElem::Action ResetEvent = Succeed, StartEvent = Succeed,
                                       StopEvent = Succeed, ForcePowerOffEvent = PowerOff;

    // Nothing leads to STATE_STOPPED: a firmware that was started stays so.
    enum State { STATE_POWERED_OFF, STATE_READY, STATE_STOPPED, STATE_STARTED };
    static constexpr sCFSMElem main[] = {
        sCFSMElem::Header("FSM"),
        STATE(STATE_POWERED_OFF),
        ON(EVENT_POWER_ON, STATE_READY, PowerOn),
        STATE(STATE_READY),
        ON(EVENT_RESET, STATE_READY, ResetEvent),
        ON(EVENT_STOP, STATE_READY),
        ON(EVENT_START, STATE_STARTED, StartEvent),
        ON(EVENT_POWER_OFF, STATE_POWERED_OFF, PowerOff),
        STATE(STATE_STOPPED),
        ON(EVENT_RESET, STATE_READY, ResetEvent),
        ON(EVENT_STOP, STATE_STOPPED),
        ON(EVENT_START, STATE_STARTED, StartEvent),
        ON(EVENT_POWER_OFF, STATE_POWERED_OFF, PowerOff),
        STATE(STATE_STARTED),
        ON(EVENT_START, STATE_STARTED, StartEvent),
        ON(EVENT_STOP, STATE_STARTED, StopEvent),
        ON(EVENT_POWER_OFF, STATE_POWERED_OFF, ForcePowerOffEvent),
        sCFSMElem::End(),
    };

    static int ChannelCmd(void* stream) {
        const CNEXOController& it = *static_cast<Stream*>(stream)->controller;
        const double frequency = IspTimestampFrequency();
        const auto begin = static_cast<double>(IspTimeCodeGet());
        it.Print("[%s: %.6f] CH = %zx CMD = %#04x [%s]\n", it.NameGet(), begin / frequency,
                 std::size_t{it.cmd_.word.value}, it.current_.id, it.current_.name);
        const auto end = static_cast<double>(IspTimeCodeGet());
        NEURAL_TRACE(it.DbgLevelGet(), "[%s: %.6f (delta: %f us)] CMD = %#04x [%s] Executed.",
                     it.NameGet(), end / frequency, (end - begin) * 1e6 / frequency, it.current_.id,
                     it.current_.name);
        return 0;
    }
    static int ChannelCmdInvalid(void* stream) {
        const CNEXOController& it = *static_cast<Stream*>(stream)->controller;
        it.Print("CH = %zx NOT READY, CMD = %#04x [%s]\n", std::size_t{it.cmd_.word.value},
                 it.current_.id, it.current_.name);
        return -1;
    }
    static int ChannelSetup(void*) {
        if (CRPCClient::instance != nullptr) CRPCClient::instance->TracePost2Host(0, 0);
        return 0;
    }
    static constexpr sCFSMElem::Action ChannelReset = Succeed, ChannelStart = Succeed,
                                       ChannelStop = Succeed, ChannelStandby = Succeed,
                                       ChannelTearDown = Succeed;

    enum ChannelState {
        CH_STATE_OFF,
        CH_STATE_READY,
        CH_STATE_STOPPED,
        CH_STATE_STANDBY,
        CH_STATE_RUN,
    };
    enum ChannelEvent {
        CH_EVENT_START,
        CH_EVENT_STOP,
        CH_EVENT_STANDBY,
        CH_EVENT_RESET,
        CH_EVENT_CMD_READY,
        CH_EVENT_CMD,
        CH_EVENT_SETUP,
        CH_EVENT_TEARDOWN,
    };
    static constexpr sCFSMElem channel[] = {
        sCFSMElem::Header("FSMCh"),
        STATE(CH_STATE_OFF),
        ON(CH_EVENT_CMD, CH_STATE_OFF, ChannelCmd),
        ON(CH_EVENT_CMD_READY, CH_STATE_OFF, ChannelCmdInvalid),
        ON(CH_EVENT_STOP, CH_STATE_OFF),
        ON(CH_EVENT_SETUP, CH_STATE_READY, ChannelSetup),
        STATE(CH_STATE_READY),
        ON(CH_EVENT_RESET, CH_STATE_READY, ChannelReset),
        ON(CH_EVENT_CMD, CH_STATE_STOPPED, ChannelCmd),
        ON(CH_EVENT_CMD_READY, CH_STATE_STOPPED, ChannelCmd),
        ON(CH_EVENT_STOP, CH_STATE_READY),
        ON(CH_EVENT_START, CH_STATE_RUN, ChannelStart),
        ON(CH_EVENT_TEARDOWN, CH_STATE_OFF, ChannelTearDown),
        STATE(CH_STATE_STOPPED),
        ON(CH_EVENT_RESET, CH_STATE_READY, ChannelReset),
        ON(CH_EVENT_CMD, CH_STATE_STOPPED, ChannelCmd),
        ON(CH_EVENT_CMD_READY, CH_STATE_STOPPED, ChannelCmd),
        ON(CH_EVENT_STOP, CH_STATE_STOPPED),
        ON(CH_EVENT_START, CH_STATE_RUN, ChannelStart),
        ON(CH_EVENT_TEARDOWN, CH_STATE_OFF, ChannelTearDown),
        STATE(CH_STATE_STANDBY),
        ON(CH_EVENT_STOP, CH_STATE_STOPPED, ChannelStop),
        ON(CH_EVENT_START, CH_STATE_RUN, ChannelStart),
        ON(CH_EVENT_CMD, CH_STATE_STANDBY, ChannelCmd),
        ON(CH_EVENT_CMD_READY, CH_STATE_STANDBY, ChannelCmd),
        STATE(CH_STATE_RUN),
        ON(CH_EVENT_START, CH_STATE_RUN),
        ON(CH_EVENT_CMD, CH_STATE_RUN, ChannelCmd),
        ON(CH_EVENT_CMD_READY, CH_STATE_RUN, ChannelCmd),
        ON(CH_EVENT_STANDBY, CH_STATE_STANDBY, ChannelStandby),
        ON(CH_EVENT_STOP, CH_STATE_STOPPED, ChannelStop),
        sCFSMElem::End(),
    };
};

#undef STATE
#undef ON

void* CNEXOController::MainMachineCreate() {
    char name[nameSize];
    return CFSM::Instance()->Create(Machines::main, NameAppend(name, "FSM"), this,
                                    Machines::STATE_POWERED_OFF, Machines::events,
                                    Machines::history, Machines::debugLevel);
}

void* CNEXOController::ChannelMachineCreate(std::size_t stream) {
    char name[nameSize];
    return CFSM::Instance()->Create(
        Machines::channel, NameAppend(name, "FSMCh", static_cast<int>(stream)), &chDescr_[stream],
        Machines::CH_STATE_OFF, Machines::events, Machines::history, Machines::debugLevel);
}

int CNEXOController::PowerOnEvent() {
    constexpr int more_urgent = 16;
    constexpr std::size_t buffers_a_stream = 20;
    char name[nameSize];
    Profiling("POWER_ON");
    Print("[%s] POWERON (this=%p)\n", NameGet(), static_cast<void*>(this));
    hPoolMan_ = neural::make<CBufferPoolDynamicManagerSynch>(
        "h->hPoolMan != 0", NameAppend(name, "PoolMan"), this, priority_ - more_urgent,
        bufH2T_.manager, bufH2T_.index, bufT2H_.manager, bufT2H_.index, buffers_a_stream * streams_,
        describeEmptySlots_);
    Profiling("DYNPOOL_CREATED");
    controller_ = nullptr;
    for (Stream& stream : std::span(chDescr_.get(), streams_))
        stream.controller = this;
    Print("[%s] CTRL READY\n", NameGet());
    Profiling("CTRL_READY");
    hRpc_->TracePost2Host(0, 0);
    return 0;
}

int CNEXOController::PowerOffEvent() {
    ControllerDelete(controller_);
    hPoolMan_.reset();
    return 0;
}

eCQelCmdStatus CNEXOController::PostEvent(Event event) {
    return CFSM::PostCallback(fsm_, event, CmdQuickCallback) == 0 ? CQEL_STATUS_SUCCESS
                                                                  : CQEL_STATUS_FAILURE;
}

void CNEXOController::CmdQuickCallback(void* controller, int result) {
    static_cast<CNEXOController*>(controller)
        ->Reply(result == CFSM_DONE      ? CQEL_STATUS_SUCCESS
                : result == CFSM_INVALID ? CQEL_STATUS_NOT_ACCEPTED
                                         : CQEL_STATUS_FAILURE);
}
