#include "pellum/filters/CIOObject.h"

#include "arch/processor.h"
#include "pellum/buffers/CBuffer.h"
#include "pellum/buffers/CBufferPool.h"
#include "pellum/check.h"
#include "pellum/filters/CPipe.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CMailboxPool.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"

#include <algorithm>
#include <cstring>

namespace port = pellum::port;

namespace {

// Commands that may wait in an object's mailbox.
constexpr std::size_t mailbox_depth = 32;

template <typename T>
std::span<T> allocate(std::size_t count, const char* check) {
    if (count == 0) return {};
    return {pellum::create_array<T>(check, count), count};
}

SEMA acquire_semaphore(const char* check) {
    const SEMA semaphore = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, check, semaphore != 0);
    return semaphore;
}

/// Signals that nobody has seen any more don't matter.
void return_semaphore(SEMA semaphore) {
    port::clear(semaphore);
    CSemaphorePool::Instance()->Return(semaphore);
}

} // namespace

// --- building and ending -----------------------------------------------------------------------

CIOObject::CIOObject(const char* name, CObject* parent, int priority, std::size_t inputs,
                     std::size_t outputs, std::size_t buffPools)
    : CObject(name, parent), priority_(priority) {
    PELLUM_CHECK(PRE, priority != 0, (void)0);
    PELLUM_CHECK(PRE, (inputs > 0) || (outputs > 0), (void)0);
    PELLUM_CHECK(PRE, CTaskPool::Instance() != 0);
    PELLUM_CHECK(PRE, CSemaphorePool::Instance() != 0);
    inputPipe_ = allocate<CPipe*>(inputs, "inputPipe != 0");
    inputPipeEnable_ = allocate<bool>(inputs, "inputPipeEnable != nullptr");
    outputPipe_ = allocate<CPipe*>(outputs, "outputPipe != 0");
    buffPool_ = allocate<CBufferPool*>(buffPools, "buffPool != 0");
    std::ranges::fill(inputPipeEnable_, true);
}

void CIOObject::ChannelsCreate(std::size_t channels) {
    channelStarted_ = allocate<bool>(channels, "channelState != 0");
    std::ranges::fill(inputPipeEnable_, false);
}

void CIOObject::Spawn(std::size_t stacksize, std::size_t extraCount, const SEMA* extraSemaphores,
                      bool fpu) {
    PELLUM_CHECK(PRE, CMailboxPool::Instance() != 0);
    PELLUM_CHECK(PRE, stacksize != 0);
    const std::size_t inputs = inputPipe_.size();
    extraSemas_ = extraCount;
    semaArray_ = allocate<SEMA>(1 + extraCount + inputs + 1, "semaArray != (SEMA *)0");
    semaArray_[0] = acquire_semaphore("cmdMboxSema != (SEMA)0");
    std::copy_n(extraSemaphores, extraCount, &semaArray_[1]);
    for (SEMA& semaphore : semaArray_.subspan(1 + extraCount, inputs))
        semaphore = acquire_semaphore("semaArray[index] != (SEMA)0");

    cmdMbox_ = CMailboxPool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, cmdMbox_ != (MBOX)0);
    const bool open = Mailbox().open(sizeof(sCIOObjectCmd), mailbox_depth);
    PELLUM_CHECK(ASSERT, open);
    Mailbox().attach(semaArray_[0]);

    cmdSema_ = acquire_semaphore("cmdSema != (SEMA)0");
    CTaskPool::Instance()->Spawn(NameGet(), priority_, stacksize, TaskWrapper, this, fpu, &task_);
    PELLUM_CHECK(ASSERT, task_ != (TASK)0);
    port::wait(cmdSema_, PELLUM_FOR_EVER);
}

