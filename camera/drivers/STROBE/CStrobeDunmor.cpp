/*
 * Finds, powers and switches a laser projector chip over the I2C bus, and keeps it dark while the
 * host's permission, the lens trace or the temperature speak against light. Requests for light end
 * in Enable, which runs its checks before it writes the enable register. isWanted_ holds the
 * host's wish, and isLit_ whether the chip may be enabled; Rest darkens and leaves the wish alone,
 * Standby(true) withdraws it. ProjectorTemperatureReadGet looks at heat and permission again, and
 * brings a resting light back. Changes to isWanted_ and isLit_ are made with mutexProjector_ held.
 */
#include "camera/drivers/STROBE/CStrobeDunmor.h"

#include "arch/saturate.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/STROBE/laser/heat.h"
#include "camera/records/devices/tof_compliance.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <utility>

namespace {

constexpr PowerSequence::Step dunmor_power_up[] = {{3}, {4}, {9}, {8}};
constexpr PowerSequence dunmor_supply_on = {dunmor_power_up, true, 0};

// ResetI2C takes the second address when a device answers at 0x34 and the first one otherwise.
constexpr std::uint8_t first_address = 0x30, second_address = 0x33;
constexpr std::uint8_t identity[] = {0x0E, 0x75};

enum Register : std::uint8_t {
    arming_type = 0x3D,
    arming = 0x40,
    checksums = 0x41,
    fuses = 0x43,
    faults = 0x44,
    fault_masks = 0x47,
    converter = 0x50,
    sampler = 0x52,
    laser_current = 0x54,
    enable = 0x55,
    sequencer = 0x57,
    soft_reset = 0x60,
};

// Pairs of register and value, sent from first to last. laser_current and enable are cleared near
// the front, so the chip is dark before the bulk of the settings change.
constexpr std::uint8_t start_up[][2] = {
    {0x3E, 0xFF}, {0x54, 0x00}, {0x55, 0x00}, {0x25, 0x7F}, {0x26, 0x7F}, {0x27, 0x7F},
    {0x28, 0x7F}, {0x29, 0x7F}, {0x2A, 0x00}, {0x2B, 0x00}, {0x2C, 0x00}, {0x2D, 0x00},
    {0x30, 0x00}, {0x31, 0xFF}, {0x32, 0xFF}, {0x33, 0xFF}, {0x34, 0xFF}, {0x35, 0xFF},
    {0x36, 0xFF}, {0x37, 0xFF}, {0x38, 0x00}, {0x39, 0x00}, {0x3A, 0x00}, {0x3B, 0x00},
    {0x3C, 0x60}, {0x3D, 0x00}, {0x3F, 0x00}};

using namespace heat;

template <std::size_t size>
using Bytes = std::array<std::uint8_t, size>;

} // namespace

// --- birth ---------------------------------------------------------------------------------------

/// The chip sits behind the sensor, which lets the bus through.
bool CStrobeDunmor::ResetI2C(CIOController* bus, unsigned char* address) {
    constexpr std::uint16_t sensor = 0x10, second_port = 0x34;
    constexpr std::uint16_t bridge = 0x01EA, bridge_mode = 0x0116;
    constexpr int ticks = 10;
    // Whether the device answers is all that counts; the bytes are dropped. The buffer limits size
    // to 2.
    const auto read = [bus](std::uint16_t device, std::initializer_list<u8> reg, std::size_t size) {
        u8 bytes[2];
        return bus->Read(device, reg.begin(), reg.size(), bytes, size,
                         CIOController::defaultTimeout) == SMB_OK;
    };
    const auto write = [bus](std::uint16_t device, std::initializer_list<u8> reg, u8 value) {
        return bus->Write(device, reg.begin(), reg.size(), &value, 1,
                          CIOController::defaultTimeout) == SMB_OK;
    };
    // The comma makes it yield true, so that a pause can stand inside the chain of && below.
    const auto rest = [] { return pellum::port::sleep(ticks), true; };
    const bool isSecond = read(second_port, {0}, 1);
    if (!isSecond) bus->CounterAdd(-1u); // an older chip has none
    *address = isSecond ? second_address : first_address;
    // Each step runs only if the one before it succeeded, and the negation turns a complete chain
    // into false. Register numbers of the sensor go out high byte first: 0x01EA becomes 0x01,
    // 0xEA. The last read proves that the chip answers after its soft reset.
    return !(write(sensor, {bridge >> 8, bridge & 0xFF}, 2) && rest() &&
             read(sensor, {bridge >> 8, bridge & 0xFF}, 1) && rest() &&
             write(*address, {soft_reset}, 0x80) && rest() &&
             write(sensor, {bridge_mode >> 8, bridge_mode & 0xFF}, 0) && rest() &&
             read(*address, {0}, 2));
}

