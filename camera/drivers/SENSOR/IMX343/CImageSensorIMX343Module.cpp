// The module's memory, and what it says.

#include "camera/drivers/NVMParser/legacy/CNVMParserV6.h"
#include "camera/drivers/NVMParser/legacy/CNVMParserY37V1.h"
#include "camera/drivers/NVMParser/sectioned/CNVMParserDualCamera.h"
#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "pellum/make.h"

#include <algorithm>

using namespace imx::linked;

namespace {

// Reads the module's memory, finds out which layout it has, and fills the module information,
// calibration, focus-pixel and defect data from it. ModuleInfoGet drives the sequence: ModuleLoad
// sets newLayout_, ParsersCreate builds the parsers that suit it, and one of two decoders follows.
// That order matters, because the newer decoder dereferences Parser() and the getters choose
// between parser and base class by newLayout_.
constexpr std::uint16_t imx343_focus_id = 0x5843, largest_focus_code = 2047;

// clang-format off
constexpr imx::DefectSection hermit_defects[] = {
    {.countAt = 0x0A85, .maximum = 255, .entriesAt = 0x0A86, .entryBits = 25, .firstBit = 5},
    {.countAt = 0x0A9C, .maximum = 255, .entriesAt = 0x0A9D, .entryBits = 25, .firstBit = 5},
};
// clang-format on

} // namespace

// --- reading it ----------------------------------------------------------------------------------

bool CImageSensorIMX343::NVMDataLoadFromSensor(unsigned int offset, unsigned int size) {
    // Nothing to fetch counts as success: the memory is elsewhere, the sensor is fake, or the
    // whole image is already held.
    if (!NvmIsInSensor(offset, size) || bFakeSensor_ || nvmLoadedWhole_) return true;
    // The header says whether the rest was written with error correction.
    std::uint8_t header[4] = {};
    // Correction is switched off first, so that the header can be read before it is known how the
    // memory was written.
    Send({nvm_ecc(ecc_off)});
    if (NvmPageSelect(0, Paging::with_handshake)) Read(imx::nvm_window, header);
    // A header starting 254, 0 means no correction. If the page cannot be selected the zeros
    // remain, and correction is turned on.
    const unsigned ecc = header[0] == 254 && header[1] == 0 ? ecc_off : ecc_on;
    CLogger::Print("NVM Header %02x %02x %02x %02x eccReg = 0x%02x\n", header[0], header[1],
                   header[2], header[3], ecc);
    // EccIsOff overrules the header, so the value logged above may differ from the one sent.
    Send({nvm_ecc(EccIsOff(0x343, 0x353) ? ecc_off : ecc)});
    const bool read = NvmRead(offset, size, Paging::with_handshake);
    // A partial or failed read leaves this false, so a later call goes to the sensor again.
    nvmLoadedWhole_ = read && size == nvmDataSize_;
    return read;
}

int CImageSensorIMX343::NVMReadByteFromSensor(unsigned int offset, unsigned char* out) {
    // The offset is split into a page and a place in its window; with pages of 64 bytes, 130 would
    // be page 2, byte 2. A failed selection stops before the read.
    const bool read = !bFakeSensor_ &&
                      NvmPageSelect(offset / imx::nvm_page_size, Paging::with_handshake) &&
                      Read(imx::nvm_window + offset % imx::nvm_page_size, {out, 1});
    return read ? 0 : 1;
}

void CImageSensorIMX343::ModuleLoad() {
    RevisionRead();
    // An earlier successful read stays on record even if this one fails.
    nvmWasRead_ |= NVMDataLoadFromSensor(0, nvmDataSize_);
    // This needs the memory just read, and has to precede everything that picks offsets by layout.
    // A first byte of 255 counts as the newer layout too.
    newLayout_ = Nvm()[0] >= 254 && Nvm()[1] == 0;
    configTot_ = Modes().modes.size();
    mipiFreqConfigTot_ = static_cast<std::uint16_t>(link_.rates.size());
    pixFreqConfigTot_ = IsES1() ? 1 : 2;
}

// --- what it says --------------------------------------------------------------------------------

void CImageSensorIMX343::ParsersDelete() {
    // The member is null before the delete runs, so calling this again, as the destructor does
    // after ParsersCreate, frees nothing twice.
    delete std::exchange(pNVMParser_, nullptr);
    delete std::exchange(pNVMParserDual_, nullptr);
}

void CImageSensorIMX343::ParsersCreate(bool wanted, bool knowsOldest, bool maybeSectioned) {
    const std::span image(nvmData_, nvmDataSize_);
    // The oldest modules are known by 20 or 243 in the first byte together with a 'P' in the
    // fifth, so the image must have at least five bytes.
    const bool oldest = knowsOldest && (image[0] == 20 || image[0] == 243) && image[4] == 'P';
    // The old parsers go before the early return, so a repeated load never keeps those of the
    // previous image.
    ParsersDelete();
    if (!oldest && !wanted) return;
    const pellum::Need need("pNVMParser");
    char name[nameSize];
    if (oldest) {
        pNVMParser_ = pellum::create<CNVMParserY37V1>(need, NameAppend(name, "NVM"), this, image);
    } else {
        // The parser for sections may come back null. The general one is created regardless, so
        // Parser() has something to fall back on.
        if (maybeSectioned)
            pNVMParserDual_ =
                CNVMParserDualCamera::IsSupported(NameAppend(name, "NVMV2"), this, image, chip_.id);
        pNVMParser_ = pellum::create<CNVMParserV6>(need, NameAppend(name, "NVM"), this, image);
    }
}

