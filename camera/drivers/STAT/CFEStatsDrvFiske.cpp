/*
 * Runs one of two statistics engines, from its register defaults to the memory that takes its
 * results. The constructor places a driver for each stage at its address in both register banks,
 * and Reset then loads the defaults into both. RegisterBankSelect moves the engine and its stages
 * to a bank together, and later settings, table accesses and reads go to that bank. Output
 * channels lie outside the engine's own block, so AddressOf and Outputs find them from the bank's
 * start. ChannelSet gives a channel its address and size; its enable bit is a separate write.
 */
#include "camera/drivers/STAT/CFEStatsDrvFiske.h"

#include "camera/IspEngine/registers/blocks/statistics.h"
#include "camera/IspEngine/registers/channel.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/STAT/default_list.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <cstdio>
#include <utility>

namespace meter = isp::statistics;

namespace {

// Offsets from the start of a bank, indexed by engine, so an engine can only be 0 or 1.
constexpr std::uint32_t raw_inputs[] = {0x780E8, 0x78130};

// The exclusive or turns a channel's bank number into the hardware's. For a swapped channel bank 0
// gives 0 ^ 1 = 1 and bank 1 gives 0; for the others the number stays as it is.
void* in_bank(std::size_t channel, unsigned bank, std::uint32_t offset) {
    return fe::as_base(fe::banks[bank ^ CFEStatsDrvFiske::BanksSwapped(channel)] + offset);
}

// Builds a name in a buffer of its own: driver "S", stage "BLC" and channel 1 give "SBLC1". As a
// temporary in PART it lives until the end of the initializer it stands in. A name too long for
// nameSize is cut short, still with its terminator.
struct StageName {
    StageName(const char* driver, const char* stage, std::size_t channel) {
        std::snprintf(text, sizeof(text), "%s%s%zu", driver, stage, channel);
    }
    char text[CObject::nameSize];
};

/// Where this driver starts otherwise than the hardware does.
constexpr isp::Reset first_settings[] = {
    meter::decimation::bypass(true),
    meter::black_level.region.end(640, 480),
    meter::inverse_black_level.region.end(640, 480),
    meter::colour_histogram::on(true),
    meter::colour_histogram::region.start(32, 32),
    meter::colour_histogram::region.end(608, 464),
    meter::focus::region(0).start(64, 16),
    meter::focus::region(0).end(576, 464),
    {meter::focus::horizontal_on.offset, 0xFF0},
    meter::focus::tile_region.end(640, 480),
    meter::focus::tile_interval(80, 60),
};

} // namespace

// The name, the parent and the two banks of one of the engine's stages or channels.
#define PART(stage, offset)                                                                        \
    StageName(name, stage, channel).text, this, in_bank(channel, 0, offset),                       \
        in_bank(channel, 1, offset)

// The addresses come from the parameters, not from members, so they do not depend on the order in
// which members are initialized.
CFEStatsDrvFiske::CFEStatsDrvFiske(const char* name, CObject* parent, std::size_t channel,
                                   int engine)
    : CFEStatsDrv(name, parent, in_bank(channel, 0, meter::bases[engine]),
                  in_bank(channel, 1, meter::bases[engine])),
      engine_(engine), hDMAIn(PART("RawDMA", raw_inputs[engine])),
      hDMAOut(PART("OutDMA", meter::outputs(engine) + meter::output::pixels)),
      blackLevel_(PART("BLC", meter::bases[engine] + meter::black_level_stage)),
      inverseBlackLevel_(PART("IBLC", meter::bases[engine] + meter::inverse_black_level_stage)),
      focusBlackLevel_(PART("AFIBLC", meter::bases[engine] + meter::focus_black_level_stage)),
      shading_(PART("LSC", meter::bases[engine] + meter::shading_stage),
               in_bank(channel, 0, meter::inputs(engine) + meter::shading_input),
               in_bank(channel, 1, meter::inputs(engine) + meter::shading_input)),
      hPDP(PART("PDP", meter::bases[engine] + meter::phase_pixel_stage)) {
    // These pointers must be set before Reset below, which reaches the stages through them in
    // RegisterBankSelect and DefaultSwitchesSet. Until here they are null.
    hBLC = &blackLevel_;
    hIBLC = &inverseBlackLevel_;
    hAFIBLC = &focusBlackLevel_;
    hLSC = &shading_;
    // One pointer serves all engines. Each driver stores the same static function, so it does not
    // matter which was built last.
    resumeFunc = Resume;
    const CBoardServices* const board = CBoardServices::Instance();
    // The logic is reset before the registers are loaded, so that the defaults are written after
    // the pulse. It sleeps, so on such a board the constructor has to run where a task may wait.
    if (board != nullptr && board->RestoreTunablesGet()) ProcBlockReset(channel);
    Reset();
}

