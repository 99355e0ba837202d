#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"

#include "camera/IspEngine/Fiske/CIspOperationFiske.h"
#include "camera/IspEngine/common/CIspEngineServer.h"
#include "camera/IspEngine/common/bundle_files.h"
#include "camera/IspEngine/registers/routes.h"
#include "pellum/bundle/CFile.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <cstdio>

namespace {

constexpr unsigned int spare_dma_managers = 8;
constexpr eDataDestination face_detection = isp::destination_of(isp::face_detection_section);
/// A reset clears only the destinations of a source's first routing word.
constexpr std::uint32_t first_routing_word = (1u << 14) - 1;

constexpr std::uint32_t bit_of(eDataDestination dst) { return 1u << (dst - DATA_DST_VELMO_START); }

int request_count(unsigned int nbrOfReq) {
    PELLUM_CHECK(ASSERT, 0 != nbrOfReq);
    return static_cast<int>(nbrOfReq);
}

} // namespace

CIspEngineClientFiske::CIspEngineClientFiske(const char* name, CObject* parent,
                                             unsigned int nbrOfReqIn, bool withCfgDb)
    : CIspEngineClient(name, parent), nbrOfReq(nbrOfReqIn),
      nbrOfDmaManager(nbrOfReq + spare_dma_managers), pReqInfo(nbrOfReq, "NULL != pReqInfo"),
      ppDmaManagerList(nbrOfDmaManager, "NULL != ppDmaManagerList"),
      reqIndexPool_(request_count(nbrOfReq), 4, 1),
      dmaManagerIndexPool_(static_cast<int>(nbrOfDmaManager), 4, 1),
      pServer(CIspEngineServer::pGlobalInstance) {
    char childName[nameSize];
    const auto numbered = [&](const char* format, unsigned int number) {
        std::snprintf(childName, sizeof(childName), format, name, number);
        return childName;
    };
    for (unsigned int i = 0; i < nbrOfReq; ++i) {
        pReqInfo[i].image = pellum::make<CIspHWRegConfigFiske>(
            "NULL != ppReqList[i]", numbered("%s_Reg%d", i), this, 0u, false);
        pReqInfo[i].fdImage = pellum::make<CIspFDRegConfigFiske>(
            "NULL != ppFDReqList[i]", numbered("%s_FD%d", i), this, 0u, false);
        for (std::uint32_t source = DATA_SOURCE_VELMO_START; source < DATA_SOURCE_VELMO_TOTAL;
             ++source)
            DataDestinationConfig(eDataSource{source}, DATA_DST_NONE, i);
    }
    for (unsigned int i = 0; i < nbrOfDmaManager; ++i)
        ppDmaManagerList[i] = pellum::make<CISPLogicalDMAManagerFiske>(
            "NULL != ppDmaManagerList[i]", numbered("%s_Reg%d", i), this);
    if (withCfgDb)
        pCfgDb = pellum::make<CIspHWRegConfigFiske>(
            "NULL != pCfgDb", NameAppend(childName, "_CfgDb"), this, 0u, false);
    pFDDb = pellum::make<CIspFDRegConfigFiske>("NULL != pFDDb", NameAppend(childName, "_FDDb"),
                                               this, 0u, false);
    PELLUM_CHECK(ASSERT, NULL != pServer);
    connId = pServer->CreateUserConnection(static_cast<CIspEngineClient*>(this), nullptr,
                                           ISRCallbackWithSource);
}

CIspEngineClientFiske::~CIspEngineClientFiske() {
    if (connId >= 0) pServer->DeleteUserConnection(connId);
}

// --- pools --------------------------------------------------------------------------------------

CIspEngineClientFiske::RequestSlot& CIspEngineClientFiske::Slot(unsigned int reqId) const {
    PELLUM_CHECK(ASSERT, reqId < nbrOfReq);
    return pReqInfo[reqId];
}

CISPLogicalDMAManagerFiske* CIspEngineClientFiske::Manager(unsigned int dmaId) const {
    if (dmaId == invalid_id) return nullptr;
    PELLUM_CHECK(ASSERT, dmaId < nbrOfDmaManager);
    return ppDmaManagerList[dmaId].get();
}

