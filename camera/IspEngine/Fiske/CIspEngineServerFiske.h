#pragma once
// Queues requests, reserves a bank for each, writes its registers there, and hands it to the
// execution loop. When banks come back it serves who waits, and switches the back end off if nobody
// needs it.

#include "camera/IspEngine/common/CIspEngineServer.h"
#include "camera/IspEngine/common/CPoolSecured.h"
#include "camera/IspEngine/driver/Fiske/CISPRegActionFiske.h"

class CIspEngineExeLoopFiske;
class CIspHwResourceServiceFiske;

class CIspEngineServerFiske final : public CIspEngineServer {
  public:
    CIspEngineServerFiske(const char* name, CObject* parent, int taskPriority,
                          unsigned int maxUsrNbr, unsigned int maxPriorityNbr,
                          unsigned int maxFifoNbrPerPriority, unsigned int avgFifoDepth);
    ~CIspEngineServerFiske() override; ///< the clients have gone

    int CreateUserConnection(void* owner, sIspEngineConnection::Completion completion,
                             sIspEngineConnection::Interrupt interrupt) override;
    void DeleteUserConnection(int connId) override;
    int SendUserRequest(const _sISPEngineUserRequestCmd* pCmd) override;
    bool KeepBank(std::uint8_t section, std::uint8_t bank) override;
    void GiveBankBack(std::uint8_t section, std::uint8_t bank) override;
    /// For the execution loop: these banks are free again.
    int SendRegisterBankUpdate(const std::uint8_t* sections, unsigned int count,
                               const std::uint8_t* banks);

    // A mark for each section, which changes nothing in the engine.
    void SetSectionVirtualization(unsigned int sectionId, bool on);
    bool CheckSectionVirtualized(unsigned int sectionId) const;

    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    using CObject::Info;
    int Info() const override;

  private:
    using Request = _sISPEngineUserRequestCmd;
    enum Input : std::size_t { userRequests, bankUpdates };
    struct BankUpdate {
        std::uint32_t count;
        std::uint8_t sections[ISPHWFISKESectionId_MaxNbr];
        std::uint8_t banks[ISPHWFISKESectionId_MaxNbr];
    };

    void OnRequest(Request* pReq);
    void OnBankUpdate(const BankUpdate& update);
    bool TakeBanks(const Request& request);
    void Execute(Request* pReq);
    void WriteRegisters(const Request& request);
    void WriteDma(const Request& request);
    void Trace(const char* format) const;
    void Trace(const char* format, const Request& request) const;

    std::unique_ptr<CIspHwResourceServiceFiske> pHw;
    int hwUser, frontEndUser_;
    std::unique_ptr<CIspEngineExeLoopFiske> pExeLoop;
    CPoolSecured connections_;
    CPipe pipe_, pipeForExecLoop_;
    std::uint8_t banks_[ISPHWFISKESectionId_MaxNbr] = {}; ///< of the request that is executed
    std::array<bool, ISPHWFISKESectionId_MaxNbr> virtualized_ = {};
    /// Lives as long as the server, so that contexts alternate across all clients.
    CISPRegActionFiske::Contexts pCmpnDMACntxtID = CISPRegActionFiske::firstContexts;
};
