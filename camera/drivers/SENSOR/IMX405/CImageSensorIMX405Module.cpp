// The module's memory, what it says, and the calibration that the host adds.

#include "camera/drivers/NVMParser/blocks/focus_sensor.h"
#include "camera/drivers/NVMParser/blocks/optics.h"
#include "camera/drivers/SENSOR/IMX405/CImageSensorIMX405.h"

#include <algorithm>

using namespace imx::linked;

namespace imx405 {
namespace {

using nvm::f16, nvm::f24, nvm::f32, nvm::f32_q16, nvm::Row, nvm::s16, nvm::u16;
using nvm::aps::f16_q8;

// Byte offsets into the module's memory. The larger grid's place can also hold a small grid, so an
// offset alone doesn't tell the size; ShadingFind decides.
constexpr std::size_t serial_at = 39, shading_15x11_at = 192, shading_17x13_at = 1280;

// In the order of the record: the coil's polynomials go from current to position and back.
constexpr Row focus[] = {
    {130, f16, APS(InfDownPeakZPos).run(2)},
    {158, s16, APS(PFL_chart_distance)},
    {158, s16, APS(AFCalDistanceInf).run(2)},
    {162, f32, APS(SingleModulePFL)},
    {162, f32_q16, APS(EFL)},
    {166, f32_q16, APS(aps_EFL)},
    {170, f16, APS(aps_EFL_Model_T)},
    {170, f16, APS(EFL_Temp_Delta)},
    {170, f16, APS(AFCalTempInfInt)},
    {172, f16, APS(AFCalTempMacroInt)},
    {174, f16, APS(AFResFrequency).run(2)},
    {978, u16, APS(Bottom_endStop_DAC)},
    {980, u16, APS(linear_Bottom_Delta_DAC).run(2)},
    {984, u16, APS(Top_endStop_DAC)},
    {990, f16, APS(aps_bottomEndStop_zPos)},
    {994, f16_q8, APS(linear_zLaser_BottomLin).run(2)},
    {1000, f16, APS(aps_topEndStop_zPos)},
    {1002, f24, APS(aps_vcm_c_ummA)},
    {1014, f24, APS(vcmSensitivityHighPrecision)},
    {1017, f24, APS(aps_vcm_c_mAum)},
    {1029, f24, APS(vcmSensitivityInverse)},
    {1034, u16, APS(ApsDownWord0).run(2)},
    {1044, f16, APS(aps_down_bottomEndStop_zPos)},
    {1054, f16, APS(aps_down_topEndStop_zPos)},
    {1056, f24, APS(aps_vcm_down_c_ummA)},
    {1071, f24, APS(aps_vcm_down_c_mAum)},
};
/// What the host's distortion block knows better.
constexpr Row focus_of_host[] = {
    {11, f32_q16, APS(EFL)},
    {215, f16, APS(PFL_zEstimate)},
    {222, f16, APS(AFCalZPos).first(3)},
    {226, f16, APS(AFCalZPos).slice(3, 2)},
    {246, f32, APS(focusOffsetOverride)},
};

// The host's area has a header of the sectioned format, revision 3.
constexpr std::size_t host_revision = 2, host_colours = 18, host_posture = 20, host_extrinsic = 22,
                      host_distortion = 26;

// clang-format off
constexpr imx::DefectSection clusters[] = {
    {.countAt = 1093, .maximum = 255, .entriesAt = 1094, .entryBits = 25, .firstBit = 5},
    {.countAt = 1116, .maximum = 255, .entriesAt = 1117, .entryBits = 25, .firstBit = 5},
};
// clang-format on

/// The factory can't measure a plane's corners: they continue what is beside them.
void extrapolate_corners(std::span<std::uint8_t> plane, int columns, int rows) {
    // Each pass takes one 2 x 2 corner of the plane. For 15 columns and 11 rows the corners start
    // at columns 0 and 13 and rows 0 and 9.
    for (const int top : {0, rows - 2})
        for (const int left : {0, columns - 2}) {
            // Mirrors the coordinates so that (0, 0) is the outermost cell and (1, 1) the
            // innermost in each corner. At the right edge of 15 columns, column 0 maps to 13 + 1 -
            // 0 = 14 and column 1 to 13.
            const auto at = [&](int row, int column) -> std::uint8_t& {
                return plane[(top + (top != 0 ? 1 - row : row)) * columns + left +
                             (left != 0 ? 1 - column : column)];
            };
            // The innermost cell is the reference and is never written, so the order of the other
            // three doesn't matter.
            const int inner = at(1, 1);
            // Each cell moves away from the inner one by half their difference. With 100 inside,
            // 120 becomes 130 and 90 becomes 85. The clamp keeps the result in a byte: 250 beside
            // 200 would give 275 and is stored as 255.
            for (std::uint8_t* const cell : {&at(0, 0), &at(0, 1), &at(1, 0)})
                *cell = static_cast<std::uint8_t>(std::clamp(*cell + (*cell - inner) / 2, 0, 255));
        }
}

} // namespace
} // namespace imx405

