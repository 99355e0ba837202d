#include "camera/controller/intake/board_commands.h"

#include "arch/big_endian.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CPowerControlService.h"
#include "camera/controller/intake/CDualStreamControllerBase.h"
#include "camera/drivers/I2C/hollin_registers.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/SPMI/CSpmiController.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "pellum/objects/CLogger.h"

namespace camera {

namespace {

int bes_parameters_get(BoardCall&, sCIspCmdGetBesParam& record) {
    const std::uint32_t chip = ChipIDGet();
    if (chip == 4 || chip == 5)
        record = {record.header, {1, 9, 0x152A}, 9};
    else
        record.words[0] = 0;
    return 0;
}

// --- power and clocks ----------------------------------------------------------------------------

int platform_info(BoardCall& call, sCIspCmdPlatformInfo& record) {
    if (CPowerSupply::instance != nullptr)
        CPowerSupply::instance->GetBoardInfo(&record.platform, &record.revision);
    call.controller.Print(" PlatForm ID = %#08x, rev %04x\n", record.platform, record.revision);
    return 0;
}

int device_power_on(BoardCall& call, const sCIspCmdPowerSupplyControl& record) {
    CPowerSupply* const supply = CPowerSupply::instance;
    call.controller.Print("[%s]  CMD = %#04x [%s] : Device Power=0x%x, hPSD: %p\n",
                          call.controller.NameGet(), record.header.id, call.gate.row().name,
                          record.device, static_cast<void*>(supply));
    if (supply != nullptr) supply->TurnOnDevicePower(record.device);
    return 0;
}

int device_power_off(BoardCall& call, const sCIspCmdPowerSupplyControl& record) {
    call.controller.Print("[%s]  CMD = %#04x [%s] : Device Power=0x%x\n", call.controller.NameGet(),
                          record.header.id, call.gate.row().name, record.device);
    if (CPowerSupply::instance != nullptr)
        CPowerSupply::instance->TurnOffDevicePower(record.device);
    return 0;
}

int power_manager_base_set(BoardCall& call, const sCIspCmdSetPmuBase& record) {
    call.controller.Print("PMU base is 0x%x\n", static_cast<unsigned>(record.base));
    CPowerControlService* const pPC = CPowerControlService::instance;
    PELLUM_CHECK(ASSERT, NULL != pPC);
    return pPC->SetPMUBaseAddress(reinterpret_cast<void*>(record.base)) ? 0 : -1;
}

int performance_manager_set(BoardCall& call, const sCIspCmdPmpCtrlSet& record) {
    const auto wide = [](std::uint64_t address) -> unsigned long long { return address; };
    const sCIspPMPControlDescriptor &clock = record.clock, &bandwidth = record.bandwidth;
    call.controller.Print("PMP clock [scratch 0x%llx, Int 0x%llx (bit %d)], bandwidth [scratch "
                          "0x%llx, Int 0x%llx (bit %d)]\n",
                          wide(clock.valueRegister), wide(clock.triggerRegister), clock.triggerBit,
                          wide(bandwidth.valueRegister), wide(bandwidth.triggerRegister),
                          bandwidth.triggerBit);
    if (!call.board.IsPMPControl(clock) || !call.board.IsPMPControl(bandwidth)) return -1;
    call.board.PMPControlSetup(clock, bandwidth);
    return 0;
}

int isp_clock_set(BoardCall& call, const sCIspCmdIspClockSet& record) {
    if (record.level > ISP_CLOCK_VNOM) return -1;
    call.board.DefaultISPClkControlSet(eISPClock{record.level}, 0);
    return 0;
}

int stereo_depth_enable(BoardCall& call, const sCIspCmdIrRgbStereoDepthEnable& record) {
    call.board.IrRgbStereoDepthSet(record.enable);
    return 0;
}

int clear_registers_set(BoardCall& call, const sCIspCmdSetDsidClrRegBase& record) {
    if (call.gate.insize() != sizeof(record)) return 0;
    if (std::ranges::count(record.regBase, 0u) != 0) return -1;
    for (unsigned plane = 0; plane < std::size(record.regBase); ++plane) {
        call.board.DsIdClrRegBaseSet(plane, record.regBase[plane]);
        PELLUM_MESSAGE(call.controller.DbgLevelGet(),
                       "Set VMCC DSIS CLR REG PLANE[%u]: base=0x%x, range=0x%x\n", plane,
                       record.regBase[plane], record.regRange[plane]);
    }
    return 0;
}

// --- the power-management bus --------------------------------------------------------------------

/// The low `length` bytes, the most significant first.
std::array<std::uint8_t, 4> spmi_bytes(std::uint32_t value, std::size_t length) {
    std::array<std::uint8_t, 4> bytes = {};
    for (std::size_t i = 0; i < length; ++i)
        bytes[i] = static_cast<std::uint8_t>(value >> 8 * (length - 1 - i));
    return bytes;
}

/// The bridge's command FIFOs are its driver's, which counts what is in them. Whoever else filled
/// them would also get past the driver of a laser behind the bridge.
bool is_for_bridged_bus(const sCIspCmdSpmi& write) {
    const unsigned end = write.address + write.dataLength;
    for (unsigned page = 0; page < hollin::channels; ++page) {
        const unsigned fifos = hollin::first_page + page * hollin::page_size + hollin::COMMAND_FIFO;
        if (write.address < fifos + std::size(hollin::command_fifo_size) && end > fifos)
            return write.slave == hollin::slave;
    }
    return false;
}

int spmi_transfer(BoardCall& call, sCIspCmdSpmi& record) {
    constexpr unsigned int timeout = 10;
    const CDualStreamControllerBase& controller = call.controller;
    const bool reads = record.header.id == CISP_CMD_SPMI_READ;
    controller.Print("[%s]  CMD = %#04x [%s] : BUS = 0x%x\n", controller.NameGet(),
                     record.header.id, call.gate.row().name, record.bus);
    if (reads)
        controller.Print("SPMI read slave 0x%x, addr 0x%04x, addrLen %u, dataLen %u\n",
                         record.slave, record.address, record.addressLength, record.dataLength);
    else
        controller.Print("SPMI write slave 0x%x, addr 0x%04x, addrLen %u, data 0x%08x dataLen %u\n",
                         record.slave, record.address, record.addressLength, record.data,
                         record.dataLength);
    if (record.addressLength > sizeof(record.address) || record.dataLength > sizeof(record.data))
        return -1;
    if (!reads && is_for_bridged_bus(record)) return -1;

    CSpmiController* const bus =
        record.bus < ISP_SPMI_CONTROLLER_TOT ? call.board.SpmiInstanceGet(record.bus) : nullptr;
    if (bus == nullptr) {
        PELLUM_ERROR(controller.DbgLevelGet(), "SPMI controller %u does not exisit!", record.bus);
        record.result = 1;
        return 0;
    }
    const auto address = spmi_bytes(record.address, record.addressLength);
    auto data = spmi_bytes(reads ? 0 : record.data, record.dataLength);
    record.result = static_cast<std::uint32_t>(
        reads ? bus->Read(record.slave, address.data(), record.addressLength, data.data(),
                          record.dataLength, timeout)
              : bus->Write(record.slave, address.data(), record.addressLength, data.data(),
                           record.dataLength, timeout));
    if (!reads) return 0;
    record.data = record.result == 0 ? arch::big_endian(data) : 0;
    return 0;
}

/// The buses' addresses come with the boot arguments; these are only shown.
int spmi_base_set(BoardCall& call, const sCIspCmdSetSpmiBase& record) {
    if (record.buses > std::size(record.busBase)) return -1;
    call.controller.Print("SPMI conf base %p\n", reinterpret_cast<void*>(record.configurationBase));
    for (unsigned bus = 0; bus < record.buses; ++bus)
        call.controller.Print("SPMI bus %u base %p\n", bus,
                              reinterpret_cast<void*>(record.busBase[bus]));
    return 0;
}

constexpr HostHandler<BoardCall> board_handlers[] = {
    on<CISP_CMD_GET_BES_PARA, bes_parameters_get>,
    on<CISP_CMD_SET_ISP_PMU_BASE, power_manager_base_set>,
    on<CISP_CMD_PLATFORM_INFO, platform_info>,
    on<CISP_CMD_POWER_DEVICE_ON, device_power_on>,
    on<CISP_CMD_POWER_DEVICE_OFF, device_power_off>,
    on<CISP_CMD_PMP_CTRL_SET, performance_manager_set>,
    on<CISP_CMD_IR_RGB_STEREO_DEPTH_ENABLE, stereo_depth_enable>,
    on<CISP_CMD_ISP_CLOCK_SET, isp_clock_set>,
    on<CISP_CMD_SPMI_READ, spmi_transfer>,
    on<CISP_CMD_SPMI_WRITE, spmi_transfer>,
    on<CISP_CMD_SET_ISP_SPMI_BASE, spmi_base_set>,
    on<CISP_CMD_SET_DSID_CLR_REG_BASE, clear_registers_set>,
};

} // namespace

HostHandlers<BoardCall> board_commands() { return board_handlers; }

} // namespace camera
