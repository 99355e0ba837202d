// SPMI, and the I2C buses that a bridge chip on it provides.

#include "camera/system/CSystemConfiguratorFiske.h"

#include "camera/common/CTimeProfiler.h"
#include "camera/drivers/I2C/CSMBusControllerHollinBridgeB0.h"
#include "camera/drivers/SPMI/CSpmiControllerFiske.h"
#include "camera/system/boards.h"
#include "camera/system/progress.h"
#include "pellum/check.h"
#include "pellum/link/HostMemory.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <cstring>
#include <new>

namespace progress = camera::progress;

namespace {

/// In the host's memory; a boot argument says where.
struct SpmiDescription {
    std::uint32_t csrBase;
    std::uint32_t reserved;
    std::uint32_t bus0Base;
};
static_assert(sizeof(SpmiDescription) == 12);
constexpr std::size_t spmi_argument = 15;

constexpr unsigned int spmi_line = 25;
constexpr unsigned int buses_per_bridge = 4;

bool is_first_bridge(std::uint32_t revision) { return revision == 0 || revision == 0x81; }
bool is_b0_bridge(std::uint32_t revision) { return revision == 0x10 || revision == 0xC9; }

void* as_pointer(std::uint32_t address) { return reinterpret_cast<void*>(std::uintptr_t{address}); }

void mark_done() {
    if (CTimeProfiler::instance != nullptr) CTimeProfiler::instance->Profiling("MSC_SPMI_DONE");
}

} // namespace

int CSystemConfiguratorFiske::SpmiControllerInit() {
    std::uint32_t address = 0;
    if (CEnvironment::instance->BootArg(spmi_argument, &address) != 0) {
        PELLUM_ERROR(debugLevel_, "%s: Fail to get SOC_SPMI boot arg \n", NameGet());
        return 1;
    }
    SpmiDescription spmi;
    const pellum::HostMemory memory(address, sizeof(spmi));
    if (memory.bytes().empty()) {
        PELLUM_ERROR(debugLevel_, "%s: Fail to wire shared SOC_SPMI boot arg \n", NameGet());
        return 1;
    }
    std::memcpy(&spmi, memory.bytes().data(), sizeof(spmi));
    if (spmi.csrBase == 0) {
        PELLUM_ERROR(debugLevel_, "Invalid SOC_SPMI_CSR base address %#08zx",
                     std::size_t{spmi.csrBase});
        return 1;
    }
    const int result = SpmiBusInit(0, spmi.csrBase, spmi.bus0Base);
    mark_done();
    return result;
}

int CSystemConfiguratorFiske::SpmiBusInit(unsigned int spmiBus, std::uint32_t csrBase,
                                          std::uint32_t busBase) {
    if (busBase == 0) { // a board may do without
        PELLUM_ERROR(debugLevel_, "Invalid SOC_SPMI_%u base address %#08zx", spmiBus,
                     std::size_t{busBase});
        return 0;
    }
    CSpmiController*& controller = spmi_[spmiBus];
    if (controller != nullptr)
        return controller->ConfigAndBaseAddressSet(as_pointer(csrBase), as_pointer(busBase));
    char name[nameSize];
    controller = pellum::create<CSpmiControllerFiske>(
        "spmi[spmiBus]", NameAppend(name, "Spmi", static_cast<int>(spmiBus)), this,
        as_pointer(csrBase), as_pointer(busBase), spmi_line, busPriority);
    const int result = GpioMapAppendSpmiDev(spmiBus, controller);
    if (result != 0) PELLUM_ERROR(debugLevel_, "GPIO map append failed for bus %u", spmiBus);
    return result;
}

/// This firmware has no driver for the pins of the device on bus 0. A subclass that has one appends
/// it to the configuration; there is room.
int CSystemConfiguratorFiske::GpioMapAppendSpmiDev(unsigned int bus, CSpmiController*) {
    gpioCfg_.FreePlace();
    if (bus == 0) return 0;
    PELLUM_ERROR(debugLevel_, "%s: Unsupported SPMI bus %u\n", __func__, bus);
    return 1;
}

CSpmiController* CSystemConfiguratorFiske::SpmiInstanceGet(unsigned long bus) {
    PELLUM_CHECK(ASSERT, bus < ISP_SPMI_CONTROLLER_TOT);
    return spmi_[bus];
}

// --- buses behind a bridge ----------------------------------------------------------------------

CSMBusController* CSystemConfiguratorFiske::SMBInstanceGet(unsigned long bus) {
    PELLUM_CHECK(PRE, bus < ISP_SMB_CONTROLLER_TOT);
    return bus < ISP_SMB_CHANNEL_TOT ? smb_[bus] : BridgedBus(bus);
}

int CSystemConfiguratorFiske::SmbBridgeControllerInit(unsigned int bus, CGPIODriver* bridge) {
    if (bus < ISP_SMB_CHANNEL_TOT || bus >= ISP_SMB_CONTROLLER_TOT) {
        PELLUM_ERROR(debugLevel_, "%s: Invalid I2C bus %u", NameGet(), bus);
        return 1;
    }
    const auto spmiBus = static_cast<unsigned char>((bus - ISP_SMB_CHANNEL_TOT) / buses_per_bridge);
    const auto channel = static_cast<unsigned char>(bus % buses_per_bridge);
    if (spmi_[spmiBus] == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s SPMI_%u missing, skip bus %u", NameGet(), spmiBus, bus);
        return 1;
    }
    const std::uint32_t revision = bridge->ChipRevisionGet();
    if (!is_first_bridge(revision) && !is_b0_bridge(revision)) {
        PELLUM_ERROR(debugLevel_, "%s Unsupported chip revision %#x", NameGet(), revision);
        return 1;
    }

    // One that was there before may still have users. It is our child, and goes when we do.
    char name[nameSize];
    NameAppend(name, "Smb", static_cast<int>(bus));
    CSMBusController*& controller = BridgedBus(bus);
    if (controller != nullptr) controller->Reset(); // it must not take the new one's interrupts
    if (is_b0_bridge(revision))
        controller = pellum::create<CSMBusControllerHollinBridgeB0>("smb[bus] != 0", name, this,
                                                                    channel, spmiBus, busPriority);
    else
        controller = pellum::create<CSMBusControllerHollinBridge>("smb[bus] != 0", name, this,
                                                                  channel, spmiBus, busPriority);
    controller->SetSMBRegisters(channel, false);
    mark_done();
    return 0;
}

/// The pins of later drivers may lie behind the bridge, so that comes back first.
void CSystemConfiguratorFiske::GpioReset() {
    if (camera::this_board().has_spmi) SpmiControllerInit();
    if (gpioCfg_.expDrv[0] != nullptr) gpioCfg_.expDrv[0]->Reset();
    progress::report(progress::first_gpios_reset);

    std::size_t next = 1;
    if (spmi_[0] != nullptr && gpioCfg_.expDrv[next] != nullptr) {
        gpioCfg_.expDrv[next++]->Reset();
        progress::report(progress::spmi_gpios_reset);
        for (unsigned int channel = 0; channel < buses_per_bridge; ++channel) {
            const unsigned int bus = ISP_SMB_CHANNEL_TOT + channel;
            CSMBusController* const controller = BridgedBus(bus);
            if (controller == nullptr) continue;
            controller->Reset();
            controller->SetSMBRegisters(0, false);
            progress::report(progress::bridged_bus_reset + bus);
        }
    }
    GpioDriversReset(next);
}