CStrobeDriver* CStrobeDunmor::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                         unsigned long channel) {
    // The supply passes to the driver at the very end; each earlier return leaves it with this
    // guard.
    ProbePower power(channel, POWER_RAIL_STROBE, dunmor_supply_on, supplyOff);
    u8 address = 0, id[2] = {};
    const u8 first = 0;
    if (ResetI2C(bus, &address) ||
        bus->Read(address, &first, 1, id, sizeof(id), CIOController::defaultTimeout) != SMB_OK) {
        // A missing chip is a normal outcome of probing, so the bus's count is lowered by one
        // again.
        bus->CounterAdd(-1u);
        PELLUM_MESSAGE(bus->DbgLevelGet(), "%s Dunmor not detected", bus->NameGet());
        return nullptr;
    }
    CLogger::Log("DUNMOR %s (Addr=0x%x) ID=0x%x%x\n", address == first_address ? "A0" : "B0",
                 address, id[0], id[1]);
    // Compared after the log line, so that the identity of a chip that is turned down can still be
    // read there. The expected bytes print as 0xe75.
    if (!std::ranges::equal(id, identity)) return nullptr;
    // The constructor already talks to the chip through Reset, so this has to happen while the
    // probe's power is on.
    auto* const hDriver =
        pellum::create<CStrobeDunmor>("hDriver != 0", name, parent, nullptr, bus, address);
    hDriver->AuxHandleSet(channel);
    power.HandOver(*hDriver);
    return hDriver;
}

CStrobeDunmor::CStrobeDunmor(const char* name, CObject* parent, void*, CSMBusController* hIO,
                             unsigned short address)
    : CStrobeLaser(name, parent, hIO, static_cast<u8>(address), FLASH_LED_TYPE_TOF_PROJECTOR,
                   dunmor_supply_on) {
    // The result is dropped: a driver whose chip fails here still exists, with isSetUp_ false, and
    // Enable tries SetUp again when light is wanted.
    Reset();
}

/// False: the chip doesn't answer.
bool CStrobeDunmor::SetUp() {
    SupplyOn();
    u8 address;
    // The address found here is thrown away, since the driver keeps the one it was constructed
    // with. A single lost write ends the sequence and leaves the chip not set up.
    isSetUp_ =
        !ResetI2C(ioCtrl_, &address) &&
        std::ranges::all_of(start_up, [this](const auto& it) { return Write(it[0], it[1]); });
    // The start-up values have put 0 into laser_current, so intensity_ must be written again
    // before light.
    hasIntensity_ = false;
    // Brings isLit_ in line with the chip. Enable(true) may call SetUp, but Enable(false) doesn't,
    // so the two can't go round in circles.
    Enable(false);
    return isSetUp_;
}

int CStrobeDunmor::Reset() {
    constexpr eProjectorComponent safety{3};
    SetWDTInterval(0);
    // Methods called below take the same mutex again, here and in much of this class, so it has to
    // let in the task that already holds it.
    const CScopedLock guard(mutexProjector_);
    // A reset forgets the host's wish; the light stays off until it is asked for again.
    isWanted_ = false;
    if (!SetUp()) return 1;
    state_ = reset;
    TofSetLaserIntensity(0);
    // Asks the chip itself, which refreshes safetyState_ before it serves as an index into the
    // names.
    if (GetProjectorStatus(safety, false) != -1)
        CLogger::Log("Dunmor state: %s\n", dunmor::state_names[safetyState_]);
    ValidateTamperTrace(nullptr);
    return 0;
}

// intensity_ outlives the loss of power. SetUp merely marks it as not written, and the next
// Enable(true) sends it before the chip is enabled.
void CStrobeDunmor::PowerOn() {
    const CScopedLock guard(mutexProjector_);
    if (SetUp() && isWanted_) LEDTorchControl(powerUp);
}