CIOObject::~CIOObject() {
    if (task_ != 0) {
        Request(IOObjectOpcode::die);
        port::wait(cmdSema_, PELLUM_FOR_EVER);
        return_semaphore(cmdSema_);
        Mailbox().attach(0);
        Mailbox().close();
        CMailboxPool::Instance()->Return(cmdMbox_);
        for (const SEMA semaphore : semaArray_.first(semaArray_.size() - 1))
            return_semaphore(semaphore);
        for (std::size_t i = 0; i < extraSemas_; ++i)
            CSignalPool::Instance()->Return();
        delete[] semaArray_.data();
    }
    delete[] channelStarted_.data();
    delete[] buffPool_.data();
    delete[] outputPipe_.data();
    delete[] inputPipeEnable_.data();
    delete[] inputPipe_.data();
}

// --- what other tasks call -----------------------------------------------------------------------

int CIOObject::Setup() { return Request(IOObjectOpcode::setup); }
int CIOObject::TearDown() { return Request(IOObjectOpcode::tear_down); }
int CIOObject::Start() { return Request(IOObjectOpcode::start); }
int CIOObject::Stop() { return Request(IOObjectOpcode::stop); }

int CIOObject::Request(IOObjectOpcode opcode, std::initializer_list<std::uint64_t> arguments,
                       int timeout) {
    PELLUM_CHECK(PRE, task_ != (TASK)0, return -1);
    sCIOObjectCmd cmd = CmdBuild(static_cast<std::int32_t>(opcode), arguments.begin(),
                                 arguments.size() * sizeof(std::uint64_t));
    return Cmd(&cmd, timeout);
}

sCIOObjectCmd CIOObject::CmdBuild(std::int32_t opcode, const void* arguments, std::size_t size) {
    sCIOObjectCmd cmd = {};
    pellumMsgCmd& payload = cmd.message.command;
    PELLUM_CHECK(PRE, size <= sizeof(payload.arguments), size = 0);
    payload.opcode = opcode;
    if (size != 0) std::memcpy(payload.arguments, arguments, size);
    const arch::IrqMask mask;
    cmd.message.header =
        pellumMsgHeader(pellumMsgKind::command, issuedCmdCounter_++, sizeof(payload.opcode) + size);
    return cmd;
}

int CIOObject::Cmd(sCIOObjectCmd* cmd, int timeout) {
    PELLUM_CHECK(PRE, task_ != (TASK)0, return -1);
    cmd->message.acknowledge = timeout != 0 ? port::self() : 0;
    cmd->message.refused = 0;
    if (timeout == 0) return Mailbox().send(cmd) ? 0 : -1;
    return Mailbox().call(cmd, timeout) == PELLUM_OK && !cmd->message.refused ? 0 : -1;
}

// --- the task --------------------------------------------------------------------------------

void CIOObject::TaskWrapper() {
    auto& object = *static_cast<CIOObject*>(CTaskPool::InqTaskArg());
    const SEMA state_changed = object.cmdSema_;
    port::signal(state_changed);
    object.Task();
    port::signal(state_changed); // the object may be gone now
    CTaskPool::Instance()->Terminate(0);
}

void CIOObject::Task() {
    running_ = true;
    while (running_) {
        const SEMA semaphore = port::wait_any(semaArray_.data());
        const auto place =
            static_cast<std::size_t>(std::ranges::find(semaArray_, semaphore) - semaArray_.begin());
        if (place == 0)
            CmdProcess();
        else if (place <= extraSemas_)
            SignalReady(semaphore);
        else
            InputReady(place - extraSemas_ - 1);
    }
}

void CIOObject::SignalReady(SEMA semaphore) {
    if (processCmdOnly_ && !stopPending_) return;
    const int rc = SignalProcessor(semaphore);
    PELLUM_CHECK(ASSERT, rc == 0, (void)0);
    ++processed_.signals;
}

/// Takes one message: the pipe signals again while there are more, and commands come first.
void CIOObject::InputReady(std::size_t pin) {
    if (processCmdOnly_ || !inputPipeEnable_[pin]) return InputPipeDrop(pin);
    pellumMsg message;
    if (inputPipe_[pin]->Pend(&message, 0) == 0) InputProcess(&message, pin);
}

