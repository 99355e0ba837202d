// Requests, the task that carries them out, and the account of what is on.

#include "camera/drivers/POWER/CPowerSupply.h"

#include "arch/processor.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/GPIO/CGPIODriverPirol.h"
#include "camera/drivers/sensor_control.h"
#include "camera/drivers/time_stamp.h"
#include "pellum/last_act.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTaskPool.h"

#include <algorithm>
#include <cstring>
#include <utility>

// Travels in the message's opcode word together with power_acknowledge, so the values must stay
// below 0x8000.
enum class CPowerSupply::Opcode : std::int32_t {
    barrier,
    init,
    reset,
    turn_on,
    device_on,
    turn_off,
    device_off,
    all_on,
    selected_off,
    all_off,
};

/// The arguments of a command message.
struct CPowerSupply::Request {
    // Their meaning depends on the opcode: channel and rail for turn_on and turn_off, group bits
    // for device_on and device_off, channel mask and channel count for selected_off. The semaphore
    // index counts only when an acknowledgement is asked for.
    std::uint64_t first, second;
    std::size_t semaIndex;
};

namespace {

// A turn_on whose caller waits is sent as 0x8003.
constexpr std::int32_t power_acknowledge = 0x8000; // with an opcode
constexpr int power_task_priority = 55;
constexpr int without_waiting = 0;

} // namespace

// The task isn't started here, because it calls virtual command methods: a derived constructor
// calls Run once this base is complete.
CPowerSupply::CPowerSupply(const char* name, CObject* parent, unsigned long id)
    : CDeviceDriver(name, parent, id) {
    baseAddr_ = reinterpret_cast<void*>(sensor_control);
    cmdPipe_.AttachFilter(this);
    Forget();
}

CPowerSupply::~CPowerSupply() {
    // Does nothing if the derived destructor has halted already. That one should, since the task
    // may call the derived class's methods until it ends.
    Halt();
    cmdPipe_.Drop();
    cmdPipe_.AttachFilter(nullptr);
}

void CPowerSupply::Run() {
    CTaskPool::Instance()->Spawn("PowerSupplyDrvTask", power_task_priority, 1024,
                                 PowerSupplyDrvTask, this, true, &task_);
    PELLUM_CHECK_TEXT(ASSERT, "task != 0", task_ != 0);
}

// The barrier lets the commands already queued finish before the task is ended. last_act is
// replaced before instance is cleared, because the old one goes through that pointer.
void CPowerSupply::Halt() {
    if (task_ == 0) return;
    WaitHWReady();
    CTaskPool::Instance()->Terminate(task_);
    task_ = 0;
    deinit();
    pellum::last_act = [] {};
    instance = nullptr;
}

void CPowerSupply::deinit() { Trace(); }

void CPowerSupply::Trace() const {
    PELLUM_MESSAGE(debugLevel_, "%s: TS: %f \n", NameGet(), TimeCodeSeconds());
}

int CPowerSupply::Info() const {
    CDeviceDriver::Info();
    return ClassInfo("  Class: CPowerSupply\n");
}

// Lets a derived class print its own name ahead of the shared state.
int CPowerSupply::ClassInfo(const char* line) const {
    Outputter()("%s", line);
    return Outputter()("   cameraPowerBitEnable = %08x\n", cameraPowerBitEnable);
}

// --- requests ------------------------------------------------------------------------------------