void CImageSensorIMX343::ModuleInfoGet() {
    ModuleLoad();
    ParsersCreate(newLayout_);
    if (pNVMParserDual_) pNVMParserDual_->Info();
    ReadBackListFill();
    if (newLayout_) {
        ModuleInfoGet_New();
    } else {
        ModuleInfoGet_Old(1024);
        moduleInfo_->CameraBuild = Nvm().be16(4);
    }
    // The oldest modules may have a parser without the newer layout; null sends them to the fixed
    // offsets as well.
    FocusPixelsDecode(newLayout_ ? Parser() : nullptr);
    LoadDefectTable(0, 0, 8, 12);
    hsOutputLevel_ = BoardHsOutputLevel(0);
}

void CImageSensorIMX343::ModuleInfoGet_Old(std::uint16_t focusOffset) {
    LegacyModuleInfoRead(imx343_focus_id);
    ModuleInfoGetGB();
    sCImageSensorModuleInfo& info = *moduleInfo_;
    // The sum is cut to 16 bits, which makes stored negative codes work: 0xFED4, or -300, plus
    // 1024 gives 724.
    info.VCMInfUp = Nvm().be16(LegacyFocusLimitsAt()) + focusOffset;
    info.VCMMacroDown = Nvm().be16(LegacyFocusLimitsAt() + 2) + focusOffset;
    if (info.VCMMacroDown == 0) info.VCMMacroDown = largest_focus_code;
}

void CImageSensorIMX343::ModuleInfoGet_New() {
    // The caller must have run ParsersCreate with `wanted` set, or there is nothing to
    // dereference.
    CNVMParserBase& parser = *Parser();
    sCImageSensorModuleInfo& info = *moduleInfo_;
    parser.UpdateModuleBuildInfo(&info);
    FixedModuleInfoSet(imx343_focus_id);
    // A parser writes only what its layout has, and a silent memory was decoded as zeros before.
    Ois() = {};
    Aps() = {};
    parser.GetOISCalData(&Ois());
    parser.GetAPSCalData(&Aps());
    // Where the build information begins. The later header tells, and its plant comes a byte later.
    const std::size_t build = Nvm()[2] > 1 ? Nvm().le16(6) + 1 : 32;
    // In the first header revisions these fall at 36, 37 and 39. In a later one with 64 at byte 6,
    // the start is 65 and they fall at 69, 70 and 72.
    info.IntegratorByte = Nvm()[build + 4];
    info.CameraBuild = Nvm().be16(build + 5);
    for (std::size_t i = 0; i < sizeof(info.SerialBytes); ++i)
        info.SerialBytes[i] = Nvm()[build + 7 + i];

    sSensorColorCal& ratios = info.ColorCal[1];
    parser.GetABSColorCal(&ratios.ABG, &ratios.D50BG, &ratios.ARG, &ratios.D50RG);
    parser.GetDualColorReCalData(&info.DualColorReCal);
    parser.GetAFLimits(&info.VCMInfUp, &info.VCMMacroDown);
    if (info.VCMMacroDown == 0) info.VCMMacroDown = largest_focus_code;
    // The build date is taken from the serial number, so the number has to be fetched first.
    getSensorSerialNumString();
    BuildDateFromSerialNumber();
}

int CImageSensorIMX343::getSensorSerialNumString() {
    if (!IsParsed()) return CImageSensorSifr::getSensorSerialNumString();
    return SerialNumberOf(*Parser());
}

int CImageSensorIMX343::GetProjectID() {
    if (!IsParsed()) return CImageSensorSifr::GetProjectID();
    // The project is read as a signed byte, so 255 is reported as -1.
    return static_cast<std::int8_t>(Parser()->GetBuildInfoCameraProject());
}

int CImageSensorIMX343::GetProjectVer() {
    if (!IsParsed()) return CImageSensorSifr::GetProjectVer();
    return static_cast<std::int8_t>(Parser()->GetBuildInfoProjectVersion());
}

bool CImageSensorIMX343::ShadingRead(std::span<std::uint8_t> grid) {
    // Non-zero from the parser means that it filled the grid; other modules have the block at a
    // fixed place.
    return IsParsed() ? Parser()->GetLSC(grid) != 0 : ShadingBlockRead(shadingAt, false, grid);
}

void CImageSensorIMX343::LoadDefectTable(unsigned short nvmBase, unsigned short hermitBase,
                                         unsigned short columnOffset, unsigned short rowOffset) {
    const imx::DefectOrigin origin = {13, columnOffset, rowOffset};
    // The list is emptied once, and both loads then add to it, each with its own base but the same
    // origin.
    defects_.Reset(500);
    defects_.Load(Nvm(), imx::linked_defects, origin, nvmBase);
    defects_.Load(Nvm(), hermit_defects, origin, hermitBase);
}

// --- focus pixels --------------------------------------------------------------------------------
void CImageSensorIMX343::FocusPixelsDecode(const CNVMParserBase* parser) {
    constexpr std::uint32_t gains_at = 0x7C0, crosstalk_at = 0x900;
    // The base class's method has to be named in full, since this one hides it.
    if (parser != nullptr)
        return CImageSensorSifr::FocusPixelsDecode(parser->GetFocusPixelGainMap(),
                                                   parser->GetFocusPixelXtalk());
    const std::span<const std::uint8_t> nvm(nvmData_, nvmDataSize_);
    // Starting a subspan past the end is undefined, so a shorter memory is skipped. Otherwise the
    // gains take the 320 bytes up to 0x900 and the crosstalk the rest, 1792 bytes in a memory of
    // 4096.
    if (nvm.size() > crosstalk_at)
        CImageSensorSifr::FocusPixelsDecode(nvm.subspan(gains_at, crosstalk_at - gains_at),
                                            nvm.subspan(crosstalk_at));
}
