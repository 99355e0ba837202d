/*
 * Sets up a CSI-2 receiver through its one block of registers, passes its errors on from the
 * interrupt, and gets it going again after them. The constructor connects the interrupt if it has
 * a handler; from then on ISR() keeps the latest status for ErrorReport() and hands errors to the
 * callback. Settings are written one by one, then ShadowRegistersUpdate() and OnOff(true) follow,
 * the order that AllRegRecover() keeps too. ErrorRecover() just resets and probes the receiver,
 * and leaves the set-up to its caller.
 */
#include "camera/drivers/MIPI/CMipiCsi2.h"

#include "arch/processor.h"
#include "pellum/check.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/objects/CLogger.h"

#include <iterator>

namespace {
namespace csi {

enum : std::uintptr_t {
    control = 0x00,
    dphy = 0x04,
    format = 0x08,
    interrupt_enable = 0x10,
    interrupt_status = 0x14,
    version = 0x18,
    configuration = 0x24,
    size = 0x2C,
};
constexpr std::uint32_t reset = 0x10, shadow_update = 1 << 16;
constexpr std::uint32_t lane_field = 0x03, type_field = 0xFC, raw8_type = 0x2A;
// The lower 28 bits. The four above them are the events, which are logged but don't reach the
// callback.
constexpr std::uint32_t errors = 0x0FFFFFFF;
/// From bit 31 down: other data than the image, before and after even and odd frames.
constexpr const char* events[] = {"EB", "EA", "OB", "OA"};
constexpr int polls = 65535;

} // namespace csi
} // namespace

CMipiCsi2::CMipiCsi2(const char* name, CObject* parent, void* base, int intSrcLine,
                     int (*handler)(void*))
    : CDeviceDriver(name, parent, base), line_(static_cast<unsigned int>(intSrcLine)) {
    // One comparison covers both ends: as an unsigned number, -1 is 4294967295.
    PELLUM_CHECK_TEXT(PRE, "intSrcLine >=0 && intSrcLine <= 31", line_ <= 31);
    if (handler != nullptr) Connect(handler);
}

CMipiCsi2::~CMipiCsi2() { Disconnect(); }

void CMipiCsi2::Connect(int (*handler)(void*)) {
    // Registered before the line is unmasked, as an interrupt may come at once. The handler gets a
    // CMipiCsi2 pointer as void*, so it must cast back to that very type first.
    isrhandle = CISRManager::Instance()->Register(line_, handler, this);
    PELLUM_CHECK(ASSERT, isrhandle != 0);
    CISRManager::Instance()->Unmask(line_);
}

void CMipiCsi2::Disconnect() {
    // Zero means not connected, so a second call, or the destructor after one, does nothing.
    if (isrhandle == 0) return;
    CISRManager::Instance()->Mask(line_);
    CISRManager::Instance()->Unregister(isrhandle);
    isrhandle = 0;
}

int CMipiCsi2::Reset() {
    Receiver().write(csi::control, csi::reset);
    return 0;
}

// --- interrupts ----------------------------------------------------------------------------------

void CMipiCsi2::InstallCallback(Callback callback, void* context) {
    // Keeps the interrupt from meeting the new callback with the old context.
    const arch::IrqMask mask;
    callback_ = callback;
    context_ = context;
}

void CMipiCsi2::InterruptEnable(eCSI2IntSrc src) {
    // ALL is 0, which names no bit, so it is turned into all 32.
    Receiver().set(csi::interrupt_enable, src == ALL ? ~0u : src);
}

void CMipiCsi2::InterruptDisable(eCSI2IntSrc src) {
    Receiver().clear(csi::interrupt_enable, src == ALL ? ~0u : src);
}

void CMipiCsi2::ClearAllInt() { Receiver().write(csi::interrupt_status, ~0u); }

