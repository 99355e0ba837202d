#pragma once
// Switches the cameras' supplies, clocks and resets. A board has one; a subclass knows its chip and
// its sequences. Any task may ask; the driver's own task carries the requests out in their order.

#include "camera/common/PooledSemaphore.h"
#include "camera/devices/CDeviceDriverPeripheral.h"
#include "camera/drivers/POWER/script.h"
#include "camera/records/channels.h"
#include "pellum/filters/CPipe.h"

#include <initializer_list>

class CSMBusController;

inline constexpr std::size_t CPOWERSUPPLY_CMD_DEPTH = 8; ///< callers that may wait at once

/// The hardware is switched in groups of rails.
enum ePowerGroup : std::uint32_t {
    POWER_GROUP_WIDE = 0x01,
    POWER_GROUP_TELE = 0x02,
    POWER_GROUP_FCAM = 0x04,
    POWER_GROUP_CORVI = 0x08, ///< the infrared camera
    POWER_GROUP_AUXILIARY = 0x10,
    POWER_GROUP_SHARED = 0x20, ///< by the two rear cameras
    POWER_GROUP_FLASH = 0x40,
    POWER_GROUPS_REAR = POWER_GROUP_WIDE | POWER_GROUP_TELE,
    POWER_GROUPS_FRONT = POWER_GROUP_FCAM | POWER_GROUP_CORVI | POWER_GROUP_AUXILIARY,
    POWER_GROUPS_ALL = 0x7F,
};

enum ePowerOutputSrc : std::uint32_t {
    POWER_OUTPUT_ACTUATOR = 0, ///< the level is the voltage's code
    POWER_OUTPUT_BOOST = 2,    ///< the actuator's, on or off
    POWER_OUTPUT_SENSOR = 3,   ///< high or low
};

struct sPowerSupplyMeasurements {
    std::array<std::uint32_t, 8> words; ///< all ones in the first asks for them
};

/// A list of these names the board GPIOs of a device's rails.
struct sPowerRailDescr {
    static constexpr std::uint32_t first = 0xAA550001, last = 0xAA55000A, end = 0xAA55FFFF;
    std::uint32_t token, gpio;
};

class CPowerSupply : public CDeviceDriver {
  public:
    ~CPowerSupply() override;

    static CPowerSupply* Instance() { return instance; }
    static inline CPowerSupply* instance = nullptr; ///< from the start of its task on

    using CObject::Info;
    int Info() const override;
    /// Forgets what is on and sets the chip up again, as after a suspend.
    int Reset() override;
    int Standby(bool) override { return 1; }

    virtual void Init();
    virtual void WaitTaskReady();
    /// Until all is done that was asked for before.
    virtual void WaitHWReady();

    // --- these wait until it is done; those with a result answer 1, whatever the bus did ---
    /// A camera that borrows another's supplies switches that one's on, but not off.
    virtual int TurnOnPower(unsigned long ch, ePowerRail rail);
    virtual int TurnOffPower(unsigned long ch, ePowerRail rail);
    virtual void TurnOffSelRail(std::uint32_t chMask, unsigned long chTot);
    virtual void TurnOffAllRail();
    // --- these don't wait; `bits` are ePowerGroup ---
    virtual void TurnOnAllRail();
    virtual int TurnOnDevicePower(std::uint32_t bits);
    virtual int TurnOffDevicePower(std::uint32_t bits);

    /// At once, on the caller's task: the infrared camera's projector goes dark, whatever its chip
    /// does, until that camera is switched on the next time. True: the chip has lost its power, and
    /// with it what it has been told.
    virtual bool ProjectorCut();

    // --- as the last finished request has left it ---
    virtual bool IsPowerOn(unsigned long ch, ePowerRail rail);
    /// When the group with this bit number came on; all ones while it is off.
    virtual std::uint64_t GetPowerOnTimeCode(unsigned int rail);

    virtual int RegisterDevice(CDeviceDriverPeripheral* obj, unsigned long ch, ePowerRail rail);
    void UnregisterDevices(unsigned long ch) { devices_[ch] = {}; }
    /// Both take a list of sPowerRailDescr.
    virtual void PowerRailMapping(const void* pwrRails, sPowerRailInfo* powerRailMap);
    virtual bool ForceTurnOnPowerRail(bool on, const sPowerRailDescr* pwrRailDescr);

