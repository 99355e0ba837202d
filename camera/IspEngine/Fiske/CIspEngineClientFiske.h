#pragma once
// A client's requests. Each has a register image, a face-detection image and its routes; DMA
// managers are taken apart from them. Both belong to the task that took them, and must be left
// alone from SourceGo() until the callback.

#include "camera/IspEngine/Fiske/CIspFDRegConfigFiske.h"
#include "camera/IspEngine/Fiske/CIspHWRegConfigFiske.h"
#include "camera/IspEngine/common/CIspEngineClient.h"
#include "camera/IspEngine/common/CPoolSecured.h"
#include "camera/IspEngine/common/requests.h"
#include "camera/IspEngine/driver/Fiske/CISPLogicalDMAManagerFiske.h"

#include <bitset>

class CIspEngineServer;
class CIspOperationFiske;

class CIspEngineClientFiske final : public CIspEngineClient {
  public:
    /// What the pools answer when they are empty; as a DMA manager's index, none.
    static constexpr unsigned int invalid_id = ~0u;

    CIspEngineClientFiske(const char* name, CObject* parent, unsigned int nbrOfReq, bool withCfgDb);
    ~CIspEngineClientFiske() override; ///< all requests and managers are back

    // For any task.
    unsigned int ReqGet(CIspHWRegConfigFiske** ppConfig);
    void ReqReturn(unsigned int reqId);
    unsigned int DmaManagerGet(CISPLogicalDMAManagerFiske** ppDma);
    /// Its channels are disabled; with `reset` they also forget their settings.
    void DmaManagerReturn(unsigned int dmaId, bool reset);

    unsigned int RequestsGet() const { return nbrOfReq; }
    CIspHWRegConfigFiske* ReqImage(unsigned int reqId) const { return Slot(reqId).image.get(); }
    CIspFDRegConfigFiske* FDReqImage(unsigned int reqId) const { return Slot(reqId).fdImage.get(); }
    CIspHWRegConfigFiske* CfgDbGet() override { return pCfgDb.get(); }
    CIspFDRegConfigFiske* FDDbGet() { return pFDDb.get(); }

    void DataDestinationConfig(eDataSource source, eDataDestination dst,
                               unsigned int reqId) override;
    int SourceGo(eDataSource src, unsigned int reqId, unsigned int dmaId, unsigned int userId,
                 unsigned int priority, unsigned int queue, bool dump) override;
    int StartAnOperatoin(CIspOperationFiske* op, unsigned int dmaId, unsigned int userId,
                         void* pUserData, unsigned int priority, unsigned int queue, bool = false);

    const unsigned int nbrOfReq;
    const unsigned int nbrOfDmaManager;

  private:
    struct Route {
        std::uint32_t destinations = 0; ///< bit 0 is the first
        std::bitset<ISPHWFISKESectionId_MaxNbr> sections;
    };
    struct RequestSlot {
        std::unique_ptr<CIspHWRegConfigFiske> image;
        std::unique_ptr<CIspFDRegConfigFiske> fdImage;
        std::array<Route, DATA_SOURCE_VELMO_TOTAL> routes;
    };

    RequestSlot& Slot(unsigned int reqId) const;
    CISPLogicalDMAManagerFiske* Manager(unsigned int dmaId) const;
    unsigned int TakeIndex(CPoolSecured& pool);
    void ConvertDma(const _sISPEngineUserRequestCmd& cmd) const;
    void Dump(const _sISPEngineUserRequestCmd& cmd);

    const HeapArray<RequestSlot> pReqInfo;
    const HeapArray<std::unique_ptr<CISPLogicalDMAManagerFiske>> ppDmaManagerList;
    CPoolSecured reqIndexPool_, dmaManagerIndexPool_;
    std::unique_ptr<CIspHWRegConfigFiske> pCfgDb;
    std::unique_ptr<CIspFDRegConfigFiske> pFDDb;
    CIspEngineServer* const pServer;
    int connId = -1;
    std::unique_ptr<CBundle> dump_;
};
