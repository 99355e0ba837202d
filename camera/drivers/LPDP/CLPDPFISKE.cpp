// Power, training and error counters.

#include "camera/drivers/LPDP/CLPDPFISKE.h"

#include "camera/devices/CBoardServices.h"
#include "camera/drivers/FE/CSideBandDrvFiske.h"
#include "camera/drivers/LPDP/link_registers.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <algorithm>

namespace {

constexpr int link_polls = 1000;
constexpr std::uint32_t default_trim = 8, default_width = 1920, default_height = 1080;
constexpr std::uint64_t link_rate_unit = 270'000'000; // DisplayPort's, of the bandwidth code
constexpr std::uint64_t lowest_coded_rate = 1'000'000'000;

struct RefDivider {
    std::uint32_t upTo; ///< MHz
    std::uint32_t divider;
};
// PHYLaneConfig() searches this with lower_bound(), so the rows must stay in rising order of upTo.
// A bound belongs to its own row: 760 MHz takes divider 7, 761 takes 6. Above 10000 MHz there is
// no row, and training fails.
constexpr RefDivider refDividerTbl[] = {
    {760, 7},  {870, 6},  {1100, 7}, {1300, 6}, {1400, 5}, {1700, 7}, {2000, 6},  {2400, 5},
    {2650, 6}, {3250, 7}, {3900, 6}, {4500, 7}, {4800, 5}, {5400, 6}, {10000, 5},
};

// The PHY's analog settings.
constexpr lpdp::Field common_at_power_up[] = {
    {0x008, 0xF, 7}, {0x400, 0xF << 11, 0b1010 << 11}, {0x40C, 0x00F00060, 0xC00040}};
constexpr lpdp::Field lane_at_power_up[] = {{0x414, 0x3E03E00, 0x2202200},
                                            {0x690, ~0u, 0xF0},
                                            lpdp::set_bits(0x238, 1 << 3),
                                            {0x204, 0x07E00000, 0x4000000},
                                            lpdp::clear_bits(lpdp::lane::mode, 1 << 29)};
// The tap bits set here, 0x3030303, lie outside the 0xFCFCFC that DPRX_PHY_Tunables() fills during
// power-up, so fixed taps survive this step. Keep the two masks apart.
constexpr lpdp::Field lane_before_calibration[] = {
    {0x274, ~0xFu, 0x53376050},
    {0x284, 0x3FF, 0x11C},
    lpdp::set_bits(0x41C, 0x33000),
    lpdp::set_bits(lpdp::lane::equaliser_taps, 0x3030303)};
// The first three rows end in the steps of DPRX_PHY_ErrorCounterReset(): bits 0 and 1 go through
// 11, 10 and 11, which is running, cleared, running. Merged into one row, they would lose the
// clearing step, and errors from the calibration could count against the link.
constexpr lpdp::Field lane_after_calibration[] = {lpdp::set_bits(lpdp::lane::error_control, 0b011),
                                                  {lpdp::lane::error_control, 0b101, 0},
                                                  {lpdp::lane::error_control, 0b101, 1},
                                                  {0x284, 7 << 12, 1 << 12}};
// Written whole, lane_configured drops the enable, marked, parked and held bits, none of which
// lies in 0x20800000. Calibrate() then raises lane_enable from zero.
constexpr std::uint32_t lane_configured = 0x20800000, lane_second_word = 60;
constexpr std::uint32_t counter_running = 3, counter_cleared = 2, counter_sampled = 7;

/// Looks once a tick.
bool link_bit_comes(std::uintptr_t offset, std::uint32_t bit) {
    // The first look comes before any sleep, so a bit that is already up costs no time; one seen
    // on the fourth look has cost three ticks. After 1000 looks the answer is false.
    for (int poll = 0; poll < link_polls; ++poll) {
        if ((lpdp::lane_controls.read(offset) & bit) != 0) return true;
        pellum::port::sleep(1);
    }
    return false;
}

// Changes three bits of one nibble, so the routes of the other places stay: place 2 with front end
// 3 gives mask 0x700 and value 0x300.
void route_to(std::uintptr_t offset, int place, int frontEnd) {
    lpdp::routing.change(offset, 7u << 4 * place,
                         static_cast<std::uint32_t>(frontEnd) << 4 * place);
}

// The reset bits are raised and released before the front end is set up and enabled again.
// FELaneSetup() and FEReset() differ in the bits they pulse and in the status register they fill.
void restart_front_end(RegisterBlock fe, std::uint32_t resets, std::uintptr_t status) {
    fe.write(lpdp::fe::link_reset, resets);
    fe.write(lpdp::fe::link_reset, 0);
    fe.write(status, 0xFF);
    fe.write(lpdp::fe::link_configuration, 0);
    fe.write(lpdp::fe::stream_enable, 1);
    fe.write(lpdp::fe::sink_enable, 1);
}

} // namespace

