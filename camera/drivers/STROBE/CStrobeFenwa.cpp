/*
 * Drives a projector chip with dot, flood and follower channels, one sensor frame at a time.
 * ProjectorModeControl only stores what is wanted. NextPulse brings the timing of the coming
 * frame, and Bring then chooses a mode, passes it through MayShine and writes it with
 * ContextWrite. Arm alone writes the arming register; armed_ means that the chip may be armed.
 * Register writes go through a cache in Update, which ForgetWritten must empty whenever the chip
 * may have lost its values. Reset has to run before a mode is chosen, since it clears the wish and
 * fetches the module's limits.
 */
#include "camera/drivers/STROBE/CStrobeFenwa.h"

#include "camera/devices/CBoardServices.h"
#include "camera/drivers/CAPACITY/CBrell.h"
#include "camera/drivers/CAPACITY/CTuskin.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/STROBE/fenwa_registers.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace reg = fenwa_registers;

namespace {

constexpr std::uint8_t address = 0x55;
constexpr PowerSequence::Step fenwa_power_up[] = {{3}, {4}, {9}, {8, 0, 10}};
constexpr PowerSequence fenwa_supply_on = {fenwa_power_up, true, 0};

constexpr std::uint32_t old_chip = 0x00B6, new_chip = 0x01B6;
constexpr std::uint8_t old_chips_version = 0x10;
// Modules up to this version are refused, except for version 0, which is logged and accepted.
constexpr unsigned last_unsafe_module = 0x101;

// A delay of 100 microseconds is 1200 clocks, or 0x4B0. The register has 20 bits, enough for 87381
// microseconds.
constexpr std::uint32_t clocks_a_microsecond = 12;
// Steps of 50 mV above 800 mV, so 1100 mV gives 6.
constexpr std::uint8_t idle_voltage = (1100 - 800) / 50; // mV
constexpr std::uint8_t first_follower = 0x20, second_follower = 0x10;

/// Others are written each time, since they do something.
bool keeps_value(std::uint8_t address) {
    // Update may skip a repeated write to these. A register that triggers something must stay out
    // of the ranges, or its second use would be lost.
    return (address >= 0x28 && address <= 0x75 && address != reg::arm && address != reg::wake &&
            address != reg::latch) ||
           (address >= reg::follower_currents && address < 0xE6);
}

} // namespace

// --- birth and death -----------------------------------------------------------------------------

CStrobeDriver* CStrobeFenwa::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                        unsigned long channel) {
    // Every return before HandOver leaves the supply with this guard.
    ProbePower power(channel, POWER_RAIL_STROBE, fenwa_supply_on, supplyOff);
    const u8 first = reg::identity;
    u8 id[3] = {};
    if (bus->Read(address, &first, 1, id, sizeof(id), CIOController::defaultTimeout) != SMB_OK) {
        bus->CounterAdd(-1u); // that was no error of the bus's
        return nullptr;
    }
    // High byte first: 0x01, 0xB6 gives 0x01B6. The third byte is the version.
    const u32 chip = id[0] << 8 | id[1];
    // The new chip is taken in any version, the old one only in version 0x10.
    if (chip != new_chip && (chip != old_chip || id[2] != old_chips_version)) {
        if (chip == old_chip)
            CLogger::Print("Unsupported Fenwa version %02x%02x%02x\n", id[0], id[1], id[2]);
        else
            CLogger::Print("Unrecognized Fenwa DEVID %02x%02x%02x\n", id[0], id[1], id[2]);
        return nullptr;
    }
    // The identity goes into the upper half and the version below it: 0x01B6 with version 0x10
    // becomes 0x01B61000.
    auto* const hDriver = pellum::create<CStrobeFenwa>("hDriver != 0", name, parent, nullptr, bus,
                                                       chip << 16 | id[2] << 8);
    hDriver->AuxHandleSet(channel);
    const unsigned version = hDriver->ProjectorHWVersionGet();
    if (version <= last_unsafe_module)
        CLogger::Print("%s: Unsupported PROJ HW version %x\n", hDriver->NameGet(), version);
    // The driver had to be built first, as the version is asked of it. Deleting it disarms the
    // chip again if need be, while the probe's power is still there.
    if (version != 0 && version <= last_unsafe_module) {
        delete hDriver;
        return nullptr;
    }
    power.HandOver(*hDriver);
    return hDriver;
}

