#include "encoder/control/CMirelPipeMcpu.h"

#include "encoder/control/mcpu_programs.h"
#include "encoder/print.h"
#include "encoder/window.h"
#include "pellum/hardware/CISRManager.h"

namespace {

namespace mcpu = encoder_reg::mcpu;

constexpr struct {
    const char* unit;
    const char* interrupt;
} kUnitNames[mcpu::count] = {
    {"MCPU_MbInput", "MbInputISRManager"},     {"MCPU_IntraEst", "IntraEstISRManager"},
    {"MCPU_MotionEst", "MotionEstISRManager"}, {"MCPU_ModeDecision", "ModeDecisionISRManager"},
    {"MCPU_ReconLuma", "ReconLumaISRManager"}, {"MCPU_ReconChroma", "ReconChromaISRManager"},
    {"MCPU_CAVLC", "CAVLCISRManager"},         {"MCPU_Md5", "MD5ISRManager"},
    {"MCPU_Rcr5", "RCR5ISRManager"},           {"MCPU_Bef5", "BEF5ISRManager"},
    {"MCPU_Seb5", "SEB5ISRManager"},
};

void warnUnlessWords(std::uint32_t offset, std::uint32_t length) {
    if (length % 4)
        encoderPrint("len (= %d) is not 4 bytes aligned, we may miss some information ! \n",
                     length);
    if (offset % 4)
        encoderPrint("Offset (= %d) is not 4 bytes aligned, we may miss some information ! \n",
                     offset);
}

} // namespace

CMirelPipeMcpuISRManager::CMirelPipeMcpuISRManager(const char* name, CObject* parent,
                                                   const mcpu::Unit& itsUnit)
    : CObject(name, parent), unit(itsUnit) {
    hw::write(unit.registers + mcpu::status, ~0u);
    handle = CISRManager::Instance()->Register(unit.source, RegisteredServiceRoutine, this);
    CISRManager::Instance()->Unmask(unit.source);
}

CMirelPipeMcpuISRManager::~CMirelPipeMcpuISRManager() {
    CISRManager::Instance()->Mask(unit.source);
    CISRManager::Instance()->Unregister(handle);
    hw::write(unit.registers + mcpu::status, ~0u);
}

int CMirelPipeMcpuISRManager::RegisteredServiceRoutine(void* manager) {
    constexpr std::uint32_t withMessage = 1 << 8, plain = 1 << 12;
    auto& it = *static_cast<CMirelPipeMcpuISRManager*>(manager);
    const std::uint32_t status = hw::read(it.unit.registers + mcpu::status);
    for (const std::uint32_t event : {withMessage, plain}) {
        if (!(status & event)) continue;
        hw::write(it.unit.registers + mcpu::status, status);
        ++it.events;
        if (event == withMessage) hw::read(it.unit.registers + mcpu::event);
    }
    return 1;
}

int CMirelPipeMcpuISRManager::Info() const {
    CObject::Info();
    Outputter()("  IRQs address = %#08x\n", unit.registers + mcpu::status);
    return Outputter()("  Events = %u\n", events);
}

CMirelPipeMcpu::CMirelPipeMcpu(CObject* parent, mcpu::Id itsId)
    : CObject(kUnitNames[itsId].unit, parent), id(itsId), unit(mcpu::units[itsId]) {
    new CMirelPipeMcpuISRManager(kUnitNames[id].interrupt, this, unit); // goes with its parent
}

void CMirelPipeMcpu::Init() {
    loadedSlot = kNoProgram;
    WriteMCPUCtrl(mcpu::initialise);
    for (std::uint32_t offset = 0; offset < unit.dataSize; offset += 4)
        hw::write(unit.data + offset, 0);
    ClearRequests();
}

void CMirelPipeMcpu::Start() const { WriteMCPUCtrl(mcpu::bypass); }

void CMirelPipeMcpu::Stop() const { hw::set(unit.registers + mcpu::control, mcpu::bypass); }

void CMirelPipeMcpu::WriteMCPUCtrl(std::uint32_t value) const {
    hw::write(unit.registers + mcpu::control, value);
}

void CMirelPipeMcpu::ClearRequests() const {
    hw::write(unit.registers + mcpu::request, 0);
    hw::write(unit.registers + mcpu::request2, 0);
}

void CMirelPipeMcpu::StartUnit(bool avc, bool sel, bool force) {
    ClearRequests();
    LoadFirmwareImageDynamic(avc, sel, force);
    WriteMCPUCtrl(mcpu::run);
}

void CMirelPipeMcpu::LoadFirmwareImageDynamic(bool avc, bool sel, bool force) {
    const bool hasSecond = id == mcpu::mbInput || id == mcpu::motionEst;
    const std::uint32_t slot = avc ? 0 : sel && hasSecond ? 2 : 1;
    if (slot == loadedSlot && !force) return;
    loadedSlot = slot;
    const std::span<const std::uint32_t> program = mcpuProgram(id, slot);
    WriteIMem(unit.instructions, program.data(), static_cast<std::uint32_t>(program.size_bytes()));
}

void CMirelPipeMcpu::ReadDMem(std::uint32_t offset, std::uint32_t length,
                              std::uint32_t* destination) {
    warnUnlessWords(offset, length);
    hw::readWords(offset & ~3u, {destination, length / 4});
}

void CMirelPipeMcpu::WriteDMem(std::uint32_t offset, const std::uint32_t* source,
                               std::uint32_t length) {
    warnUnlessWords(offset, length);
    hw::writeWords(offset & ~3u, {source, length / 4});
}

int CMirelPipeMcpu::Info() const {
    CObject::Info();
    Outputter()("  Base addr: %p\n", reinterpret_cast<void*>(hw::window + unit.instructions));
    return Outputter()("  ID: %#08x\n", id);
}