void CStrobeDunmor::PowerOff() {
    const CScopedLock guard(mutexProjector_);
    isWanted_ = false;
    // The chip is disabled while it can still be reached, before the supply is given up.
    if (isLit_) Enable(false);
    state_ = off;
    // Makes the next Enable(true) run SetUp first, since the registers can't be relied on after
    // this.
    isSetUp_ = false;
    SupplyOff();
}

// --- the light -----------------------------------------------------------------------------------

/// The lens and the temperature are looked at each time, since nobody else may have.
bool CStrobeDunmor::MayShine() {
    // Permission comes first because it needs no measurement. ValidateTamperTrace may itself call
    // Rest(true) on a lit projector; that ends in Enable(false), which doesn't come back here.
    if (!IsPermitted()) return false;
    ValidateTamperTrace(nullptr);
    FollowHeat();
    // A trace that couldn't be read forbids light just as a broken one does, but only until a
    // later reading succeeds.
    return isTraceRead_ && !tamperFault_ && !thermalOff_;
}

/// False: it is dark. Without current it is so anyway, and needs no permission.
bool CStrobeDunmor::Enable(bool wanted, bool hasCurrent) {
    // The order matters: no set-up without permission, no measurement without set-up, and the
    // right current in the register before the chip is enabled. MayShine asks for permission once
    // more, as SetUp sleeps several times in between.
    if (wanted && (!hasCurrent ||
                   (IsPermitted() && (isSetUp_ || SetUp()) && MayShine() && IntensityWrite()))) {
        // Set before the write, because a write reported as failed may still have reached the
        // chip. isLit_ therefore means that it may be enabled.
        isLit_ = true;
        if (Write(enable, 1)) return true;
    }
    // Also reached when enabling failed. The supply is cut only if the chip doesn't take the 0; if
    // both fail, isLit_ stays true and later calls try again.
    if (Write(enable, 0) || SupplyCut()) isLit_ = false;
    return false;
}

/// The host's wish outlives it.
void CStrobeDunmor::Rest(bool enter) {
    const bool isLit = Enable(!enter && isWanted_);
    // Without a change nothing is saved or restored. Otherwise a second Rest(true) would store
    // standby over the active that the first one had saved.
    if (std::exchange(isResting_, !isLit) == !isLit) return;
    if (enter)
        savedState_ = std::exchange(state_, standby);
    else
        state_ = savedState_;
}

int CStrobeDunmor::Standby(bool enter) {
    const CScopedLock guard(mutexProjector_);
    // Leaving a rest that was never entered changes nothing, not even the wish.
    if (!enter && !isResting_) return 0;
    isWanted_ = !enter;
    Rest(enter);
    return 0;
}

int CStrobeDunmor::LEDTorchControl(unsigned int level) {
    PELLUM_TRACE(debugLevel_, " DUNMOR - %x, led type %d\n", level, ledType_);
    if (level > powerDown) {
        PELLUM_ERROR(debugLevel_, "%s: no such level: %u\n", NameGet(), level);
        return 1;
    }
    const CScopedLock guard(mutexProjector_);
    // This only logs. Whether there is light is decided further down, by Enable.
    if (!IsPowerOn() || thermalOff_ || tamperFault_)
        PELLUM_ERROR(debugLevel_, "%s: PROJECTOR IS OFF.\n", NameGet());
    // Without permission a request to switch on is dropped and not postponed, since Standby(true)
    // clears the wish.
    if (level == powerDown || !IsPermitted()) {
        Standby(true);
        ReportDark(Level{level});
    } else if (level == powerUp || level == armNow) {
        // state_ and isResting_ are set before the attempt. If Enable refuses, Rest(true) then
        // sees a change and saves active, the state to return to once the obstacle is gone. The
        // caller gets 0 in that case too.
        isWanted_ = true;
        isResting_ = false;
        state_ = active;
        if (!Enable(true)) Rest(true);
    }
    return 0;
}

/// Once it is enabled, the chip looks after heat and lens by itself, but not after the host.
eFloodFault CStrobeDunmor::NextPulse(const sNextPulse&) {
    const CScopedLock guard(mutexProjector_);
    if (isWanted_ && !IsPermitted()) Standby(true);
    return FLOOD_IS_FINE;
}

// Standby(true) also withdraws the wish, so that a later temperature reading doesn't switch the
// light on again. DenyOn relies on the same.
void CStrobeDunmor::LockDown() {
    CStrobeDriver::LockDown();
    Standby(true);
}