CStrobeFenwa::CStrobeFenwa(const char* name, CObject* parent, void*, CSMBusController* hIO,
                           unsigned int chipId)
    : CStrobeLaser(name, parent, hIO, address, FLASH_LED_TYPE_PROJECTOR, fenwa_supply_on),
      chipId_(chipId) {
    constexpr int projector_channel = 3;
    char text[64];
    // A negative number means that no separate bus is wired, and the device is looked for on the
    // projector's own.
    const int wired = CBoardServices::ConnectivitiesGet(projector_channel)->i2c[I2C_FLASH_STROBE1];
    CSMBusController* const tuskinBus =
        wired < 0 ? hIO : CBoardServices::Instance()->SMBInstanceGet(wired);
    if (tuskinBus != nullptr)
        tuskin_.reset(CTuskin::IsAttached(tuskinBus, NameAppend(text, "WK"), this));
    if (tuskin_ == nullptr) CLogger::Log("No WK device detected.\n");
    // Both helpers are optional, and their pointers are tested before use. They must be looked for
    // before Reset, which powers them on.
    brell_.reset(CBrell::IsAttached(hIO, NameAppend(text, "BL"), this));
    if (brell_ == nullptr) CLogger::Print("No BL device detected.\n");

    Reset();
    ChipInit();
    // Reset has set the currents to 0, so this gives the chip a dark context before anything can
    // arm it.
    ContextWrite();
    Standby(false);
    PELLUM_MESSAGE(debugLevel_, "FENWA B0 enabled.\n");
}

CStrobeFenwa::~CStrobeFenwa() {
    // Disarmed first, so that the masks don't change under an armed chip.
    if (armed_) Arm(false);
    static constexpr Setting last[] = {{reg::masks, 0x40},  {reg::masks + 1, 0},
                                       {reg::masks + 2, 0}, {reg::masks + 3, 0},
                                       {reg::masks + 4, 0}, {reg::cleared_at_reset, 0}};
    Update(last);
}

void CStrobeFenwa::ChipInit() {
    // Access to the trim registers is opened by the first entry and closed by the last. Update
    // stops at the first write that fails, so the entries after it are then not sent.
    static constexpr Setting sequence[] = {{reg::trim_access, 1},
                                           {reg::trim_start, 0xFF},
                                           {reg::trim_start + 1, 0xFF},
                                           {reg::trim_start + 2, 0xE1},
                                           {reg::trim_access, 0}};
    if (!skipsTrim_) {
        EnableTestMode(true);
        Update(sequence);
        pellum::port::sleep(1);
        CLogger::Print("FENWA: %s - CC disabled\n", "ChipInit");
    }
    // Old readings are dropped, so that none from before the start passes for a new one.
    module_ = die_ = {};
    brellCelsius_ = fenwa::unread;
    dieReadPhase_ = 0;
}

int CStrobeFenwa::Reset() {
    static constexpr Setting first[] = {{0x32, 4},
                                        {0x73, 6},
                                        {0x74, 0},
                                        {reg::selection, 0},
                                        {reg::selection_c, 0},
                                        {reg::masks, 0x40},
                                        {reg::masks + 1, 0},
                                        {reg::masks + 2, 0},
                                        {reg::masks + 3, 0},
                                        {reg::masks + 4, 0},
                                        {reg::cleared_at_reset, 0}};
    // Must come before the writes: the supply may have been off, and Update would skip values that
    // it believes to be in the chip.
    ForgetWritten();
    SetWDTInterval(0);
    SupplyOn();
    if (tuskin_ != nullptr) tuskin_->PowerOn();
    if (brell_ != nullptr) brell_->PowerOn();
    // The chip is disarmed before its settings change.
    Arm(false);
    for (const Setting& it : first) // one that is lost takes no other with it
        Update(it.reg, it.value);
    // Gets the old thermalOff_, so it has to stay above the line that clears it.
    active_.Restart(thermalOff_);
    thermalOff_ = overheatEvent_ = isProtected_ = false;
    protection_.Restart();
    dieReadPhase_ = 0;
    context_.currents = {};
    wanted_ = fenwa::off;
    // Without an exposure MayShine refuses, so nothing shines until NextPulse has announced a
    // frame.
    next_ = {};
    floods_ = {};
    if (!KnowsModule()) GetOTPVersion(); // without its module's limits it would stay dark
    isReset_ = true;
    return 0;
}

