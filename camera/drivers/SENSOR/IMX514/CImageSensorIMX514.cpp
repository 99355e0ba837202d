#include "camera/drivers/SENSOR/IMX514/CImageSensorIMX514.h"

#include "camera/devices/CBoardServices.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr imx::PowerSequence::Step imx514_up[] = {{3}, {2}, {0}, {9, 2}, {8}};
constexpr imx::PowerSequence::Step imx514_down[] = {{9, 0, 2}, {8}, {0}, {2}, {3}};
constexpr std::uint8_t imx514_mv2[] = {0x00, 0x09}, imx514_mv3[] = {0xC9};

constexpr imx414::Revisions imx514_revisions = {.name = "IMX514",
                                                .fuseFailure = "IMX514: ERROR read fuse type\n",
                                                .fref0Failure = "IMX514ES1: ERROR read frev0\n",
                                                .fref1Failure = "IMX514ES1: ERROR read frev1\n",
                                                .idFailure = "IMX514: ERROR read uID\n",
                                                .major = 0,
                                                .mv2 = imx514_mv2,
                                                .mv3 = imx514_mv3};

} // namespace

constinit const imx414::Kind CImageSensorIMX514::kind = {.name = "IMX514",
                                                         .chip =
                                                             imx414::chip_of(0x514, 4032, 3024, 2),
                                                         .modes = imx414::modes_514,
                                                         .link = imx414::link_514,
                                                         .powerOn = {imx514_up, true, 6},
                                                         .powerOff = {imx514_down, false, 1},
                                                         .margin = 32,
                                                         .fineIntegration = {3052, 3176},
                                                         .pixelClock = 255'000'000,
                                                         .pumps = imx414::IMX514_ChargePump_Freq,
                                                         .pump = 0,
                                                         .sleepsByDefault = true,
                                                         .registers = 106,
                                                         .training = {27 + 2, 2},
                                                         .listTime = 500'000,
                                                         .entryTime = 10'000,
                                                         .clockTime = 2,
                                                         .nvmCorrection = 0x21,
                                                         .nvmPolls = 100,
                                                         .nvmPause = 2,
                                                         .defectsAt = 3840};

CImageSensor* CImageSensorIMX514::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long channel) {
    imx::ProbePower power(channel, kind.powerOn, kind.powerOff);
    if (!Answers(bus, module, kind)) return nullptr;
    const auto known = Identify(bus, kind.chip.address, imx514_revisions);
    if (!known) return nullptr;
    return power.HandOver(imx::create<CImageSensorIMX514>(name, parent, bus, module, *known));
}

CImageSensorIMX514::CImageSensorIMX514(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module,
                                       const imx414::Identity& identity)
    : CImageSensorIMX414(name, parent, bus, module, kind) {
    secondLengthMask_ = 0x3FFFE;
    IdentitySet(identity, imx514_revisions);
}

void CImageSensorIMX514::HWReset() {
    const auto& pins = powerRailMap_.gpio;
    if (std::ranges::count(pins, powerRailMap_.absent) == std::ssize(pins))
        return CImageSensorIMX414::HWReset(); // the board switches its supplies in another way
    PowerOff();
    Send({imx::pause(8)});
    PowerOn();
    Send({imx::pause(60)});
}

int CImageSensorIMX514::Reset() {
    HWReset();
    isStreaming_ = false;
    return 0;
}

void CImageSensorIMX514::ModeLoad(unsigned int set) {
    if (BootSequence(0) == 0) return;
    PrintConfigVersion(isMv2_ ? "IMX514 Mv2 Sensor" : "IMX514 Mv3 Sensor", moduleInfo_->CameraBuild,
                       0x04'00'00, set);
    ListSend(set);
    const auto [divider, hz] = kind_.pumps[chargePumpFreqConfig_];
    Send({imx::word(0x0328, divider), imx::word(0x032C, divider)});
    CLogger::Print("=== %s line %d CP div set to %d freq set to %d\n", "InitSettingsSet", 73,
                   divider, hz);
}

// --- exposure ------------------------------------------------------------------------------------

/// These two include the time that every exposure takes besides its lines.
int CImageSensorIMX514::ExposureWithTotalVUpdate(unsigned int totalV, unsigned int secondTotalV,
                                                 unsigned int exposure, unsigned int second) {
    const unsigned int fine = FineIntegrationGet(currentConfig_);
    const auto lines = [fine](unsigned int time) { return std::max(time, fine + 1) - fine; };
    return CImageSensorIMX414::ExposureWithTotalVUpdate(totalV, secondTotalV, lines(exposure),
                                                        second != 0 ? lines(second) : 0);
}