// --- reading it ----------------------------------------------------------------------------------

bool CImageSensorIMX405::IsUncorrected(imx::Nvm header) const {
    // An unexpected layout revision is only logged; the comparison below still runs on the same
    // bytes.
    if (header[32] != 3)
        CLogger::Print("This NVM version is not handled yet!!! buildInfoRev: 0x%02X\n", header[32]);
    // All of the identification bytes must match. Anything else, an all-zero header included,
    // counts as written with error correction.
    return header[34] == 0x22 && header[35] == 1 && header[37] == 0x51 &&
           (header[38] == 0x03 || header[38] == 0x13);
}

// Works in two passes, because the correction mode for the real read depends on the header. The
// first page is read with correction off, IsUncorrected judges it, and the requested range is then
// read in the chosen mode.
bool CImageSensorIMX405::NVMDataLoadFromSensor(unsigned int offset, unsigned int size) {
    // Both cases count as success without bus traffic. Once the whole memory is loaded, later
    // calls keep the buffer as it is.
    if (!NvmIsInSensor(offset, size) || nvmLoadedWhole_) return true;
    std::uint8_t page[imx::nvm_page_size] = {};
    Send({nvm_ecc(ecc_off)});
    // The page starts zeroed, so if it can't be selected the header reads as zeros and correction
    // stays on for the main read.
    if (NvmPageSelect(0, Paging::with_handshake)) Read(imx::nvm_window, page);
    const imx::Nvm header(page);
    unsigned ecc = IsUncorrected(header) ? ecc_off : ecc_on;
    for (std::size_t line = 0; line < sizeof(page); line += 16)
        CLogger::Print("NVM Header Info:   %02x %02x %02x %02x   %02x %02x %02x %02x  %02x %02x "
                       "%02x %02x   %02x %02x %02x %02x\n",
                       header[line], header[line + 1], header[line + 2], header[line + 3],
                       header[line + 4], header[line + 5], header[line + 6], header[line + 7],
                       header[line + 8], header[line + 9], header[line + 10], header[line + 11],
                       header[line + 12], header[line + 13], header[line + 14], header[line + 15]);
    // Compares this object's chip with the one of this class. A derived driver with another chip
    // skips the line, since its memory has another layout and these offsets would mislabel it.
    if (chip_.id == chip.id)
        CLogger::Print("NVM Header ID %04x  CAMERA_PROJECT: %02x  PROJECT_VERSION: %02x  "
                       "CAMERA_BUILD: %02x  CONFIG_NUMBER: %02x   eccReg = 0x%02x\n",
                       chip_.id, header[34], header[35], header[37], header[38], ecc);
    // Comes after the header's verdict and so overrides it, but only towards switching correction
    // off.
    if (EccIsOff(chip_.id, chip_.id)) ecc = ecc_off;
    Send({nvm_ecc(ecc)});
    const bool read = NvmRead(offset, size, Paging::with_handshake);
    // Only a successful read of the full size sets the flag. After a partial or failed read the
    // next call goes to the sensor again.
    nvmLoadedWhole_ = read && size == nvmDataSize_;
    return read;
}