#undef PART

// Taking the engine's own offset from baseAddr_ leaves the start of the bank, so AddressOf(0) is
// the bank itself. Offsets passed here count from there, unlike those of read and write, which
// count from the engine's block.
std::uintptr_t CFEStatsDrvFiske::AddressOf(u32 offset) const {
    return reinterpret_cast<std::uintptr_t>(baseAddr_) - meter::bases[engine_] + offset;
}

// Worked out anew at each call, so that it follows the bank in use. Don't keep the result across a
// RegisterBankSelect.
RegisterBlock CFEStatsDrvFiske::Outputs() const {
    return RegisterBlock(AddressOf(meter::outputs(engine_)));
}

// The stages keep their own bank, so each one has to be told. One left out would go on writing to
// the bank selected before. A new stage belongs in one of the two lists, by its base class.
void CFEStatsDrvFiske::RegisterBankSelect(eRegisterBankSelection bank) {
    CFEStatsDrv::RegisterBankSelect(bank);
    for (CDeviceDriver* const it : std::initializer_list<CDeviceDriver*>{&hDMAIn, &hDMAOut, &hPDP})
        it->RegisterBankSelect(bank);
    for (BankedStage* const it : std::initializer_list<BankedStage*>{hBLC, hIBLC, hAFIBLC, hLSC})
        it->RegisterBankSelect(bank);
}

// --- resets --------------------------------------------------------------------------------------

void CFEStatsDrvFiske::DefaultsLoad(std::uintptr_t bank, int engine) {
    // Three starting points are in use below: default_settings counts from the bank,
    // first_settings from the engine's block, and the shading format from the engine's inputs.
    constexpr _sRegActionPair shading_format = {0x28, 0x30402};
    for (const _sRegActionPair& it : meter::default_settings(engine))
        RegisterBlock(bank).write(it.offset, it.value);
    // Written after the general defaults, so that these values win where both name the same
    // register.
    for (const isp::Reset& it : first_settings)
        RegisterBlock(bank + meter::bases[engine]).write(it.offset, it.value);
    RegisterBlock(bank + meter::inputs(engine)).write(shading_format.offset, shading_format.value);
}

// Needs no driver object, and treats both banks alike, so swapped channels need no care here. It
// brings back the defaults only: switches and settings made later through a driver have to be set
// again.
void CFEStatsDrvFiske::Resume() {
    for (const unsigned bank : {0, 1})
        for (const int engine : {0, 1})
            DefaultsLoad(fe::banks[bank], engine);
}

// Loads both banks, whichever is in use, and returns 0 in every case.
int CFEStatsDrvFiske::Reset() {
    const eRegisterBankSelection current{bankInUse_};
    for (const auto bank : {REGISTER_BANK_SELECTION_0, REGISTER_BANK_SELECTION_1}) {
        RegisterBankSelect(bank);
        // The defaults go first, as the switches and the scale after them change registers of the
        // same bank and would otherwise be overwritten.
        DefaultsLoad(AddressOf(0), engine_);
        DefaultSwitchesSet();
        hDMAIn.PixelScaleOffsetConfig(0, 0, true);
    }
    // The loop ends on bank 1, so the caller's bank has to be selected again.
    RegisterBankSelect(current);
    dumpPending_ = true;
    return 0;
}

void CFEStatsDrvFiske::ProcBlockReset(std::size_t channel) {
    // The bit goes by the channel passed in, not by engine_: 0x4000 for a swapped channel, 0x2000
    // for the others.
    const u32 bit = 1u << (BanksSwapped(channel) ? 14 : 13);
    const RegisterBlock frontEnd(isp_config::front_end);
    // Set and then cleared, the bit makes a pulse; the sleep after it gives the logic time before
    // anyone goes on.
    frontEnd.set(isp_config::front_end_reset, bit);
    frontEnd.clear(isp_config::front_end_reset, bit);
    pellum::port::sleep(1);
}

