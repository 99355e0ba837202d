#pragma once
// What the driver keeps while it has an on-chip I2C master. Private to CSMBusController's sources.

#include "camera/common/PooledMutex.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/I2C/smb_registers.h"

#include <atomic>

/// Lock order: `mutex`, then `queueMutex`. The task takes only the second once it has started.
struct CSMBusController::Master {
    static constexpr std::size_t requests = 32; ///< in both queues together

    const unsigned int line;
    std::uint32_t smbIsrHandle = 0;
    TASK smbTaskId = 0;
    PooledMutex mutex{"mutex != (PELLUMMUTEX)0"};           ///< held by a caller for its whole call
    PooledMutex queueMutex{"queueMutex != (PELLUMMUTEX)0"}; ///< guards the queues and `result_`
    PooledSemaphore waitSema{"waitSema != 0"};
    PooledSignal xenSema{"xenSema != 0"}, errSema{"errSema != 0"}, jamSema{"jamSema != 0"};

    SmbQueue<requests> triggerQueue = {}; ///< not sent yet
    SmbQueue<requests> requestQueue = {}; ///< in the hardware
    std::uint32_t processed = 0;          ///< of the ends

    // Written by the interrupt.
    std::atomic<std::uint32_t> ends = 0;
    std::atomic<std::uint32_t> lastStatus = 0, lastTransferStatus = 0, errorStatus = 0;
    std::atomic<bool> errorPending = false; ///< the transfer under way has failed
    std::atomic<bool> failed = false;       ///< it has ended, too, and is still in the queue
};