int CStrobeFenwa::Standby(bool standby) {
    // Both directions give up the wanted mode first, so neither of them brings light by itself.
    ProjectorModeControl(&fenwa::off);
    if (standby) {
        // The level arm sends the empty context but arms the chip only if recovers_ is set. The
        // other branch disarms it in any case.
        LEDTorchControl(arm);
        overheatEvent_ = false;
    } else {
        report_.faults = {};
        LEDTorchControl(powerDown);
    }
    return 0;
}

void CStrobeFenwa::PowerOn() {
    SupplyOn();
    Reset();
}

void CStrobeFenwa::PowerOff() {
    if (armed_) Arm(false); // its supply may stay on for somebody else
    if (tuskin_ != nullptr) tuskin_->PowerOff();
    if (brell_ != nullptr) brell_->PowerOff();
    SupplyOff();
}

void CStrobeFenwa::DurationGet(unsigned int* first, unsigned int* second) {
    *first = 350;
    *second = 10;
}

// --- registers -----------------------------------------------------------------------------------

void CStrobeFenwa::ForgetWritten() { written_.fill(-1); }

bool CStrobeFenwa::Update(u8 address, u8 value) {
    const bool keeps = keeps_value(address);
    // Saves the bus traffic when a frame repeats the settings of the one before.
    if (keeps && written_[address] == value) return true;
    // The chip wants these twice.
    const bool isTaken = Write(address, value) &&
                         (!keeps || address < reg::follower_currents || Write(address, value));
    // One failure puts all registers in doubt, not just this one, so the whole cache is dropped
    // and the next context is sent in full.
    if (!isTaken)
        ForgetWritten();
    else if (keeps)
        written_[address] = value;
    return isTaken;
}

bool CStrobeFenwa::Update(std::span<const Setting> settings) {
    // Ends at the first failure; the settings behind it are not sent.
    return std::ranges::all_of(settings,
                               [this](const Setting& it) { return Update(it.reg, it.value); });
}

unsigned CStrobeFenwa::Context::Selected() const {
    static constexpr u8 selections[] = {0, 4, 2, 5, 1, 5, 3, 5};
    const auto isUsed = [this](fenwa::Channel channel) { return currents[channel] != 0; };
    // A0, B0 and B1 form a three-bit index. A0 with B0 is 6 and selects 3, B1 alone is 1 and
    // selects 4, and B1 with either of the others gives 5. The followers have no say here.
    return selections[isUsed(fenwa::A0) << 2 | isUsed(fenwa::B0) << 1 | isUsed(fenwa::B1)];
}

bool CStrobeFenwa::ContextWrite() {
    const auto& [currents, delay, pulseWidth, isOn] = context_;
    const unsigned selected = context_.Selected();
    const bool hasDots = (currents[fenwa::A0] | currents[fenwa::B0]) != 0;
    PELLUM_MESSAGE(debugLevel_,
                   "FENWA -  CTX A : delay %duS, iout0 %duA, iout1 %duA, iout2 %duA, repeat %d\n\n",
                   delay, currents[fenwa::A0], currents[fenwa::B0], currents[fenwa::B1], isOn);
    // Both checks only log; the context is written all the same. The limits are enforced earlier,
    // by IsWithinLimits.
    if (hasDots && currents[fenwa::B1] != 0)
        PELLUM_ERROR(debugLevel_, "%s: unsupported buck boost configuration on context A! %x\n",
                     NameGet(), selected);
    for (const fenwa::Channel channel : {fenwa::A0, fenwa::B0})
        if (currents[channel] > fenwa::most_dots)
            PELLUM_ERROR(debugLevel_, "current (%d uA) too high!\n", fenwa::most_dots);

    // Followers run only together with A0 or B0; without them their code is 0, whatever current
    // was asked for.
    const auto follower = [&](fenwa::Channel channel) {
        return hasDots ? fenwa::follower_code(currents[channel]) : u8{0};
    };
    const auto code = [&](fenwa::Channel channel) {
        return fenwa::current_code(channel, currents[channel]);
    };
    const u8 first = follower(fenwa::S0), second = follower(fenwa::S1);
    const u32 clocks = clocks_a_microsecond * delay;
    // Sent in this order up to the first failure. What keeps_value covers and hasn't changed costs
    // no traffic, so writing the whole script for each frame is cheap. A delay of 1200 clocks goes
    // out as 0xB0, 0x04, 0x00.
    const Setting script[] = {
        {0x28, 0},
        {reg::selection_c, 0},
        {reg::currents, code(fenwa::A0)},
        {reg::currents + 1, code(fenwa::B0)},
        {reg::currents + 2, code(fenwa::B1)},
        {0x4E, 0},
        {0x4F, 0},
        {reg::followers, u8((first != 0) * first_follower | (second != 0) * second_follower)},
        {reg::follower_currents, first},
        {reg::follower_currents + 1, second},
        {reg::repeats, isOn},
        {reg::test, reg::test_ends},
        {0x56, 0},
        {reg::delay, u8(clocks)},
        {reg::delay + 1, u8(clocks >> 8)},
        {reg::delay + 2, u8(clocks >> 16 & 0x0F)},
        {reg::interval, 0},
        {reg::interval + 1, 0},
        {reg::interval + 2, 0},
        {reg::idle_voltage, idle_voltage},
        {reg::idle_voltage + 1, idle_voltage}};
    return Update(script);
}