CLPDPFISKE::CLPDPFISKE(const char* name, CObject* parent, void* base, int intSrcLine)
    : CLPDP(name, parent, base) {
    PELLUM_CHECK_TEXT(PRE, "intSrcLine >=0 && intSrcLine <= 31",
                      intSrcLine >= 0 && intSrcLine <= 31);
    for (int i = 0; i < lpdp::side_bands; ++i) {
        hSideBandIn[i] =
            pellum::create<CSideBandInDrvFiske>("hSideBandIn[i] != 0", "SideBandIn", this, i);
        hSideBandOut[i] = pellum::create<CSideBandOutDrvFiske>(
            "hSideBandOut[i] != 0", "SideBandOut", this, static_cast<eSBDataDestination>(i));
    }
    // The side bands must exist by now, since Reset() calls through both arrays.
    Reset();
}

// Forgets the callers' equaliser, frame size and rate, so the next LinkTraining() goes by the
// board's record again. coefficients_ is kept and can still be fetched afterwards.
int CLPDPFISKE::Reset() {
    equaliser_ = {};
    adaptive_ = externalFilter_ = false;
    laneMarking_ = true;
    receiverTrim_ = default_trim;
    ResolSet(default_width, default_height);
    activeChannels_ =
        0; // a suspend takes the receiver's power: the next link must ask for it again
    for (CSideBandInDrv* const input : hSideBandIn)
        input->Reset();
    for (CSideBandOutDrv* const output : hSideBandOut)
        output->Reset();
    for (int lane = 0; lane < lpdp::phy_lanes; ++lane) {
        DPRX_PHY_ErrorCounterEnable(lane);
        DPRX_PHY_ErrorCounterReset(lane);
    }
    rateOverride_ = 0;
    return 0;
}

const sConnectivities& CLPDPFISKE::Mapping(unsigned long channel) {
    const sConnectivities* const mapping =
        CBoardServices::ConnectivitiesGet(static_cast<int>(channel));
    PELLUM_CHECK(ASSERT, mapping != NULL);
    return *mapping;
}

// A list ends at its first -1: boards with fewer PHYs have zeros behind it.
CLPDPFISKE::Lanes CLPDPFISKE::LanesOf(const sConnectivities& mapping) {
    // The span points into the board's record and copies nothing. A list {4, 5, -1, 0} gives lanes
    // 4 and 5; one that starts with -1 is empty, and PowerOnOff() refuses to power it on.
    const Lanes lanes(mapping.phys.begin(), std::ranges::find(mapping.phys, -1));
    for (const int lane : lanes)
        PELLUM_CHECK_TEXT(ASSERT, "false", lane >= 0 && lane < lpdp::phy_lanes);
    return lanes;
}

void CLPDPFISKE::InterruptEnable(eCLPDPIntSrc source) {
    RegisterBlock(baseAddr_).set(lpdp::fe::interrupt_enable, source == LPDP_INT_ALL ? ~0u : source);
}

void CLPDPFISKE::InterruptDisable(eCLPDPIntSrc source) {
    RegisterBlock(baseAddr_).clear(lpdp::fe::interrupt_enable,
                                   source == LPDP_INT_ALL ? ~0u : source);
}

// --- power ---------------------------------------------------------------------------------------

int CLPDPFISKE::PowerOnOff(bool on, int channel, unsigned short) {
    const Lanes lanes = LanesOf(Mapping(channel));
    // Powering on doesn't mark the channel as active; LinkTraining() does that once the lanes are
    // calibrated.
    if (on) return lanes.empty() ? LPDP_LINK_FAILED : PowerUp(lanes);
    if ((activeChannels_ >> channel & 1) == 0) return LPDP_OK;
    // Adapted values live in the lanes' registers, so they are fetched before the lanes are
    // switched off.
    if (adaptive_) ReadAdaptationEqualizationCoefficients(lanes);
    // The bit goes first, because PowerDown() takes the receiver's power when it finds no channel
    // left.
    activeChannels_ &= ~(1u << channel);
    PowerDown(lanes);
    return LPDP_OK;
}

