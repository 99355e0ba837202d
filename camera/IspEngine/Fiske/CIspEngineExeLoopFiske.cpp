#include "camera/IspEngine/Fiske/CIspEngineExeLoopFiske.h"

#include "arch/tag.h"
#include "camera/IspEngine/Fiske/CIspEngineServerFiske.h"
#include "camera/IspEngine/Fiske/CIspFDRegConfigFiske.h"
#include "camera/IspEngine/Fiske/CIspOperationFiske.h"
#include "camera/common/SysUtil.h"

#include <bit>

#define TRACE_IN_RED(text, ...)                                                                    \
    PELLUM_MESSAGE(debugLevel_, "\x1b[31m\"" text "\"\x1b[39m" __VA_OPT__(, ) __VA_ARGS__)

CIspFDRegConfigFiske& FaceDetectionImage(const _sISPEngineUserRequestCmd& request) {
    const sIspPipe& pipe = request.pipe;
    PELLUM_CHECK(ASSERT, pipe.nbrOfFDSectionUsed == 1);
    PELLUM_CHECK(ASSERT, pipe.fdSectionList[0] == CIspFDRegConfigFiske::QHFD_PRE);
    PELLUM_CHECK_TEXT(ASSERT, "NULL != pFDConfig", request.pFDConfig != nullptr);
    return *static_cast<CIspFDRegConfigFiske*>(request.pFDConfig);
}

CIspEngineExeLoopFiske::CIspEngineExeLoopFiske(const char* name, CObject* parent, int priority,
                                               CIspEngineServerFiske* server,
                                               unsigned int maxPriorityNbr,
                                               unsigned int maxFifoNbrPerPriority,
                                               unsigned int avgFifoDepth)
    : CFilter(name, parent, priority, 1, 1, 0), server_(*server),
      pHw(CIspHwResourceServiceFiske::Instance()),
      requests_(maxPriorityNbr, maxFifoNbrPerPriority, avgFifoDepth), intBuf_(name, this, 100),
      doneSema_(AcquireTaskSignal("mySemaArray[semaIndex] != (SEMA)0")),
      pipe_("CIspEngineExeLoopFiskePipe", this, 10) {
    Spawn(4096, 1, &doneSema_, true);
    PELLUM_CHECK(ASSERT, NULL != pHw);
    hwUser = pHw->RegisterOneUser({arch::tag("EXEC"), 0, doneSema_, &intBuf_});
    PELLUM_CHECK(ASSERT, CIspHwResourceServiceFiske::InvalidUserHandler != hwUser);
    Setup();
    Start();
    BindInput(0, &pipe_);
}

CIspEngineExeLoopFiske::~CIspEngineExeLoopFiske() {
    Stop();
    pHw->UnRegisterOneUser(hwUser);
    BindInput(0, nullptr);
}

int CIspEngineExeLoopFiske::SendHWRequest(const _sISPEngineUserRequestCmd& request,
                                          const sIspEngineConnection& connection,
                                          const std::uint8_t* banks) {
    const eDataSource source = request.pipe.source;
    const unsigned int nbrOfSection = request.pipe.nbrOfSectionUsed;
    PELLUM_CHECK(ASSERT, source >= DATA_SOURCE_VELMO_START && source < DATA_SOURCE_VELMO_TOTAL);
    PELLUM_CHECK(ASSERT, nbrOfSection);
    PELLUM_CHECK(ASSERT, request.pipe.nbrOfFDSectionUsed < CIspFDRegConfig::QHFD_MAX_ITEM);
    _sIspRequest* pItem;
    {
        const CScopedLock lock(mutex);
        pItem = requests_.New({request, connection});
    }
    std::copy_n(banks, nbrOfSection, pItem->bankList);
    return PostRecord(pipe_, deliveredMessages_++, pItem);
}

void CIspEngineExeLoopFiske::DataProcessor(std::size_t, std::size_t size, void* data) {
    _sIspRequest* const pReq = ReceivedRecord<_sIspRequest*>(size, data);
    TRACE_IN_RED("Got a request from Server to Start Execution (0x%x) for bank %d",
                 pReq->common.pipe.nbrOfSectionUsed, pReq->bank());
    pReq->queuedTime = IspTimeCodeGet();
    if (!requests_.Admit(pReq, pReq->common.priorityId, pReq->common.queueId,
                         [this](const _sIspRequest& it) { return TakeSections(it); })) {
        TRACE_IN_RED("Cached the Server Request");
        return;
    }
    TRACE_IN_RED("Executed the Server Request at %llu",
                 static_cast<unsigned long long>(pReq->queuedTime));
    StartRequest(pReq);
}

/// A source runs one request at a time, also when two have no section in common.
bool CIspEngineExeLoopFiske::TakeSections(const _sIspRequest& request) {
    const sIspPipe& pipe = request.common.pipe;
    return !reqRunning[request.index()] &&
           pHw->TakeHWSections(pipe.sectionList, pipe.nbrOfSectionUsed, hwUser, false, true);
}