// --- the light -----------------------------------------------------------------------------------

/// The one gate: every pulse passes it, whoever has wanted that. Whoever else has a say only tells
/// the driver something: the host its permission and its watchdog, the thermometers the heat, the
/// capture filter what is near, how long the sensor really exposes, and when.
bool CStrobeFenwa::MayShine() {
    floodFault_ = FLOOD_IS_FINE;
    // Judges currentMode_, so Choose must have run just before.
    if (!IsPermitted() || !next_.exposure || !IsWithinLimits(currentMode_)) return false;
    const u32 exposure = *next_.exposure;
    // The sensor may expose one line longer than the wanted pulse, but not more. The 64-bit sum
    // can't wrap for a very long pulse.
    if (exposure > u64{fenwa::longest_of(wanted_)} + fenwa::one_line) return false;
    // From here on the rules concern the flood alone; dots have passed.
    if (context_.currents[fenwa::B1] == 0) return true;
    if (exposure > limits_.flood.width + fenwa::flood_tolerance) return false;
    // The spacing is judged from the start of the pulse, its end less the exposure. A refusal is
    // kept in floodFault_, which NextPulse returns.
    if (next_.limitsFloods)
        floodFault_ = floods_.Check(next_.end - exposure, specConstants_[floodSpacing],
                                    specConstants_[mostFloods]);
    return floodFault_ == FLOOD_IS_FINE;
}

/// What the gate lets through of what is wanted. False: the chip hasn't taken it, and is disarmed,
/// or it would go on with the pulse before.
bool CStrobeFenwa::Bring() {
    Choose(IsSpared() ? reduced_ : wanted_);
    // A refused mode isn't just left out: off is written in its place, or the chip would keep the
    // settings of the last frame.
    if (!MayShine()) Choose(fenwa::off);
    // A channel is selected only after its settings have arrived. Arm(false) gives false, which
    // becomes the result when either write fails.
    return (ContextWrite() && Update(reg::selection, static_cast<u8>(context_.Selected()))) ||
           Arm(false);
}

eFloodFault CStrobeFenwa::NextPulse(const sNextPulse& next) {
    // The pulse before has ended when this frame started.
    floods_.Correct(next.end - next.period - next_.exposure.value_or(0));
    next_ = next;
    floodFault_ = FLOOD_IS_FINE;
    // Bring uses reduced_ only while IsSpared, and it is dark the rest of the time.
    reduced_ = IsSpared() ? protection_.Pass(wanted_, thermalOff_ || next.sparesFloods)
                          : fenwa::modes[fenwa::dark];
    // However weak a pulse is, it lasts as long as the sensor exposes.
    reduced_.attributes = ProjectorMode::applied;
    reduced_.mode = fenwa::longest_of(wanted_);
    // Also called for an armed chip without permission, because LEDTorchControl then disarms it.
    if (armed_ || IsPermitted()) LEDTorchControl(arm);
    // Must follow LEDTorchControl: only then does context_ show whether a flood has really passed
    // the gate.
    floods_.Add(armed_ && context_.currents[fenwa::B1] != 0, next.end - next.exposure.value_or(0),
                next.period);
    return floodFault_;
}

/// False: it is dark. Then no channel is selected either, because even a current of 0 gives a
/// little light.
bool CStrobeFenwa::Arm(bool wanted) {
    if (wanted && IsPermitted()) {
        // Set before the write, since one reported as failed may still have armed the chip.
        armed_ = true;
        if (Update(reg::arm, armKey)) return true;
    }
    // The supply is cut only if the chip doesn't take the 0. If that fails too, armed_ stays true
    // and currentMode_ isn't reported as dark.
    if (Update(reg::arm, 0) || SupplyCut()) armed_ = false;
    Update(reg::wake, reg::wake_up);
    Update(reg::selection, 0);
    if (!armed_) Darken();
    return false;
}