/// With PELLUM_FOR_EVER it waits until the command has run.
int CPowerSupply::Cmd(Opcode opcode, int timeout, std::uint64_t first, std::uint64_t second) {
    const bool wait = timeout == PELLUM_FOR_EVER;
    std::size_t i = 0;
    if (wait) {
        // With interrupts off, two callers can't take the same slot. The exchange marks each slot
        // it passes and stops at the first that was free: with 0 and 1 taken, i ends at 2. The
        // mask ends with this block, before Post, which may have to wait.
        const arch::IrqMask mask;
        while (i < CPOWERSUPPLY_CMD_DEPTH && std::exchange(cmdAckSema_[i].taken, true))
            ++i;
    }
    // Fails when more callers wait at once than there are slots. A caller that doesn't wait keeps
    // i at 0 and takes no slot.
    PELLUM_CHECK_TEXT(ASSERT, "i<CPOWERSUPPLY_CMD_DEPTH", i < CPOWERSUPPLY_CMD_DEPTH);

    const Request request = {first, second, i};
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::command, 0, sizeof(opcode) + sizeof(request));
    message.command.opcode = static_cast<std::int32_t>(opcode) | (wait ? power_acknowledge : 0);
    // The message carries a copy, so the request needn't outlive this call when nobody waits.
    std::memcpy(message.command.arguments, &request, sizeof(request));
    PELLUM_MESSAGE(debugLevel_, "%s: %p %d, TS: %f \n", NameGet(), &message, timeout,
                   TimeCodeSeconds());
    const int posted = cmdPipe_.Post(&message, PELLUM_FOR_EVER);
    if (!wait) return posted;

    // Only the task signals this semaphore, so a waiting command must not be sent from the task
    // itself: it would wait for itself for ever.
    const int rc = pellum::port::wait(cmdAckSema_[i].sema, PELLUM_FOR_EVER);
    PELLUM_CHECK(ASSERT, rc != PELLUM_WAIT_CONFLICT);
    // Released after the signal has been used up, so that the next holder of the slot doesn't find
    // an old one.
    cmdAckSema_[i].taken = false;
    return rc;
}

// Returns once the task has published instance and its last act.
void CPowerSupply::WaitTaskReady() {
    pellum::port::wait(readySema_, PELLUM_FOR_EVER);
    pellum::port::signal(readySema_); // for the next who asks
}

// The barrier does no work in Execute; its acknowledgement shows that the commands queued ahead of
// it have run.
void CPowerSupply::WaitHWReady() {
    Trace();
    Cmd(Opcode::barrier, PELLUM_FOR_EVER);
}

void CPowerSupply::Init() {
    Trace();
    Cmd(Opcode::init, PELLUM_FOR_EVER);
}

int CPowerSupply::Reset() {
    Trace();
    Cmd(Opcode::reset, PELLUM_FOR_EVER);
    return 0;
}

int CPowerSupply::TurnOnPower(unsigned long ch, ePowerRail rail) {
    PELLUM_MESSAGE(debugLevel_, "%s:START TS: %f rail: 0x%x\n", NameGet(), TimeCodeSeconds(), rail);
    const sConnectivities* const camera = CBoardServices::ConnectivitiesGet(static_cast<int>(ch));
    // With all the key's bits set, the low twelve bits of the camera's powerRail entry replace ch,
    // so the rails switched and recorded are those of that channel.
    if (camera != nullptr && (camera->powerRail & POWER_RAIL_KEY) == POWER_RAIL_KEY)
        ch = camera->powerRail & 0xFFF;
    Cmd(Opcode::turn_on, PELLUM_FOR_EVER, ch, rail);
    return 1;
}

int CPowerSupply::TurnOffPower(unsigned long ch, ePowerRail rail) {
    Cmd(Opcode::turn_off, PELLUM_FOR_EVER, ch, rail);
    // Printed after the command has run, so the bits shown already include its effect.
    PELLUM_MESSAGE(debugLevel_, "%s:DONE TS: %f rail: 0x%x, ch: %x, cameraPowerBitEnable: 0x%x\n",
                   NameGet(), TimeCodeSeconds(), rail, static_cast<unsigned>(ch),
                   cameraPowerBitEnable);
    return 1;
}

void CPowerSupply::TurnOffSelRail(std::uint32_t chMask, unsigned long chTot) {
    PELLUM_MESSAGE(debugLevel_, "%s: TS: %f chMask %08x chTot %zu\n", NameGet(), TimeCodeSeconds(),
                   chMask, chTot);
    Cmd(Opcode::selected_off, PELLUM_FOR_EVER, chMask, chTot);
}

void CPowerSupply::TurnOffAllRail() {
    PELLUM_MESSAGE(debugLevel_, "%s: TS: %f Blocking\n", NameGet(), TimeCodeSeconds());
    Cmd(Opcode::all_off, PELLUM_FOR_EVER);
}

void CPowerSupply::TurnOnAllRail() {
    PELLUM_MESSAGE(debugLevel_, "%s: TS: %f Non-Blocking\n", NameGet(), TimeCodeSeconds());
    // Returns as soon as the command is queued. A caller that needs the rails up follows it with
    // WaitHWReady.
    Cmd(Opcode::all_on, without_waiting);
}

