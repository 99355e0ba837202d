#pragma once
// Turns the requests of focus into moves of the lens, and tells each frame which request it was
// exposed under, and whether the lens was still moving. The lens controller has one for each
// channel whose capture filter doesn't steer the focus itself. On this chip all of them do.
//
// The controller's task calls everything. The frames' records that it is given have to stay until
// the next.

#include "camera/drivers/LensCtrlDrv/FocusMoves.h"
#include "camera/records/host/metadata.h"
#include "pellum/port/port.h"

class CISPTimer;
class CLensCtrlDrv;
struct sAFMetaData;
struct sMetaData;
struct sMotionDataMeta;

enum eLCFocusMode : std::uint32_t { LC_FOCUS_FORWARD, LC_FOCUS_BACKWARD, LC_FOCUS_POSITION };

class CLensCtrlAfDrv : public CObject, private FocusMoves::Owner {
  public:
    CLensCtrlAfDrv(const char* name, CObject* parent, std::uint32_t channel, CLensCtrlDrv* driver,
                   SEMA timer);
    ~CLensCtrlAfDrv() override;

    // --- with the capture: 0, or 1 when something lacks ---
    int Start();
    /// Comes back when the lens is parked, and the driver stopped.
    int Stop();

    // --- requests: 0, or 1 for one that is refused ---
    int FocusStart(sMetaData* meta); ///< a frame that the host hasn't asked for
    int AfControl(std::uint64_t size, const void* result);
    int FocusPositionSet(std::uint32_t focusValue, std::uint16_t position);
    int LensFocusControl(eLCFocusMode mode, std::uint16_t position);

    // --- each frame: 0, or 1 without a record ---
    int UpdateInternalMetaData(const sMetaData* previous, sMetaData* meta);
    int UpdateHostMetaData(const HostBlock& host);
    int CopyHostMetaData(const HostBlock& to, const HostBlock& from);
    void VBlankProcessingSet(bool endOfFrame, std::uint64_t time);

    // --- gravity: 0, or what the chip says ---
    int FocusGravityZOverride(bool enable, std::int16_t gravity);
    int MotionDataProcess(const sMotionDataMeta* motion);

    void DelayDone() { moves_.DelayDone(); } ///< its timer has signalled

    // What hosts set by number.
    void SettingSet(std::uint32_t property, bool on);
    bool SettingGet(std::uint32_t property) const;
    using CObject::Info;
    int Info() const override;
    std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                            std::uint64_t d) override;

  private:
    static constexpr std::uint32_t noFocusValue = 0xDEADBEEF;

    /// A request whose frame is still to come. Times are µs.
    struct sLCTimeSensitiveUpdate {
        std::uint16_t target = 0, counter = 0;
        bool finalMove = false;
        std::uint32_t afMode = 0;
        std::uint16_t delayCount = 0; ///< frames
        std::uint64_t startTime = 0;  ///< time code
        std::uint32_t settleTime = 0, exposureTime = 0;
    };

    bool FocusStep(std::uint16_t position, std::uint16_t fraction, bool fine) override;
    void FocusDelay(std::uint32_t nanoseconds) override;
    void FocusArrived() override;
    void FocusRecordFill(_sLenPositionZ& entry) const override;

    std::uint32_t StartMoveToPosition(std::uint16_t target, bool finalMove);
    void StopSettled();
    void DropRequests();
    bool IsParked() const;
    bool RefusesRequests() const;
    void Initialise(sMetaData& meta);
    bool ProcessAFSensitiveUpdate(sLCTimeSensitiveUpdate update);
    void FramesToWait(sLCTimeSensitiveUpdate& update);
    bool ShowsInThisFrame(const sLCTimeSensitiveUpdate& update);
    void TakesEffect(const sLCTimeSensitiveUpdate& update);
    void UpdateAFDelayedList();
    void OpticsFill(sAFMetaData& af);
    std::uint16_t ReportedPosition(bool openLoop) const;
    void HelpPrint() const;

    const std::uint32_t channel_;
    CLensCtrlDrv& pLensCtrlDrv;
    CAutoFocusDevice* const m_focusDev;
    const SEMA timerSignal;
    CISPTimer* pStepTimer = nullptr; ///< without one a move is one step
    FocusMoves moves_{*this, *this};

    bool focusStarted = false, isStopping_ = false;
    std::uint16_t stopPosition = 0; ///< where the next start begins
    std::uint32_t reportedFocusValue = noFocusValue, requestedFocusValue = noFocusValue;

    sLCTimeSensitiveUpdate m_updateQueueAf[8] = {}; ///< the oldest first
    std::size_t queued_ = 0;
    std::uint16_t framesToSettle = 0;
    sMetaData* pCurrentMeta = nullptr; ///< of the frame that is being filled

    bool inFrame = false;
    std::uint64_t rvSyncTime = 0, fvSyncTime = 0, lastMetaTime = 0, lastUpdateTime = 0;
    std::uint32_t usPerFrame = 0;

    bool reportOLPosition = false, extraFrameDelay = true;
};
