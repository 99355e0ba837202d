// From the boot ROM to a sensor that can stream: clock, certificate, patch, keys, start. What the
// sensor has accepted already isn't sent again.

#include "camera/common/trace.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/SENSOR/VD56/CImageSensorVD56G0.h"
#include "camera/drivers/SENSOR/family/stand_ins.h"

#include <algorithm>

using imx::HostSequence;

namespace {

constexpr imx::Field boot_status{0x00A8, 2}, key_status{0x00B8};
constexpr unsigned own_key_at = 0x0037, host_key_at = 0x072A, kdf_keys_at = 0x0762;

} // namespace

constinit CImageSensorVD56::Key CImageSensorVD56G0B0::defaultHostKey =
    imx::stand_in_key<keySize>(0x5000);
constinit std::array<std::uint8_t, CImageSensorVD56::kdfSize>
    CImageSensorVD56G0B0::defaultKdfKeys = imx::stand_in_key<kdfSize>(0x6000),
    CImageSensorVD56G0B0::templateKdfKeys = imx::stand_in_key<kdfSize>(0x7000);

CImageSensorVD56G0B0::CImageSensorVD56G0B0(const char* name, CObject* parent, CSMBusController* bus,
                                           const sSensorModuleDeviceData* module,
                                           std::uint16_t revision, const vd56::Silicon& silicon)
    : CImageSensorVD56G0(&silicon, name, parent, bus, module, revision) {
    if (!Reaches(vd56::system_up, 1, 1, 20, "sensor not up!\n")) return;
    ClockListSend(vd56::g0_clock);
    UpdateTimeStamp(silicon.stamp);
}

CImageSensorVD56G0BA::CImageSensorVD56G0BA(const char* name, CObject* parent, CSMBusController* bus,
                                           const sSensorModuleDeviceData* module,
                                           std::uint16_t revision)
    : CImageSensorVD56G0B0(name, parent, bus, module, revision, vd56::ba) {
    Outputter()("Weskit %04x\n", revision);
}

unsigned int CImageSensorVD56G0B0::QueryBootStatus() {
    const auto status = TryRead(boot_status);
    if (status)
        PELLUM_MESSAGE(debugLevel_, "VD56G0 states: %04x\n", *status);
    else
        PELLUM_ERROR(debugLevel_, "QueryBootStatus fail!\n");
    return status.value_or(0);
}

int CImageSensorVD56G0B0::BootSequence(unsigned int mode) {
    constexpr std::uint64_t adc_dump = 0xADC;
    TracePoint(KTRACE_EVENT_IC_Ormicboot);
    if (Bus()->IsDummy()) return 1;
    const CScopedLock lock(mutexBoot_);
    const Outcome outcome = Run(mode);
    if (outcome != Outcome::failed) {
        CLogger::Print("VD56G0 %s boot up(%d). %x %d\n",
                       outcome == Outcome::partially ? "partially" : "successfully", bootAttempts_,
                       mode, booted_);
        return 1;
    }
    CLogger::Print("VD56G0 boot up(%d) failed. %x\n", bootAttempts_, mode);
    if (CPowerSupply* const supply = CPowerSupply::Instance()) supply->SpecialFn(adc_dump, 0, 0, 0);
    if ((mode & own_key) == 0) StatusRegistersDump();
    return 0;
}

