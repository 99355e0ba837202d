#pragma once
// The machines that keep a pair in step: one for the master, and one for each camera as a slave.

#include "camera/filters/IC/machines.h"

namespace ic {

// clang-format off
enum class MasterState {
    MASTER_IDLE, MASTER_WAIT_SYNC,
    MASTER_LOCKED = 4, MASTER_WAIT_FOR_SLAVE, MASTER_WAIT_FV, MASTER_ERROR,
};
enum class SlaveState {
    SLAVE_IDLE,
    SLAVE_LOCKED = 4,
    SLAVE_WAIT_FOR_FIRST_SYNC = 6, SLAVE_DEFERRED, SLAVE_WAIT_FV, SLAVE_ERROR,
};
/// RV is a frame's start, FV its end.
enum class SyncEvent {
    MASTER_SYNC_START,
    MASTER_FV = 2, MASTER_RV,
    MASTER_SLAVE_DONE = 6, MASTER_SLAVE_PROCESSED, MASTER_FV_NOSYNC, MASTER_SLAVE_SYNCED,
    MASTER_RESTART,
    SLAVE_FV = 12, SLAVE_RV,
    SLAVE_STREAM_START = 15, SLAVE_MASTER_DONE, SLAVE_MASTER_PROCESSED, SLAVE_FV_NOSYNC,
    MASTER_SYNC_STOP, SLAVE_SYNC_STOP, HW_SYNC_TRIGGER,
};
// clang-format on

} // namespace ic
