#include "camera/drivers/SENSOR/VD56/CImageSensorVD56G2.h"

#include "camera/common/trace.h"

using imx::HostSequence;

namespace {

constexpr imx::PowerSequence::Step g2_up[] = {{8}, {3}, {2}, {0}, {9, 1, 1}};
constexpr imx::PowerSequence::Step g2_down[] = {{9}, {2}, {0}, {3}, {8}};

} // namespace

void CImageSensorVD56G2::PowerOn() { imx::PowerSequence{g2_up, true, 0}.Run(&powerRailMap_); }

void CImageSensorVD56G2::PowerOff() { imx::PowerSequence{g2_down, false, 0}.Run(&powerRailMap_); }

int CImageSensorVD56G2::Reset() {
    PELLUM_MESSAGE(debugLevel_, "%s: Reset\n", NameGet());
    isStreaming_ = isStarted_ = false;
    return 0;
}

/// Either way it stops.
int CImageSensorVD56G2::Standby(bool enable) {
    PELLUM_MESSAGE(debugLevel_, "VD56G2 stream mode %02x @ %llu\n", vd56::stop, Microseconds());
    const int result = Send({family_.registers.stream(vd56::stop)});
    PELLUM_MESSAGE(debugLevel_, "%s: Standby =%d\n", NameGet(), enable);
    isStreaming_ = false;
    return result;
}

int CImageSensorVD56G2::StreamingStop() {
    const int result = CImageSensorVD56::StreamingStop();
    currentConfig_ = noConfig;
    return result;
}

int CImageSensorVD56G2::TestPatternSet(unsigned int index, bool enable) {
    constexpr std::uint8_t codes[] = {0x02, 0x04, 0x06, 0x32, 0x34, 0x36, 0x38};
    constexpr imx::Field pattern{0x0347};
    const imx::Field stream = family_.registers.stream;
    PELLUM_CHECK_TEXT(PRE, "index < VD56G2_TEST_PATTERN_TOT", index < std::size(codes));
    if (!PatternMatters(enable)) return 0;
    if (!enable) return Send({pattern(0)});
    if (!isStreaming_) return Send({pattern(codes[index] | 1)});
    return Send({stream(vd56::stop), pattern(codes[index] | 1), stream(vd56::start)});
}

// --- booting -------------------------------------------------------------------------------------

CImageSensorVD56G2MI::CImageSensorVD56G2MI(const char* name, CObject* parent, CSMBusController* bus,
                                           const sSensorModuleDeviceData* module,
                                           std::uint16_t revision)
    : CImageSensorVD56G2(vd56::mi, name, parent, bus, module, revision) {
    Outputter()("Lurvic %04x\n", revision);
    UpdateTimeStamp(vd56::mi.stamp);
}

/// The clock's list brings the sensor to where it says whether it is provisioned.
int CImageSensorVD56G2MI::BootSequence(unsigned int mode) {
    PELLUM_MESSAGE(debugLevel_, "%s %p\n", __func__, hostSequence_.memory());
    TracePoint(KTRACE_EVENT_IC_Ormicboot);
    if (Bus()->IsDummy()) return 1;
    const CScopedLock lock(mutexBoot_);
    UpdateTimeStamp("BootSequence Start");
    const std::uint8_t state = StateRead();
    if (state == vd56::standing_by || state == vd56::streaming) {
        booted_ = true;
        return 1;
    }
    ClockListSend(vd56::g2_clock);
    Send({imx::pause(20)});
    chipStatus_ = Preboot();
    UpdateTimeStamp("BootSequence clk");
    if (!hostSequence_ && IsProvisioned()) {
        booted_ = false;
        if ((mode & own_key) == 0) StatusRegistersDump();
        return 0;
    }
    if (hostSequence_ && !IsProvisioned())
        PELLUM_WARNING(debugLevel_, "attempt to secure boot a non-provisioned sensor!!!\n");

    const struct {
        HostSequence::Section section;
        unsigned ticks;
        const char* stamp;
    } steps[] = {{HostSequence::certificate, 40, "BootSequence cert"},
                 {HostSequence::patch, 20, "BootSequence patch"},
                 {HostSequence::last, 40, "BootSequence last"}};
    for (const auto& step : steps) {
        SectionSend(step.section, silicon_->later);
        Send({imx::pause(step.ticks)});
        UpdateTimeStamp(step.stamp);
    }
    if ((mode & partial) == 0) {
        Send({family_.registers.command(0x80), imx::pause(20)});
        UpdateTimeStamp("BootSequence done");
        TracePoint(KTRACE_EVENT_IC_OrmicBootDone);
        CLogger::Print("VD56G2 successfully boot up. %x\n", mode);
    }
    booted_ = true;
    return 1;
}