unsigned int CIspEngineClientFiske::TakeIndex(CPoolSecured& pool) {
    const CScopedLock lock(mutex);
    const void* const slot = pool.Get();
    return slot != nullptr ? pool.IndexOf(slot) : invalid_id;
}

unsigned int CIspEngineClientFiske::ReqGet(CIspHWRegConfigFiske** ppConfig) {
    const unsigned int reqId = TakeIndex(reqIndexPool_);
    *ppConfig = reqId != invalid_id ? ReqImage(reqId) : nullptr;
    return reqId;
}

void CIspEngineClientFiske::ReqReturn(unsigned int reqId) {
    PELLUM_CHECK(ASSERT, reqId < nbrOfReq);
    const CScopedLock lock(mutex);
    reqIndexPool_.Return(reqIndexPool_.SlotOf(reqId));
}

unsigned int CIspEngineClientFiske::DmaManagerGet(CISPLogicalDMAManagerFiske** ppDma) {
    const unsigned int dmaId = TakeIndex(dmaManagerIndexPool_);
    *ppDma = Manager(dmaId);
    return dmaId;
}

void CIspEngineClientFiske::DmaManagerReturn(unsigned int dmaId, bool reset) {
    PELLUM_CHECK(ASSERT, dmaId < nbrOfDmaManager);
    const CScopedLock lock(mutex);
    if (reset)
        Manager(dmaId)->DeleteAllDMA();
    else
        Manager(dmaId)->DisableAllDMA();
    dmaManagerIndexPool_.Return(dmaManagerIndexPool_.SlotOf(dmaId));
}

// --- requests -----------------------------------------------------------------------------------

void CIspEngineClientFiske::DataDestinationConfig(eDataSource source, eDataDestination dst,
                                                  unsigned int reqId) {
    if (dst == DATA_DST_NONE) {
        PELLUM_CHECK(ASSERT, source >= DATA_SOURCE_VELMO_START && source < DATA_SOURCE_VELMO_TOTAL);
    } else {
        PELLUM_CHECK(ASSERT, dst >= DATA_DST_VELMO_START && dst <= DATA_DST_VELMO_END);
        PELLUM_CHECK(ASSERT, source < DATA_SOURCE_VELMO_TOTAL);
    }
    Route& route = Slot(reqId).routes[source];
    if (dst == DATA_DST_NONE)
        route = {route.destinations & ~first_routing_word, {}};
    else
        route.destinations |= bit_of(dst);
    for (const std::uint8_t sectionId :
         dst == DATA_DST_NONE ? isp::route_of(source).sections : isp::sections_of(dst))
        route.sections[sectionId] = true;
}

void CIspEngineClientFiske::ConvertDma(const _sISPEngineUserRequestCmd& cmd) const {
    if (cmd.pDmaManager == nullptr) return;
    for (const std::uint8_t sectionId : cmd.pipe.Sections()) {
        PELLUM_MESSAGE(debugLevel_, "Source Go : src %d section %d\n", cmd.pipe.source, sectionId);
        cmd.pDmaManager->Convert2HWActionForSection(sectionId);
    }
}

int CIspEngineClientFiske::SourceGo(eDataSource src, unsigned int reqId, unsigned int dmaId,
                                    unsigned int userId, unsigned int priority, unsigned int queue,
                                    bool dump) {
    PELLUM_CHECK(ASSERT, (src >= DATA_SOURCE_VELMO_SENS0) && (src < DATA_SOURCE_VELMO_TOTAL));
    const Route& route = Slot(reqId).routes[src];
    _sISPEngineUserRequestCmd cmd = {.connId = connId,
                                     .reqId = reqId,
                                     .userId = userId,
                                     .queueId = queue,
                                     .priorityId = priority,
                                     .pConfig = ReqImage(reqId),
                                     .pDmaManager = Manager(dmaId),
                                     .pipe = {src}};
    for (std::uint8_t sectionId = 0; sectionId < route.sections.size(); ++sectionId)
        if (route.sections[sectionId])
            cmd.pipe.sectionList[cmd.pipe.nbrOfSectionUsed++] = sectionId;
    if ((route.destinations & bit_of(face_detection)) != 0) {
        cmd.pFDConfig = FDReqImage(reqId);
        cmd.pipe.fdSectionList[cmd.pipe.nbrOfFDSectionUsed++] = CIspFDRegConfig::QHFD_PRE;
    }
    ConvertDma(cmd);
    if (dump) {
        Dump(cmd);
        PELLUM_CHECK(ASSERT, 0); // the host fetches the bundle from the stopped firmware
    }
    pServer->SendUserRequest(&cmd);
    return 0;
}