// The receiver as a whole is started for the first link; a later one touches just its own lanes,
// so running links aren't disturbed. Lanes are held from before that start until their equaliser
// is written, then released and given their analog settings.
int CLPDPFISKE::PowerUp(Lanes lanes) {
    using namespace lpdp;
    const bool first = activeChannels_ == 0;
    if (first) {
        lane_controls.write(power_control, APB_RESET_N_STS);
        pellum::port::sleep(2);
    }
    for (const int lane : lanes)
        lane_controls.set(lane_control[lane].control, lane_held);
    if (first && !PowerUpReceiver()) return LPDP_LINK_FAILED;
    DPRX_PHY_Tunables(lanes);
    for (const int lane : lanes) {
        lane_controls.clear(lane_control[lane].control, lane_held);
        apply(phy(lane), lane_at_power_up);
    }
    pellum::port::sleep(1);
    return LPDP_OK;
}

// The PHY's common settings wait until APB_RESET_N_STS has come, and power_run is added after
// them. On a timeout neither is written, and the link fails.
bool CLPDPFISKE::PowerUpReceiver() {
    using namespace lpdp;
    const std::uint32_t requested = lane_controls.read(power_control) | power_request;
    lane_controls.write(power_control, requested);
    pellum::port::sleep(1);
    if (!link_bit_comes(power_control, APB_RESET_N_STS)) {
        PELLUM_ERROR(debugLevel_, "%s: PowerCtrl APB_RESET_N_STS not triggered on time",
                     "PowerOnOff");
        return false;
    }
    apply(phy_common, common_at_power_up);
    lane_controls.write(power_control, requested | power_run);
    return true;
}

void CLPDPFISKE::PowerDown(Lanes lanes) {
    using namespace lpdp;
    for (const int lane : lanes)
        lane_controls.change(lane_control[lane].control, lane_enable | lane_parked, lane_parked);
    // Other links still need the receiver, so its power goes with the last one.
    if (activeChannels_ == 0) {
        lane_controls.write(power_control, APB_RESET_N_STS | power_request);
        lane_controls.write(power_control, APB_RESET_N_STS);
    }
    // A rate from LinkRateSet() lasts until a power-down, whichever channel's it is, or a Reset().
    // It has to be set again before the next training that needs it.
    rateOverride_ = 0;
}

// --- training ------------------------------------------------------------------------------------

int CLPDPFISKE::LinkTraining(int channel, unsigned short configuration, int) {
    // The order is power and equaliser, routes, lane calibration, front end, decoder. ResolSet(),
    // LinkRateSet() and PHYAdaptiveEqualization() just store values, so they must be called before
    // this to count for the link.
    const sConnectivities& mapping = Mapping(channel);
    if (!adaptive_) {
        // The board's record lists the second code before the first, and they go to different bits
        // of the equaliser. It holds no taps, so `further` is carried over.
        const auto [mode, second, first, vmMode] = mapping.equaliser;
        equaliser_ = {mode, first, second, equaliser_.further, vmMode};
    }
    if (const int failure = PowerOnOff(true, channel, configuration)) {
        PELLUM_ERROR(debugLevel_, "%s: LPDP power on failed", __func__);
        return failure;
    }
    if (activeChannels_ == 0)
        for (int n = 0; n < lpdp::front_ends; ++n)
            lpdp::front_end(n).write(lpdp::fe::unused_lanes, 0x3F);

    const Lanes lanes = LanesOf(mapping);
    const int frontEnd = mapping.frontEnd, decoder = mapping.decoder;
    DecoderSourceSelect(decoder, frontEnd);
    AuxSourceSelect(mapping.auxiliaryPhy, frontEnd);
    if (!PHYLaneConfig(lanes, mapping.auxiliaryPhy, frontEnd,
                       rateOverride_ != 0 ? rateOverride_ : mapping.linkRate)) {
        // When a running channel is trained again its bit is still set, and PowerDown() would then
        // leave the receiver on.
        activeChannels_ &= ~(1u << channel);
        PowerDown(lanes);
        return LPDP_LINK_FAILED;
    }
    activeChannels_ |= 1u << channel;

    const RegisterBlock fe = lpdp::front_end(frontEnd);
    FELaneSetup(lanes, frontEnd);
    // 2.7 GHz gives code 10 and 5.4 GHz gives 20. At 1 GHz or below the register keeps its value.
    if (mapping.linkRate > lowest_coded_rate)
        fe.write(lpdp::fe::rate_code,
                 static_cast<std::uint32_t>(mapping.linkRate / link_rate_unit));
    lpdp::phy(mapping.auxiliaryPhy).write(lpdp::lane::auxiliary, 0x40001);
    FEReset(frontEnd);
    BEProgramming(decoder);
    FEDecoderEnable(frontEnd, decoder);
    fe.set(lpdp::fe::link_control, 0x22);
    MainLinkProgramming(decoder);
    AlpmConfig(frontEnd, true);
    return LPDP_OK;
}