int CPowerSupply::TurnOnDevicePower(std::uint32_t bits) {
    PELLUM_MESSAGE(debugLevel_, "%s: TS: %f Non-Blocking: bitfield: 0x%x\n", NameGet(),
                   TimeCodeSeconds(), bits);
    // Works on groups and leaves the record behind IsPowerOn alone; the calls that name a channel
    // and a rail keep that.
    Cmd(Opcode::device_on, without_waiting, bits);
    return 1;
}

int CPowerSupply::TurnOffDevicePower(std::uint32_t bits) {
    PELLUM_MESSAGE(debugLevel_, "%s: TS: %f Non-Blocking: bitfield: 0x%x\n", NameGet(),
                   TimeCodeSeconds(), bits);
    Cmd(Opcode::device_off, without_waiting, bits);
    return 1;
}

// --- the task ------------------------------------------------------------------------------------

void CPowerSupply::PowerSupplyDrvTask() {
    auto& self = *static_cast<CPowerSupply*>(CTaskPool::InqTaskArg());
    PELLUM_MESSAGE(self.debugLevel_, "%p TS: %f \n", &self, TimeCodeSeconds());
    // Set before last_act, which goes through it, and both before the ready signal, so that
    // whoever waited for the task finds them in place.
    instance = &self;
    // Nobody watches the lasers from then on. A power chip would have to be waited for.
    pellum::last_act = [] { instance->CPowerSupply::ProjectorCut(); };
    pellum::port::signal(self.readySema_);
    for (pellumMsg message;;) {
        self.cmdPipe_.Pend(&message, PELLUM_FOR_EVER);
        const std::int32_t word = message.command.opcode;
        Request request;
        std::memcpy(&request, message.command.arguments, sizeof(request));
        PELLUM_MESSAGE(self.debugLevel_, "cmd %x TS: %f \n", word, TimeCodeSeconds());
        // Commands run one at a time in this task, so the command methods need no lock against
        // each other.
        self.Execute(static_cast<Opcode>(word & ~power_acknowledge), request);
        if ((word & power_acknowledge) == 0) continue;
        PELLUM_CHECK_TEXT(ASSERT, "semaIndex<CPOWERSUPPLY_CMD_DEPTH",
                          request.semaIndex < CPOWERSUPPLY_CMD_DEPTH);
        // Signalled after Execute, which makes the caller's return mean that the command is done
        // and the devices have been told.
        pellum::port::signal(self.cmdAckSema_[request.semaIndex].sema);
    }
}

void CPowerSupply::Execute(Opcode opcode, const Request& request) {
    // Taken before the command runs, as the comparison at the end needs the old state.
    const std::uint32_t before = cameraPowerBitEnable;
    // Both are decoded for every opcode, and a case uses just those that belong to it.
    const auto bits = static_cast<std::uint32_t>(request.first);
    const auto rail = static_cast<ePowerRail>(request.second);
    switch (opcode) {
    case Opcode::barrier:
        break;
    case Opcode::init:
        CmdInit(false);
        break;
    case Opcode::reset:
        // Must come before CmdInit, which may turn groups on and record them; the other order
        // would wipe that record.
        Forget();
        CmdInit(true);
        break;
    case Opcode::turn_on:
        CmdTurnOnPower(request.first, rail);
        break;
    case Opcode::turn_off:
        CmdTurnOffPower(request.first, rail);
        break;
    case Opcode::device_on:
        CmdTurnOnDevicePower(bits);
        break;
    case Opcode::device_off:
        CmdTurnOffDevicePower(bits);
        break;
    case Opcode::all_on:
        CmdTurnOnAllRail();
        break;
    case Opcode::selected_off:
        CmdTurnOffSelRail(bits, request.second);
        break;
    case Opcode::all_off:
        CmdTurnOffAllRail();
        break;
    }
    // A reset takes the power from everything, and may have given some of it back.
    LossTell(opcode == Opcode::reset ? before : before & ~cameraPowerBitEnable);
    if (opcode == Opcode::reset || opcode == Opcode::all_on)
        SpecialFn(CGPIODriverPirol::adcDump, 0, 0, 0);
}

