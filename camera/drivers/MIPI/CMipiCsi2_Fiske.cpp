/*
 * Drives one CSI-2 receiver through two register blocks: the receiver's own, which also leads to
 * the D-PHY's test interface, and the wrapper around it, found by looking up the receiver's
 * address. DphyControl() holds the PHY in reset, programs it bit by bit through TestWrite(), then
 * releases it; OnOff() pulses the resets again and switches the wrapper. Interrupts reach the
 * static ISR, which answers only while listens_ is set, counts errors and passes the status on.
 * ErrorCheck() and ErrorReport() look at the same error registers outside the interrupt.
 */
#include "camera/drivers/MIPI/CMipiCsi2_Fiske.h"

#include "camera/drivers/MIPI/csi_registers.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <iterator>

namespace {

using namespace csi_registers;

constexpr std::uint32_t frame_events = 0xF000;
// The two masks share no bit, so a wrapper error that ISR() counts is never counted again by
// ErrorCheck().
constexpr std::uint32_t errors_of_interrupt = 0x60, errors_of_check = 0xF817;

// The D-PHY's registers behind the test interface.
constexpr std::uint32_t dphy_range = 0x002;
constexpr std::uint32_t dphy_clock_polarity = 0x307, dphy_data_polarity[] = {0x507, 0x707};
constexpr sRegisterSetting dphy_setup[] = {{0x001, 0x20}, {0x0E2, 0xE1}, {0x0E3, 1},
                                           {0x0E4, 1},    {0x0E0, 0x80}, {0x0E1, 1}};

struct DphyRange {
    std::uint16_t from; ///< Mbit/s
    std::uint8_t code;
};
// The rows must stay in ascending order of `from`, because the lookup is a binary search.
constexpr DphyRange dphy_ranges[] = {
    {80, 0x00},   {90, 0x10},   {100, 0x20},  {110, 0x30},  {120, 0x01},  {130, 0x11},
    {140, 0x21},  {150, 0x31},  {160, 0x02},  {170, 0x12},  {180, 0x22},  {190, 0x32},
    {205, 0x03},  {220, 0x13},  {235, 0x23},  {250, 0x33},  {275, 0x04},  {300, 0x14},
    {325, 0x25},  {350, 0x35},  {400, 0x05},  {450, 0x16},  {500, 0x26},  {550, 0x37},
    {600, 0x07},  {650, 0x18},  {700, 0x28},  {750, 0x39},  {800, 0x09},  {850, 0x19},
    {900, 0x29},  {950, 0x3A},  {1000, 0x0A}, {1050, 0x1A}, {1100, 0x2A}, {1150, 0x3B},
    {1200, 0x0B}, {1250, 0x1B}, {1300, 0x2B}, {1350, 0x3C}, {1400, 0x0C}, {1450, 0x1C},
    {1500, 0x2C}, {1550, 0x3D}, {1600, 0x0D}, {1650, 0x1D}, {1700, 0x2E}, {1750, 0x3E},
    {1800, 0x0E}, {1850, 0x1E}, {1900, 0x2F}, {1950, 0x3F}, {2000, 0x0F},
};

/// Slower lanes than the first range's take that one.
std::uint32_t dphy_range_code(std::uint32_t rate) {
    // The search starts at the second row, so there is always a row before its result. A rate of
    // 1,440,000,000 gives 1440; the first row above that is 1450, and the one before it, 1400,
    // supplies code 0x0C. Anything from 2000 up gets the last row.
    return std::prev(std::ranges::upper_bound(dphy_ranges + 1, std::end(dphy_ranges),
                                              rate / 1'000'000, {}, &DphyRange::from))
        ->code;
}

struct WrapperFormat {
    std::uint32_t format, code;
};
constexpr WrapperFormat wrapper_formats[] = {{0, 0},    {1, 1},     {2, 2},    {3, 3},
                                             {6, 0x08}, {11, 0x10}, {12, 0x11}};

// Only the exact base address of a receiver matches, not one inside its block: 0x22BAB4400 gives
// the wrapper at 0x22BABA000. The address is printed before the check, so that the log names it.
std::uintptr_t wrapper_of(void* receiver) {
    const auto& places = CMipiCsi2_Fiske::places;
    const auto* const place = std::ranges::find(places, reinterpret_cast<std::uintptr_t>(receiver),
                                                &CMipiCsi2_Fiske::Place::receiver);
    if (place == std::end(places)) CLogger::Print("illegal baseAddr: %p\n", receiver);
    PELLUM_CHECK_TEXT(ASSERT, "0", place != std::end(places));
    return place->wrapper;
}

} // namespace

