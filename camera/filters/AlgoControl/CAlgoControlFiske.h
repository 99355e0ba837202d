#pragma once
// Algorithm control for the blocks of this generation.

#include "camera/filters/AlgoControl/CAlgoControl.h"

class CIspHWRegConfigFiske;

class CAlgoControlFiske final : public CAlgoControl {
  public:
    CAlgoControlFiske(const char* name, CObject* parent, int priority, std::size_t queueDepth,
                      std::size_t channels);
    ~CAlgoControlFiske() override;

  private:
    // --- CAlgoControlFiske.cpp: the drivers, and a job's request ---
    void CreateHWDriver(Descr& d) override;
    void DeleteHWDriver(Descr& d) override;
    void ProcessingPipeInit(Descr& d) override;
    void ChannelInit(Descr& d) override;
    void GetResource(Descr& d) override;
    void ReturnIspClientReq(Descr& d, unsigned int reqId) override;
    void ChannelProcess(Descr& d, const Frame& frame) override;
    void SendReqToFlow(Descr& d, const Frame& frame) override;

    // --- CAlgoControlFiskeStatistics.cpp: what a job has measured ---
    struct Job;
    void ChannelStatProcess(Descr& d, const sFlowBundle& bundle, sEntry& entry) override;
    void ChannelStatStillProcess(Descr& d, const sFlowBundle& bundle, sEntry& entry) override;
    void CompressedSizeProcess(Descr& d, sEntry& entry) override;
    void FEStatProcess(const Job& job, std::size_t pipe, CBuffer* buffer);
    void DPCStatProcess(const Job& job, const sFlowBundle& bundle);
    void HITHStatProcess(const Job& job, CBuffer* buffer);
    void RGBHistProcess(const Job& job);
    void FDProcess(const Job& job, CBuffer* buffer);
    void KeyPointProcess(const Job& job, CBuffer* buffer);
    void BHistProcess(const Job& job);
    void AFEStatProcess(const Job& job, const sFlowBundle& bundle);
};