void CLPDPFISKE::DecoderSourceSelect(int decoder, int frontEnd) {
    PELLUM_CHECK_TEXT(PRE, "decoder < CLPDP_MAX_SST_DECODER",
                      decoder >= 0 && decoder < CLPDP_MAX_SST_DECODER);
    route_to(lpdp::route::decoder_sources, decoder, frontEnd);
}

void CLPDPFISKE::AuxSourceSelect(int aux, int frontEnd) {
    PELLUM_CHECK_TEXT(PRE, "aux < CLPDP_MAX_AUX", aux >= 0 && aux < CLPDP_MAX_AUX);
    route_to(lpdp::route::auxiliary_sources, aux, frontEnd);
}

bool CLPDPFISKE::PHYLaneConfig(Lanes lanes, int aux, int feproc_id, std::uint64_t rate) {
    using namespace lpdp;
    PELLUM_CHECK_TEXT(PRE, "feproc_id < 4", feproc_id >= 0 && feproc_id < front_ends);
    std::uint32_t map = 0;
    // Nibble i names the PHY lane behind logical lane i: lanes {4, 5} give 0x54.
    for (std::size_t i = 0; i < std::min<std::size_t>(lanes.size(), logical_lanes); ++i)
        map |= static_cast<std::uint32_t>(lanes[i]) << 4 * i;
    routing.write(route::lane_maps + 4 * feproc_id, map);
    for (const int n : lanes)
        route_to(route::lane_owners, n, feproc_id);
    for (const int n : lanes)
        lane_controls.write(lane_control[n].control, lane_configured);

    const std::uint64_t MHz = rate / 1'000'000;
    const RefDivider* const range =
        std::ranges::lower_bound(refDividerTbl, MHz, {}, &RefDivider::upTo);
    if (range == std::end(refDividerTbl)) {
        PELLUM_ERROR(debugLevel_, "%s: %d MHz: out of range\n", __func__, static_cast<int>(MHz));
        return false;
    }
    for (const int n : lanes) {
        // Dividers 5, 6 and 7 become 1, 3 and 5. At 2700 MHz the row is {3250, 7}: 2 * 7 + 6 = 20,
        // & 14 leaves 4, and 5 is written.
        phy(n).write(lane::rate_range, ((2 * range->divider + 6) & 14) + 1);
        phy(n).set(0x254, 0x3C);
    }
    // On failure the lanes stay enabled. LinkTraining() powers them down; another caller has to
    // see to that itself.
    if (!Calibrate(lanes)) return false;

    phy(aux).set(lane::auxiliary, 1);
    for (const int n : lanes) {
        apply(phy(n), lane_after_calibration);
        lane_controls.write(lane_control[n].second, lane_second_word);
    }
    return true;
}

bool CLPDPFISKE::Calibrate(Lanes lanes) {
    using namespace lpdp;
    // The lanes are all set up and started before the first wait, so they calibrate side by side.
    for (const int n : lanes)
        apply(phy(n), lane_before_calibration);
    for (const int n : lanes)
        lane_controls.set(lane_control[n].control, lane_enable);
    pellum::port::sleep(1);
    for (const int n : lanes) {
        if (!link_bit_comes(lane_control[n].status, ACK_STS)) {
            PELLUM_ERROR(debugLevel_, "%s: IRQ ACK_STS not triggered on time", "PHYLaneConfig");
            return false;
        }
        // The acknowledgement alone decides the return value; this word goes to the log. 0x8B
        // would read as done 1, pass 1, fail 0 and code 0x11.
        const std::uint32_t result = phy(n).read(lane::calibration);
        PELLUM_MESSAGE(
            debugLevel_,
            "%s: lpdp: lane %d: done: %d pass: %d fail: %d ctlecal: ctlevos_code: 0x%02x - ",
            "PHYLaneConfig", n, result & 1, result >> 1 & 1, result >> 2 & 1, result >> 3 & 0x1F);
    }
    return true;
}

