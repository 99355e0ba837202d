#pragma once
// What the infrared camera's detectors have in common: their pins, and the host's properties.

#include "camera/bases/command.h"
#include "pellum/check.h"
#include "pellum/filters/CMultiFilter.h"

enum eCDcnProcOutput : std::uint32_t {
    CDCNPROC_OUTPUT_0,
    CDCNPROC_OUTPUT_1,
};
enum eCFDDcnProcOutput : std::uint32_t {
    CFDDCNPROC_OUTPUT_FRAME,
    CFDDCNPROC_OUTPUT_FRAME_D,
};

namespace dcn_command {
using camera::ChannelHead, camera::Command;
inline constexpr Command<ChannelHead, std::uint32_t, std::uint32_t> PropertyWrite{1};
inline constexpr Command<ChannelHead, std::uint32_t, camera::Answer<std::uint32_t>> PropertyRead{2};
} // namespace dcn_command

class CDcnProc : public CMultiFilter {
  public:
    static constexpr std::size_t CDCNPROC_CHANNEL_TOT = 6;

    CDcnProc(const char* name, CObject* parent, int priority, std::size_t /*msgCount*/,
             std::size_t channels)
        : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 4, 2, 1) {
        PELLUM_CHECK(ASSERT, channels <= CDCNPROC_CHANNEL_TOT);
    }

    int PropertyWrite(std::size_t channel, std::uint32_t id, std::uint32_t value) {
        return dcn_command::PropertyWrite.send(*this, {channel, true}, id, value);
    }
};

/// The base of the detector that finds the faces, for which attention is then told.
using CFDDcnProc = CDcnProc;