void CIOObject::InputPipeDrop(std::size_t pin) {
    const CPipe::Dropped dropped = inputPipe_[pin]->Drop();
    processed_.droppedMessages += dropped.messages;
    processed_.droppedBuffers += dropped.buffers;
}

void CIOObject::InputProcess(pellumMsg* pMsg, std::size_t pin) {
    switch (pMsg->kind()) {
    case pellumMsgKind::data:
        DataProcessor(pin, pMsg->size(), &pMsg->data);
        ++processed_.data;
        break;
    case pellumMsgKind::buffer_reference: {
        const std::size_t count = pMsg->buffers().size();
        BufferProcessor(pin, count, pMsg->references.buffers, pMsg->size_behind(PELLUMMSG_REF_SIZE),
                        pMsg->references.extra);
        processed_.buffers += count;
        break;
    }
    case pellumMsgKind::command: {
        pellumMsgCmd& command = pMsg->command;
        const int rc =
            CmdProcessor(static_cast<std::uint32_t>(command.opcode),
                         pMsg->size_behind(sizeof(command.opcode)), 0, command.arguments);
        PELLUM_CHECK(ASSERT, rc == 0, (void)0);
        ++processed_.commands;
        break;
    }
    }
    ++processed_.messages;
}

// --- commands --------------------------------------------------------------------------------

void CIOObject::CmdProcess() {
    if (deferredCmdAck_) return; // CmdAcknowledge() announces again what waits
    if (!Mailbox().receive(&cmd_)) return;
    processing_ = true;
    acknowledged_ = false;
    cmdLog_[processedCmdCounter_ % cmdLogSize] = cmd_.message.command.opcode;
    CmdExecute();
    if (!deferredCmdAck_) CmdAcknowledge();
    processing_ = false;
    ++processedCmdCounter_;
}

void CIOObject::CmdExecute() {
    pellumMsgCmd& command = cmd_.message.command;
    const auto argument = [&](std::size_t index) {
        std::uint64_t word;
        std::memcpy(&word, command.arguments + index * sizeof(word), sizeof(word));
        return word;
    };
    int rc = 0;
    switch (static_cast<IOObjectOpcode>(command.opcode)) {
    case IOObjectOpcode::die:
        PELLUM_CHECK(PRE, processCmdOnly_ == true, (void)0);
        for (std::size_t pin = 0; pin < inputPipe_.size(); ++pin)
            Sources(pin, nullptr);
        running_ = false;
        break;
    case IOObjectOpcode::tear_down:
        PELLUM_CHECK(PRE, processCmdOnly_ == true, (void)0);
        TearDownExecute();
        break;
    case IOObjectOpcode::setup:
        PELLUM_CHECK(PRE, processedCmdCounter_ == 0, (void)0);
        SetupExecute();
        break;
    case IOObjectOpcode::start:
        if (!processCmdOnly_) break;
        processCmdOnly_ = false;
        Started();
        break;
    case IOObjectOpcode::stop:
        if (processCmdOnly_) break;
        processCmdOnly_ = true;
        Stopped();
        stopPending_ = deferredCmdAck_;
        break;
    case IOObjectOpcode::bind_input:
        rc = Sources(argument(0), reinterpret_cast<CPipe*>(argument(1)));
        break;
    case IOObjectOpcode::bind_buffer_pool:
        rc = BufferPool(argument(0), reinterpret_cast<CBufferPool*>(argument(1)));
        break;
    case IOObjectOpcode::bind_output:
        rc = Consumers(argument(0), reinterpret_cast<CPipe*>(argument(1)));
        break;
    case IOObjectOpcode::channel_start:
        channelStarted_[argument(0)] = true;
        std::ranges::fill(inputPipeEnable_.subspan(argument(1), argument(2)), true);
        ChannelStarted(argument(0));
        break;
    case IOObjectOpcode::channel_stop:
        std::ranges::fill(inputPipeEnable_.subspan(argument(1), argument(2)), false);
        channelStarted_[argument(0)] = false;
        ChannelStopped(argument(0));
        break;
    default:
        rc = CmdProcessor(static_cast<std::uint32_t>(command.opcode),
                          cmd_.message.size_behind(sizeof(command.opcode)),
                          Awaited() ? pellum::profile.message_payload - sizeof(command.opcode) : 0,
                          command.arguments);
    }
    PELLUM_CHECK(ASSERT, rc == 0, (void)0);
}

