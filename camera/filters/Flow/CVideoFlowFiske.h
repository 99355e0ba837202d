#pragma once
// The flow of this generation: there is one for video and one for stills.

#include "camera/filters/Flow/CFlowBase.h"

class CVideoFlowFiske : public CFlowBase {
  public:
    CVideoFlowFiske(const char* name, CObject* parent, int priority, std::size_t inChannels,
                    std::size_t outChannels);

    using CObject::Info;
    int Info() const override;

  private:
    // --- CVideoFlowFiske.cpp: a channel's life, and debugging ---
    void SetupChannel(Channel& channel, const sFlowBaseSetupInfo& info) override;
    void FinishJobs(Channel& channel) override;
    void AwaitPendingJobs(Channel& channel);
    void ExitChannel(Channel& channel) override;
    void DumpHWRegisters(Channel& channel, std::uint32_t startOffset, std::uint32_t regCnt,
                         bool direct) override;
    void InfoChannel(const Channel& channel) const;

    // --- CVideoFlowFiskePrepare.cpp: from admission to the engine ---
    void GetPplInfo(Channel& channel, Job& job) override;
    void PassOnReferences(Channel& channel, Job& job);
    Prepared PrepareIspEngJob(Channel& channel) override;
    Prepared PrepareOldest(Channel& channel);
    /// These two answer the output for which there is no buffer that fits.
    std::optional<flow::Buffer> TakeOutputs(Channel& channel, Job& job);
    std::optional<flow::Buffer> PrepareDma(Channel& channel, Job& job, const Job* partner);
    bool MayWait(const Channel& channel, const Job& job, flow::Buffer missing) const;
    Prepared WaitOrDrop(Channel& channel, Job& job, flow::Buffer missing);
    void Issue(Channel& channel, Job& job);
    /// Takes its route out of the request, and gives its DMA managers back.
    static void LeaveEngine(Channel& channel, Job& job);
    /// The earlier pass or step whose picture goes out with this job.
    static Job* PartnerOf(const Channel& channel, const Job& job);

    // --- CVideoFlowFiskeOutput.cpp: from the engine to the outputs ---
    void ProcessIspEngJobDone(Channel& channel, std::uint32_t ispJobId) override;
    void Complete(Channel& channel, Job& job);
    std::uint32_t DropFrame(Channel& channel) override;
    static void RestartTemporalFilter(Channel& channel);
    void CountDrop(Channel& channel, bool wholeFrame);
    void AbandonFrame(Channel& channel, std::uint32_t seqNum);
    /// `pictures` is the job's partner, or itself.
    void OutputFrame(Channel& channel, const Job& job, const Job& pictures);
    void OutputSideImages(const Channel& channel, const Job& job, const Job& pictures);
    void WatchDropped(const Channel& channel, Job& job);
    void OutputInfrared(const Channel& channel, const Job& job, const Job& pictures);
    void OutputAlgData(const Channel& channel, const Job& job, bool dropped);
    void OutputSynced(const Channel& channel, const Job& job, const Job& pictures);
    void TraceStill(const Channel& channel, std::uint32_t point, const Job& job) const;
};