// Changes only the mode that is reported as current. wanted_ stays, so a later frame can bring it
// back.
void CStrobeFenwa::Darken() {
    currentMode_.mode = 0;
    for (sProjectorPulse* const it : {&currentMode_.low, &currentMode_.high, &currentMode_.flood})
        it->current = 0;
}

int CStrobeFenwa::LEDTorchControl(unsigned int level) {
    PELLUM_TRACE(debugLevel_, " FENWA - %x, led type %d\n", level, ledType_);
    if (level > powerDown) {
        PELLUM_ERROR(debugLevel_, "%s: no such level: %u\n", NameGet(), level);
        return 1;
    }
    if (!IsPowerOn() || thermalOff_)
        PELLUM_ERROR(debugLevel_, "%s: PROJECTOR IS OFF.\n", NameGet());
    // Update gives true for success and this method 0, hence the negation.
    if (level == latch) return !Update(reg::latch, reg::latch_next);
    if (level == testOn || level == testOff)
        return !Write(reg::test, level == testOn ? 0 : reg::test_ends);

    if (level == powerDown || !IsPermitted()) {
        Arm(false);
        // An explicit powerDown alone does this; missing permission merely disarms.
        if (level == powerDown) ProjectorState(true);
        ReportDark(Level{level});
    } else if (Bring() && (level != arm || recovers_)) {
        Arm(true);
    }
    if (!armed_) Darken();
    return 0;
}

void CStrobeFenwa::LockDown() {
    CStrobeDriver::LockDown();
    Arm(false);
}

void CStrobeFenwa::AllowOn() {
    // Comes before the permission, so that the chip is disarmed and its old wish is gone by the
    // time light is allowed.
    if (!isReset_) Reset();
    CStrobeDriver::AllowOn();
}

// --- modes ---------------------------------------------------------------------------------------

int CStrobeFenwa::GetProjectorDefaultLUT(ProjectorMode* lut, int num) {
    // The caller's table must have room for all modes; the number copied is returned.
    PELLUM_CHECK(PRE, lut != nullptr && num >= static_cast<int>(fenwa::modes.size()));
    std::ranges::copy(fenwa::modes, lut);
    return static_cast<int>(fenwa::modes.size());
}

int CStrobeFenwa::ProjectorModeControl(eStrobeType type, unsigned int sel, unsigned int current,
                                       unsigned int pulseWidth, ProjectorMode* out) {
    constexpr u16 moduleWithStrongFollowers = 0x51;
    PELLUM_TRACE(debugLevel_, " FENWAB0 - ProjectorModeControl: %x, curr %d\n", type, current);
    PELLUM_CHECK(PRE, current < 256);
    ProjectorMode mode;
    if (!fenwa::pattern(type, current, limits_.flood, mode))
        PELLUM_ERROR(debugLevel_, "%s: unsupported projector pattern 0x%x\n", NameGet(), type);
    const u32 follower = bexilBuild_ == moduleWithStrongFollowers ? 45 : 58;
    // 1 picks the first follower, 2 the second, and any other value neither.
    mode.fourth.current = sel == 1 ? follower : 0;
    mode.fifth.current = sel == 2 ? follower : 0;
    // A width of 0 keeps the one that belongs to the pattern.
    if (pulseWidth != 0) {
        mode.attributes = ProjectorMode::applied;
        mode.mode = pulseWidth;
    }
    // Goes through the other overload, so the limits hold here too. out receives the mode that was
    // built, even if it has been refused.
    ProjectorModeControl(&mode);
    if (out != nullptr) *out = mode;
    return 1;
}

int CStrobeFenwa::ProjectorModeControl(const ProjectorMode* mode) {
    const fenwa::Currents it = fenwa::currents_of(*mode);
    PELLUM_TRACE(debugLevel_, " FENWA - A0 %d B0 %d B1 %d S0 %d S1 %d pw %d\n\n", it[fenwa::A0],
                 it[fenwa::B0], it[fenwa::B1], it[fenwa::S0], it[fenwa::S1],
                 fenwa::longest_of(*mode));
    wanted_ = *mode;
    // A mode beyond the limits is replaced by off and not cut down to them. The result is 1 either
    // way; the reason is in the log.
    if (!IsWithinLimits(*mode)) {
        wanted_ = fenwa::off;
        Arm(false);
    }
    return 1;
}