unsigned int CImageSensorIMX514::MaxIntegrationTimeGet(unsigned int configNum) {
    PELLUM_CHECK_TEXT(PRE, "configNum < configTot", configNum < configTot_);
    const sSensorModeConfig& mode = *ConfigGet(configNum);
    return static_cast<unsigned int>(mode.lineLength * 262'142'000'000ull / mode.pixClk);
}

// --- the link and its patterns -------------------------------------------------------------------

void CImageSensorIMX514::LanePolaritySend() {
    const sConnectivities* const camera =
        CBoardServices::ConnectivitiesGet(static_cast<int>(channel_));
    if (camera == nullptr || camera->lanePolarity == 0) return;
    CLogger::Print("IMX514 %s: Lane Polarity swapped %x\n", "FullLinkTraining",
                   camera->lanePolarity);
    Send({{0x05D4, camera->lanePolarity & 0xFF}});
}

/// PLACEHOLDER lists that train the link again, without its sleep.
void CImageSensorIMX514::LinkPatternSet(bool pseudoRandom) {
    alpm_ = false;
    if (isStreaming_) {
        CLogger::Print("%s selected. disable alpm, restart link training...\n",
                       pseudoRandom ? "PRBS7" : "D102");
        Send(imx::RegisterList(pseudoRandom ? 13 : 10).add({imx::linked::alpm_enable(0)}));
        Send({imx::pause(2)});
    }
    if (pseudoRandom)
        CImageSensorIMX414::LinkPatternSet(true);
    else
        Send({imx::word(0x05D2, 1), imx::word(0x05DA, 1)});
}

int CImageSensorIMX514::TestPatternSet(unsigned int index, bool enable) {
    CLogger::Print("IMX514: TestPatternSet idx %d - %d\n", index, enable);
    return CImageSensorIMX414::TestPatternSet(index, enable);
}

// --- black level ---------------------------------------------------------------------------------

/// A frame that was cut short leaves nonsense in them.
void CImageSensorIMX514::LevelsCheck(const char* format, int* levels) const {
    constexpr int largest = 64;
    for (int color = 0; color < 5; ++color) {
        if (std::abs(levels[color]) <= largest) continue;
        PELLUM_WARNING(debugLevel_, "BlkAvg %s data dropped (color=%d read=%d)\n", format, color,
                       levels[color]);
        levels[color] = 0;
    }
}

void CImageSensorIMX514::ReadBlackLevel(int* levels, int* second, bool total, bool colors,
                                        bool readSecond) {
    CImageSensorIMX414::ReadBlackLevel(levels, second, total, colors, readSecond);
    LevelsCheck("EV0", levels);
}

void CImageSensorIMX514::ReadEVMBlackLevel(int* levels, bool total, bool colors) {
    ReadLevels({{0x0402}, {0x040C}}, levels, total, colors);
    LevelsCheck("EVM", levels);
}

// --- the module ----------------------------------------------------------------------------------

/// A directory says where its blocks are.
std::optional<imx414::Places> CImageSensorIMX514::PlacesFind() const {
    constexpr std::size_t directory = 768, largest_block = 1 + 3 + 660;
    const imx::Nvm nvm = Nvm();
    const std::uint16_t general = nvm.le16(directory + 6), colours = nvm.le16(directory + 8),
                        later = nvm.le16(directory + 10), shading = nvm.le16(directory + 12);
    const bool isWhole =
        std::max({general, colours, later, shading}) + largest_block <= imx414::nvm_size;
    if (nvm[directory + 2] != 0 || !isWhole) {
        CLogger::Print(
            "IMX514 NVM0: ecc 0x%02x, type 0x%02x, rev 0x%02x, crc 0x%02x, global 0x%02x\n",
            nvm[directory], nvm[directory + 1], nvm[directory + 2], nvm[directory + 3],
            nvm.le16(directory + 4));
        return std::nullopt;
    }
    const auto at = [](std::uint16_t block, int field) {
        return static_cast<std::uint16_t>(block + field);
    };
    return imx414::Places{.build = at(general, 5),
                          .code = at(general, 6),
                          .lens = at(general, 25),
                          .filter = at(general, 21),
                          .serial = at(general, 8),
                          .leads = at(general, 4),
                          .colourChoice = later,
                          .colours = {at(colours, 2), at(later, 2)},
                          .shading = shading};
}

bool CImageSensorIMX514::ShadingRead(std::span<std::uint8_t> grid) {
    constexpr unsigned present = 0b11, header = 4, unchecked = 2;
    constexpr std::uint8_t polynomial = 0xEA;
    if (!places_) return false;
    const auto block = Nvm().span().subspan(places_->shading, header + grid.size());
    std::ranges::copy(block.subspan(header), grid.begin());
    return (block[0] & present) == present &&
           ComputeCRC8(&block[unchecked], block.size() - unchecked, polynomial) == block[1];
}

// --- debugging -----------------------------------------------------------------------------------

std::uint64_t CImageSensorIMX514::SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b,
                                            std::uint64_t c) {
    constexpr std::uint64_t modes = 0xBEEF;
    if (code != modes) return CImageSensorIMX414::SpecialFn(code, a, b, c);
    const auto fps = [](std::uint16_t rate) { return static_cast<double>(rate) / unity; };
    const PellumPrinter print = Outputter();
    print("IMX514 Config Table: num %lu\n\n", static_cast<unsigned long>(Modes().modes.size()));
    for (const sSensorModeConfig& mode : Modes().modes) {
        print("index: %u\n   ID: %x\nwidth: %d\nheight: %d\n", mode.index, mode.sensorId,
              mode.width, mode.height);
        print(" SIFR: %x\n binW: %x\n binH: %x\n gain: 0x%x\n", IsSifrOnGet(mode.index), mode.binW,
              mode.binH, mode.gain);
        print("max fps: %f\nmin fps: %f\n", fps(mode.maxFps), fps(mode.minFps));
        print("line length: %d\nframe length: %d\npix clk: %u\nblack lvl: 0x%x\n", mode.lineLength,
              mode.frameLength, mode.pixClk, mode.blackLevel);
        print("settle time: 0x%x\nlanes: %d\nX offset: 0x%x\nY offset: 0x%x\n", mode.settleTime,
              mode.lanes, mode.xOffset, mode.yOffset);
        print("clk divisor: 0x%x\nRAW format: %d\n\n", mode.clkDivisor, mode.rawFormat);
    }
    return 0;
}
