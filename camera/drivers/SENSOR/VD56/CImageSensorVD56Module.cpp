// The module's memory, which can be read once the sensor has booted, and what engineers ask for.

#include "camera/drivers/SENSOR/VD56/CImageSensorVD56.h"

#include "arch/saturate.h"
#include "camera/common/trace.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr std::size_t unique_id = 0x0D4, serial_number = 0x1AF, first_focus_block = 0x237,
                      second_focus_block = 0x3B7, focus_marker = 0x3F7, bar_code = 0x1C4;
constexpr std::size_t shading_end = 0x236; ///< the sum is there
constexpr std::uint8_t latest_early_build = 0x4F;

} // namespace

bool CImageSensorVD56::HasFocusCalibration() const {
    return std::count(nvmData_ + focus_marker, nvmData_ + focus_marker + 4, 0) == 0;
}

bool CImageSensorVD56::NVMDataLoadFromSensor(unsigned int offset, unsigned int size) {
    constexpr unsigned longest = 64;
    bool read = true;
    if (NvmIsInSensor(offset, size)) {
        UpdateTimeStamp("NVMDataLoadFromSensor start");
        const bool boots = BootSequence(own_key) != 0;
        UpdateTimeStamp("NVMDataLoadFromSensor BootSequence done");
        if (!boots) nvmLoadedWhole_ = false;
        if (!boots || nvmLoadedWhole_) return boots;
        read = WaitForState(family_.registers.nvm_ready, 4, 4, 200);
        if (!read) PELLUM_ERROR(debugLevel_, "%s NVM read time out.\n", family_.name);
        for (unsigned at = offset; at < offset + size; at += longest)
            read &= imx::read_bytes(Bus(), i2cAddress_, family_.registers.nvm + at,
                                    {nvmData_ + at, std::min(longest, offset + size - at)});
        nvmLoadedWhole_ = read && size == nvmDataSize_;
        TracePoint(KTRACE_EVENT_IC_SensorNVMLoadDone);
        UpdateTimeStamp("NVMDataLoadFromSensor done.");
    }
    if (!HasFocusCalibration())
        PELLUM_ERROR(debugLevel_, "%s invalid PDP section in NVM.\n", family_.name);
    return read;
}

void CImageSensorVD56::ModuleInfoGet() {
    PELLUM_MESSAGE(debugLevel_, "%s\n", NameGet());
    nvmWasRead_ |= NVMDataLoadFromSensor(0, nvmDataSize_);
    sCImageSensorModuleInfo& info = *moduleInfo_;
    info.LEDIdValid = info.LEDId = info.ModuleInfoReserved = 1;
    if (!nvmWasRead_) return; // it has to boot first
    const imx::Nvm nvm = Nvm();
    SerialNumberRead(serial_number);
    const char* const serial = info.SerialNumberString;
    info.BuildYear = static_cast<std::uint16_t>(serial[3] + 1962);
    info.BuildWeek = static_cast<std::uint16_t>(serial[4] * 10 + serial[5] - 11 * '0');
    info.BuildDay = static_cast<std::uint16_t>(serial[6] - '0');
    info.IntegratorId = nvm[0x19F] >> 2;
    info.LensId = nvm[0x1A6] >> 5;
    info.IRCFId = nvm[0x1A2] >> 5;
    info.LensIdValid = info.LensId != 0;
    info.IRCFIdValid = info.IRCFId != 0;
    info.IntegratorByte = nvm[unique_id];
    std::copy_n(nvmData_ + unique_id + 1, sizeof(info.SerialBytes), info.SerialBytes);
    info.CameraBuild = nvm[0x1A0];
    info.SensorRevision = nvm[0x1A4] >> 2 & 7;
    if (!pdpPreset_) return;
    constexpr std::uint32_t gains = second_focus_block - first_focus_block;
    PDAF::GetPDPPreset_ModD_VD56G0_1x1HV(nvmData_ + first_focus_block, gains,
                                         nvmData_ + second_focus_block,
                                         nvmDataSize_ - second_focus_block, 0, pdpPreset_.get());
}

// --- lens shading --------------------------------------------------------------------------------

std::uint8_t CImageSensorVD56::ShadingRevision() const {
    return Nvm()[(Nvm()[0x19C] & 0x0E) < 10 ? 0x1C3 : 0x1C0];
}