int CImageSensorIMX405::getSensorSerialNumString() { return SerialNumberRead(imx405::serial_at); }

unsigned short CImageSensorIMX405::DefaultHsOutputLevel() const {
    // Byte 2 of the memory can fix the level at 275; otherwise the board decides by channel. The
    // memory must be loaded before this is asked.
    return Nvm()[2] == 12 ? 275 : BoardHsOutputLevel(static_cast<int>(channel_));
}

// --- what it says --------------------------------------------------------------------------------

void CImageSensorIMX405::ModuleInfoGet() {
    // The revision is needed two lines further down, where it decides how many link rates are
    // offered.
    RevisionRead();
    // The compound assignment always makes the call and keeps an earlier success. Decoding below
    // goes on whatever the result is.
    nvmWasRead_ |= NVMDataLoadFromSensor(0, nvmDataSize_);
    // Revision 1 offers a single link rate; other revisions offer as many as the link's table has.
    mipiFreqConfigTot_ = esRevision_ == 1 ? 1 : static_cast<std::uint16_t>(link_.rates.size());
    ShadingFind();

    const imx::Nvm nvm = Nvm();
    sCImageSensorModuleInfo& info = *moduleInfo_;
    info.CameraProject = nvm[34];
    info.CameraBuild = nvm.be16(37);
    info.IntegratorByte = nvm[36];
    // The upper five bits are the id, while IntegratorByte above keeps the whole byte: 0x4A gives
    // 9.
    info.IntegratorId = nvm[36] >> 3;
    // The id is in the top three bits, here and in the two lines below: 0x60 gives 3.
    info.IRCFId = nvm[50] >> 5;
    info.ActuatorId = nvm[53] >> 5;
    info.LensId = nvm[54] >> 5;
    info.DriverId = nvm[55];
    FixedModuleInfoSet(87);
    info.ModuleInfoReserved = 0;
    std::copy_n(nvmData_ + imx405::serial_at, sizeof(info.SerialBytes), info.SerialBytes);
    getSensorSerialNumString();
    // Must follow the reading of the serial number, from which the date is derived.
    BuildDateFromSerialNumber();

    // A non-zero low nibble at 1216 selects the colour record at 1220; otherwise the one at 114 is
    // used.
    const std::size_t colours = (nvm[1216] & 0x0F) != 0 ? 1220 : 114;
    const auto ratio = [&](int i) -> std::uint16_t {
        // Keeps the low twelve bits and scales by eight: 0xFABC becomes 0xABC and then 0x55E0. The
        // largest result, 0x7FF8, still fits in 16 bits.
        return (nvm.le16(colours + 2 * i) & 0xFFF) << 3;
    };
    info.ColorCal[1] = {ratio(0), ratio(1), ratio(2), ratio(3)};

    info.VCMInfUp = nvm.le16(122);
    // Zero counts as not recorded and becomes 1023. The three neighbouring values have no such
    // fallback.
    info.VCMMacroDown = nvm.le16(124) != 0 ? nvm.le16(124) : 1023;
    info.VCMInfUpPeak = nvm.le16(126);
    info.VCMMacroDownPeak = nvm.le16(128);
    CLogger::Print("%s: VCM inf up %u macro down %u\n", __func__, info.VCMInfUp, info.VCMMacroDown);
    CLogger::Print("%s: VCM inf up peak %u macro down peak %u\n", __func__, info.VCMInfUpPeak,
                   info.VCMMacroDownPeak);
    const float up = nvm::single(nvm::f24, nvm, 1014), down = nvm::single(nvm::f24, nvm, 1068);
    // The sensitivity handed out is the mean of two postures: 0.20 up and 0.24 down give 0.22.
    info.VCMSensitivity = (up + down) * 0.5f;
    CLogger::Print("%s: VCM sensitivity posture up %f down %f average %f um/mA\n", __func__, up,
                   down, info.VCMSensitivity);
    info.SFRChartDistanceInf = nvm.le16(158);
    info.SFRChartDistanceMacro = nvm.le16(160);
    CLogger::Print("%s: SFR chart distance INF %f, MACRO %f\n", __func__, info.SFRChartDistanceInf,
                   info.SFRChartDistanceMacro);
    info.ChartWord = nvm.le16(152);
    info.VCMResonantFreqInHz = nvm::single(nvm::f16, nvm, 174);
    info.ChartWordValid = info.VCMResonantFreqValid = 1;
    CLogger::Print("VCMResonantFreqInHz = %f \n", info.VCMResonantFreqInHz);

    constexpr std::size_t gains_at = 2816, crosstalk_at = 3136;
    // The gains end where the crosstalk data begins, which makes 320 bytes; the crosstalk span
    // runs on to the end of the memory.
    FocusPixelsDecode(nvm.span().subspan(gains_at, crosstalk_at - gains_at),
                      nvm.span().subspan(crosstalk_at));
    constexpr std::size_t further_than_343 = 0x300;
    const imx::DefectOrigin origin = {13, 8, 44};
    // Reset once, ahead of both loads, so that the clusters join the single defects instead of
    // replacing them.
    defects_.Reset(500);
    defects_.Load(nvm, imx::linked_defects, origin, further_than_343);
    defects_.Load(nvm, imx405::clusters, origin);

    hsOutputLevel_ = DefaultHsOutputLevel();
    // The host's area has to be fetched before HostAreaRead parses it. That comes last because
    // ApsCalDataRead also takes the peak codes stored in the module's info above.
    hostArea_.Read(*this, 17);
    HostAreaRead();
}

