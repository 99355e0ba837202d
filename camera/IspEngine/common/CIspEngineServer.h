#pragma once
// The owner of the ISP's two banks. Users reach it through an engine client.

#include "camera/IspEngine/common/RequestQueues.h"
#include "camera/IspEngine/common/requests.h"
#include "camera/common/PooledMutex.h"
#include "pellum/filters/CFilter.h"

class CIspEngineServer : public CFilter {
  public:
    ~CIspEngineServer() override { mutexCmpnDma = 0; }

    /// Answers the connection's number, or -1 when all are in use.
    virtual int CreateUserConnection(void* owner, sIspEngineConnection::Completion completion,
                                     sIspEngineConnection::Interrupt interrupt) = 0;
    virtual void DeleteUserConnection(int connId) = 0;
    /// Copies the request. Its images and its DMA manager are the engine's until its callback.
    virtual int SendUserRequest(const _sISPEngineUserRequestCmd* pCmd) = 0;

    /// For a frame that a sensor sends through one of the engine's sections: its requests use the
    /// other bank until this one is given back. False: it isn't free, or the other is kept, too.
    virtual bool KeepBank(std::uint8_t section, std::uint8_t bank) = 0;
    virtual void GiveBankBack(std::uint8_t section, std::uint8_t bank) = 0;

    /// Held around the two requests of a job with two sources, so that no other such pair comes
    /// between them. Outside all of the engine's own locks.
    static void lockCmpnReq() { pellum::port::lock(mutexCmpnDma); }
    static void unlockCmpnReq() { pellum::port::unlock(mutexCmpnDma); }

    /// The system configurator sets and clears it.
    static inline CIspEngineServer* pGlobalInstance = nullptr;

  protected:
    CIspEngineServer(const char* name, CObject* parent, int priority, unsigned int maxUsrNbrIn,
                     unsigned int maxPriorityNbr, unsigned int maxFifoNbrPerPriority,
                     unsigned int avgFifoDepth)
        : CFilter(name, parent, priority, 2, 1, 0), maxUsrNbr(maxUsrNbrIn),
          requests_(maxPriorityNbr, maxFifoNbrPerPriority, avgFifoDepth) {
        PELLUM_CHECK(ASSERT, maxUsrNbr > 0);
        mutexCmpnDma = pairMutex_;
    }

    const unsigned int maxUsrNbr;
    PooledMutex mutex; ///< guards the requests and the connections
    RequestQueues<_sISPEngineUserRequestCmd> requests_;

  private:
    static inline PELLUMMUTEX mutexCmpnDma = 0;
    PooledMutex pairMutex_;
};