// --- tables --------------------------------------------------------------------------------------

void CFEStatsDrvFiske::TableAccess(u32 table, u32 component, u32* data, u32 offset, u32 size,
                                   bool write) {
    namespace port = isp::port;
    // The map lists all tables of engine 0 and then those of engine 1, so table 0 of engine 1
    // stands at index tables_of_an_engine.
    const RegisterBlock at(
        AddressOf(isp::map.tables[table + engine_ * meter::tables_of_an_engine].port));
    set(at, whole(port::index(offset) | port::auto_increment(true) | port::component(component)));
    // The index was written once, with auto-increment on, so each access to the one data port
    // moves to the next entry. Reading replaces the caller's entries in place. The cast to void
    // gives both branches the same type.
    for (u32& entry : std::span(data, size))
        write ? at.write(port::data, entry) : void(entry = at.read(port::data));
}

void CFEStatsDrvFiske::ShadingGridSet(const ShadingGrid& grid) {
    shading_.GridIntervalSet(grid.intervalX, grid.intervalY, 0);
    shading_.GridOffsetSet(grid.offsetX, grid.offsetY);
    shading_.GridSpacingSet(grid.spacingX, grid.spacingY);
}

void CFEStatsDrvFiske::ShadingTableSet(eFEFirstPixelType firstPixel, void* table, u32 stride) {
    shading_.ConfigPixelFormat(DMA_PIXEL_FORMAT_RAW16, FE_PIXEL_UNPACKED);
    shading_.ConfigFirstPix(firstPixel);
    // LSCDMASizeConfig takes no arguments and so depends on what was set earlier; keep it last.
    shading_.LSCTableSet(table, stride);
    shading_.LSCDMASizeConfig();
}

// --- the way to memory ---------------------------------------------------------------------------

void CFEStatsDrvFiske::HistogramControlChanged() {
    using namespace meter;
    // Copies the engine's whole control words, not just their on bits, to the output side. It
    // reads them back from the registers, so it has to run after the engine's own have been
    // written.
    Outputs().write(output::colour_histogram_control, read(colour_histogram::on.offset));
    Outputs().write(output::histogram_control, read(histogram.on.offset));
    Outputs().write(output::second_histogram_control, read(second_histogram.on.offset));
}

void CFEStatsDrvFiske::ChannelSet(u32 channel, const void* address, u32 bytes) const {
    // The map must hold this offset, as the entry found is used at once. Its unit_shift turns
    // bytes into the channel's units: with a shift of 2, 4096 bytes become 1024. A remainder is
    // dropped, so sizes should be whole units.
    const u32 offset = meter::outputs(engine_) + channel;
    const u32 units =
        bytes >> std::ranges::find(isp::map.channels, offset, &isp::Channel::offset)->unit_shift;
    set(Outputs(), isp::dma::linear_address.in(channel)(fe::bus_address(address)),
        whole(isp::dma::linear_size.in(channel)(units)));
}

// Sets addresses and sizes only; TileMiscStatDMAOutputEnable does the switching. The sums have no
// address of their own here, and their sizes go in as 32-bit words: 1920 bytes of row sums are
// 480.
void CFEStatsDrvFiske::StatsDMATransfer(void* miscDstAddr, void* tileDstAddr, u32 miscSize,
                                        u32 tileSize, u32 rowSumSize, u32 columnSumSize) {
    // Null would pass the test for alignment, since 0 % 64 is 0, so it is ruled out separately.
    PELLUM_CHECK(PRE, ((size_t)miscDstAddr % 64) == 0 && miscDstAddr != 0);
    PELLUM_CHECK(PRE, ((size_t)tileDstAddr % 64) == 0 && tileDstAddr != 0);
    ChannelSet(meter::output::misc, miscDstAddr, miscSize);
    ChannelSet(meter::output::tiles, tileDstAddr, tileSize);
    set(Outputs(), whole(meter::output::luma_sum_words(rowSumSize / 4, columnSumSize / 4)));
}

void CFEStatsDrvFiske::TileMiscStatDMAOutputEnable(bool on) {
    set(Outputs(), isp::dma::enable.in(meter::output::misc)(on),
        isp::dma::enable.in(meter::output::tiles)(on));
}