void CStrobeFenwa::Choose(const ProjectorMode& mode) {
    // All bits set stands for no delay given, and counts as 0.
    const u32 delay = mode.low.delay;
    context_ = {fenwa::currents_of(mode), delay == ~0u ? 0 : delay, fenwa::longest_of(mode), true};
    currentMode_ = mode;
    for (std::size_t i = 0; i < fenwa::channels; ++i) {
        // The members must stand in the order of the channels in currents, or a pulse would be
        // reported with another channel's current.
        const auto pulse =
            std::array{&ProjectorMode::high, &ProjectorMode::low, &ProjectorMode::flood,
                       &ProjectorMode::fourth, &ProjectorMode::fifth}[i];
        (currentMode_.*pulse).current = context_.currents[i];
        // context_ counts in microamperes, a thousandth of the mode's unit: 45 becomes 45000.
        // currentMode_ has taken its copy before that.
        context_.currents[i] *= 1000;
    }
    // Followers are cut to their limit here, while IsWithinLimits doesn't look at them.
    for (const fenwa::Channel follower : {fenwa::S0, fenwa::S1})
        context_.currents[follower] = std::min(context_.currents[follower], fenwa::most_follower);
}

bool CStrobeFenwa::IsWithinLimits(const ProjectorMode& mode) const {
    const fenwa::Currents it = fenwa::currents_of(mode);
    const u32 width = fenwa::longest_of(mode);
    bool fits = true;
    const auto check = [&](bool isBroken, const char* format, u32 value, u32 limit) {
        if (isBroken) PELLUM_ERROR(debugLevel_, format, NameGet(), value, limit);
        // Goes on after a failure, so that the log names each limit that is broken.
        fits &= !isBroken;
    };
    const auto& [most, flood] = limits_;
    static constexpr const char* formats[] = {
        "%s: iout0 %d - max0 %d\n", "%s: iout1 %d - max1 %d\n", "%s: iout2 %d - max2 %d\n"};
    for (std::size_t i = 0; i < std::size(formats); ++i)
        check(it[i] > most[i], formats[i], it[i], most[i]);
    const u32 current = it[fenwa::B1];
    // A calibrated current of 0 means that there is none to compare with. Otherwise one unit more
    // is tolerated: 1500000 allows 1501 but not 1502. The product is taken in 64 bits so that it
    // can't wrap.
    check(flood.microamperes != 0 && u64{current} * 1000 > u64{flood.microamperes} + 1000,
          "%s: IOUT2 %d - calI2 %d\n", current * 1000, flood.microamperes);
    // The width matters only when the flood has a current.
    check(current != 0 && width > u64{flood.width} + fenwa::flood_tolerance,
          "%s: PW %d - calPW %d\n", width, flood.width);
    return fits;
}

unsigned int CStrobeFenwa::GetPrimaryPulseWidth(ProjectorMode* pMode) {
    PELLUM_CHECK(PRE, pMode);
    return fenwa::pulse_width_of(*pMode);
}

bool CStrobeFenwa::IsPDECompatible(ProjectorMode* mode, eStrobeType* type, unsigned short* pattern,
                                   unsigned short* sel) {
    const fenwa::Pattern it = fenwa::pattern_of(*mode);
    // Each of the three results may be left out by passing null.
    if (type != nullptr) *type = eStrobeType{it.type};
    if (pattern != nullptr) *pattern = it.pattern;
    if (sel != nullptr) *sel = it.followers;
    return it.is_known;
}

bool CStrobeFenwa::EnterProtectionMode(bool on, unsigned int) {
    protection_.Restart();
    // Until the next NextPulse works out a reduced mode, a spared projector gets the dark one.
    reduced_ = fenwa::modes[fenwa::dark];
    return isProtected_ = on;
}

bool CStrobeFenwa::ProjectorIsFiring(unsigned int fps, bool* flood, unsigned int* count) {
    // Looks at what Bring has chosen and not at wanted_. Followers alone don't count as firing,
    // and on false neither flood nor count is touched.
    const fenwa::Currents& it = context_.currents;
    if (!IsPermitted() || !armed_ || !context_.isOn || context_.pulseWidth == 0 ||
        (it[fenwa::A0] | it[fenwa::B0] | it[fenwa::B1]) == 0)
        return false;
    if (flood != nullptr) *flood = it[fenwa::B1] != 0;
    if (count != nullptr) *count = fenwa::pulses_allowed(it, context_.pulseWidth, fps, isMoskar_);
    return true;
}
