// The controller's state machine, and that of each stream.

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/framework/CRPCClient.h"
#include "neural/common/misc/time_code.h"
#include "neural/controller/target/CNEXOController.h"
#include "pellum/lending/CBufferPoolDynamicManagerSynch.h"
#include "pellum/objects/machine_rows.h"

using fsm::on, fsm::state;

// Holds two tables of one format: a header, then each state followed by the events it takes, then
// an end row. A row gives the event, the next state and, if there is work to do, a function. Being
// nested, the struct may use the controller's private members. In the main table STATE_STARTED
// takes a stop but stays as it is, and has no row for a reset; only a power off leads out of it.
struct CNEXOController::Machines {
    static constexpr std::size_t events = 32, history = 0;
    static constexpr int debugLevel = 10;

    // Nothing leads to STATE_STOPPED: a firmware that was started stays so.
    enum State { STATE_POWERED_OFF, STATE_READY, STATE_STOPPED, STATE_STARTED };
    // clang-format off
    static constexpr sCFSMElem main[] = {
        sCFSMElem::Header("FSM"),
        state<STATE_POWERED_OFF>,
            on<EVENT_POWER_ON,  STATE_READY,       &CNEXOController::PowerOnEvent>,
        state<STATE_READY>,
            on<EVENT_RESET,     STATE_READY>,
            on<EVENT_STOP,      STATE_READY>,
            on<EVENT_START,     STATE_STARTED>,
            on<EVENT_POWER_OFF, STATE_POWERED_OFF, &CNEXOController::PowerOffEvent>,
        state<STATE_STOPPED>,
            on<EVENT_RESET,     STATE_READY>,
            on<EVENT_STOP,      STATE_STOPPED>,
            on<EVENT_START,     STATE_STARTED>,
            on<EVENT_POWER_OFF, STATE_POWERED_OFF, &CNEXOController::PowerOffEvent>,
        state<STATE_STARTED>,
            on<EVENT_START,     STATE_STARTED>,
            on<EVENT_STOP,      STATE_STARTED>,
            on<EVENT_POWER_OFF, STATE_POWERED_OFF, &CNEXOController::PowerOffEvent>,
        sCFSMElem::End(),
    };
    // clang-format on

    static int ChannelCmd(const Stream& stream) {
        const CNEXOController& it = *stream.controller;
        const double frequency = IspTimestampFrequency();
        const auto begin = static_cast<double>(IspTimeCodeGet());
        it.Print("[%s: %.6f] CH = %zx CMD = %#04x [%s]\n", it.NameGet(), begin / frequency,
                 std::size_t{it.cmd_.word.value}, it.current_.id, it.current_.name);
        // Only the Print above lies between the two readings, so the delta measures that line and
        // not the work of a command.
        const auto end = static_cast<double>(IspTimeCodeGet());
        NEURAL_TRACE(it.DbgLevelGet(), "[%s: %.6f (delta: %f us)] CMD = %#04x [%s] Executed.",
                     it.NameGet(), end / frequency, (end - begin) * 1e6 / frequency, it.current_.id,
                     it.current_.name);
        return 0;
    }
    // The table uses this in one place, for CH_EVENT_CMD_READY while the channel is off. The -1
    // marks the event as failed, where ChannelCmd returns 0.
    static int ChannelCmdInvalid(const Stream& stream) {
        const CNEXOController& it = *stream.controller;
        it.Print("CH = %zx NOT READY, CMD = %#04x [%s]\n", std::size_t{it.cmd_.word.value},
                 it.current_.id, it.current_.name);
        return -1;
    }
    static void ChannelSetup(Stream&) {
        // Goes through the global client, not the controller's hRpc_, and so has to allow for
        // there being none.
        if (CRPCClient::instance != nullptr) CRPCClient::instance->TracePost2Host(0, 0);
    }
    // A channel leaves CH_STATE_OFF only by a setup and returns to it only by a teardown, which
    // has a row in CH_STATE_READY and CH_STATE_STOPPED alone. A channel that runs or stands by
    // must therefore be stopped first. CH_STATE_STANDBY can be entered only from CH_STATE_RUN.
    enum ChannelState {
        CH_STATE_OFF,
        CH_STATE_READY,
        CH_STATE_STOPPED,
        CH_STATE_STANDBY,
        CH_STATE_RUN,
    };
    // CH_EVENT_CMD and CH_EVENT_CMD_READY differ only while the channel is off; in the other
    // states both run ChannelCmd and lead to the same state. In CH_STATE_READY either one moves
    // the channel to CH_STATE_STOPPED, and a reset brings it back.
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
    // clang-format off
    static constexpr sCFSMElem channel[] = {
        sCFSMElem::Header("FSMCh"),
        state<CH_STATE_OFF>,
            on<CH_EVENT_CMD,       CH_STATE_OFF,     ChannelCmd>,
            on<CH_EVENT_CMD_READY, CH_STATE_OFF,     ChannelCmdInvalid>,
            on<CH_EVENT_STOP,      CH_STATE_OFF>,
            on<CH_EVENT_SETUP,     CH_STATE_READY,   ChannelSetup>,
        state<CH_STATE_READY>,
            on<CH_EVENT_RESET,     CH_STATE_READY>,
            on<CH_EVENT_CMD,       CH_STATE_STOPPED, ChannelCmd>,
            on<CH_EVENT_CMD_READY, CH_STATE_STOPPED, ChannelCmd>,
            on<CH_EVENT_STOP,      CH_STATE_READY>,
            on<CH_EVENT_START,     CH_STATE_RUN>,
            on<CH_EVENT_TEARDOWN,  CH_STATE_OFF>,
        state<CH_STATE_STOPPED>,
            on<CH_EVENT_RESET,     CH_STATE_READY>,
            on<CH_EVENT_CMD,       CH_STATE_STOPPED, ChannelCmd>,
            on<CH_EVENT_CMD_READY, CH_STATE_STOPPED, ChannelCmd>,
            on<CH_EVENT_STOP,      CH_STATE_STOPPED>,
            on<CH_EVENT_START,     CH_STATE_RUN>,
            on<CH_EVENT_TEARDOWN,  CH_STATE_OFF>,
        state<CH_STATE_STANDBY>,
            on<CH_EVENT_STOP,      CH_STATE_STOPPED>,
            on<CH_EVENT_START,     CH_STATE_RUN>,
            on<CH_EVENT_CMD,       CH_STATE_STANDBY, ChannelCmd>,
            on<CH_EVENT_CMD_READY, CH_STATE_STANDBY, ChannelCmd>,
        state<CH_STATE_RUN>,
            on<CH_EVENT_START,     CH_STATE_RUN>,
            on<CH_EVENT_CMD,       CH_STATE_RUN,     ChannelCmd>,
            on<CH_EVENT_CMD_READY, CH_STATE_RUN,     ChannelCmd>,
            on<CH_EVENT_STANDBY,   CH_STATE_STANDBY>,
            on<CH_EVENT_STOP,      CH_STATE_STOPPED>,
        sCFSMElem::End(),
    };
    // clang-format on
};