// --- lens shading --------------------------------------------------------------------------------

/// Early modules have the smaller grid where later ones have the larger.
void CImageSensorIMX405::ShadingFind() {
    const imx::Nvm nvm = Nvm();
    const bool isEarly =
        nvm[34] == 0x22 && nvm[35] == 1 && nvm[37] == 0x52 && (nvm[38] == 0x11 || nvm[38] == 0x12);
    // Both low bits of the first byte must be set for the block at 1280 to count as present. Early
    // modules are recognised by their identification alone; whatever is left uses the block at
    // 192.
    const bool isLater = !isEarly && (nvm[imx405::shading_17x13_at] & 3) == 3;
    shadingAt_ = isEarly || isLater ? imx405::shading_17x13_at : imx405::shading_15x11_at;
    // The version takes bits 2 to 6 of the block's first byte, above the two presence bits: 0x0B
    // means present and version 2.
    lscVersion_ = nvm[shadingAt_] >> 2 & 0x1F;
    moduleInfo_->lscVersion = lscVersion_;
    CLogger::Print("LSC grid %s base = 0x%04x\n", isLater ? "17 x 13" : "15 x 11", shadingAt_);
    CLogger::Print("lscVersion = %d\n", lscVersion_);
}

const imx::ShadingGrid& CImageSensorIMX405::Shading() const {
    // The grid's size follows from the version alone, so this is meaningful only after
    // ShadingFind. ShadingRead uses the same limit of 3.
    return lscVersion_ < 3 ? imx::shading_15x11 : imx::shading_17x13;
}

