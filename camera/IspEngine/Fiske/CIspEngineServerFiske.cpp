#include "camera/IspEngine/Fiske/CIspEngineServerFiske.h"

#include "arch/tag.h"
#include "camera/IspEngine/Fiske/CIspEngineExeLoopFiske.h"
#include "camera/IspEngine/Fiske/CIspFDRegConfigFiske.h"
#include "camera/IspEngine/Fiske/CIspOperationFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPLogicalDMAManagerFiske.h"
#include "camera/common/SysUtil.h"
#include "pellum/make.h"

CIspEngineServerFiske::CIspEngineServerFiske(const char* name, CObject* parent, int taskPriority,
                                             unsigned int maxUsrNbrIn, unsigned int maxPriorityNbr,
                                             unsigned int maxFifoNbrPerPriority,
                                             unsigned int avgFifoDepth)
    : CIspEngineServer(name, parent, taskPriority, maxUsrNbrIn, maxPriorityNbr,
                       maxFifoNbrPerPriority, avgFifoDepth),
      pHw(pellum::make<CIspHwResourceServiceFiske>("pHw != 0", "CIspHWFiske", this,
                                                   taskPriority - 1, true)),
      hwUser(pHw->RegisterOneUser({.name = arch::tag("SERV")})),
      frontEndUser_(pHw->RegisterOneUser({.name = arch::tag("FEND")})),
      // The loop takes the first three sizes for its own three: 40 FIFOs and 160 requests.
      pExeLoop(pellum::make<CIspEngineExeLoopFiske>(
          "pExeLoop != 0", "CIspEngineServerFiskePipeLoop", this, taskPriority - 1, this, maxUsrNbr,
          maxPriorityNbr, maxFifoNbrPerPriority)),
      connections_(static_cast<int>(maxUsrNbr), sizeof(sIspEngineConnection),
                   alignof(sIspEngineConnection)),
      pipe_("CIspEngineServerFiskePipe", this, 10),
      pipeForExecLoop_("CIspEngineServerFiskePipe", this, 10) {
    PELLUM_CHECK(ASSERT, CIspHwResourceServiceFiske::InvalidUserHandler != hwUser);
    Spawn(8192, 0, nullptr, true);
    Setup();
    Start();
    BindInput(userRequests, &pipe_);
    BindInput(bankUpdates, &pipeForExecLoop_);
}

CIspEngineServerFiske::~CIspEngineServerFiske() {
    Stop(); // first: a late bank update would reach for the loop
    pExeLoop.reset();
    pHw->UnRegisterOneUser(frontEndUser_);
    pHw->UnRegisterOneUser(hwUser);
    BindInput(userRequests, nullptr);
    BindInput(bankUpdates, nullptr);
}

// --- on the callers' tasks ----------------------------------------------------------------------

int CIspEngineServerFiske::CreateUserConnection(void* owner,
                                                sIspEngineConnection::Completion completion,
                                                sIspEngineConnection::Interrupt interrupt) {
    const CScopedLock lock(mutex);
    void* const slot = connections_.Get();
    if (slot == nullptr) return -1;
    new (slot) sIspEngineConnection{owner, completion, interrupt};
    return static_cast<int>(connections_.IndexOf(slot));
}

void CIspEngineServerFiske::DeleteUserConnection(int connId) {
    const CScopedLock lock(mutex);
    connections_.Return(connections_.SlotOf(connId));
}

int CIspEngineServerFiske::SendUserRequest(const _sISPEngineUserRequestCmd* pCmd) {
    PELLUM_CHECK(ASSERT, NULL != pCmd);
    PELLUM_CHECK(ASSERT, pCmd->connId >= 0);
    PELLUM_CHECK_TEXT(ASSERT, "pCmd->connId < maxUsrNbr", std::cmp_less(pCmd->connId, maxUsrNbr));
    PELLUM_CHECK_TEXT(ASSERT, "pCmd->priorityId < maxPriorityNbr",
                      pCmd->priorityId < requests_.maxPriorityNbr);
    PELLUM_CHECK_TEXT(ASSERT, "pCmd->queueId < maxFifoNbr", pCmd->queueId < requests_.maxFifoNbr);
    const Request* pItem;
    {
        const CScopedLock lock(mutex);
        pItem = requests_.New(*pCmd);
    }
    return PostRecord(pipe_, deliveredMessages_++, pItem);
}

bool CIspEngineServerFiske::KeepBank(std::uint8_t section, std::uint8_t bank) {
    return pHw->KeepHWSecBank(section, bank, frontEndUser_);
}

void CIspEngineServerFiske::GiveBankBack(std::uint8_t section, std::uint8_t bank) {
    pHw->ReturnHWSecBank(&section, 1, &bank, frontEndUser_); // the next frame wants it at once
    SendRegisterBankUpdate(nullptr, 0, nullptr);             // requests may have waited for it
}

int CIspEngineServerFiske::SendRegisterBankUpdate(const std::uint8_t* sections, unsigned int count,
                                                  const std::uint8_t* banks) {
    PELLUM_CHECK(ASSERT, count <= ISPHWFISKESectionId_MaxNbr);
    BankUpdate update = {count, {}, {}};
    static_assert(sizeof(update) == 88);
    std::copy_n(sections, count, update.sections);
    std::copy_n(banks, count, update.banks);
    return PostRecord(pipeForExecLoop_, deliveredMessages_++, update);
}

void CIspEngineServerFiske::SetSectionVirtualization(unsigned int sectionId, bool on) {
    PELLUM_CHECK(ASSERT, sectionId < ISPHWFISKESectionId_MaxNbr);
    virtualized_[sectionId] = on;
}