/// Later modules of the early layout have other data in its place.
bool CImageSensorVD56::HasShading() const {
    return ShadingRevision() >= 2 || moduleInfo_->CameraBuild <= latest_early_build;
}

const imx::ShadingGrid& CImageSensorVD56::Shading() const {
    return ShadingRevision() >= 2 ? vd56::shading : vd56::early_shading;
}

void CImageSensorVD56::PerModuleLSCInfoGet(unsigned char* numXGrid, unsigned char* numYGrid,
                                           unsigned short* numBytes) {
    if (HasShading()) CImageSensorFamily::PerModuleLSCInfoGet(numXGrid, numYGrid, numBytes);
}

void CImageSensorVD56::PerModuleLSCGet(unsigned char* valid, unsigned char* lsc, float* xs,
                                       float* ys) {
    CLogger::Print("CImageSensor%s::%s lscRev %x\n", family_.name, __func__, ShadingRevision());
    if (HasShading())
        CImageSensorFamily::PerModuleLSCGet(valid, lsc, xs, ys);
    else
        *valid = 0;
}

/// One plane, for all colours. Its corners were measured nearer to the centre than they are, and
/// continue what is beside them.
bool CImageSensorVD56::ShadingRead(std::span<std::uint8_t> grid) {
    constexpr int columns = 9, last = columns - 1;
    constexpr double step = 0.1238;
    const auto plane = grid.first(grid.size() / 4);
    const std::uint8_t* const raw = nvmData_ + shading_end - plane.size();
    std::copy_n(raw, plane.size(), plane.begin());

    const int bottom = static_cast<int>(plane.size()) / columns - 1;
    const auto at = [raw](int row, int column) -> double { return raw[row * columns + column]; };
    for (const int row : {0, bottom})
        for (const int column : {0, last}) {
            const int inRow = row == 0 ? 1 : bottom - 1, inColumn = column == 0 ? 1 : last - 1;
            double corner;
            if (ShadingRevision() >= 2) {
                const double inner = at(inRow, inColumn);
                corner = (at(row, column) - inner) * step / 0.104 + inner;
            } else {
                const double inner = at(inRow, inColumn), outer = at(inRow, column);
                const float beside = static_cast<float>(inner - (outer - inner) * -0.0248 / step);
                corner = (at(row, column) - beside) * 0.099 / 0.0792 + beside;
            }
            plane[row * columns + column] = arch::saturate<std::uint8_t>(corner + 0.5);
        }
    for (std::size_t copy = 1; copy < 4; ++copy)
        std::ranges::copy(plane, grid.begin() + static_cast<std::ptrdiff_t>(copy * plane.size()));
    return std::accumulate(raw, raw + plane.size() + 1, 0) % 256 == 0;
}

// --- debugging -----------------------------------------------------------------------------------

void CImageSensorVD56::StatusRegistersDump() {
    constexpr unsigned line = 8;
    constexpr std::uint16_t registers[] = {0x0000, 0x0020, 0x00A0, 0x00A8, 0x00B0, 0x00B8, 0x00F0,
                                           0x0008, 0x0010, 0x0018, 0x0028, 0x0030, 0x0038, 0x0040,
                                           0x0048, 0x0050, 0x0058, 0x0060, 0x0068, 0x0070, 0x0078,
                                           0x0080, 0x0088, 0x0090, 0x0098, 0x00C0, 0x00C8};
    unsigned lines = 0;
    const auto print = [&](unsigned from) {
        std::uint8_t bytes[line];
        Read(from, bytes);
        lines = RegistersPrint(from, bytes, lines);
    };
    for (const std::uint16_t from : registers)
        print(from);
    for (unsigned from = 0; from < 0x0100; from += line)
        print(from);
    for (unsigned from = 0x0790; from < 0x07F0; from += line)
        print(from);
}