// Needs a real address, as this channel is switched off by AFTileDMAOutputEnable and not by null.
void CFEStatsDrvFiske::AFTileDMATransfer(void* afTileDstAddr, u32 size) {
    PELLUM_CHECK(PRE, ((size_t)afTileDstAddr % 64) == 0 && afTileDstAddr != 0);
    ChannelSet(meter::output::focus_tiles, afTileDstAddr, size);
}

void CFEStatsDrvFiske::AFTileDMAOutputEnable(bool on) {
    set(Outputs(), isp::dma::enable.in(meter::output::focus_tiles)(on));
}

void CFEStatsDrvFiske::ThumbnailDMATransfer(void* address, u32 size) {
    // Null passes this check on purpose of the interface: it leads to a cleared enable bit below.
    // For a real buffer the address and size are in place before the channel is enabled.
    PELLUM_CHECK(PRE, ((size_t)address % 64) == 0);
    ChannelSet(meter::output::thumbnails, address, size);
    set(Outputs(), isp::dma::enable.in(meter::output::thumbnails)(address != nullptr));
}

void CFEStatsDrvFiske::LocalHistogramDMATransfer(void* address, u32 size) {
    PELLUM_CHECK(PRE, ((size_t)address % 64) == 0);
    ChannelSet(meter::output::local_histograms, address, size);
    set(Outputs(), isp::dma::enable.in(meter::output::local_histograms)(address != nullptr));
}

// --- for debugging -------------------------------------------------------------------------------

void CFEStatsDrvFiske::DMAInfo() const {
    const PellumPrinter print = Outputter();
    sBTRect tiles;
    RegionGet(FESTAT_TILES, &tiles);
    // Rounds up, so a partial tile counts: 640 pixels at a step of 80 give 719 / 80 = 8, and 650
    // give 729 / 80 = 9. A step of 0 gives 0 tiles instead of a division by zero.
    const auto count = [this](u32 size, isp::Field<> interval) {
        const u32 step = get(*this, interval);
        return step != 0 ? (size + step - 1) / step : 0;
    };
    print(" TilesX: (#%04d), TilesY: (#%04d) \n", count(tiles.width, meter::tiles::interval.x),
          count(tiles.height, meter::tiles::interval.y));
    // Read back from the bank in use, so the output shows what the registers hold and not what a
    // caller asked for.
    if (get(Outputs(), isp::dma::enable.in(meter::output::thumbnails)))
        print(" Thumbnail enabled. \n");
    if (get(Outputs(), isp::dma::enable.in(meter::output::local_histograms)))
        print(" LocalHist enabled. \n");
}

void CFEStatsDrvFiske::RegDump() {
    using namespace meter;
    constexpr u32 frame_state = 8;
    static constexpr std::pair<const char*, u32> stages[] = {{"SLin", linearisation_stage},
                                                             {"DPR", defect_stage},
                                                             {"BLC", black_level_stage},
                                                             {"AFIBLC", focus_black_level_stage},
                                                             {"LSC", shading_stage},
                                                             {"SWBG", white_balance_stage},
                                                             {"CSCA", first_matrix_stage},
                                                             {"CSCB", second_matrix_stage},
                                                             {"IBLC", inverse_black_level_stage}};
    // Tests and clears the flag in one step, so later calls return here until Reset sets it again.
    if (!std::exchange(dumpPending_, false)) return;
    const RegisterBlock config(isp_config::base);
    CLogger::Print("BusySrc 0x%x BusyDst 0x%x\n", config.read(isp_config::busy_sources),
                   config.read(isp_config::busy_destinations));
    // The total is 2 * 9 = 18, as the loop below prints both engines and not just this one.
    CLogger::Print("RegDump Stats %p pipe %d total %zu\n", baseAddr_, engine_,
                   2 * std::size(stages));
    for (const int engine : {0, 1})
        for (const auto& [stage, offset] : stages) {
            // The longest name, with AFIBLC, takes 33 characters and its terminator, so 48 is
            // enough.
            char name[48];
            std::snprintf(name, sizeof(name), "qisp_IspStatsPipe%s%d_FrmState", stage, engine);
            // The offset from the bank's start, which lets AddressOf reach the other engine's
            // stages too. The wide type matches the %llx in the format.
            const unsigned long long place = bases[engine] + offset + frame_state;
            const unsigned long long address = AddressOf(static_cast<u32>(place));
            CLogger::Print("[ 0x%llx: %s - %llx : %x]\n", address, name, place,
                           arch::read32(address));
        }
}