void CIOObject::CmdDeferringRequest() {
    PELLUM_CHECK(PRE, deferredCmdAck_ == false, (void)0);
    if (Awaited()) deferredCmdAck_ = true;
}

void CIOObject::CmdRefuse() {
    if (processing_) cmd_.message.refused = 1;
}

void CIOObject::CmdAbandon() {
    cmd_.message.refused = 1;
    CmdAcknowledge();
}

void CIOObject::CmdAcknowledge() {
    if (Awaited()) {
        acknowledged_ = true;
        Mailbox().acknowledge(&cmd_);
    }
    if (deferredCmdAck_) {
        deferredCmdAck_ = false;
        Mailbox().attach(semaArray_[0]);
    }
    if (stopPending_) {
        stopPending_ = false;
        PELLUM_MESSAGE(debugLevel_, "%s: STOP", NameGet());
    }
}

// --- pins ------------------------------------------------------------------------------------

int CIOObject::Sources(std::size_t pin, CPipe* pipe) {
    PELLUM_CHECK_TEXT(PRE, "pin < inputs", pin < inputPipe_.size(), return -1);
    const SEMA semaphore = semaArray_[1 + extraSemas_ + pin];
    if (CPipe* const bound = inputPipe_[pin]) {
        bound->AttachFilter(nullptr);
        bound->AttachSemaphore(0);
        port::clear(semaphore);
        InputPipeDrop(pin);
    }
    inputPipe_[pin] = pipe;
    if (pipe != nullptr) {
        pipe->AttachSemaphore(semaphore);
        pipe->AttachFilter(this);
    }
    return 0;
}

int CIOObject::Consumers(std::size_t pin, CPipe* pipe) {
    PELLUM_CHECK_TEXT(PRE, "pin < outputs", pin < outputPipe_.size(), return -1);
    outputPipe_[pin] = pipe;
    return 0;
}

int CIOObject::BufferPool(std::size_t pin, CBufferPool* pool) {
    PELLUM_CHECK_TEXT(PRE, "pin < buffPools", pin < buffPool_.size(), return -1);
    buffPool_[pin] = pool;
    return 0;
}

// --- defaults --------------------------------------------------------------------------------

void CIOObject::SetupExecute() { PELLUM_MESSAGE(debugLevel_, "%s: SETUP", NameGet()); }
void CIOObject::TearDownExecute() { PELLUM_MESSAGE(debugLevel_, "%s: TEARDOWN", NameGet()); }
void CIOObject::Started() { PELLUM_MESSAGE(debugLevel_, "%s: START", NameGet()); }
void CIOObject::Stopped() {
    PELLUM_MESSAGE(debugLevel_, "%s: %s", NameGet(), deferredCmdAck_ ? "GOING TO STOP" : "STOP");
}
void CIOObject::ChannelStarted(std::size_t channel) {
    PELLUM_MESSAGE(debugLevel_, "%s: CH = %zu START", NameGet(), channel);
}
void CIOObject::ChannelStopped(std::size_t channel) {
    PELLUM_MESSAGE(debugLevel_, "%s: CH = %zu STOP", NameGet(), channel);
}

void CIOObject::BufferProcessor(std::size_t, std::size_t count, CBuffer** buffers, std::size_t,
                                void*) {
    for (CBuffer* const buffer : std::span(buffers, count))
        if (buffer != nullptr) buffer->Release();
}
void CIOObject::DataProcessor(std::size_t, std::size_t, void*) {}
int CIOObject::SignalProcessor(SEMA) { return 0; }