void CStrobeDunmor::DenyOn() {
    CStrobeDriver::DenyOn();
    Standby(true);
}

bool CStrobeDunmor::IntensityWrite() {
    // Costs no bus traffic while the chip is known to hold intensity_. After a failed write
    // hasIntensity_ stays false, and the next caller tries again.
    return hasIntensity_ || (hasIntensity_ = Write(laser_current, intensity_));
}

int CStrobeDunmor::TofSetLaserIntensity(unsigned short intensity) {
    const CScopedLock guard(mutexProjector_);
    // Kept as it was before scaling, so that a new scale can be applied to it and not to an
    // already scaled value.
    asked_ = intensity;
    const u8 value = dunmor::scaled(intensity, intensityScale_);
    // An equal value is skipped only if the chip is known to have it.
    if (value == intensity_ && hasIntensity_) return 0;
    PELLUM_MESSAGE(debugLevel_, "DUNMOR: Intensity = %x x %.2f -> %x\n", intensity, intensityScale_,
                   value);
    intensity_ = value;
    hasIntensity_ = false;
    if (IntensityWrite()) return 0;
    Standby(true); // it may still have the stronger one
    return 1;
}

// Gives the scaled value meant for the register, which may differ from the one the host asked for.
int CStrobeDunmor::TofGetLaserIntensity(unsigned short* intensity) {
    *intensity = intensity_;
    return 0;
}

int CStrobeDunmor::TofSetLaserIntensityScale(float scale) {
    intensityScale_ = scale;
    PELLUM_MESSAGE(debugLevel_, "DUNMOR IntensityScale = %f\n", scale);
    // With nothing asked for, the new scale waits for the next TofSetLaserIntensity.
    return asked_ != 0 ? TofSetLaserIntensity(asked_) : 0;
}

// --- measurements --------------------------------------------------------------------------------

std::optional<float> CStrobeDunmor::Measure(eDunmorAdcCh ch) {
    constexpr u8 start = 0x80, busy = 0x40;
    constexpr int patience = 10; // ms
    // Held from start to result, because all channels share one register and another task's start
    // would replace this one.
    const CScopedLock guard(mutexProjector_);
    // The channel sits above the two lowest bits: DUNMOR_ADC_NTC is 4, so 0x80 | 4 << 2 gives
    // 0x90.
    if (!Write(converter, static_cast<u8>(start | ch << 2))) return std::nullopt;
    for (int waited = 0;; ++waited) {
        Bytes<2> result;
        if (!Read(converter, result)) return std::nullopt;
        // Ten bits, the upper two in the first byte: 0x02, 0x10 gives 0x210, or 528.
        if ((result[0] & busy) == 0) return dunmor::volts((result[0] & 3u) << 8 | result[1]);
        // Checked after the read, so there are up to 11 reads with 10 delays between them.
        if (waited == patience) return std::nullopt;
        ISP_delay(0, 1);
    }
}

float CStrobeDunmor::ADCMeasurement(eDunmorAdcCh ch) {
    PELLUM_CHECK(PRE, ch < DUNMOR_ADC_TOT);
    // A failure becomes 0, which the conversions of the callers then treat like any voltage.
    return Measure(ch).value_or(0);
}

float CStrobeDunmor::HeadRoomSamplerMeasurement(unsigned char bank) {
    constexpr u8 codes[] = {0xA0, 0xE0, 0xA0, 0xC0};
    // bank is an index into codes, so 0 to 3 are allowed.
    PELLUM_CHECK_TEXT(PRE, "bank < CISP_TOF_NUM_BANK", bank < std::size(codes));
    const CScopedLock guard(mutexProjector_);
    Write(sampler, codes[bank]);
    Write(sampler, codes[bank]);
    ISP_delay(0, 26);
    Bytes<2> result;
    // Packed differently from the converter: here the first byte holds the lowest two bits, so
    // 0x01, 0x80 gives 1 | 0x200, or 513.
    return Read(sampler, result) ? dunmor::headroom((result[0] & 3u) | result[1] << 2) : 0;
}