// The context is the controller itself, because the functions in this table are its members.
void* CNEXOController::MainMachineCreate() {
    char name[nameSize];
    return CFSM::Instance()->Create(Machines::main, NameAppend(name, "FSM"), this,
                                    Machines::STATE_POWERED_OFF, Machines::events,
                                    Machines::history, Machines::debugLevel);
}

// The context here is the stream's own descriptor, so chDescr_ must stay where it is for as long
// as the machine exists. The stream's number goes into the name to tell the machines apart.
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
    // The pool is sized for all streams together: two streams give 40 buffers. Its priority is the
    // controller's less 16, so 100 would become 84.
    hPoolMan_ = neural::make<CBufferPoolDynamicManagerSynch>(
        "h->hPoolMan != 0", NameAppend(name, "PoolMan"), this, priority_ - more_urgent,
        bufH2T_.manager, bufH2T_.index, bufT2H_.manager, bufT2H_.index, buffers_a_stream * streams_,
        describeEmptySlots_);
    Profiling("DYNPOOL_CREATED");
    // PowerOffEvent hands this pointer to ControllerDelete, so it needs a definite value from the
    // start.
    controller_ = nullptr;
    // ChannelCmd and ChannelCmdInvalid follow this pointer without a test, so it has to be set
    // before a stream gets a command.
    for (Stream& stream : std::span(chDescr_.get(), streams_))
        stream.controller = this;
    Print("[%s] CTRL READY\n", NameGet());
    Profiling("CTRL_READY");
    hRpc_->TracePost2Host(0, 0);
    return 0;
}

int CNEXOController::PowerOffEvent() {
    // The controller goes first, while the pool still exists. The table allows another power on
    // afterwards, which makes a new pool.
    ControllerDelete(controller_);
    hPoolMan_.reset();
    return 0;
}

// The status returned here tells only whether the event could be posted. What came of it reaches
// CmdQuickCallback, which answers the host.
eCQelCmdStatus CNEXOController::PostEvent(Event event) {
    return CFSM::PostCallback(fsm_, event, CmdQuickCallback) == 0 ? CQEL_STATUS_SUCCESS
                                                                  : CQEL_STATUS_FAILURE;
}

// The cast relies on the context given in MainMachineCreate. A stream's machine has a Stream as
// its context, so it cannot use this callback. Results other than CFSM_DONE and CFSM_INVALID are
// reported as failures.
void CNEXOController::CmdQuickCallback(void* controller, int result) {
    static_cast<CNEXOController*>(controller)
        ->Reply(result == CFSM_DONE      ? CQEL_STATUS_SUCCESS
                : result == CFSM_INVALID ? CQEL_STATUS_NOT_ACCEPTED
                                         : CQEL_STATUS_FAILURE);
}