// The fourth argument is ignored, since the table decides which wrapper belongs to the receiver.
CMipiCsi2_Fiske::CMipiCsi2_Fiske(const char* name, CObject* parent, void* receiverBase, void*,
                                 int intSrcLine)
    : CMipiCsi2(name, parent, receiverBase, intSrcLine, nullptr),
      wrapper_(wrapper_of(receiverBase)) {
    // Connected in the body, when wrapper_ and listens_ are already initialised. Until interrupts
    // are enabled, listens_ is false and ISR() declines every call.
    Connect(ISR);
}

int CMipiCsi2_Fiske::Reset() {
    Receiver().write(rx::phy_release, 0);
    Receiver().write(rx::receiver_release, 0);
    wrapper_.set(wrap::format, wrap::reset_request);
    return 0;
}

void CMipiCsi2_Fiske::OnOff(bool on) {
    const RegisterBlock receiver = Receiver();
    receiver.set(rx::phy_enable, 1, on);
    if (on) {
        // Writing 0 before 1 makes a reset pulse even when the blocks are already released, as
        // DphyControl() leaves them. The PHY comes out of reset before the receiver, and the
        // wrapper is enabled after both.
        for (const std::uintptr_t release : {rx::phy_release, rx::receiver_release}) {
            receiver.write(release, 0);
            receiver.write(release, 1);
        }
        receiver.read(rx::phy_state);
    }
    wrapper_.set(wrap::enable, 1, on);
}

std::uint32_t CMipiCsi2_Fiske::VersionGet() { return Receiver().read(rx::version); }

// --- the frames' form ----------------------------------------------------------------------------

void CMipiCsi2_Fiske::DataFormatSet(eFEPixelFormat format) {
    const WrapperFormat* const row =
        std::ranges::find(wrapper_formats, std::uint32_t{format}, &WrapperFormat::format);
    PELLUM_CHECK_TEXT(ASSERT, "false", row != std::end(wrapper_formats));
    // The mask confines the change to the code's eight bits, because the same register also
    // carries reset_request in bit 16. Format 6, for example, puts 0x08 there.
    wrapper_.change(wrap::format, 0xFF, row->code);
    wrapper_.change(wrap::filter_1, 0x003F0FFF, 0x100000);
    wrapper_.clear(wrap::filter_2, 0x3F3F0FFF);
    wrapper_.clear(wrap::filter_3, 0x00FFFFFF);
}

void CMipiCsi2_Fiske::DataLaneCountSet(eCSO2LaneCnt lanes) {
    // The register holds the count less one and the value is written unconverted, so the
    // enumerator must already be coded that way: 1 for two lanes.
    Receiver().change(rx::lanes, 3, lanes);
}

void CMipiCsi2_Fiske::ResolSet(unsigned int width, unsigned int height) {
    // Height goes in the upper half, width in the lower: 4032 x 3024 becomes 0x0BD00FC0. The width
    // is masked first so that excess bits can't spill into the height.
    wrapper_.change(wrap::size, 0x3FFF3FFF, height << 16 | (width & 0x3FFF));
}

// --- the D-PHY -----------------------------------------------------------------------------------

// The falling edge of the clock takes a code, the rising edge data. Code 0 is the address's upper
// part.
void CMipiCsi2_Fiske::TestWrite(std::uint32_t address, std::uint32_t data) {
    const RegisterBlock receiver = Receiver();
    const auto clock = [&](bool high) {
        receiver.write(rx::test_control, high ? rx::test_clock : 0);
    };
    // Remembers what the data lines carry, so that test_enable can be raised without disturbing
    // them.
    std::uint32_t onLines = 0;
    const auto present = [&](std::uint32_t value) {
        receiver.write(rx::test_data, onLines = value);
    };
    // One code and its data byte, entered with the clock low. The code is on the lines with
    // test_enable set when the clock falls; then test_enable is dropped, and the value is in place
    // before the clock rises. Changing a value together with its clock edge would leave open what
    // the PHY takes.
    const auto exchange = [&](std::uint32_t code, std::uint32_t value) {
        present(onLines | rx::test_enable);
        clock(true);
        present(code | rx::test_enable);
        clock(false);
        present(code);
        present(value);
        clock(true);
        clock(false);
    };
    clock(false);
    present(0);
    // An address takes two exchanges. For 0x307 the first sends code 0 with data 0x03, the second
    // code 0x07 with the data proper.
    exchange(0, address >> 8);
    exchange(address & 0xFF, data);
    clock(true);
}