void CPowerSupply::CmdTurnOnPower(unsigned long ch, ePowerRail rail) {
    const std::uint32_t bits = ConvertPowerRailBitfields(ch, rail);
    PELLUM_MESSAGE(debugLevel_, "%s: %lu %x %x TS: %f \n", NameGet(), ch, rail, bits,
                   TimeCodeSeconds());
    // The enable comes before the power here and goes after it in CmdTurnOffPower. The rail is
    // recorded last, once the groups have been switched.
    setCameraEnable(bits, true);
    CmdTurnOnDevicePower(bits);
    RailsSet(ch, rail, true);
}

void CPowerSupply::CmdTurnOffPower(unsigned long ch, ePowerRail rail) {
    const std::uint32_t bits = ConvertPowerRailBitfields(ch, rail);
    PELLUM_MESSAGE(debugLevel_, "%s: %lu %x %x TS: %f \n", NameGet(), ch, rail, bits,
                   TimeCodeSeconds());
    CmdTurnOffDevicePower(bits);
    setCameraEnable(bits, false);
    RailsSet(ch, rail, false);
}

void CPowerSupply::CmdTurnOnAllRail() {
    Trace();
    // Asks for every group bit, including those that belong to no group, so an implementation has
    // to pick out the ones it knows.
    CmdTurnOnDevicePower(~0u);
    for (Rails& rails : railOn_)
        rails.fill(true);
}

void CPowerSupply::ChannelOff(unsigned long ch) {
    // The channel number rides in the top byte next to the groups: channel 2 adds 0x02000000. An
    // implementation that compares the whole word with a group has to allow for that.
    CmdTurnOffDevicePower(ConvertPowerRailBitfields(ch, POWER_RAIL_ALL) |
                          static_cast<std::uint32_t>(ch) << 24);
    RailsSet(ch, POWER_RAIL_ALL, false);
}

void CPowerSupply::CmdTurnOffAllRail() {
    Trace();
    for (unsigned long ch = 0; ch < ISP_CAMERA_CHANNEL_TOT; ++ch)
        ChannelOff(ch);
}

/// Cameras beyond the fourth have no rails of their own.
void CPowerSupply::CmdTurnOffSelRail(std::uint32_t chMask, unsigned long chTot) {
    // Mask bits at or above chTot, or beyond the channels that exist, are ignored: mask 1101 with
    // chTot 3 turns off channels 0 and 2.
    for (unsigned long ch = 0; ch < chTot && ch < ISP_CAMERA_CHANNEL_TOT; ++ch)
        if (chMask >> ch & 1) ChannelOff(ch);
    setCameraEnable(0, false);
}

// --- what is on ----------------------------------------------------------------------------------

std::uint32_t CPowerSupply::ConvertPowerRailBitfields(unsigned long ch, ePowerRail rail) {
    struct Groups {
        std::uint32_t sensor, strobe;
    };
    // Indexed by channel. Channels 0 and 1 have the same strobe group, and channel 2 has none.
    constexpr Groups cameras[ISP_CAMERA_CHANNEL_TOT] = {{POWER_GROUP_WIDE, POWER_GROUP_SHARED},
                                                        {POWER_GROUP_TELE, POWER_GROUP_SHARED},
                                                        {POWER_GROUP_FCAM, 0},
                                                        {POWER_GROUP_CORVI, POWER_GROUP_AUXILIARY}};
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    PELLUM_CHECK_TEXT(ASSERT, "0", rail <= POWER_RAIL_ALL);
    const auto [sensor, strobe] = cameras[ch];
    if (rail == POWER_RAIL_FLASH) return POWER_GROUP_FLASH;
    // Both sensor rails lead to one group, so turning off either takes the power from both.
    if (rail == POWER_RAIL_SENSOR || rail == POWER_RAIL_SENSOR_2) return sensor;
    // Channel 3 gives its auxiliary group here. Channel 2 has a strobe of 0 and falls through to
    // its sensor group, so the result is never empty.
    if (rail == POWER_RAIL_STROBE && strobe != 0) return strobe;
    return sensor | strobe; // also for a rail without a group of its own
}

// Clears the record and switches nothing. All ones in a time code means that the group isn't on.
void CPowerSupply::Forget() {
    powerOnTimeCode.fill(~std::uint64_t{0});
    railOn_ = {};
    cameraPowerBitEnable = 0;
}

