#pragma once
// The base of whatever serves the host's commands. Its task takes commands from the command
// channel, hands each to CmdProcessor() in the host's own buffer, and answers in that buffer. It
// also runs commands of other tasks and waits for further semaphores, one event at a time.

#include "pellum/link/CChannelManager.h"
#include "pellum/link/exchange.h"

class CController : public CObject {
  public:
    /// The second channel, for commands to the host, may be missing. With `waitFirst` the host's
    /// commands wait for the first internal one.
    CController(const char* name, CObject* parent, int priority, bool waitFirst,
                CChannelManager* h2tchIOMan, std::size_t h2tIndex, CChannelManager* t2hchIOMan,
                std::size_t t2hIndex);
    ~CController() override;

    /// Starts the task. The semaphores are the controller's from here on, each with a unit of the
    /// signal pool.
    void Spawn(std::size_t stacksize, std::span<const SEMA> extra, bool fpu);

    /// Runs CmdInternalProcessor() in the controller's task. Comes back when it is done.
    void CmdInternal(std::uint32_t code);
    static constexpr std::uint32_t end = 0xdeaddead; ///< the internal command that ends the task

    /// Answers a command later. The answer of the ring.
    int Post(const void* message, std::uint32_t size);
    /// A command to the host, from the controller's own task. Waits for the answer in the same
    /// buffer; `outsize` says how long it may be, then how long it is. -1 without such a channel.
    virtual int PostCmdSynchronous(void* message, std::uint32_t insize, std::uint32_t* outsize);

    using CObject::Info;
    int Info() const override;

  protected:
    /// From now on PostCmdSynchronous() reminds the host, and gives up in the end.
    void PatienceSet(const pellum::Patience& patience) { patience_ = patience; }

    virtual const char* CmdStringGet(std::uint32_t) const { return nullptr; } ///< for reports
    virtual void CmdInternalProcessor(std::uint32_t code);
    /// `outsize` is the room for an answer, then the answer's length. The answer goes out at once
    /// when this returns 0 and the length isn't 0, otherwise with Post().
    virtual int CmdProcessor(void* message, std::uint32_t insize, std::uint32_t* outsize);
    virtual int SignalProcessor(SEMA) { return 0; }

  private:
    static void TaskWrapper();
    void Task();
    bool ServeInternal(); ///< false at the end
    void CmdProcess();
    bool Process(std::uint64_t address, std::uint32_t insize, std::uint32_t outsize);

    static constexpr std::size_t ownSemaphores = 3; ///< of the wait list, at its start

    CChannelManager* const h2tchIOMan_;
    const std::size_t h2tIndex_;
    sIOPChannel* ch_ = nullptr;
    CChannelManager* const t2hchIOMan_;
    const std::size_t t2hIndex_;
    sIOPChannel* chT2H_ = nullptr;
    std::size_t extra_ = 0;
    SEMA cmdInternalSema_ = 0;        ///< an internal command is there
    SEMA cmdSynchronizationSema_ = 0; ///< it is done
    SEMA cmdSema_ = 0;
    SEMA cmdSemaT2H_ = 0;
    SEMA* semaArray_ = nullptr; ///< zero-terminated
    pellum::Patience patience_ = {};
    std::uint32_t code_ = 0;
    const bool waitFirst_;
    const int priority_;
    TASK task_ = 0;
    std::size_t commands_ = 0;
    std::size_t signals_ = 0;
};