int CMipiCsi2::ISR(void* driver) {
    CMipiCsi2& self = *static_cast<CMipiCsi2*>(driver);
    const std::uint32_t status = self.Receiver().acknowledge(csi::interrupt_status);
    self.lastStatus_ = status;
    for (unsigned i = 0; i < std::size(csi::events); ++i)
        if (status >> (31 - i) & 1)
            PELLUM_MESSAGE(self.debugLevel_, "%s: %s", self.NameGet(), csi::events[i]);
    // An event alone, such as bit 31, neither counts nor calls; nor does an error while no
    // callback is installed.
    if (self.callback_ != nullptr && (status & csi::errors) != 0) {
        self.CounterAdd(1);
        const auto base = reinterpret_cast<std::uintptr_t>(self.baseAddr_);
        self.Notify(static_cast<std::uint32_t>(base + csi::interrupt_status), status);
    }
    return 1;
}

// --- set-up --------------------------------------------------------------------------------------

void CMipiCsi2::AnalogControl(unsigned short high, unsigned short low) {
    Receiver().write(csi::dphy, std::uint32_t{high} << 16 | low);
}

void CMipiCsi2::DataFormatSet(eFEPixelFormat format) {
    PELLUM_CHECK_TEXT(ASSERT, "false", format <= FE_PIXEL_FORMAT_RAW14);
    // The type sits above the two lane bits: format 0 gives 0x2A << 2 = 0xA8, and the lanes stay
    // as they are.
    Receiver().change(csi::format, csi::type_field, (csi::raw8_type + format) << 2);
}

void CMipiCsi2::DataLaneCountSet(eCSO2LaneCnt lanes) {
    Receiver().change(csi::format, csi::lane_field, lanes);
}

void CMipiCsi2::ResolSet(unsigned int width, unsigned int height) {
    // 640 by 480 becomes 0x028001E0. The height is cut to 16 bits so that it can't spill into the
    // width.
    Receiver().write(csi::size, width << 16 | (height & 0xFFFF));
}

void CMipiCsi2::ShadowRegistersUpdate() { Receiver().set(csi::control, csi::shadow_update); }

void CMipiCsi2::DphyControl(bool on, eCSO2LaneCnt lanes, unsigned char settle, unsigned int) {
    PELLUM_CHECK_TEXT(ASSERT, "0", lanes <= CSI2_FOUR_LANES);
    // A bit for each lane, from a count that is one less: one lane gives 1, four give 0xF.
    const std::uint32_t mask = (2u << lanes) - 1, count = settle;
    if (on)
        Receiver().write(csi::dphy, count << 27 | count >> 6 << 25 | mask);
    else
        Receiver().clear(csi::dphy, mask);
}

void CMipiCsi2::OnOff(bool on) { Receiver().write(csi::control, on); }

std::uint32_t CMipiCsi2::VersionGet() { return Receiver().read(csi::version); }

// --- errors --------------------------------------------------------------------------------------

void CMipiCsi2::AllRegRecover() {
    sRegisterSetting saved[] = {{csi::dphy, 0},
                                {csi::format, 0},
                                {csi::interrupt_enable, 0},
                                {csi::configuration, 0},
                                {csi::size, 0}};
    // Read before anything is switched off, as the reset below would lose the values.
    for (auto& [offset, value] : saved)
        value = Receiver().read(offset);
    DphyControl(false, CSI2_ONE_LANE, 0, 0);
    Reset();
    RegisterSettingsLoad(saved, sizeof(saved));
    ShadowRegistersUpdate();
    OnOff(true);
}

int CMipiCsi2::ErrorRecover() {
    const RegisterBlock receiver = Receiver();
    receiver.write(csi::control, csi::reset);
    // Waits for the receiver to take the reset bit back, and gives up after 65534 reads.
    for (int poll = 1; (receiver.read(csi::control) & csi::reset) != 0; ++poll)
        if (poll == csi::polls - 1) return 1;
    for (int poll = 0; poll < csi::polls; ++poll) {
        // A value that can be read back shows that the registers respond again. The D-PHY is left
        // at 0, so it has to be set up anew afterwards.
        receiver.write(csi::dphy, 1);
        if (receiver.read(csi::dphy) != 1) continue;
        receiver.write(csi::dphy, 0);
        return 0;
    }
    return 1;
}

void CMipiCsi2::ErrorReport() {
    // Tells the status of the latest interrupt, which may have come after the one that led here.
    PELLUM_ERROR(debugLevel_, "%s: MIPI error (interrupt source = %#x)", NameGet(), lastStatus_);
}