// The rate is in bit/s. The first and third parameters have no effect here.
void CMipiCsi2_Fiske::DphyControl(bool, eCSO2LaneCnt lanes, unsigned char, unsigned int rate) {
    const RegisterBlock receiver = Receiver();
    DataLaneCountSet(lanes);
    // The PHY stays disabled and in reset while its registers are written; the pulse on test_clear
    // resets the test interface before the first TestWrite().
    receiver.write(rx::phy_enable, 0);
    receiver.write(rx::phy_release, 0);
    for (const std::uint32_t control : {0u, rx::test_clear, 0u})
        receiver.write(rx::test_control, control);

    TestWrite(dphy_range, dphy_range_code(rate));
    for (const auto [address, data] : dphy_setup)
        TestWrite(address, data);

    DataLaneCountSet(lanes);
    // The order matters: the PHY is enabled, then released, and only then the receiver behind it.
    for (const std::uintptr_t step : {rx::phy_enable, rx::phy_release, rx::receiver_release})
        receiver.write(step, 1);
    receiver.read(rx::errors_1); // reading clears them
    receiver.read(rx::errors_2);
}

void CMipiCsi2_Fiske::DphyPolarityControlData(unsigned int swappedLanes) {
    // Bit n stands for data lane n, and bits beyond the table are ignored: 2 writes only register
    // 0x707. A clear bit writes nothing, so it doesn't undo an earlier swap.
    for (unsigned lane = 0; lane < std::size(dphy_data_polarity); ++lane)
        if (swappedLanes >> lane & 1) TestWrite(dphy_data_polarity[lane], 1);
}

void CMipiCsi2_Fiske::DphyPolarityControlClock(bool swapped) {
    if (swapped) TestWrite(dphy_clock_polarity, 1);
}

// --- interrupts and errors -----------------------------------------------------------------------

void CMipiCsi2_Fiske::InterruptsSet(bool on) {
    constexpr std::uint32_t sources = wrap::receiver_error | wrap::wrapper_error | frame_events;
    listens_ = true; // also for an interrupt that comes while they are switched off
    wrapper_.write(wrap::interrupt_enable, on ? sources : 0);
    Receiver().write(rx::error_enable_1, on ? 0x1FFFFFFF : 0);
    Receiver().write(rx::error_enable_2, on ? 0xFFFF : 0);
    wrapper_.write(wrap::second_enable, 0);
    // When switching off, this comes after the enables are 0, so an interrupt raised in between is
    // still acknowledged.
    listens_ = on;
}

void CMipiCsi2_Fiske::InterruptEnable(eCSI2IntSrc) { InterruptsSet(true); }

void CMipiCsi2_Fiske::InterruptDisable(eCSI2IntSrc src) {
    // InterruptsSet() knows only the whole set, so a request for a single source can't be met.
    PELLUM_CHECK(PRE, src == ALL);
    InterruptsSet(false);
}

void CMipiCsi2_Fiske::ClearAllInt() { wrapper_.write(wrap::interrupt_status, ~0u); }

int CMipiCsi2_Fiske::ISR(void* driver) {
    // The pointer was handed over as a CMipiCsi2*, so it must be cast back to that type before the
    // step down to this class.
    auto& self = static_cast<CMipiCsi2_Fiske&>(*static_cast<CMipiCsi2*>(driver));
    if (!self.listens_) return 0; // reading would clear what another camera's driver waits for
    const std::uint32_t status = self.wrapper_.acknowledge(wrap::interrupt_status);
    // A receiver error always counts, a wrapper error only with one of the chosen bits: 0x20 in
    // error_status counts, 0x800 doesn't. One interrupt adds at most 1. The error status is read
    // but not acknowledged, which leaves it for ErrorCheck() and ErrorReport().
    if ((status & wrap::receiver_error) != 0 ||
        ((status & wrap::wrapper_error) != 0 &&
         (self.wrapper_.read(wrap::error_status) & errors_of_interrupt) != 0))
        self.CounterAdd(1);
    self.Notify(0, status);
    return 1;
}

// Reporting consumes the errors: the receiver's registers clear on reading and the wrapper's is
// acknowledged, so a later ErrorCheck() sees only newer ones.
void CMipiCsi2_Fiske::ErrorReport() {
    const std::uint32_t first = Receiver().read(rx::errors_1);
    const std::uint32_t second = Receiver().read(rx::errors_2);
    const std::uint32_t wrapper = wrapper_.acknowledge(wrap::error_status);
    PELLUM_ERROR(debugLevel_, "%s: MIPI error (0x%08x, 0x%08x, x%08x)", NameGet(), first, second,
                 wrapper);
}

int CMipiCsi2_Fiske::ErrorCheck() {
    // Acknowledges every bit it finds, including those outside the mask that give the answer 0.
    if ((wrapper_.acknowledge(wrap::error_status) & errors_of_check) == 0) return 0;
    CounterAdd(1);
    return 1;
}