// The return value is 0 in each case; the outcome lies in isTraceRead_ and tamperFault_.
int CStrobeDunmor::ValidateTamperTrace(float* resistance) {
    const CScopedLock guard(mutexProjector_);
    const auto volts = Measure(DUNMOR_ADC_TRACE);
    isTraceRead_ = volts.has_value();
    const float ohms = dunmor::trace_ohms(volts.value_or(0));
    PELLUM_MESSAGE(debugLevel_, "Dunmor trace resistance: %f\n", ohms);
    // Only a reading that succeeded can prove the trace broken. The flag is not cleared again, not
    // even by Reset.
    if (volts && !dunmor::is_whole(*volts)) {
        const unsigned status = Read(faults).value_or(0);
        CLogger::Log("Dunmor FAULT_RDF_LO=%d, FAULT_RDF_HI=%d\n", status & 1, status >> 1 & 1);
        tamperFault_ = true;
    }
    // Rest and not Standby: the wish stays, so the light can return if merely the reading had
    // failed.
    if (isLit_ && (!isTraceRead_ || tamperFault_)) Rest(true);
    if (resistance != nullptr) *resistance = ohms;
    return 0;
}

/// A reading that fails changes nothing.
float CStrobeDunmor::FollowHeat() {
    // A voltage of 0 counts as no reading as well.
    const float volts = Measure(DUNMOR_ADC_DIE).value_or(0);
    if (volts == 0) return unread;
    const float celsius = dunmor::chip_celsius(volts);
    // Switches off at too_hot and on again below cool_again; in between, the flag keeps its value,
    // so the light doesn't flicker around one limit. exchange lets each change be logged once. The
    // light itself is left to the callers.
    if (celsius >= too_hot && !std::exchange(thermalOff_, true))
        CLogger::Log("DUNMOR thermal (%llu) - DIE overheated %f. Projector is OFF!\n", Now(),
                     celsius);
    if (celsius < cool_again && std::exchange(thermalOff_, false))
        CLogger::Print("DUNMOR thermal (%llu) - DIE cool down  %f. Projector back ON.\n", Now(),
                       celsius);
    return celsius;
}

bool CStrobeDunmor::ProjectorTemperatureReadGet(sProjectorTemperature* t) {
    enum : std::size_t { ntcActive = 2, dieActive = 5 };
    *t = {};
    const CScopedLock guard(mutexProjector_);
    const float celsius = FollowHeat();
    // Lost permission ends the wish, heat only interrupts it. The third line therefore restores
    // the light after cooling, but not after a ban.
    if (isLit_ && !IsPermitted()) Standby(true);
    if (isLit_ && thermalOff_) Rest(true);
    if (!isLit_ && !thermalOff_ && !tamperFault_ && isWanted_) Rest(false);
    if (bypassTemperatureRead_) return true; // nobody asks, but the guard goes on

    const float volts = Measure(DUNMOR_ADC_NTC).value_or(0);
    t->temperatures[ntcActive] = volts != 0 ? dunmor::module_celsius(volts) : unread;
    t->temperatures[dieActive] = celsius;
    // False again while the chip cools down, although thermalOff_ still holds the light off until
    // cool_again.
    t->shutdownCause = thermalOff_ && celsius >= too_hot;
    // is_read keeps a failed reading from passing for frost.
    t->warning = t->shutdownCause || (is_read(celsius) && celsius <= frost);
    return true;
}

// --- safety --------------------------------------------------------------------------------------

/// The chip shows its faults only while it is enabled. So that this gives no light, it happens
/// without current.
int CStrobeDunmor::GetSafetyState(eDunmorState& state) {
    constexpr u8 isArmed = 0x80, protections[] = {0x27, 0x3B, 0x3F};
    const CScopedLock guard(mutexProjector_);
    const auto status = Read(arming);
    if (!status) return 1;
    // An unarmed chip is reported at once, without enabling it.
    if ((*status & isArmed) == 0) return state = dunmor::unarmed, 0;
    const auto type = Read(arming_type);
    if (!type) return 1;
    if (std::ranges::count(protections, *type) == 0) {
        CLogger::Log("DUNMOR error: module has been locked without safety protections\n");
        return 1;
    }

    Bytes<3> found;
    const bool wasLit = isLit_;
    // The current is about to be overwritten with 0, so the chip no longer holds intensity_.
    hasIntensity_ = false;
    // Enabling without the usual checks is allowed only because the current of 0 has been taken;
    // if that write fails, the chain stops before Enable.
    const bool isRead = Write(laser_current, 0) && Enable(true, false) && Read(faults, found);
    // One that may still be enabled, and mustn't be, keeps its current at 0.
    if (!Enable(wasLit) && !isLit_) IntensityWrite();
    // Failures are looked at only now, after the light and its current have been put back.
    const auto fused = Read(fuses);
    if (!isRead || !fused) return 1;
    const eDunmorState seen = dunmor::state_of(*fused, found);
    if (seen != dunmor::armed)
        CLogger::Log("DUNMOR fault status: 0x43=0x%x, 0x44=0x%x, 0x45=0x%x, 0x46=0x%x\n", *fused,
                     found[0], found[1], found[2]);
    if (seen == dunmor::soft_bricked) CLogger::Log("DUNMOR soft brick state\n");
    if (seen == dunmor::hard_bricked) CLogger::Log("DUNMOR hard brick state\n");
    // state keeps its old value, so the cached one survives a reading that makes no sense.
    if (seen == dunmor::unknown) return CLogger::Log("DUNMOR unknown state\n"), 1;
    state = seen;
    return 0;
}