CImageSensorVD56G0B0::Outcome CImageSensorVD56G0B0::Run(unsigned int mode) {
    constexpr unsigned accepted_certificate = 0x0006, accepted_patch = 0x7B7E;
    constexpr const char* header_failure = "VD56G0_Bx_DEV_0_patch_header time out\n";
    const imx::Field state_register = family_.registers.state;
    const Outcome wanted = (mode & partial) != 0 ? Outcome::partially : Outcome::successfully;
    if (chipStatus_ == 0) {
        std::uint32_t seen = Preboot();
        if (seen == 0) { // since the probe it has lost its power, or missed its clock
            ClockListSend(vd56::g0_clock);
            seen = Preboot();
        }
        if (seen == 0) return Outcome::failed;
        chipStatus_ = (revision_ & 0xFFFu) << 20 | seen;
        Outputter()("VD56G0 chip status: %08x %s\n", chipStatus_,
                    IsProvisioned() ? "provisioned" : "non-provisioned");
    }
    CLogger::Print("VD56G0 %s(%d) started %x %llu\n", "BootSequence", ++bootAttempts_, mode,
                   Microseconds());
    UpdateTimeStamp("BootSequence Start");
    const bool lacksKeys = hostKey_ && (keysWait_ || !secureStreamReady_);
    if (mode == whole && IsProvisioned() && lacksKeys && StateRead() == vd56::standing_by)
        PowerCycle();
    const std::uint8_t state = StateRead();
    if (state == vd56::halted) {
        PELLUM_ERROR(debugLevel_, "Sensor in Halt state! A power cycle is needed.\n");
        return Outcome::failed;
    }
    if (state >= vd56::standing_by) {
        CLogger::Print("Ormic already boot up.\n");
        booted_ = true;
        return wanted;
    }
    if (hostSequence_ && !IsProvisioned())
        PELLUM_WARNING(debugLevel_, "attempt to secure boot a non-provisioned sensor!!!\n");
    if (!hostSequence_ && IsProvisioned()) return Outcome::failed;
    const bool early = (chipStatus_ >> 8 & 0x7F) == vd56::early_rom;
    const vd56::BootLists& own = early ? silicon_->early : silicon_->later;

    UpdateTimeStamp("BootSequence 1");
    if (!Reaches(vd56::system_up, 1, 1, 20, "system not up!\n")) return Outcome::failed;
    if (state < vd56::clocked) {
        ClockListSend(vd56::g0_clock);
        if (!Reaches(state_register, vd56::clocked, 0xFF, 20,
                     "VD56G0_Bx_DEV_0_clock_config time out\n"))
            return Outcome::failed;
    }
    UpdateTimeStamp("BootSequence clk");
    if ((QueryBootStatus() & accepted_certificate) != accepted_certificate) {
        SectionSend(HostSequence::certificate, own);
        if (!Reaches({0x00A9}, 2, 2, 100, header_failure)) return Outcome::failed;
    }
    UpdateTimeStamp("BootSequence cert");
    if ((QueryBootStatus() & accepted_patch) != accepted_patch) {
        SectionSend(HostSequence::patch, own);
        if (!Reaches({0x00A8}, 0x40, 0x40, 100, header_failure)) return Outcome::failed;
    }
    UpdateTimeStamp("BootSequence patch");
    QueryBootStatus();
    SectionSend(HostSequence::last, own);
    if (IsProvisioned() && !sensorKey_) OwnKeyRead();
    if ((mode & without_keys) == 0) {
        secureStreamReady_ = false;
        if (PublicKeyExchange() != 0) return Outcome::failed;
    }
    if (wanted == Outcome::partially) return wanted;

    Send({family_.registers.command(0x80)});
    if (!Reaches(state_register, vd56::standing_by, 0xFF, 45, "VD56G0_Bx_VT_patch time out\n")) {
        PELLUM_ERROR(debugLevel_, "sensorStatus %d\n", StateRead());
        return Outcome::failed;
    }
    Read(0x04AC, {keyCheck_, 1});
    Read(0x07EC, {keyCheck_ + 1, 3});
    UpdateTimeStamp("BootSequence done");
    TracePoint(KTRACE_EVENT_IC_OrmicBootDone);
    booted_ = true;
    return wanted;
}

// --- keys ----------------------------------------------------------------------------------------

/// It takes keys only while it boots, and boots only when it has been without power.
void CImageSensorVD56G0B0::PowerCycle() {
    CPowerSupply* const supply = CPowerSupply::Instance();
    if (supply == nullptr) return;
    supply->TurnOffPower(channel_, POWER_RAIL_SENSOR);
    supply->TurnOnPower(channel_, POWER_RAIL_SENSOR);
}

void CImageSensorVD56G0B0::KeySend(unsigned address, std::span<const std::uint8_t> key) {
    unsigned short pairs[2 * keySize];
    for (std::size_t i = 0; i < key.size(); ++i) {
        pairs[2 * i] = static_cast<unsigned short>(address + i);
        pairs[2 * i + 1] = key[i];
    }
    SensorConfigUpdate({pairs, key.size()});
}

void CImageSensorVD56G0B0::KDF_HMACBoot() {
    const bool isGiven =
        std::ranges::any_of(std::span(kdfKeys_).first<8>(), [](auto byte) { return byte != 0; });
    std::array<std::uint8_t, kdfSize> keys = isGiven ? templateKdfKeys : defaultKdfKeys;
    if (isGiven) std::copy_n(kdfKeys_.begin(), sizeKeys_, keys.begin());
    KeySend(kdf_keys_at, keys);
}

/// Once: the key is burnt in, and a sensor that has booted can't be asked for it.
void CImageSensorVD56G0B0::OwnKeyRead() {
    const imx::Field command = family_.registers.command;
    UpdateTimeStamp("PublicKeyExchange start");
    Send({command(0x10), command(0x20)});
    Key key;
    if (silicon_->waitsForOwnKey &&
        !Reaches(key_status, 4, 4, 100, "Wait for sensor public keys time out\n")) {
    } else if (Read(own_key_at, key)) {
        sensorKey_ = key;
    } else {
        PELLUM_ERROR(debugLevel_, "PublicKey Read fail!\n");
    }
    UpdateTimeStamp("PublicKeyExchange end");
}

int CImageSensorVD56G0B0::PublicKeyExchange() {
    keysWait_ = false;
    KDF_HMACBoot();
    PELLUM_MESSAGE(debugLevel_, "PublicKeyExg %d %d\n", secureStreamReady_, hostKey_.has_value());
    if (secureStreamReady_ || !IsProvisioned() || (!hostKey_ && !silicon_->hasDefaultKey)) return 0;

    const Key& key = hostKey_ ? *hostKey_ : defaultHostKey;
    KeySend(host_key_at, key);
    Send({family_.registers.command(0x40)});
    if (!Reaches(key_status, 0x10, 0x10, silicon_->hostKeyTries,
                 "Wait for host public keys time out\n") ||
        !Reaches({0x00A9}, 0x10, 0x10, 100, "Wait for EPOCH time out\n"))
        return 1;
    secureStreamReady_ = hostKey_.has_value();
    return 0;
}
