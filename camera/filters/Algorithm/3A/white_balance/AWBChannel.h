#pragma once
// One camera of the white-balance filter: its core, the frame in hand, and the machine that follows
// flashes and brackets. Only the filter's task uses it.

#include "camera/bases/HeldBuffer.h"
#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFEFISKE.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"
#include "camera/filters/Algorithm/3A/common/FrameFaces.h"
#include "pellum/objects/CFSM.h"

#include <atomic>

enum eAWBStates : int {
    STATE_AWB_IDLE,
    STATE_AWB_NORMAL,
    STATE_AWB_PREFLASH1,
    STATE_AWB_SUSPEND1, ///< the first pre-flash has been measured, and goes on
    STATE_AWB_PREFLASH2,
    STATE_AWB_SUSPEND2,
    STATE_AWB_MAINFLASH,
    STATE_AWB_BRACKETING,
};

enum eAWBEvents : int {
    EV_AWB_START,
    EV_AWB_STOP,
    EV_AWB_SUSPEND1,
    EV_AWB_PREFLASH1,
    EV_AWB_SUSPEND2,
    EV_AWB_PREFLASH2,
    EV_AWB_MAINFLASH,
    EV_AWB_FLASHOFF,
    EV_AWB_BRACKETING_START,
    EV_AWB_BRACKETING_STOP,
};

class AWBChannel {
  public:
    AWBChannel(CAWBVemra& owner, std::size_t ch, const char* coreName);
    ~AWBChannel();

    CAWBAFEFISKE& Core() { return core; }

    void Start();
    void CleanUp();
    /// Takes the references over. The frame runs when each connected input has had its message.
    void Receive(eCAWBInput input, std::span<CBuffer*> ref);
    void Info(PellumPrinter print) const;

    // --- commands that do more than reach the core; false: refused ---
    void CmdReset();
    void CmdUpdateSuspend() { Suspend(true); }
    void CmdUpdateResume() { Suspend(false); }
    bool CmdSchemeSet(eAWBScheme scheme);
    void CmdPreflashRunCntSet(std::uint8_t first, std::uint8_t second) {
        preflashRunCount = {first, second};
    }
    bool CmdBracketingParamsSet(const sAWBBracketingParams& params);
    void CmdMultiCamSessionSet(const MultiCamSession& sessions);
    void CmdSensorCalBiasSet(const sCIspColorCalRatios& bias);
    bool CmdSensorCalBiasChannelSet(const sCIspColorCalRatios& bias);
    bool CmdMultiSensorColorCalAbsSet(const sCIspColorCalRatios& ratios);
    bool CmdSensorCalIdealChannelSet(const sCIspColorCalRatios& ratios);
    bool CmdSetFileVersionUpdate(std::uint32_t mainVersion, std::uint32_t subVersion);
    bool CmdCSCConfigUpdate(const sFEStatCSCConfig& config);
    bool CmdColorHistConfigUpdate(const sFEStatColorHistConfig& config);
    bool CmdProjectionPointSet(std::span<const sCIspCmdVemraChAWBProjectionPointEntry> points);
    bool CmdHistogramXToCCTLutSet(std::span<const sCIspCmdVemraChAWBHistogramXToCCTLutEntry> rows);
    void CmdCCM2DCoefficientSet(const AWBMatrixCoefficients* coefficients);
    void CmdCCMLuxClipSet(std::uint16_t lux);

    std::atomic<bool> suspendUponAEStable = false; ///< any task may write

  private:
    struct Message {
        HeldBuffer statistics, metadata, hostBlock;
    };
    /// What the machine's actions work on.
    struct Frame {
        const sMetaData& meta;
        aaa::StatsView statistics;
        HeldBuffer output;
        sAWBMetaData& result; ///< in `output`
        HostBlock block;
        sCIspMetaDataSharedAWB* host; ///< null: the frame has none

        bool IsLitByPreflash() const;
    };

    void Post(eAWBEvents event);
    eAWBStates State() const { return static_cast<eAWBStates>(CFSM::Get(hFSM)); }
    void Suspend(bool suspend);
    /// False if any core refuses; since they agree on what they refuse, none has changed then.
    bool TellEveryCore(auto tell) const;

    // frame.cpp
    void RunFrame(const sMetaData& meta);
    HeldBuffer RequestOutputBuffer() const;
    std::optional<aaa::StatsView> Statistics(const Message& message) const;
    void ProcessFDInput(const sMetaData& meta);
    void ProcessSceneClassifierInput(const sMetaData& meta);
    void SetStats(bool flashOn);
    std::uint16_t RateOfFramesSeen();
    void Process();
    void ProjectFlashWP();
    void GetResult(sCIspMetaDataSharedAWB* host, const char* caller);
    void ProcessMatchingSlaveCameraAWBParam(sCIspMetaDataSharedAWB* host);
    void MatchSlave(AWBChannel& slave, sCIspMetaDataSharedAWB* host);
    void Output(eCAWBOutput output, const HeldBuffer& result);
    void HoldSet(std::uint32_t hold);

    // CAWBVemraFSM.cpp
    static const sCFSMElem m_staAWBFSMDefinition[];
    void FSMStart();
    void FSMProcess();
    void FSMBracketingProcess();
    void FSMInitForPreflash1();
    void FSMInitForPreflash2();
    void ProcessPreflash();
    void FSMCheckAWBDone1() { CheckAWBDone(1, EV_AWB_SUSPEND1); }
    void FSMCheckAWBDone2() { CheckAWBDone(2, EV_AWB_SUSPEND2); }
    void CheckAWBDone(int stage, eAWBEvents done);
    void FSMFlashInTransition() { HoldSet(0); }
    void FSMCalcParamsMainFlash();
    void Restore();

    static constexpr std::uint8_t noSession = 0xFF;

    CAWBVemra& owner;
    const std::size_t ch;
    CAWBAFEFISKE core;
    void* hFSM = nullptr;
    FrameFaces faces;

    std::array<std::optional<Message>, CAWB_INPUT_TOT> m_stReceivedMsg;
    std::size_t totalStatInputCount = 0;
    Frame* frame = nullptr; ///< while one runs
    std::uint32_t lastFrameNumber = 0;
    bool master = false; ///< in the last frame that the core has run on
    bool updateSuspended = false;
    /// The last frame was lit by a flash or held by the host, or a scheme has been chosen since, or
    /// there was none.
    bool lastHadNews = false;

    std::uint32_t bracketingFramesLeft = 0;
    std::array<std::uint8_t, 2> preflashRunCount = {};
    std::uint8_t preflashRunsLeft = 0;
    /// Of the last preview without a flash: a lock begins with them, also in the next stream.
    std::optional<std::array<std::uint16_t, 3>> previewGains;
    awb::Point previewRawWhite = {}; ///< of the same, for the shading
    awb::Point previewWhite = {};    ///< of the last frame without a flash
    // What the last one got that the host didn't hold either: the preview returns to it.
    HeldBuffer lastPosted;
    sCIspMetaDataSharedAWB pAWBMetaDataHostPreflash = {};

    std::uint8_t session = noSession;
    SensorConfigAWBParams sensorConfig; ///< for the master's core, when this camera is a slave
};