int CStrobeDunmor::GetProjectorStatus(eProjectorComponent component, bool cached) {
    constexpr eProjectorComponent safety{3};
    if (component != safety) return -1;
    // A failed query gives -1 and leaves the cached state as it was.
    if (!cached && GetSafetyState(safetyState_) != 0) {
        PELLUM_MESSAGE(debugLevel_, "%s: GetSafetyState() failed", __func__);
        return -1;
    }
    return static_cast<int>(safetyState_);
}

int CStrobeDunmor::GetProjectorErrors(ProjectorError* pErr) {
    PELLUM_CHECK(ASSERT, pErr);
    const CScopedLock guard(mutexProjector_);
    *pErr = {};
    return Read(faults, std::span(pErr->faults).first<3>()) ? 0 : int{SMB_FAILED};
}

unsigned int CStrobeDunmor::ValidateConfig(int) {
    enum Failure : unsigned {
        notActive = 0x400,
        notAllowed = 0x400000,
        faulty = 0x8000,
        isHot = 0x40000,
        isBroken = 0x20000,
        isBricked = 0x1000
    };
    // Each bit stands for one stage of the sequencer, together 0x647. Stage 6 gives 0x647 >> 6 & 1
    // = 1 and so counts as rest; stage 9 is in both constants.
    constexpr unsigned faultStage = 9,
                       restStages = 1 << 0 | 1 << 1 | 1 << 2 | 1 << 6 | 1 << 9 | 1 << 10;
    const CScopedLock guard(mutexProjector_);
    const auto read = [this](u8 reg, std::span<u8> bytes) { return Read(reg, bytes) ? 0 : 1; };
    Bytes<6> c = {}, m = {};
    const int checked = read(checksums, c), masked = read(fault_masks, m);
    CLogger::Log("DUNMOR Fault (%x): CRC 0x41=0x%x 0x42=0x%x 0x43=0x%x Status 0x44=0x%x 0x45=0x%x "
                 "0x46=0x%x\n",
                 checked, c[0], c[1], c[2], c[3], c[4], c[5]);
    CLogger::Log("DUNMOR Fault Masks (%x): Disable 0x47=0x%x 0x48=0x%x 0x49=0x%x Mask 0x4A=0x%x "
                 "0x4B=0x%x 0x4C=0x%x\n",
                 masked, m[0], m[1], m[2], m[3], m[4], m[5]);
    const auto armed = Read(arming), type = Read(arming_type), dac = Read(laser_current),
               sequence = Read(sequencer);
    CLogger::Log("DUNMOR Arming (%x): Status 0x40=0x%x Type 0x3D=0x%x\n", !armed || !type,
                 armed.value_or(0), type.value_or(0));
    CLogger::Log("DUNMOR State (%x): FSM 0x57=0x%x DAC 0x54=0x%x FWState=%d FWSafety=%d "
                 "OnAllow=%d\n",
                 !dac || !sequence, sequence.value_or(0), dac.value_or(0), state_, safetyState_,
                 static_cast<int>(onState_));

    unsigned failures = 0;
    // If the sequencer can't be read this is stage 0, which counts as rest.
    const unsigned stage = sequence.value_or(0) & 0x1F;
    if (restStages >> stage & 1) {
        if (intensity_ != 0)
            failures = IsAllowedOn() ? notActive : notAllowed;
        else
            CLogger::Log("DUNMOR Intensity=0, Skipping Projector Active and NotAllowed check!\n");
    }
    // The six bytes start at 0x41, so the last three are the faults from 0x44 on.
    const std::span<const u8> found = std::span(c).last<3>();
    if (stage == faultStage || std::ranges::any_of(found, [](u8 it) { return it != 0; })) {
        failures |= faulty;
        // Bits without a text are not logged, but still count as a fault: 0x04 in the second byte
        // is bit 2 of 0x45.
        for (unsigned reg = 0; reg < found.size(); ++reg)
            for (unsigned bit = 0; bit < 8; ++bit)
                if (const char* const text = dunmor::fault_texts[reg][bit];
                    text != nullptr && found[reg] >> bit & 1)
                    CLogger::Log("DUNMOR Fault Decode 0x%x bit %u: %s\n", faults + reg, bit, text);
    }
    // These flags come from earlier measurements; nothing is measured anew here.
    if (thermalOff_) failures |= isHot;
    if (tamperFault_) failures |= isBroken;
    if (safetyState_ == dunmor::soft_bricked || safetyState_ == dunmor::hard_bricked)
        failures |= isBricked;
    return failures;
}

