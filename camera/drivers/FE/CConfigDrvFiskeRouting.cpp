// No lock: each source has one user at a time, and words of its own.

#include "camera/drivers/FE/CConfigDrvFiske.h"
#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/FE/dma_registers.h"
#include "camera/drivers/FE/sif_registers.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <span>
#include <utility>

using namespace isp_config;

namespace {

static_assert(first_source == DATA_SOURCE_VELMO_START &&
              first_source + source_count == DATA_SOURCE_VELMO_TOTAL);

// Destinations that are treated apart. Where there are two units, the second follows the first.
constexpr unsigned to_interface = 560, to_statistics = 564, to_focus_statistics = 566;
constexpr unsigned to_raw_scaler = 576, to_counted = 580, to_back_end = 584;
/// Both parts of a statistics unit at once.
constexpr unsigned to_all_statistics[] = {4, 8};

constexpr std::uint32_t destination_bit(unsigned destination) {
    return 1u << (destination - first_destination);
}

std::uint32_t destination_bits(eDataDestination targetFld) {
    for (const unsigned unit : {0, 1})
        if (targetFld == to_all_statistics[unit])
            return destination_bit(to_statistics + unit) |
                   destination_bit(to_focus_statistics + unit);
    PELLUM_CHECK(ASSERT, (targetFld >= DATA_DST_VELMO_START) && (targetFld <= DATA_DST_VELMO_END));
    return destination_bit(targetFld);
}

void check_data_source(eDataSource src) {
    PELLUM_CHECK(ASSERT, (src >= DATA_SOURCE_VELMO_SENS0) && (src < DATA_SOURCE_VELMO_TOTAL));
}

/// A destination's number for one of the sources that can feed it.
struct InputCode {
    std::uint8_t source, code;
};
constexpr InputCode statistics_inputs[] = {{14, 9},  {15, 10}, {16, 11}, {17, 12},
                                           {18, 68}, {19, 69}, {20, 70}, {21, 71}};
constexpr InputCode raw_scaler_inputs[2][6] = {
    {{18, 4}, {19, 5}, {20, 6}, {21, 7}, {22, 8}, {23, 4}},
    {{18, 4}, {19, 5}, {20, 6}, {21, 7}, {22, 8}, {23, 5}}};
constexpr InputCode back_end_inputs[] = {{18, 26}, {19, 26}, {20, 26}, {21, 26}, {23, 26},
                                         {34, 26}, {37, 38}, {38, 28}, {39, 27}};

std::uint32_t input_code(std::span<const InputCode> codes, eDataSource source) {
    const auto found = std::ranges::find(codes, source, &InputCode::source);
    PELLUM_CHECK_TEXT(ASSERT, "0", found != codes.end());
    return found->code;
}

/// The two sources behind the interfaces' own read with the channels of the first two together.
void clear_frame_counters(eDataSource src, eRegisterBank bank) {
    PELLUM_CHECK(ASSERT,
                 src >= DATA_SOURCE_VELMO_SENS0_DMA && src <= DATA_SOURCE_VELMO_XFDJoint_DMA);
    PELLUM_CHECK_TEXT(ASSERT, "0", bank < std::size(fe::banks));
    const std::span places = fe::sif::places;
    const unsigned index = src - DATA_SOURCE_VELMO_SENS0_DMA;
    for (const fe::sif::Places& place :
         index < places.size() ? places.subspan(index, 1) : places.first(2))
        RegisterBlock(fe::banks[bank] + place.input_dma).write(fe::dma::frame_counter, 0);
}

} // namespace

void CConfigDrvFiske::DataDestinationConfig(eDataSource src, eDataDestination targetFld,
                                            eRegisterBank bank) {
    check_data_source(src);
    std::uint32_t& word = dataSourceConfig_[src];
    if (targetFld == DATA_DST_NONE) {
        word = source_bank(bank);
        farDestinations_[src] = 0;
        return;
    }
    const std::uint32_t bits = destination_bits(targetFld);
    word = (word & near_destinations.mask()) | near_destinations(bits) | source_bank(bank);
    farDestinations_[src] |= bits >> near_destinations.bits;
    SelectInputFor(src, targetFld);
}

void CConfigDrvFiske::SelectInputFor(eDataSource src, eDataDestination destination) {
    if (const unsigned unit = destination - to_statistics; unit < 2)
        Registers().write(statistics_input(unit), input_code(statistics_inputs, src));
    if (const unsigned unit = destination - to_raw_scaler; unit < 2)
        Registers().write(raw_scaler_input(unit), input_code(raw_scaler_inputs[unit], src));
    if (destination == to_back_end)
        Registers().write(back_end_input, input_code(back_end_inputs, src));
}

int CConfigDrvFiske::SourceGo(eDataSource src, eRegisterBank bank, eRegisterBank) {
    check_data_source(src);
    const std::uint32_t far = std::exchange(farDestinations_[src], 0);
    if ((far << near_destinations.bits & destination_bit(to_counted)) != 0)
        clear_frame_counters(src, bank);
    Registers().write(far_destinations(src), far);
    Registers().write(source_control(src),
                      (dataSourceConfig_[src] & near_destinations.mask()) | source_bank(bank) | go);
    return static_cast<int>(Registers().read(source_control(src)) & go);
}

void CConfigDrvFiske::InSel(eInSel input, eDataDestination destination) {
    const auto within = [input](unsigned first, unsigned last) {
        return input >= first && input <= last;
    };
    const auto select = [&](std::uintptr_t offset, bool possible) {
        PELLUM_CHECK_TEXT(ASSERT, "0", possible);
        Registers().write(offset, input);
    };
    if (const unsigned index = destination - to_interface; index < fe::sif::count)
        select(interface_input(index), within(0, 8));
    for (const unsigned unit : {0, 1}) {
        if (destination == to_statistics + unit || destination == to_all_statistics[unit])
            select(statistics_input(unit), within(4, 12));
        if (destination == to_focus_statistics + unit)
            select(focus_statistics_input(unit),
                   within(4, 8) || within(13, 15) || input == 41 - unit || input == 43 - unit);
    }
}

void CConfigDrvFiske::BEIFConfig(unsigned long path, eQispBEIFChromaAlignment alignment,
                                 eQispBEIFPixFormat format, int YccSrc, eQispBEIFConfigInSel) {
    PELLUM_CHECK(ASSERT, YccSrc == 0 || YccSrc == 1 || YccSrc == 2);
    RegisterBlock(fe::banks[path == 1 || path == 2])
        .change(back_end_interface, chroma_alignment.mask() | back_end_format.mask(),
                chroma_alignment(alignment) | back_end_format(format));
}

int CConfigDrvFiske::CheckProcessingDestinations(unsigned int tries) {
    constexpr std::uint32_t processing = 0x1F0;
    for (unsigned int i = 0; i < tries; ++i) {
        const std::uint32_t busy = Registers().read(busy_destinations);
        if ((busy & processing) == 0) return 0;
        pellum::port::sleep(1);
        PELLUM_MESSAGE(debugLevel_, "%s Polling BusyDest (#%d) = %#x\n", NameGet(), i, busy);
    }
    return 1;
}