void CPowerSupply::RailsSet(unsigned long ch, ePowerRail rail, bool on) {
    // POWER_RAIL_ALL stands for the channel's whole row and is no index into it.
    if (rail == POWER_RAIL_ALL)
        railOn_[ch].fill(on);
    else
        railOn_[ch][rail] = on;
}

void CPowerSupply::LossTell(std::uint32_t groups) {
    // Goes by groups, not by the rail that was asked for, so losing a shared group reaches the
    // devices of each channel that uses it. A device registered on several affected rails is told
    // once for each.
    for (unsigned long ch = 0; groups != 0 && ch < ISP_CAMERA_CHANNEL_TOT; ++ch)
        for (unsigned rail = 0; rail < POWER_RAIL_ALL; ++rail) {
            // Lives for one pass, so interrupts are let in again between devices. PowerLost runs
            // with them off and therefore must not wait.
            const arch::IrqMask mask; // a device that has just left must not be told
            CDeviceDriverPeripheral* const device = devices_[ch][rail];
            if (device != nullptr && ConvertPowerRailBitfields(ch, ePowerRail{rail}) & groups)
                device->PowerLost();
        }
}

bool CPowerSupply::IsPowerOn(unsigned long ch, ePowerRail rail) {
    Trace();
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    PELLUM_CHECK(PRE, rail <= POWER_RAIL_ALL);
    // For POWER_RAIL_ALL the answer is yes only if no rail of the channel is marked off. The marks
    // change when the task runs a command, so one that is still queued doesn't show yet.
    return rail == POWER_RAIL_ALL ? std::ranges::count(railOn_[ch], false) == 0 : railOn_[ch][rail];
}

void CPowerSupply::TimeCodesSet(std::uint32_t groups, bool on) {
    // Read once, so groups turned on together get the same time code.
    const std::uint64_t timeCode = on ? IspTimeCodeGet() : ~std::uint64_t{0};
    // Entries are numbered by group bit: groups 0101 sets entries 0 and 2. Bits from the flash
    // group up are skipped, which makes a request for all bits harmless here.
    for (unsigned bit = 0; 1u << bit < POWER_GROUP_FLASH; ++bit)
        if (groups >> bit & 1) powerOnTimeCode[bit] = timeCode;
}

// The argument is the bit number of a power group, as TimeCodesSet counts them, and not an
// ePowerRail. Answers all ones for a group that is off.
std::uint64_t CPowerSupply::GetPowerOnTimeCode(unsigned int rail) {
    Trace();
    PELLUM_CHECK_TEXT(ASSERT, "rail < NUM_ELEMENTS(powerOnTimeCode)",
                      rail < powerOnTimeCode.size());
    return powerOnTimeCode[rail];
}

int CPowerSupply::RegisterDevice(CDeviceDriverPeripheral* obj, unsigned long ch, ePowerRail rail) {
    PELLUM_CHECK(PRE, (ch < ISP_CAMERA_CHANNEL_TOT) && obj);
    PELLUM_CHECK(PRE, rail < POWER_RAIL_ALL);
    // Keeps one device for each channel and rail, so a later registration replaces the earlier.
    // LossTell calls through this pointer, so it must stay valid while it is registered.
    devices_[ch][rail] = obj;
    return 1;
}

// --- what a supply needn't have ------------------------------------------------------------------

int CPowerSupply::NotSupported(const char* operation) const {
    // Logs the name of the operation and answers 0, where the calls that switch power answer 1.
    CLogger::Print("%s: %s Not Supported\n", NameGet(), operation);
    return 0;
}

// These stand in for a supply without the function in question; __func__ puts the method's own
// name in the log.
int CPowerSupply::MiscOutputSet(ePowerOutputSrc, float, int, unsigned long) {
    return NotSupported(__func__);
}
int CPowerSupply::MiscOutputParamGet(unsigned int, std::uint32_t*) {
    return NotSupported(__func__);
}
std::uint16_t CPowerSupply::ManualConversionRead(unsigned short, unsigned short) {
    return static_cast<std::uint16_t>(NotSupported(__func__));
}
int CPowerSupply::GetState(void*) { return NotSupported(__func__); }
int CPowerSupply::GetBoardInfo(std::uint32_t*, std::uint32_t*) { return NotSupported(__func__); }
int CPowerSupply::GetPowerRail(unsigned long, unsigned int, const void**) {
    return NotSupported(__func__);
}