int CStrobeDunmor::TofGetProjectorCompliance(sCIspTofProjectorCompliance* record) {
    const CScopedLock guard(mutexProjector_);
    // Put back at the end, so that a bypass set through SpecialFn survives the record.
    const bool bypassed = std::exchange(bypassTemperatureRead_, true);
    auto& c = *record;
    c.intensity = intensity_;
    c.trace.volts = ADCMeasurement(DUNMOR_ADC_TRACE);
    c.trace.value = dunmor::trace_ohms(c.trace.volts);
    if (c.bank < c.noBank) c.headroom = HeadRoomSamplerMeasurement(c.bank);
    const auto measure = [this](eDunmorAdcCh ch, auto value) {
        const float volts = ADCMeasurement(ch);
        return sCIspTofProjectorCompliance::Measured{volts, value(volts)};
    };
    c.fifths = measure(DUNMOR_ADC_FIFTHS, [](float volts) { return volts * 5; });
    // For example, 2.25 V becomes 0.1.
    c.shunt = measure(DUNMOR_ADC_SHUNT, [](float volts) { return volts * 100 / 2250; });
    c.thermistor = measure(DUNMOR_ADC_NTC, dunmor::module_celsius);
    c.chip = measure(DUNMOR_ADC_DIE, dunmor::chip_celsius);
    c.arming = Read(arming).value_or(0);
    if (!Read(faults, c.faults)) std::ranges::fill(c.faults, 0);
    c.sequencer = Read(sequencer).value_or(0) & 0x1F;
    c.armingType = Read(arming_type).value_or(0);
    bypassTemperatureRead_ = bypassed;
    return 0;
}

std::uint64_t CStrobeDunmor::SpecialFn(std::uint64_t cmd, std::uint64_t a, std::uint64_t,
                                       std::uint64_t) {
    enum : u64 { curve, measure = 2, bypass, trace };
    switch (cmd) {
    case curve:
        for (unsigned code = 0; code < 1024; code += 16)
            CLogger::Log("DUNMOR NTC test - %04x,  %f.\n", code,
                         dunmor::module_celsius(dunmor::volts(code)));
        return 0;
    case measure:
        // Other channels are ignored, since ADCMeasurement demands one below DUNMOR_ADC_TOT.
        if (a < DUNMOR_ADC_TOT)
            CLogger::Log("Dunmor ADC Measurement: channel %llu, voltage: %f\n",
                         static_cast<unsigned long long>(a),
                         ADCMeasurement(eDunmorAdcCh{static_cast<u32>(a)}));
        return 0;
    case bypass:
        bypassTemperatureRead_ = a != 0;
        CLogger::Log("Dunmor bypassTemperatureRead=%u\n", bypassTemperatureRead_);
        return 0;
    case trace: {
        float ohms = 0;
        ValidateTamperTrace(&ohms);
        // The resistance fills the lower 32 bits, limited to their range, and the state the upper
        // ones: 500 ohms with a state of 1 gives 0x1000001F4.
        return arch::saturate<u32>(ohms) | u64{safetyState_} << 32;
    }
    default:
        return 0;
    }
}