// Copies the grid out first and checks it afterwards. The caller's buffer is therefore filled even
// when the result is false, and only the result tells whether the data may be used.
bool CImageSensorIMX405::ShadingRead(std::span<std::uint8_t> grid) {
    const bool isSmall = lscVersion_ < 3;
    const auto block = Nvm().span().subspan(shadingAt_);
    // The block starts with four bytes before the grid: presence and version, the checksum, and
    // two more that the checksum covers.
    std::ranges::copy(block.subspan(4, grid.size()), grid.begin());
    bool valid = false;
    // Without both presence bits no checksum is computed and the grid counts as invalid.
    if ((block[0] & 3) == 3) {
        // Starts at byte 2, leaving out the flags and the stored sum itself. For the large grid,
        // 886 is those two bytes plus four planes of 17 x 13.
        const unsigned sum = ComputeCRC8(&block[2], isSmall ? 670 : 886, 0xEA);
        valid = sum == block[1];
        PELLUM_MESSAGE(debugLevel_, "lsNvmBase %08x CRC = %08x, expected %08x\n", shadingAt_, sum,
                       block[1]);
        PELLUM_MESSAGE(debugLevel_, "info = %02x version %d\n", block[0], lscVersion_);
    }
    const std::size_t plane = grid.size() / 4;
    // Only version 2 needs its corners filled in. This happens on the caller's copy and after the
    // checksum, which covers the bytes as stored. Each quarter of the grid is one plane, 165 cells
    // for 15 x 11.
    if (lscVersion_ == 2)
        for (std::size_t at = 0; at < grid.size(); at += plane)
            imx405::extrapolate_corners(grid.subspan(at, plane), Shading().columns, Shading().rows);
    PELLUM_MESSAGE(debugLevel_, "valid = %d\n", valid);
    return valid;
}

// --- what the host adds --------------------------------------------------------------------------

void CImageSensorIMX405::HostAreaRead() {
    const unsigned revision = hostArea_.Bytes()[imx405::host_revision];
    const bool known = revision == 3;
    if (hostArea_.Bytes() && !known)
        CLogger::Print("syscfg header revision 0x%x unsupported\n", revision);
    // For another revision each block comes back empty, so the readers below leave the host's
    // values out instead of decoding an unknown layout.
    const auto block = [&](std::size_t pointer, std::size_t length) {
        return known ? hostArea_.Block(*this, pointer, length) : imx::Nvm({});
    };
    HostColoursRead(block(imx405::host_colours, 12));
    // The posture is the last of the 49 bytes requested.
    if (const imx::Nvm posture = block(imx405::host_posture, 49))
        pDistCalData_[0].dual_info_CalibrationPosture = posture[48];
    const imx::Nvm extrinsic = block(imx405::host_extrinsic, nvm::length_of(nvm::pose_pairs_h3)),
                   distortion = block(imx405::host_distortion, 273);
    HostOpticsRead(extrinsic, distortion);
    // Runs even when both blocks are empty, because it also decodes the module's own focus record.
    ApsCalDataRead(extrinsic, distortion);
}

void CImageSensorIMX405::HostColoursRead(imx::Nvm block) {
    // An absent block is normal and stays silent, unlike an unknown revision, which is reported.
    // In both cases the recalibration record isn't touched.
    if (!block) return;
    if (block[0] != 1) {
        PELLUM_ERROR(debugLevel_, "%s: unknown revision %u of the host's colours", NameGet(),
                     block[0]);
        return;
    }
    // The ratios get the same scale of eight as ColorCal, but without a mask: the cast drops
    // whatever exceeds 16 bits. 0x0400 becomes 0x2000.
    moduleInfo_->DualColorReCal = {.Mode = 1,
                                   .D50RG = static_cast<std::uint16_t>(block.le16(2) << 3),
                                   .D50BG = static_cast<std::uint16_t>(block.le16(4) << 3),
                                   .SecondRG = 0,
                                   .SecondBG = 0,
                                   .D50AERatio = nvm::single(nvm::f16, block, 10),
                                   .SecondAERatio = 0};
}

void CImageSensorIMX405::HostOpticsRead(imx::Nvm extrinsic, imx::Nvm distortion) {
    // The poses depend on the extrinsic block alone, so they are read even when the distortion
    // block is missing.
    if (extrinsic) nvm::read_pose_pairs(*this, extrinsic, nvm::pose_pairs_h3, pBaseCalData_[0]);
    if (!distortion) return;
    sDistortionCalData& record = pDistCalData_[0];
    // The coordinate model is kept in the extrinsic block although the distortion record needs it,
    // which is why both blocks are passed in.
    nvm::read_distortion_h2(distortion, extrinsic[nvm::coordinate_model_at], record);
    const bool hasPixelSize = distortion.le16(271) != 0;
    // A stored zero means that the size is missing, and 0.9 stands in. The field takes bytes 271
    // and 272, the last of the 273 requested.
    record.h2.pixelSize = hasPixelSize ? nvm::f16.read(distortion, 271) : 0.9f;
    constexpr std::uint16_t windows[3][2] = {{672, 1152}, {480, 864}, {360, 648}};
    std::ranges::copy(windows[0], record.outputWindowWidth);
    std::ranges::copy(windows[1], record.outputWindowHeight);
    std::ranges::copy(windows[2], record.outputWindowHeightWide);
}

