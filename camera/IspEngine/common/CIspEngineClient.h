#pragma once
// One user's way to the engine. The base hands the ends of its requests to its callbacks: a user
// calls Unmask() and InterruptRegister() with INTERRUPT_SRC_SOURCE_DONE, while none of its requests
// runs. Callbacks run on the execution loop's task and must not wait for the engine.

#include "camera/common/PooledMutex.h"
#include "camera/drivers/FE/InterruptCallbacks.h"
#include "pellum/objects/CObject.h"

class CIspHWRegConfig;

class CIspEngineClient : public CObject {
  public:
    /// Its result is ignored.
    using Callback = int (*)(void* context, unsigned int status, eQispInterruptSource source,
                             unsigned int reqId, unsigned int userId);

    /// Runs a request's image through the source's entry and the destinations set for it. With
    /// `dump` it writes all of that into a bundle instead, and stops the firmware. Answers 0.
    virtual int SourceGo(eDataSource src, unsigned int reqId, unsigned int dmaId,
                         unsigned int userId, unsigned int priority, unsigned int queue,
                         bool dump) = 0;
    /// Adds a destination; DATA_DST_NONE takes all away.
    virtual void DataDestinationConfig(eDataSource source, eDataDestination dst,
                                       unsigned int reqId) = 0;
    virtual int CheckProcessingDestinations(unsigned int) { return 0; }
    virtual int DataDestinationsGet(eDataSource) { return -1; }
    /// An image that belongs to no request; null unless the client was built with one.
    virtual CIspHWRegConfig* CfgDbGet() = 0;

    /// Answers an id, or 0 when the source has no room for another callback.
    virtual int InterruptRegister(eQispInterruptSource source, Callback callback, void* context) {
        return callbacks_.Register(source, callback, context);
    }
    virtual void InterruptUnregister(int id) { callbacks_.Unregister(id); }
    /// These two nest. A masked source's completions are dropped.
    virtual void Unmask(eQispInterruptSource source);
    virtual void Mask(eQispInterruptSource source);

    static bool ISRCallbackWithSource(void* client, eQispInterruptSource source,
                                      unsigned int status, unsigned int reqId, unsigned int userId);

  protected:
    using CObject::CObject;

    PooledMutex mutex; ///< for the generation's pools

  private:
    InterruptCallbacks<Callback> callbacks_;
    std::array<unsigned int, INTERRUPT_SRC_TOTAL> maskCount = {};
};
