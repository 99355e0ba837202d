#pragma once
// Trace records on their way to the host, in groups. Any task may add.

#include "neural/common/misc/resources.h"
#include "neural/wire.h"

class CRPCTraceQueue {
  public:
    /// True when a group has become full, so that it should go out at once. Drops the record when
    /// all groups are full.
    bool Add(const sCQelCmdSignpost& record);
    /// Moves the oldest full group, or else what there is, into the block.
    void Take(sCQelCmdSignpostGroup& block);

    bool HasFullGroup() const { return full_ != 0; }
    bool Empty() const { return full_ == 0 && filled_ == 0; }

  private:
    static constexpr std::uint32_t groups = 8, perGroup = sCQelCmdSignpostGroup::most;

    neural::Mutex mutex_;
    sCQelCmdSignpost records_[groups][perGroup];
    std::uint32_t oldest_ = 0;
    std::uint32_t full_ = 0;   ///< groups
    std::uint32_t filled_ = 0; ///< records of the group behind those
};