bool CIspEngineServerFiske::CheckSectionVirtualized(unsigned int sectionId) const {
    PELLUM_CHECK(ASSERT, sectionId < ISPHWFISKESectionId_MaxNbr);
    return virtualized_[sectionId];
}

int CIspEngineServerFiske::Info() const {
    CIOObject::Info();
    int rc = requests_.InfoUse(Outputter());
    for (unsigned int i = 0; i < requests_.maxFifoNbr; ++i)
        if (const Request* const it = requests_.Head(i))
            rc = Outputter()("  conn, req, user src = %d %u %u %u\n", it->connId, it->reqId,
                             it->userId, it->pipe.source);
    return rc;
}

// --- on the server's task -----------------------------------------------------------------------

void CIspEngineServerFiske::Trace(const char* format) const {
    PELLUM_MESSAGE(debugLevel_, format, static_cast<unsigned long long>(IspTimeCodeGet()));
}

void CIspEngineServerFiske::Trace(const char* format, const Request& request) const {
    PELLUM_MESSAGE(debugLevel_, format, request.connId,
                   reinterpret_cast<unsigned long long>(request.pConfig), request.userId);
}

void CIspEngineServerFiske::DataProcessor(std::size_t pin, std::size_t size, void* data) {
    const CScopedLock lock(mutex);
    Trace("Start One Buffer Processing in Server %llu\n");
    if (pin == userRequests)
        OnRequest(ReceivedRecord<Request*>(size, data));
    else
        OnBankUpdate(ReceivedRecord<BankUpdate>(size, data));
    Trace("Finished One Buffer Processing in Server %llu\n");
}

bool CIspEngineServerFiske::TakeBanks(const Request& request) {
    return pHw->TakeHWSecBank(request.pipe.sectionList, request.pipe.nbrOfSectionUsed, banks_,
                              hwUser, false, true);
}

void CIspEngineServerFiske::OnRequest(Request* pReq) {
    PELLUM_CHECK(ASSERT, NULL != pReq->pConfig);
    Trace("Got a request from the user now here (0x%x 0x%llx userId 0x%x)\n", *pReq);
    if (requests_.Admit(pReq, pReq->priorityId, pReq->queueId,
                        [this](const Request& it) { return TakeBanks(it); }))
        Execute(pReq);
    else
        Trace("Cache the request from the user now here (0x%x 0x%llx userId 0x%x)\n", *pReq);
}

void CIspEngineServerFiske::OnBankUpdate(const BankUpdate& update) {
    PELLUM_MESSAGE(debugLevel_, "Got an update from the Exec Loop now here (0x%x) , %llu \n",
                   update.count, static_cast<unsigned long long>(IspTimeCodeGet()));
    if (update.count != 0)
        pHw->ReturnHWSecBank(update.sections, update.count, update.banks, hwUser);
    const auto reserve = [this](const Request& it) {
        if (TakeBanks(it)) return true;
        Trace("The Peek one contains the request from the user now here (0x%x 0x%llx userId "
              "0x%x)\n",
              it);
        return false;
    };
    requests_.Rescan(reserve, [this](Request* it) { Execute(it); });
    std::uint32_t count = 0;
    const std::uint32_t* const off = pHw->PowerOffOneDomain(CIspHWStateFiske::backEndDomain, count);
    for (const std::uint32_t sectionId : std::span(off, count))
        for (CIspHWRegConfig* const bank : CIspHWRegConfig::pHWBank)
            bank->PowerOffSection(sectionId);
}

void CIspEngineServerFiske::Execute(Request* pReq) {
    Trace("Execute the request from the user now here (0x%x 0x%llx userId 0x%x)\n", *pReq);
    Trace("Start write the registers in the hardware %llu\n");
    WriteRegisters(*pReq);
    Trace("Start write the DMA in the hardware %llu\n");
    if (pReq->pDmaManager != nullptr) WriteDma(*pReq);
    Trace("Finisih write the registers in the hardware %llu\n");
    pExeLoop->SendHWRequest(
        *pReq, *static_cast<sIspEngineConnection*>(connections_.SlotOf(pReq->connId)), banks_);
    Trace("Finisih sending the request to EXEC %llu\n");
    requests_.Delete(pReq);
    Trace("Free the Request EXEC %llu\n");
}

void CIspEngineServerFiske::WriteRegisters(const Request& request) {
    if (CIspOperationFiske* const operation = CIspOperationFiske::From(request.pConfig))
        return operation->WriteRegisterFromPIO(banks_[0]);
    const std::uint8_t* bank = banks_;
    for (const std::uint8_t sectionId : request.pipe.Sections()) {
        const unsigned int bankId = *bank++;
        PELLUM_MESSAGE(debugLevel_, "Write to Section %d of HW Bank %d ,%llu\n", sectionId, bankId,
                       static_cast<unsigned long long>(IspTimeCodeGet()));
        CIspHWRegConfigFiske::Bank(bankId).CopySectionFrom(request.pConfig, sectionId, true, true,
                                                           true);
        if (sectionId == isp::face_detection_section)
            CIspFDRegConfig::pHWBank[bankId]->CopySectionFrom(
                &FaceDetectionImage(request), CIspFDRegConfig::QHFD_PRE, true, true, false);
    }
}

void CIspEngineServerFiske::WriteDma(const Request& request) {
    CIspHWRegConfigFiske& bank = CIspHWRegConfigFiske::Bank(banks_[0]);
    CISPRegActionFiske& action = *request.pDmaManager->pAction;
    action.TakeAction(&bank);
    action.TakeCmpnAction(&bank, pCmpnDMACntxtID.data());
    if (CIspOperationFiske::From(request.pConfig) == nullptr &&
        std::ranges::count(request.pipe.Sections(), isp::face_detection_section) != 0)
        request.pDmaManager->WriteFDOutputsToHW(bank.bankId);
}
