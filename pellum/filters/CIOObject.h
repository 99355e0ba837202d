#pragma once
// An object that works: it owns a task, which does all of its work, one item at a time. What wakes
// the task, the most urgent first:
//   - commands from other tasks, which usually wait until theirs has run;
//   - semaphores that were handed to Spawn(), signalled by interrupts and others;
//   - messages in the pipes bound to its inputs, the first input first.
// Only that task uses the object's state. Start, stop, and what is bound to which pin are commands
// as well, so that they never meet the data half way.
//
// A new object is stopped: it serves commands and drops its input.

#include "pellum/filters/command.h"
#include "pellum/objects/CObject.h"

#include <initializer_list>
#include <span>

class CBufferPool;
class CPipe;

class CIOObject : public CObject {
  public:
    CIOObject(const char* name, CObject* parent, int priority, std::size_t inputs,
              std::size_t outputs, std::size_t buffPools);
    ~CIOObject() override; ///< stopped; waits until its task has ended

    /// Starts the task. The extra semaphores are the object's from now on, with one unit of the
    /// signal pool each.
    void Spawn(std::size_t stacksize, std::size_t extraCount, const SEMA* extraSemaphores,
               bool fpu);

    // --- for other tasks; each waits until the object's task has done it ---
    int Setup(); ///< the first command of all, if any
    int TearDown();
    virtual int Start();
    virtual int Stop();

    /// Has the object's task run a command. The command is copied. A waiting sender gets what the
    /// handler has written into the arguments; -1: refused, not done in time, or too many commands
    /// wait. A command given up before its turn never runs.
    virtual int Cmd(sCIOObjectCmd* cmd, int timeout);
    /// A command of this object's with a copy of the arguments, ready for Cmd().
    sCIOObjectCmd CmdBuild(std::int32_t opcode, const void* arguments, std::size_t size);

    // --- on the object's task: what subclasses override; those that do call these, too ---
    virtual void SetupExecute();
    virtual void TearDownExecute();
    virtual void Flush() {}
    virtual void Started();
    virtual void Stopped(); ///< may defer the acknowledgement until everything has come to rest
    virtual void ChannelStarted(std::size_t channel);
    virtual void ChannelStopped(std::size_t channel);

    /// The buffers are the handler's to release.
    virtual void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                 std::size_t size, void* data);
    virtual void DataProcessor(std::size_t pin, std::size_t size, void* data);
    /// Answers 0. The arguments aren't aligned; up to replyCapacity bytes of them go back to the
    /// sender, none when it doesn't wait.
    virtual int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                             void* arguments);
    virtual int SignalProcessor(SEMA semaphore);

    // What a pin is bound to; null: nothing. -1 for a pin that there is none of.
    virtual int Sources(std::size_t pin, CPipe* pipe);
    virtual int Consumers(std::size_t pin, CPipe* pipe);
    virtual int BufferPool(std::size_t pin, CBufferPool* pool);

    /// The sender of the current command goes on waiting after its handler has returned, until
    /// CmdAcknowledge(). Other commands wait as long.
    virtual void CmdDeferringRequest();
    virtual void CmdAcknowledge();
    /// For a handler that won't do what it was asked: the sender's Cmd() answers -1. Outside the
    /// handling of a command it does nothing: the sender of a copy that runs later has gone.
    virtual void CmdRefuse();
    /// In place of CmdAcknowledge(), where what the sender has waited for won't happen.
    virtual void CmdAbandon();

    /// Whether a data message is the one that starts a frame's work; marks it as seen.
    static bool IsTrigger(std::size_t size, void* data);

    using CObject::Info;
    int Info() const override;

  protected:
    /// Sends one of the framework's own commands.
    int Request(IOObjectOpcode opcode, std::initializer_list<std::uint64_t> arguments = {},
                int timeout = PELLUM_FOR_EVER);
    int Bind(IOObjectOpcode opcode, std::size_t pin, const void* to) {
        return Request(opcode, {pin, reinterpret_cast<std::uintptr_t>(to)});
    }
    /// For objects with channels: each has to be started before its inputs are processed.
    void ChannelsCreate(std::size_t channels);
    /// What the sender has put beside the current command.
    std::uint16_t CmdRouteGet() const { return processing_ ? cmd_.message.route : 0; }

    TASK task_ = 0;
    std::span<CPipe*> inputPipe_, outputPipe_; ///< by pin; null when unbound
    std::span<CBufferPool*> buffPool_;
    std::span<bool> inputPipeEnable_;
    std::span<bool> channelStarted_;    ///< empty without channels
    bool processCmdOnly_ = true;        ///< stopped
    std::size_t deliveredMessages_ = 0; ///< the sequence number of what the object posts

  private:
    static void TaskWrapper();
    void Task();
    void CmdProcess();
    void CmdExecute();
    void InputReady(std::size_t pin);
    void InputProcess(pellumMsg* pMsg, std::size_t pin);
    void InputPipeDrop(std::size_t pin);
    void SignalReady(SEMA semaphore);
    void InfoTask(PellumPrinter print) const;
    pellum::Mailbox& Mailbox() const { return pellum::mailbox(cmdMbox_); }
    /// Whether the sender of the current command still hopes for its acknowledgement.
    bool Awaited() const { return cmd_.mailbox.ticket != 0 && !acknowledged_; }

    const int priority_;

    // What the task waits for: the mailbox, extra semaphores, one for each input, and a 0.
    std::span<SEMA> semaArray_;
    std::size_t extraSemas_ = 0;
    SEMA cmdSema_ = 0; ///< the task has started, or ended
    MBOX cmdMbox_ = 0;

    sCIOObjectCmd cmd_ = {}; ///< the current one
    bool running_ = false;
    bool processing_ = false;
    bool deferredCmdAck_ = false;
    bool acknowledged_ = false;
    bool stopPending_ = false; ///< stopped, but things have yet to come to rest

    static constexpr std::size_t cmdLogSize = 8;
    std::int32_t cmdLog_[cmdLogSize] = {};
    std::size_t issuedCmdCounter_ = 0;
    std::size_t processedCmdCounter_ = 0;
    struct {
        std::size_t signals = 0, messages = 0, buffers = 0, data = 0, commands = 0;
        std::size_t droppedMessages = 0, droppedBuffers = 0;
    } processed_;
};