int CIspEngineClientFiske::StartAnOperatoin(CIspOperationFiske* op, unsigned int dmaId,
                                            unsigned int userId, void* pUserData,
                                            unsigned int priority, unsigned int queue, bool) {
    const _sISPEngineUserRequestCmd cmd = {.connId = connId,
                                           .reqId = invalid_id,
                                           .userId = userId,
                                           .queueId = queue,
                                           .priorityId = priority,
                                           .pConfig = op,
                                           .pDmaManager = Manager(dmaId),
                                           .pUserData = pUserData,
                                           .pipe = op->pipe};
    const std::span sectionList = cmd.pipe.Sections();
    for (std::size_t i = 0; i < sectionList.size(); ++i)
        PELLUM_CHECK(ASSERT, sectionList[i] < ISPHWFISKESectionId_MaxNbr);
    PELLUM_MESSAGE(debugLevel_, "StartOp : src %d priority %d queue %d", cmd.pipe.source, priority,
                   queue);
    ConvertDma(cmd);
    pServer->SendUserRequest(&cmd);
    return 0;
}

// --- the dump -----------------------------------------------------------------------------------

namespace {

/// The route once as a script and once as words, for a simulator of the pipeline.
void dump_route(CBundle& bundle, const sIspPipe& pipe) {
    constexpr std::uint32_t first_simulated_destination = 0x217;
    char text[256];
    CFile script(text, sizeof(text));
    script.Print("source = %d\ndst = [", pipe.source);
    std::bitset<32> used;
    for (const std::uint8_t sectionId : pipe.Sections()) {
        script.Print("%d, ", sectionId);
        used[(isp::destination_of(sectionId) - first_simulated_destination) % used.size()] = true;
    }
    script.Print("]\n");

    isp::List<std::uint32_t, 1 + used.size()> words = {pipe.source - DATA_SOURCE_VELMO_START};
    for (std::uint32_t number = 0; number < used.size(); ++number)
        if (used[number]) words.push_back(number);

    const std::uint32_t dirId = isp::add_directory(bundle, "FiskeSource");
    isp::add_file(bundle, dirId, "SourceGo.py", text, script.Size());
    isp::add_file(bundle, dirId, "SourceGo.bin", words.begin(), 4 * words.size());
}

} // namespace

void CIspEngineClientFiske::Dump(const _sISPEngineUserRequestCmd& cmd) {
    constexpr std::string_view name = "PipeDump";
    constexpr std::uint32_t directories = 3;
    constexpr std::uint32_t files = ISPHWFiskeDMAId_MaxNbr + ISPHWFISKETableId_MaxNbr + 4;
    PELLUM_CHECK(ASSERT, NULL != cmd.pDmaManager);
    std::uint32_t size = 0x100000; // for all but the channels' buffers
    for (const std::uint8_t sectionId : cmd.pipe.Sections())
        size += cmd.pDmaManager->GetWholeDMASizeBySection(sectionId);
    dump_.reset();
    dump_ = pellum::make<CBundle>("NULL != pDumpBundle", directories, files, size, name.data(),
                                  std::uint32_t{name.size()});

    const std::uint32_t dirId = isp::add_directory(*dump_, "FiskeDma");
    for (const std::uint8_t sectionId : cmd.pipe.Sections())
        cmd.pDmaManager->DumpDMABySection(sectionId, dump_.get(), dirId);
    cmd.pDmaManager->DumpAction(dump_.get(), dirId);
    cmd.pConfig->DumpConfig(dump_.get());
    dump_route(*dump_, cmd.pipe);
    dump_->FlushAll();
}