void CLPDPFISKE::FELaneSetup(Lanes lanes, int frontEnd) {
    PELLUM_CHECK_TEXT(ASSERT, "i < 4", lanes.size() <= lpdp::logical_lanes);
    const RegisterBlock fe = lpdp::front_end(frontEnd);
    // One bit for each logical lane not in use: two lanes give 0x3C & 0xF = 0xC, four give 0.
    fe.write(lpdp::fe::unused_lanes, 0xFu << lanes.size() & 0xF);
    restart_front_end(fe, 7, lpdp::fe::link_status_mask);
}

void CLPDPFISKE::FEReset(int frontEnd) {
    restart_front_end(lpdp::front_end(frontEnd), 3, lpdp::fe::link_status);
}

void CLPDPFISKE::FEDecoderEnable(int frontEnd, int decoder) {
    lpdp::front_end(frontEnd).write(lpdp::fe::decoder_enable, 1u << decoder);
}

// Not a step of LinkTraining(). It has to follow FELaneSetup() and FEReset(), which put
// link_configuration back to 0.
void CLPDPFISKE::FEStreamDefaults(int frontEnd) {
    const RegisterBlock fe = lpdp::front_end(frontEnd);
    fe.write(lpdp::fe::link_configuration, 0x40);
    for (std::uintptr_t stream = 0; stream < 4; ++stream)
        fe.write(lpdp::fe::streams + 4 * stream, 2);
}

void CLPDPFISKE::AlpmConfig(int frontEnd, bool enable) {
    lpdp::front_end(frontEnd).write(lpdp::fe::alpm, enable);
}

void CLPDPFISKE::BEProgramming(int decoder) {
    constexpr sLPDPLaneConfig words[] = {{0x80, 0}, {0x84, 0x7F}, {0x88, 0xFF}, {0x8C, 3}};
    for (const auto [offset, value] : words)
        lpdp::decoder(decoder).write(offset, value);
}

void CLPDPFISKE::MainLinkProgramming(int decoder) {
    // Sizes are split into high and low bytes: 1920 is 0x780, so 0xD0 gets 7 and 0xD4 gets 0x80;
    // 1080 is 0x438, which gives 4 and 0x38.
    const sLPDPLaneConfig words[] = {
        {0x34, 0x10F},          {0xD0, width_ >> 8}, {0xD4, width_ & 0xFF}, {0xD8, height_ >> 8},
        {0xDC, height_ & 0xFF}, {0xE0, 0x82},        {0xE4, 0x80}};
    for (const auto [offset, value] : words)
        lpdp::decoder(decoder).write(offset, value);
}

void CLPDPFISKE::ResolSet(unsigned int width, unsigned int height) {
    // No register changes until MainLinkProgramming(). As the channels share the size, train one
    // link before setting the size for the next.
    width_ = width;
    height_ = height;
}

void CLPDPFISKE::sendWR(unsigned long count, const sLPDPLaneConfig* pairs) {
    RegisterSettingsLoad(pairs, count * sizeof(*pairs));
}

// --- errors --------------------------------------------------------------------------------------

void CLPDPFISKE::DPRX_PHY_ErrorCounterEnable(int lane) {
    lpdp::phy(lane).write(lpdp::lane::error_control, counter_running);
}

void CLPDPFISKE::DPRX_PHY_ErrorCounterReset(int lane) {
    lpdp::phy(lane).write(lpdp::lane::error_control, counter_cleared);
    DPRX_PHY_ErrorCounterEnable(lane);
}

std::uint32_t CLPDPFISKE::DPRX_PHY_ErrorCounterRead(int lane) {
    // Going from 7 back to 3 drops bit 2 alone and doesn't write 2, the clearing value, so a read
    // leaves the counter enabled without asking for a reset.
    lpdp::phy(lane).write(lpdp::lane::error_control, counter_sampled);
    DPRX_PHY_ErrorCounterEnable(lane);
    const std::uint32_t count = lpdp::phy(lane).read(lpdp::lane::error_count) & 0xFFFF;
    if (count != 0) PELLUM_MESSAGE(debugLevel_, "%s: lane[%d] EC: 0x%x", __func__, lane, count);
    return count;
}

std::uint32_t CLPDPFISKE::ErrorCheck(int channel, unsigned short, int) {
    std::uint32_t errors = 0;
    for (const int lane : LanesOf(Mapping(channel)))
        errors += DPRX_PHY_ErrorCounterRead(lane);
    return errors;
}
