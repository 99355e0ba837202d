#pragma once
// The controller of this generation of the chip: it builds the board's configurator and the image
// flow, chooses each channel's way through the pipeline, and asks for the clock that the streams
// need.

#include "camera/IspEngine/agent/requests.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/filters/TimeMachine/general_request.h"

class CNexoClient;
class CVideoBufferPoolDynamicDummy;

enum eCPDEProcOutput : std::uint32_t;

class CDSControllerFiske final : public CDSControllerCresk {
  public:
    /// Null without memory.
    static CDSControllerBase* ControllerCreate(const char* name, CObject* parent, int priority,
                                               bool sharedCached,
                                               CBufferPoolDynamicManager* poolManager,
                                               std::size_t chTot, bool printEnable,
                                               bool pipelineFrequencyFixed);
    ~CDSControllerFiske() override;

    // --- CDSControllerFiske.cpp ---
    void Reset() override;
    int ChannelSetup(std::size_t ch) override;
    int ChannelTearDown(std::size_t ch) override;
    int ChannelCommand(uCIspCmd* cmd, std::uint32_t insize, std::uint32_t* outsize,
                       std::uint32_t* status, bool fromSetFile) override;
    void SetMultiCamBit(std::size_t ch, std::uint32_t mask, bool member) override;

    // --- properties.cpp, data_files.cpp, resources.cpp ---
    int PropertyWrite(std::size_t ch, std::uint32_t property, std::uint32_t value) override;
    int PropertyRead(std::size_t ch, std::uint32_t property, std::uint32_t* value) override;
    int ProcessDataFile(Channel& chDescr, const sCIspDataFile& file) override;
    void PipelineFrequencyRequest(const Channel& chDescr) override;

    // --- configuration.cpp ---
    int ChannelConfigSelect(std::size_t ch, std::uint32_t configNum, bool isContextSwitch,
                            eContextSwitchConfiguration contextSwitchConfiguration) override;
    /// From the sensor's tuning, and the host's request.
    void CropOptionsRead(Channel& chDescr);
    int PDEOutputConfigure(Channel& chDescr, eCPDEProcOutput output, std::uint32_t width,
                           std::uint32_t height, std::uint32_t stride);
    int RawReprocessConfigurationUpdate(Channel& chDescr, const HostBlock& meta,
                                        bool force) override;

    // --- commands/general_process.cpp ---
    /// With the sessions that have begun on it: their client may be gone without a word.
    void GeneralProcessEnd(std::size_t ch);
    /// The last one ends general processing on all channels.
    int GeneralProcessSessionEnd(std::uint16_t id);

    CNexoClient* pNexoClient = nullptr;
    // For general processing; from Setup() to TearDown().
    CRequestPool<sGeneralProcessIODescr>* generalProcessIODescrPool = nullptr;
    CRequestPool<sGeneralProcessGPInfo>* generalProcessGPInfoPool = nullptr;
    CVideoBufferPoolDynamicDummy* dummyVideoPool = nullptr;
    struct GeneralProcessSession {
        eGeneralProcessingType type;
        std::size_t channel; ///< on which it has begun
    };
    std::array<std::optional<GeneralProcessSession>, MAX_GENERAL_PROCESS_SESSIONS>
        generalProcessSession;
    std::uint32_t generalProcessChannels = 0; ///< a bit for each on which a session has begun
    /// The strips that have been sent, and those of them that a stop has ended at the latest.
    std::uint32_t stripProcessingFrameCnt = 0, stripsBeforeStop = 0;

  private:
    CDSControllerFiske(const char* name, CObject* parent, int priority, bool sharedCached,
                       CBufferPoolDynamicManager* poolManager, std::size_t chTot, bool printEnable,
                       bool pipelineFrequencyFixed);

    void ProcessBackEndInit() override;
    void ProcessBackEndDeInit() override;

    // --- configuration.cpp ---
    int DetermineFlowType(Channel& chDescr) override;
    void DecimationTableSelect(const Channel& chDescr);
    int FEStatPipeInit(std::size_t ch, CFEStat& stat) override;
    void ProcWindowRegionSet(std::size_t ch) override;
    void UpdateLTMParam(std::size_t ch, const sBTRect& region) override;
    void VisionCropSet(std::size_t ch);
    int NoiseReductionRestore(const Channel& chDescr, const HostBlock& meta);

    // --- resources.cpp ---
    void SensorInterfacesConfig(const Channel& chDescr) override;
    void PostCameraStopConfig(const Channel& chDescr) override;
    std::uint64_t PipelineLoad(const Channel& chDescr) const;
};