std::uint64_t CImageSensorVD56::ModuleDump() {
    const PellumPrinter print = Outputter();
    const imx::Nvm nvm = Nvm();
    const sCImageSensorModuleInfo& info = *moduleInfo_;
    print("nvm version: %x\n", nvm[0x19C]);
    print("moduleSerialNumString: %17s\n", info.SerialNumberString);
    print("moduleYear: %d\n", info.BuildYear);
    print("moduleWorkWeek: %02d\n", info.BuildWeek);
    print("moduleDayofWeek: %d\n", info.BuildDay);
    print("moduleIRFilterID: 0x%04x\n", info.IRCFId);
    print("moduleIntegrator: 0x%04x\n", info.IntegratorId);
    print("moduleLensID: 0x%04x\n", info.LensId);
    print("moduleBuild: 0x%04x\n", info.CameraBuild);
    print("sensor ver: 0x%04x\n", info.SensorRevision);
    print("sensor SN: %08x%08x\n", static_cast<unsigned>(nvm.big(unique_id, 4)),
          static_cast<unsigned>(nvm.big(unique_id + 4, 4)));
    if (info.CameraBuild == 0x50) return 0;
    if (info.CameraBuild == 0x40) {
        print("optical center: %d, %d\n", nvm.be16(0x1CE) >> 4, nvm.be16(0x1CF) & 0xFFF);
        print("EFL: %d\n", nvm[0x1D1] << 2 | nvm[0x1D2] >> 7 << 1 | nvm[0x1D3] >> 7);
        print("sensor cal temp: %d\n", nvm[0x1D2] & 0x7F);
        print("lens cal temp: %d\n", nvm[0x1D3] & 0x7F);
    }
    const auto code = static_cast<std::uint32_t>(nvm.big(bar_code, 4));
    print("bar code: %08x\n", code);
    return code;
}

void CImageSensorVD56::KeysDump() {
    constexpr std::size_t line = 8;
    Key key = {};
    std::uint8_t status[8] = {};
    PublicKeyGet(key.data(), keySize, status, sizeof(status));
    const PellumPrinter print = Outputter();
    print("%s: EC Public Keys:\n", family_.name);
    for (std::size_t at = 0; at < keySize; at += line)
        print("    0x%04x: %02x %02x %02x %02x %02x %02x %02x %02x\n", static_cast<unsigned>(at),
              key[at], key[at + 1], key[at + 2], key[at + 3], key[at + 4], key[at + 5], key[at + 6],
              key[at + 7]);
    print("%s KCV Status: %02x %02x %02x %02x\n", family_.name, status[3], status[5], status[6],
          status[7]);
}

std::uint64_t CImageSensorVD56::SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b,
                                          std::uint64_t c) {
    // PLACEHOLDERS: the vendor's debug tool sends others.
    constexpr std::uint64_t dump = 0xD0D56, print_keys = 0x4B455953, own_key_back = 0x4C4F4F50;
    constexpr std::uint64_t test_nonce = 0x0123456789ABCDEF;
    constexpr unsigned strobe = 0x0125;
    const bool isG0 = &family_ == &vd56::g0;
    if (code == dump && isG0) StatusRegistersDump();
    if (code == 0) {
        if (a <= 1) syncRole_ = a == 0 ? 2 : 0;
        if (a >= 2 && a <= 4) control124_ = static_cast<std::uint8_t>((a - 2) << 4);
        if (a == 16) drive_ = b & 3;
        if (a == 32 || a == 33) ChargePumpFreqConfigSet(a - 32);
        if (a == 0xF0 || a == 0xF1) {
            const bool on = a == 0xF1;
            Send({{strobe, on ? 0u : 0x0FFF8FFF, 4}});
            PELLUM_MESSAGE(debugLevel_, "%s: strobe %s. %d @ %llu uS.\n", family_.name,
                           on ? "enabled" : "disabled", static_cast<int>(c), Microseconds());
        }
    }
    if (code == 1) {
        if (a == 0) return ModuleDump();
        if (a == 1)
            return static_cast<std::uint64_t>(static_cast<float>(exposureLines_) *
                                              microsecondPerHLine_);
        if (a == 2 && isG0)
            PELLUM_ERROR(debugLevel_, "%s %d backdoor fn deprecated!\n", NameGet(), 2);
        else if (a == 2)
            StatusRegistersDump();
    }
    if (code == 2) {
        if (a == print_keys) KeysDump();
        if (a == own_key_back && sensorKey_)
            PublicKeySet(sensorKey_->data(), keySize, test_nonce, nullptr, 0);
        if (a == 0xFF) traceFlags_ = static_cast<std::uint16_t>(b);
    }
    return 0;
}
