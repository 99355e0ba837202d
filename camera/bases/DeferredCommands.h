#pragma once
// What a filter does with the commands of its task: most run at once, some with the next trigger,
// so that a setting changes between two frames. A filter has one of these; only its own task uses
// it.

#include "camera/bases/command.h"

class DeferredCommands {
  public:
    explicit DeferredCommands(CIOObject* filter);
    ~DeferredCommands(); ///< none waits any more

    /// For CmdProcessor(): runs a command, or keeps a copy for later. -1: too many wait already.
    int Process(bool now, std::size_t opcode, std::size_t size, void* arguments,
                sEntry::Handler handler);
    /// For DataProcessor(): the trigger runs what waits, the oldest first.
    void Data(std::size_t size, void* data);

  private:
    static constexpr int depth = 16;

    CIOObject* const filter_;
    CPool msgPool_;
    CMsgQueue cmdQueue_;        ///< of the current trigger
    CMsgQueue cmdDelayedQueue_; ///< of the next
};