int CIOObject::CmdProcessor(std::size_t, std::size_t, std::size_t, void*) {
    PELLUM_CHECK_TEXT(ASSERT, "0", false, (void)0); // who gets commands of his own has this, too
    return 0;
}

bool CIOObject::IsTrigger(std::size_t size, void* data) {
    struct Trigger {
        std::uint64_t word;
        std::uint32_t seen;
        std::uint32_t rest;
    } trigger;
    if (size != sizeof(trigger)) return false;
    std::memcpy(&trigger, data, sizeof(trigger));
    if (trigger.word != 0xFFFFFFFC) return false;
    trigger.seen = 0x08042006;
    std::memcpy(data, &trigger, sizeof(trigger));
    return true;
}

// --- description -----------------------------------------------------------------------------

namespace {

template <typename T>
void print_pins(PellumPrinter print, const char* title, const char* what,
                std::span<T* const> pins) {
    if (pins.empty()) return;
    const auto unbound = static_cast<std::size_t>(std::ranges::count(pins, nullptr));
    print("  %s = %zu, max = %zu\n", title, pins.size() - unbound, pins.size());
    for (std::size_t pin = 0; pin < pins.size(); ++pin)
        if (pins[pin] != nullptr)
            print("    pin [%02d] - %s = %p (%s)\n", static_cast<int>(pin), what,
                  static_cast<void*>(pins[pin]), pins[pin]->NameGet());
}

void print_semaphore(PellumPrinter print, const char* title, SEMA semaphore) {
    print("%s%#04x [%s]\n", title, static_cast<unsigned>(semaphore),
          CSemaphorePool::SemaStatus(semaphore, nullptr));
}

} // namespace

int CIOObject::Info() const {
    const PellumPrinter print = Outputter();
    const int result = CObject::Info();
    if (task_ != 0) InfoTask(print);
    print_pins<CPipe>(print, "inputs", "pipe", inputPipe_);
    print_pins<CPipe>(print, "outputs", "pipe", outputPipe_);
    print_pins<CBufferPool>(print, "buffer pools", "pool", buffPool_);
    return result;
}

void CIOObject::InfoTask(PellumPrinter print) const {
    print("  Thread = %#x, priority = %d\n", static_cast<unsigned>(task_),
          CTaskPool::PriorityGet(task_));
    print_semaphore(print, "  Command Mailbox semaphore = ", semaArray_[0]);
    print_semaphore(print, "  Command reply semaphore = ", cmdSema_);
    print("  Semaphores\n");
    for (const SEMA semaphore : semaArray_.first(semaArray_.size() - 1))
        print_semaphore(print, "    ", semaphore);
    print("  Started = %s\n", processCmdOnly_ ? "NO" : "YES");
    print("  Commands issued = %zu, processed = %zu %s\n", issuedCmdCounter_, processedCmdCounter_,
          processing_ ? "[currently processing one]" : "");

    const std::size_t seen = processedCmdCounter_ + (processing_ ? 1 : 0);
    print("  Command log [Last issued first]:\n");
    if (seen == 0) print("    No commands issued so far.\n");
    for (std::size_t ordinal = seen; ordinal-- > seen - std::min(seen, cmdLogSize);)
        print("    [%08u] -> %#08x\n", static_cast<unsigned>(ordinal),
              static_cast<unsigned>(cmdLog_[ordinal % cmdLogSize]));

    if (!inputPipe_.empty()) {
        print("  Processed signals = %zu\n", processed_.signals);
        if (processed_.messages != 0) {
            print("  Processed messages = %zu\n", processed_.messages);
            print("  Processed buffers = %zu\n", processed_.buffers);
            print("  Processed data messages = %zu\n", processed_.data);
            print("  Processed in-line commands = %zu\n", processed_.commands);
        }
        if (processed_.droppedMessages != 0) {
            print("  Dropped messages = %zu\n", processed_.droppedMessages);
            print("  Dropped buffers = %zu\n", processed_.droppedBuffers);
        }
    }
    if (!outputPipe_.empty()) print("  Delivered Messages = %zu\n", deliveredMessages_);
}