    // --- what only some chips can do, on the caller's task; 0 from the others ---
    virtual int MeasurementsReadGet(sPowerSupplyMeasurements*) { return 0; }
    virtual int MiscOutputSet(ePowerOutputSrc src, float value, int level, unsigned long select);
    virtual int MiscOutputParamGet(unsigned int index, std::uint32_t* value);
    virtual std::uint16_t ManualConversionRead(unsigned short channel, unsigned short);
    virtual int GetState(void* state);
    virtual int GetBoardInfo(std::uint32_t* id, std::uint32_t* revision);
    /// The list of sPowerRailDescr of a camera's device.
    virtual int GetPowerRail(unsigned long ch, unsigned int device, const void** pwrRails);
    virtual int ValidateConfig() { return 0; }

    /// Until `count` records or an END have been played.
    void sendScript(unsigned long count, const sConfigScript* script);
    /// The groups that a camera's rail needs.
    virtual std::uint32_t ConvertPowerRailBitfields(unsigned long ch, ePowerRail rail);

  protected:
    CPowerSupply(const char* name, CObject* parent, unsigned long id);

    void Run();
    /// Ends the task and calls deinit(). The destructor of every final class starts with it, while
    /// the object still has its own operations.
    void Halt();

    // --- a subclass's part ---
    virtual void CmdInit(bool /*full*/) {}
    virtual int CmdTurnOnDevicePower(std::uint32_t /*bits*/) { return 0; }
    /// The top byte may hold a channel's number.
    virtual int CmdTurnOffDevicePower(std::uint32_t bits) = 0;
    virtual int setCameraEnable(std::uint32_t /*bits*/, bool /*on*/) { return 1; }
    virtual void deinit();
    virtual void ScriptWrite(std::uint16_t /*reg*/, std::uint8_t /*value*/) {}
    virtual void ScriptUnknown(std::uint8_t command);

    // --- for its sequences ---
    void Play(std::initializer_list<sConfigScript> script) {
        sendScript(script.size(), script.begin());
    }
    bool AnyOn(std::uint32_t groups) const { return (cameraPowerBitEnable & groups) != 0; }
    /// Notes that groups have come on now, or are off.
    void TimeCodesSet(std::uint32_t groups, bool on);
    std::uint32_t ResetLine(unsigned long line) const;
    std::uint32_t ClockLine(unsigned long line) const;
    /// Prints a line whose format takes the driver's name, the time, and a number.
    void Report(const char* format, std::uint32_t number) const;
    void ReportWindow() const;
    int ClassInfo(const char* line) const;

    std::uint32_t cameraPowerBitEnable = 0; ///< the groups that are on

  private:
    enum class Opcode : std::int32_t;
    struct Request;
    using Rails = std::array<bool, POWER_RAIL_ALL>;

    static void PowerSupplyDrvTask();
    int Cmd(Opcode opcode, int timeout, std::uint64_t first = 0, std::uint64_t second = 0);
    void Execute(Opcode opcode, const Request& request);
    void CmdTurnOnPower(unsigned long ch, ePowerRail rail);
    void CmdTurnOffPower(unsigned long ch, ePowerRail rail);
    void CmdTurnOnAllRail();
    void CmdTurnOffAllRail();
    void CmdTurnOffSelRail(std::uint32_t chMask, unsigned long chTot);
    void ChannelOff(unsigned long ch);
    void RailsSet(unsigned long ch, ePowerRail rail, bool on);
    /// Tells the devices that have lost one of their groups.
    void LossTell(std::uint32_t groups);
    void Forget();
    void Trace() const;
    int NotSupported(const char* operation) const;

    struct Acknowledgement {
        PooledSignal sema{"cmdAckSema[i] != (SEMA)0", "signalAvail == true"};
        bool taken = false;
    };
    std::array<Acknowledgement, CPOWERSUPPLY_CMD_DEPTH> cmdAckSema_;
    PooledSignal readySema_{"readySema != (SEMA)0", "signalAvail == true"};
    CPipe cmdPipe_{"PMUCmdPipe", this, CPOWERSUPPLY_CMD_DEPTH};
    TASK task_ = 0;

    std::array<std::uint64_t, 32> powerOnTimeCode;
    std::array<Rails, ISP_CAMERA_CHANNEL_TOT> railOn_;
    std::array<std::array<CDeviceDriverPeripheral*, POWER_RAIL_ALL>, ISP_CAMERA_CHANNEL_TOT>
        devices_ = {};
};
