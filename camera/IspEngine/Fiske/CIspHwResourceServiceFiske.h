#pragma once
// Gives data sources, sections and banks to one user at a time, and tells each user when a source
// of its own is done. Any task may call.

#include "camera/IspEngine/Fiske/CIspHWStateFiske.h"
#include "camera/IspEngine/common/CIspHwResourceService.h"
#include "camera/IspEngine/registers/routes.h"
#include "camera/common/PooledSemaphore.h"
#include "pellum/containers/CIndexPool.h"
#include "pellum/containers/CInterruptBuffer.h"

struct ReservationTexts;

class CIspHwResourceServiceFiske final : public CIspHwResourceService {
  public:
    static constexpr int InvalidUserHandler = -1;
    static constexpr std::size_t maxUserNbr = 16;

    struct _sUserRegInfo {
        std::uint32_t name;                  ///< four characters, the first in the top byte
        SEMA notifySema = 0;                 ///< see `pleaseNotify`
        SEMA doneSema = 0;                   ///< there is a node in the buffer
        CInterruptBuffer* pIntBuf = nullptr; ///< gets a node with one bit for each done source
    };

    CIspHwResourceServiceFiske(const char* name, CObject* parent, int priority, bool twoBanks);
    ~CIspHwResourceServiceFiske() override; ///< no user is left

    static CIspHwResourceServiceFiske* Instance() {
        return static_cast<CIspHwResourceServiceFiske*>(instance);
    }

    int RegisterOneUser(const _sUserRegInfo& info); ///< or InvalidUserHandler
    void UnRegisterOneUser(int user);

    // Either makes the source the user's until it is done.
    void SourceGo(int user, eDataSource src, eRegisterBank bank);
    void DataDestinationConfig(int user, eDataSource src, eDataDestination dst, eRegisterBank bank);

    // All of the sections or none. When they are busy, `pleaseWait` waits for them; `pleaseNotify`
    // has the user's semaphore signalled when somebody next returns any.
    bool TakeHWSections(const std::uint8_t* sections, unsigned int count, int user, bool pleaseWait,
                        bool pleaseNotify);
    void ReturnHWSections(const std::uint8_t* sections, unsigned int count, int user);
    /// Every section gets the same bank: the lowest that is free in all of them.
    bool TakeHWSecBank(const std::uint8_t* sections, unsigned int count, std::uint8_t* banks,
                       int user, bool pleaseWait, bool pleaseNotify);
    /// This one bank, unless the user has the other.
    bool KeepHWSecBank(std::uint8_t section, std::uint8_t bank, int user);
    void ReturnHWSecBank(const std::uint8_t* sections, unsigned int count,
                         const std::uint8_t* banks, int user);

    const std::uint32_t* PowerOffOneDomain(std::uint8_t domain, std::uint32_t& count);

    int SignalProcessor(SEMA semaphore) override;

  private:
    struct User {
        bool isUsed = false;
        bool isPending = false; ///< waits on `sema`
        bool notifyPending = false;
        _sUserRegInfo info = {};
        PooledSignal sema{"users[i].sema != (SEMA)0", "signalAvail == true"};
    };
    class Lock;

    static int SourceDoneISR2(void* service, unsigned int status, eQispInterruptSource source);
    User& Registered(int user);
    void ClaimSource(int user, eDataSource src);
    void SourceDone(const sInterruptBufferNode& node, std::uint32_t bit);
    bool Take(const ReservationTexts& texts, int user, bool pleaseWait, bool pleaseNotify,
              auto attempt);
    void Return(const ReservationTexts& texts, int user, auto giveBack);
    void LogUser(int user, const char* event) const;

    CIspHWStateFiske chosenHW_;
    CIndexPool freeUsers_{maxUserNbr};
    std::array<User, maxUserNbr> users;
    std::array<int, isp::source_count> srcUser;
    CInterruptBuffer intBuf_;
    const SEMA signal_;
    int interruptId_ = 0;
};
