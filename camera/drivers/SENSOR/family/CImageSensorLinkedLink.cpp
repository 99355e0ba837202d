// The sensor's end of the link: rate, output level and training.

#include "camera/drivers/SENSOR/family/CImageSensorLinked.h"

#include <algorithm>

using namespace imx::linked;

namespace {

// The 64-bit type matters: a code is a 32-bit unsigned value, and from 21475 on, its rate in bit/s
// no longer fits into 32 bits.
constexpr long long bits_in_rate_step = 200'000;

} // namespace

// An override wins over whatever index is asked for, even one past the end of the table; the bound
// is only checked without one.
unsigned int CImageSensorLinked::LinkRateCode(unsigned long index) const {
    if (linkRateOverride_ != 0) return linkRateOverride_;
    const auto rates = LinkRates();
    return index < rates.size() ? rates[index] : 0;
}

std::uint64_t CImageSensorLinked::LpdpFreqGet(unsigned long index) {
    return LinkRateCode(index) * bits_in_rate_step;
}

/// The clock: each of its cycles carries two bits.
unsigned int CImageSensorLinked::MipiFreqGet(unsigned long index) {
    // Halved before the cast, so the product is still 64 bits wide when it is cut down.
    return static_cast<unsigned int>(LinkRateCode(index) * bits_in_rate_step / 2);
}

void CImageSensorLinked::PrintOverride(unsigned long code) {
    CLogger::Print("%s: DEBUG Override: frequency (Hz): %lld\n", "MipiFreqConfigSet",
                   static_cast<long long>(code * bits_in_rate_step));
}

// Judges the new code against the rate in force, which may itself be an override. A refusal
// changes neither the stored code nor the queue.
bool CImageSensorLinked::LinkRateOverride(unsigned long code) {
    const bool again = linkRateOverride_ != 0;
    const unsigned long now = LinkRateCode(mipiFreqConfig_);
    // The codes are unsigned, so the smaller is taken from the larger. With 10000 in force the
    // margin is 500: 10500 is accepted, 10501 refused. An index without a rate gives 0 and so a
    // margin of 0.
    if (std::max(code, now) - std::min(code, now) > now / 20) {
        CLogger::Print("%sALPDP change > 5%%, aborting change.\n", again ? "New " : "");
        return false;
    }
    linkRateOverride_ = static_cast<std::uint16_t>(code);
    CLogger::Print("ALPDP %s to %lld, reg= 0x%x\n", again ? "updated" : "update",
                   linkRateOverride_ * bits_in_rate_step, linkRateOverride_);
    Queue({link_rate(code), link_update(1)});
    return true;
}

// Only notes the level; nothing is sent from here. A refused value leaves the earlier level in
// place.
int CImageSensorLinked::SensorHsOutputLevelSet(unsigned short millivolts) {
    // This has to come before the range check, which would refuse 65535, as it is no multiple of
    // 25.
    if (millivolts == 0xFFFF) {
        hsOutputLevel_ = DefaultHsOutputLevel();
        CLogger::Print("LPDP output level == 0xFFFF: using default: %d mV.\n", hsOutputLevel_);
        return 0;
    }
    if (millivolts < 200 || millivolts > link_.highestLevel || millivolts % 25 != 0) {
        CLogger::Print("%s%sERROR: LPDP Illegal Set Output Level: %d mV\n",
                       namesItself_ ? NameGet() : "", namesItself_ ? " " : "", millivolts);
        return 1;
    }
    hsOutputLevel_ = millivolts;
    return 0;
}

// Silent on a refusal, since LPDPAuxRead has already logged that with its status bytes; the result
// is -1 all the same.
int CImageSensorLinked::AuxReport(const imx::AuxResult& result, const char* direction) {
    if (result.outcome == imx::AuxResult::not_ready)
        PELLUM_ERROR(debugLevel_, "LPDP:AUX channel is not ready for aux %s! \n", direction);
    if (result.outcome == imx::AuxResult::stuck)
        PELLUM_ERROR(debugLevel_, "LPDP:AUX ready status stuck! \n");
    return result.outcome == imx::AuxResult::done ? 0 : -1;
}

int CImageSensorLinked::LPDPAuxRead(unsigned int address, unsigned char length,
                                    unsigned char* data) {
    const imx::AuxResult result = AuxRead(link_.aux, address, {data, length});
    if (result.outcome == imx::AuxResult::refused)
        CLogger::Print(
            "::LPDPAuxRead2: 0x%05x failed,  status (0x6184-0x6186) --- 0x%02x, 0x%02x, 0x%02x.\n",
            address, result.status[0], result.status[1], result.status[2]);
    return AuxReport(result, "read");
}

// The status is tested before each poll and once more at the end, so the last poll still counts. A
// failed read uses up a poll but doesn't end the wait. The caller must fill `lanes` beforehand,
// because the first test looks at it before anything is read.
bool CImageSensorLinked::LanesLock(std::span<std::uint8_t, 6> lanes) {
    constexpr unsigned lane_status = 0x00202;
    const auto locked = [&] { return (lanes[0] & link_.lockedMask) == link_.lockedBits; };
    for (unsigned polls = 0; polls < link_.lockPolls && !locked(); ++polls) {
        if (LPDPAuxRead(lane_status, static_cast<unsigned char>(lanes.size()), lanes.data()) != 0)
            CLogger::Print("Failed in reading rx dpcd at addr (0x%05x)\n ", lane_status);
        else
            PELLUM_MESSAGE(
                debugLevel_,
                "Reading rx dpcd at addr (0x%05x) 0x%02x 0x%02x 0x%02x 0x%02x 0x%02x 0x%02x\n ",
                lane_status, lanes[0], lanes[1], lanes[2], lanes[3], lanes[4], lanes[5]);
    }
    return locked();
}

// Failure shows only in the log, as nothing is returned. The pause closes the same script that
// enables the link, so the receiver has had its settling time when LanesLock first asks.
void CImageSensorLinked::LinkTrain(std::uint8_t setting) {
    Send({{0x051D, 0},
          {0x052C, setting},
          {0x0524, 1},
          link_enable(1),
          lanes_enable(1),
          imx::pause(link_.settling)});

    std::uint8_t lanes[6] = {};
    if (!LanesLock(lanes)) {
        PELLUM_ERROR(debugLevel_, "LPDP full link training had failed: 0x%02x\n", lanes[0]);
        return;
    }

    std::uint8_t verdict[4];
    Read(0x05C4, verdict);
    // The sensor's verdict is read only after the receiver has locked. Its second byte is neither
    // tested nor logged.
    const bool passed = verdict[0] == 0x4D && verdict[2] == link_.passedCode && verdict[3] == 0;
    CLogger::Print("LPDP full link training %s: 0x%02x%02x  0x%02X\n", passed ? "passed!" : "error",
                   verdict[2], verdict[3], verdict[0]);
}
