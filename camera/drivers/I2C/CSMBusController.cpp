// The controller's life, its settings, and what it shares with the buses behind a bridge.

#include "arch/big_endian.h"
#include "camera/drivers/I2C/smb_master.h"

#include "arch/processor.h"
#include "arch/saturate.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/time_stamp.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTaskPool.h"
#include "platform/lindu/CPlatformTimerManager.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

constexpr std::uint32_t clocks_a_bit = 16; // times the divider
constexpr std::uint32_t least_divider = 4;
constexpr std::uint32_t timed_divider = 2; // leaves the speed to the timing registers
constexpr std::uint32_t fastest_bus = 1'000'000;

std::uint32_t smb_clock() {
    CBoardServices* const board = CBoardServices::Instance();
    return board != nullptr ? board->IspSMBFrequency() : isp_config::reference_clock;
}

const char* line_level(std::uint32_t status, std::uint32_t line) {
    return (status & line) != 0 ? "High" : "Low";
}

} // namespace

CSMBusController::CSMBusController(const char* name, CObject* parent, void* registerBase,
                                   unsigned int line, unsigned int taskPriority)
    : CIOController(name, parent, registerBase),
      divider_(std::max(smb_clock() / (clocks_a_bit * 400'000), least_divider)) {
    if (registerBase == nullptr) return;
    master_ = pellum::create<Master>("requestPool != 0", line);
    CTaskPool::Instance()->Spawn(NameGet(), static_cast<int>(taskPriority), 2048, SmbTask, this,
                                 true, &master_->smbTaskId);
    PELLUM_CHECK_TEXT(ASSERT, "smbTaskId != 0", master_->smbTaskId != 0);
    // Until the task holds the lock, so that no transfer comes before its reset.
    pellum::port::wait(master_->waitSema, PELLUM_FOR_EVER);
    PELLUM_MESSAGE(debugLevel_, "%s: created %p, base = %p", NameGet(), this, registerBase);
}

CSMBusController::~CSMBusController() {
    if (master_ == nullptr) return;
    {
        const CScopedLock lock(master_->mutex), queueLock(master_->queueMutex);
        CISRManager::Instance()->Mask(master_->line);
        CISRManager::Instance()->Unregister(master_->smbIsrHandle);
        CTaskPool::Instance()->Terminate(master_->smbTaskId);
    }
    delete master_;
}

int CSMBusController::Info() const {
    CDeviceDriver::Info();
    Outputter()("  line = %d\n", master_ != nullptr ? master_->line : 0);
    return Outputter()("  errDetected = %d\n", errDetected_);
}

int CSMBusController::Standby(bool enter) {
    DeviceStateSet(enter ? DeviceState::standby : DeviceState::active);
    return SMB_OK;
}

// --- reset ---------------------------------------------------------------------------------------

/// The status, with the levels of SCL and SDA as they are now.
std::uint32_t CSMBusController::LinesSample() const {
    Registers().write(smb::pin_sample, 0x80000000);
    return Registers().read(smb::SMSTA);
}

/// False: the bus stays jammed.
bool CSMBusController::BusRecover() {
    const RegisterBlock registers = Registers();
    registers.write(smb::control, divider_ | smb::enable);
    LinesSample();
    pellum::port::sleep(1);
    const std::uint32_t status = registers.read(smb::SMSTA);
    if ((~status & (smb::SCL | smb::SDA)) != 0)
        CLogger::Print("%s: SMB Pin Error:  SCL: %s, SDA: %s\n", NameGet(),
                       line_level(status, smb::SCL), line_level(status, smb::SDA));
    if ((status & smb::jam_status) != 0)
        CLogger::Print("%s: SMB Controller Error:  Jam Status: 0x%x\n", NameGet(), status);
    if (const std::uint32_t state = registers.read(smb::XFSTA) >> 28)
        CLogger::Print("%s: SMB State Error: 0x%x\n", NameGet(), state);
    if (const std::uint32_t fifos = registers.read(smb::fifo_status) & 0xFFFF)
        CLogger::Print("%s: SMB Fifo not empty Error: 0x%02x%02x\n", NameGet(), fifos & 0xFF,
                       fifos >> 8);
    if ((status & smb::errors) == 0) return true;

    constexpr std::uint32_t general_call = 0, software_reset = 6;
    registers.write(smb::control, divider_ | smb::enable | smb::flush);
    pellum::port::sleep(1);
    registers.write(smb::SMSTA, ~0u);
    registers.write(smb::transmit, smb::start | general_call);
    registers.write(smb::transmit, smb::stop | software_reset);
    pellum::port::sleep(1);
    const std::uint32_t after = registers.read(smb::SMSTA);
    if ((after & (smb::jam_status | smb::XEN)) == 0) return true;
    CLogger::Print("%s: SMB Controller Unrecoverable error! SMB_SMBREGS_SMSTA: 0x%x\n", NameGet(),
                   after);
    return false;
}

/// The timing's reset values suit every platform clock but one.
void CSMBusController::TimingAdjust() const {
    const bool adjust = CPlatformTimerManager::clock == 205'200'000;
    Registers().change(smb::timing_3, adjust ? 0x7FFF3FFF : 0, 0x50282815);
    Registers().change(smb::timing_1, adjust ? 0x3FF : 0, 0x10C);
    Registers().change(smb::timing_4, adjust ? 0x7FFFFF : 0, 0x4E4715);
}

int CSMBusController::Reset() {
    Master& master = *master_;
    const CScopedLock lock(master.mutex);
    const bool recovered = BusRecover();
    const std::uint32_t lines = LinesSample();
    if ((lines & smb::SCL) == 0) CLogger::Print("SMB   SCL stuck Low\n");
    if ((lines & smb::SDA) == 0) CLogger::Print("SMB   SDA stuck Low\n");

    DeviceStateSet(DeviceState::reset);
    {
        const CScopedLock queueLock(master.queueMutex);
        Registers().write(smb::interrupt_mask, 0);
        Flush();
        master.ends = master.processed = 0;
        Registers().write(smb::interrupt_mask, smb::XEN | smb::errors);
        TimingAdjust();
        if (!master.triggerQueue.empty() || !master.requestQueue.empty())
            PELLUM_WARNING(
                debugLevel_,
                "%s: Leftover queue objects on reset (%zu, %zu) - returning to requestPool",
                NameGet(), master.triggerQueue.size(), master.requestQueue.size());
        master.triggerQueue.clear();
        master.requestQueue.clear();
    }
    PELLUM_MESSAGE(debugLevel_, "%s: Reset", NameGet());

    const std::uint32_t status = LinesSample();
    if ((status & smb::SCL) == 0) {
        CLogger::Print("SMB Error Fail: status.DCI: 0x%08x, XFSTA: 0x%08x\n", status,
                       Registers().read(smb::XFSTA));
        CLogger::Print("   SCL stuck Low\n");
        if ((status & smb::SDA) == 0) CLogger::Print("   SDA stuck Low\n");
    }
    errDetected_ = 0;
    hwOK_ = recovered && (status & smb::SCL) != 0;
    pellum::port::sleep(1);
    return hwOK_ ? SMB_OK : SMB_FAILED;
}

// --- speed ---------------------------------------------------------------------------------------

void CSMBusController::SetupLoad(unsigned long channel) {
    CBoardServices::GetDeviceSMBRegisterMap(channel, &setup_);
    speed_ = setup_.speed;
    if (speed_ > fastest_bus)
        PELLUM_ERROR(debugLevel_, "I2C speed (%d) may not be supported\n", speed_);
    divider_ = timed_divider;
}

void CSMBusController::DividerDerive(unsigned int hz) {
    setup_.speed = hz;
    const auto divider = arch::saturate<std::uint8_t>(
        std::ceil(static_cast<float>(smb_clock()) / (static_cast<float>(hz) * clocks_a_bit)));
    divider_ = divider < least_divider ? timed_divider : divider;
}

void CSMBusController::DividerWrite() const {
    Registers().change(smb::control, smb::divider_field | smb::enable, divider_ | smb::enable);
}

void CSMBusController::SetSMBRegisters(unsigned long channel, bool) {
    SetupLoad(channel);
    Registers().write(smb::timing_1, setup_.timing1);
    Registers().write(smb::timing_2, setup_.timing2);
    DividerWrite();
}

void CSMBusController::SetOutputClockFrequency(unsigned int hz) {
    DividerDerive(hz);
    PELLUM_MESSAGE(debugLevel_, "%s %s: speed: %u div %d\n", NameGet(), __func__, hz, divider_);
    DividerWrite();
}

// --- the blanking --------------------------------------------------------------------------------

void CSMBusController::RegisterVBlankMargin(Margin margin, void* context) {
    const arch::IrqMask mask;
    margin_ = margin;
    marginContext_ = context;
}

bool CSMBusController::FitsBlanking(std::uint32_t bytes, eDeviceI2CUpdateType type) const {
    const auto [margin, context] = [this] {
        const arch::IrqMask mask;
        return std::pair(margin_, marginContext_);
    }();
    if (margin == nullptr) return true;
    const std::uint32_t txTimeUs = bytes * 8'000'000 / speed_;
    const std::uint32_t needed = txTimeUs + txTimeUs / 2;
    const std::uint32_t limit = margin(context, type);
    if (needed <= limit) return true;
    PELLUM_ERROR(debugLevel_, "%s: (Trigger) Not enough time:", NameGet());
    PELLUM_ERROR(debugLevel_, "\t\t timeLimit %u < txTimeUs %u\n", limit, needed);
    return false;
}

// --- traces --------------------------------------------------------------------------------------

std::uint64_t CSMBusController::SpecialFn(std::uint64_t show, std::uint64_t addresses,
                                          std::uint64_t, std::uint64_t key) {
    constexpr std::uint64_t raise_level = 0xCA1B;
    if (show == 0 && addresses == 0) return i2cDumpAddrs_ = 0;
    if (show == 0) {
        i2cDumpAddrs_ = addresses << std::countl_zero(addresses) / 8 * 8;
        if (key == raise_level) debugLevel_ = 30;
    }
    CLogger::Print("  i2cDumpAddrs = %llx, %d\n", static_cast<unsigned long long>(i2cDumpAddrs_),
                   debugLevel_);
    return 0;
}

/// An empty filter lets all writes through, and no read.
bool CSMBusController::Traces(const sSMBRequest& request, int level) const {
    if (debugLevel_ < level) return false;
    const std::uint64_t wanted = request.dev | (request.IsRead() ? 0x80 : 0);
    for (std::uint64_t rest = i2cDumpAddrs_; rest != 0; rest <<= 8)
        if (rest >> 56 == wanted) return true;
    return i2cDumpAddrs_ == 0 && !request.IsRead();
}

void CSMBusController::TraceWrite(const sSMBRequest& request) const {
    if (!Traces(request, traceLevel)) return;
    if (request.quick) {
        const std::uint32_t value = arch::big_endian(request.Data());
        CLogger::Debug("MSG: ", nullptr, 0, "%s: WRITE (%#02x) -> Register: %#04x, Value: %#x @ %f",
                       NameGet(), request.dev, request.Register(0), value, TimeCodeSeconds());
        return;
    }
    for (const unsigned char byte : request.Data().first(request.dataLen - 1))
        PELLUM_TRACE(debugLevel_, " %s: Write %#02x", NameGet(), byte);
    CLogger::Debug("MSG: ", nullptr, 0, "%s: S-WRI (%#02x) -> Register: 0x%s, Value: 0x%s @%f",
                   NameGet(), request.dev, HexText(request.SubAddr()).c_str(),
                   HexText(request.Data()).c_str(), TimeCodeSeconds());
}

void CSMBusController::TraceRead(const sSMBRequest& request, std::size_t received) const {
    if (!Traces(request, traceLevel)) return;
    const sSMBRequest::Bytes reg = request.SubAddr();
    const HexText value(request.Data().first(received), " %#02x");
    if (reg.empty())
        CLogger::Print("%s: READ (%#02x) @ %f, Value:%s\n", NameGet(), request.dev,
                       TimeCodeSeconds(), value.c_str());
    else if (reg.size() == 1)
        CLogger::Print("%s: READ (%#02x) -> Register: %#02x @ %f, Value:%s\n", NameGet(),
                       request.dev, reg[0], TimeCodeSeconds(), value.c_str());
    else
        CLogger::Print("%s: READ (%#02x) -> Register: %#02x%02x @ %f, Value:%s\n", NameGet(),
                       request.dev, reg[0], reg[1], TimeCodeSeconds(), value.c_str());
}
