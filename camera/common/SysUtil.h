#pragma once
// What the whole camera wants to know of time, the chip and its pixel formats. Nothing here has a
// state.

#include "camera/records/pixel_formats.h"

#include <cstddef>
#include <cstdint>

// --- time ----------------------------------------------------------------------------------------

/// The time code, with which the hardware stamps frames, counts at 6 MHz.
inline constexpr std::uint32_t ISP_TIME_CODES_PER_MS = 6000;

std::uint64_t IspTimeCodeGet();
inline std::uint64_t IspTimeStampGet(std::uint64_t) { return IspTimeCodeGet(); }
/// By the processor's own counter, which goes on while the ISP is off.
std::uint64_t IspCounterMicrosecondsGet();
/// Sleeps for so many milliseconds by the time code, less 0.1 at most; the kernel alone may wake a
/// task almost a tick early.
void ISP_delay(std::int64_t, std::int32_t ticks);

// --- clocks: the system configurator's operations; 0 while there is none -------------------------

int IspSensorInputClockInit(std::uint32_t output, std::uint32_t clockCode, bool flag);
void IspSensorInputClockOff(std::uint32_t output);
std::uint32_t SensorInputClockGet(std::uint64_t channel);
std::uint32_t IspTimestampFrequency(); ///< of the time code, in Hz
void IspClockOff();
std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks);
float ClockToSecondConvert(std::uint32_t ticks);
/// Since an earlier time code.
inline std::uint32_t MicrosecondsSince(std::uint64_t timeCode) {
    return ClockToMicroSecondConvert(static_cast<std::uint32_t>(IspTimeCodeGet() - timeCode));
}

// --- the chip ------------------------------------------------------------------------------------

std::uint32_t ChipIDGet();  ///< 9 to 12
std::uint32_t ChipRevGet(); ///< 0 or 1: which tables apply

// --- pixels --------------------------------------------------------------------------------------

/// As the hardware numbers it.
std::uint32_t BayerFirstPixelConvert(eFEFirstPixelType type);
// Bits of a sample.
std::uint32_t RawPixelCountGet(eFEPixelFormat format);
std::uint32_t DMAPixelCountGet(eDMAPixelFormat format);
/// As it lies in memory.
std::uint32_t RawStoredBitsGet(eFEPixelFormat format, eFEPixelPackType packType);
/// In bytes; rows start at multiples of 64.
std::uint64_t RawImageBufferSizeGet(std::uint64_t width, std::uint64_t height,
                                    eFEPixelFormat format, eFEPixelPackType packType);
/// The largest buffer of statistics, in bytes.
constexpr std::uint32_t MaxStatSizeGet() { return 0xB26708; }
/// Where tables that depend on how a sensor is read out have their row: 0 to 12.
std::uint32_t GetSensorConfigMode(std::uint16_t a, std::uint16_t b, std::uint8_t binning, bool hdr,
                                  bool nonQuadra, bool);

// --- texts ---------------------------------------------------------------------------------------

/// Decimal, or hexadecimal after "0x". Signs may lead, blanks may not; 0 for anything else.
std::int32_t NewAtoi(const char* text);
/// The 17 characters of a serial number from the 11 bytes in which a part keeps it. False when its
/// check character is wrong; the text is written all the same.
bool Base34SNString(const std::uint8_t* pCode, char* pSN, std::int32_t size);