void CIspEngineExeLoopFiske::StartRequest(_sIspRequest* pReq) {
    pReq->startTime = IspTimeCodeGet();
    const _sISPEngineUserRequestCmd& common = pReq->common;
    const eDataSource source = common.pipe.source;
    CIspHWRegConfigFiske& bank = CIspHWRegConfigFiske::Bank(pReq->bank());
    pHw->DataDestinationConfig(hwUser, source, DATA_DST_NONE, pReq->bank());
    const std::uint8_t* sectionBank = pReq->bankList;
    for (const std::uint8_t sectionId : common.pipe.Sections()) {
        const unsigned int bankId = *sectionBank++;
        bank.HWCriticalPathCopy(common.pConfig, sectionId);
        common.pConfig->WritePipeSelToHW(sectionId, bankId);
        if (const eDataDestination dst = isp::destination_of(sectionId); dst != DATA_DST_NONE)
            pHw->DataDestinationConfig(hwUser, source, dst, pReq->bank());
        else if (debugLevel_ >= 30)
            CLogger::Debug("MSG: ", nullptr, 0, "dst == DATA_DST_NONE");
        if (sectionId == isp::face_detection_section)
            CIspFDRegConfig::pHWBank[bankId]->CopySectionFrom(
                &FaceDetectionImage(common), CIspFDRegConfig::QHFD_PRE, true, true, true);
    }
    pHw->SourceGo(hwUser, source, pReq->bank());
    reqRunning[pReq->index()] = *pReq;
    const CScopedLock lock(mutex);
    requests_.Delete(pReq);
}

int CIspEngineExeLoopFiske::SignalProcessor(SEMA) {
    const auto start = [this](_sIspRequest* pReq) {
        TRACE_IN_RED("Executed the cached Server Request at %llu",
                     static_cast<unsigned long long>(IspTimeCodeGet()));
        StartRequest(pReq);
    };
    for (sInterruptBufferNode node; intBuf_.Get(&node);)
        if (SourceDoneHandler(node))
            requests_.Rescan([this](const _sIspRequest& it) { return TakeSections(it); }, start);
    return 0;
}

/// Whether a request has ended. The resource service gives each source a node of its own.
bool CIspEngineExeLoopFiske::SourceDoneHandler(const sInterruptBufferNode& node) {
    const int index = std::countr_zero(node.status);
    std::optional<_sIspRequest>& running = reqRunning[index];
    if (!running) {
        PELLUM_MESSAGE(debugLevel_, "Got a interrupt which is not needed : %d\n", index);
        return false;
    }
    HandleOneSourceDone(*running, node);
    running.reset();
    return true;
}

void CIspEngineExeLoopFiske::HandleOneSourceDone(_sIspRequest& request,
                                                 const sInterruptBufferNode& node) {
    const _sISPEngineUserRequestCmd& common = request.common;
    const auto index = static_cast<int>(request.index());
    request.doneTime = IspTimeCodeGet();
    TRACE_IN_RED("Got a source Done Handler for source %d at %llu", index,
                 static_cast<unsigned long long>(request.doneTime));
    pHw->ReturnHWSections(common.pipe.sectionList, common.pipe.nbrOfSectionUsed, hwUser);
    ReadResults(request);
    request.connection.interrupt(request.connection.owner, eQispInterruptSource{node.source},
                                 node.status, common.reqId, common.userId);
    request.endTime = IspTimeCodeGet();

    const auto milliseconds = [](std::uint64_t from, std::uint64_t to) {
        return static_cast<double>(to - from) / ISP_TIME_CODES_PER_MS;
    };
    PELLUM_MESSAGE(debugLevel_, "Hardware Process Time is, %f, ms RO, %f %llu, SRC %d",
                   milliseconds(request.startTime, request.doneTime),
                   milliseconds(request.doneTime, request.endTime),
                   static_cast<unsigned long long>(request.endTime), index);
    if (debugLevel_ >= 40)
        CLogger::Debug("MSG: ", nullptr, 0, "\t [%llu %llu]",
                       static_cast<unsigned long long>(request.startTime),
                       static_cast<unsigned long long>(request.doneTime));
    server_.SendRegisterBankUpdate(common.pipe.sectionList, common.pipe.nbrOfSectionUsed,
                                   request.bankList);
}

void CIspEngineExeLoopFiske::ReadResults(const _sIspRequest& request) {
    const _sISPEngineUserRequestCmd& common = request.common;
    if (CIspOperationFiske* const operation = CIspOperationFiske::From(common.pConfig))
        return operation->ReadAllResultFromHW(request.bank(), common.pUserData);
    for (const std::uint8_t sectionId : common.pipe.Sections()) {
        static_cast<CIspHWRegConfigFiske*>(common.pConfig)
            ->ReadResultFromHW(sectionId, request.bank());
        if (sectionId == isp::face_detection_section)
            FaceDetectionImage(common).ReadResultFromHW(CIspFDRegConfig::QHFD_PRE, request.bank());
    }
}

int CIspEngineExeLoopFiske::Info() const {
    CIOObject::Info();
    int rc = requests_.InfoUse(Outputter());
    for (const std::optional<_sIspRequest>& it : reqRunning)
        if (it)
            rc = Outputter()("  No %u source, bank = %u %u \n",
                             static_cast<unsigned int>(it->index()), it->common.pipe.source,
                             it->bank());
    return rc;
}