/// The host knows some of it better.
void CImageSensorIMX405::ApsCalDataRead(imx::Nvm extrinsic, imx::Nvm distortion) {
    constexpr std::uint32_t no_controller = 23;
    sApsCalData& aps = Aps();
    // Three layers, and their order matters: the module's record first, then the distortion block,
    // then the extrinsic block. Later ones overwrite fields such as EFL and EFL_Temp_Delta.
    nvm::decode(imx405::focus, Nvm(), aps);
    aps.EFL_Model_Temp_COE = 0.8f; // µm a degree
    aps.infdPeak = moduleInfo_->VCMInfUpPeak;
    aps.mcupPeak = moduleInfo_->VCMMacroDownPeak;
    aps.ApsControllerVersion = aps.ApsControllerVersionIL = aps.ApsControllerVersionParvo =
        no_controller;
    // Replaces only the fields that its table lists; the rest keep the module's values.
    if (distortion) nvm::decode(imx405::focus_of_host, distortion, aps);
    if (!extrinsic) return;
    // Scaled by 1000 to match the unit of the default above: a stored 0.0008 gives 0.8.
    aps.EFL_Model_Temp_COE = nvm::single(nvm::f24, extrinsic, 51) * 1000;
    aps.EFL_Temp_Delta = nvm::single(nvm::f16, extrinsic, 58);
}

// --- handing it out ------------------------------------------------------------------------------

int CImageSensorIMX405::ApsCalDataGet(sApsCalData* data) {
    const int result = CImageSensorSifr::ApsCalDataGet(data);
    // A failure is only logged; the family's result goes back to the caller unchanged.
    if (result != 0) CLogger::Print("ApsCalDataGet() failed %s !!!!\n", NameGet());
    return result;
}

int CImageSensorIMX405::DistCalDataGet(sDistortionCalData* data) {
    // A zero version means that no distortion record was read. The caller then gets 1 and its
    // structure isn't filled.
    return pDistCalData_[0].version != 0 ? CopyOut(pDistCalData_, data) : 1;
}

int CImageSensorIMX405::ExtBaseCalDataSet(sExtBaseCalData* data) {
    if (data == nullptr) return 1;
    // Overwrites the record that HostOpticsRead fills and ExtBaseCalDataGet hands out. It's a
    // copy, so the caller keeps its own structure.
    pBaseCalData_[0] = *data;
    return 0;
}

void CImageSensorIMX405::FocusCalibrationDump() {
    const imx::Nvm nvm = Nvm();
    const std::size_t at = LegacyFocusLimitsAt();
    const char* label = "";
    int infinity = 0, macro = 0;
    // Byte 1 tells how the limits are stored. For 13 they are signed offsets from 1024, so -100
    // means code 924; for 14 they are plain big-endian codes. Other values print zeros with an
    // empty label.
    if (nvm[1] == 13) {
        label = "Mv9";
        infinity = nvm.s16(at) + 1024;
        macro = nvm.s16(at + 2) + 1024;
    } else if (nvm[1] == 14) {
        label = "Mv8";
        infinity = nvm.be16(at);
        macro = nvm.be16(at + 2);
    }
    Outputter()("\n");
    PrintFocusCodes(label, infinity, macro);
    // The peaks come from the decoded record and not from the memory, so ApsCalDataRead must have
    // run.
    PrintFocusPeaks(label, Aps().infdPeak, Aps().mcupPeak);
    Outputter()("\n");
}
