#pragma once
// The base of filters that find what is in a channel's pictures: pins, and the host's properties.

#include "camera/bases/command.h"
#include "pellum/check.h"
#include "pellum/filters/CMultiFilter.h"

namespace aicam_command {
inline constexpr camera::Command<camera::ChannelHead, std::uint32_t, std::uint32_t> PropertyWrite{
    0};
}

class CAICamProc : public CMultiFilter {
  public:
    static constexpr std::size_t CAICAMPROC_CHANNEL_TOT = 6;

    int PropertyWrite(std::size_t channel, std::uint32_t id, std::uint32_t value) {
        return aicam_command::PropertyWrite.send(*this, {channel, true}, id, value);
    }

  protected:
    CAICamProc(const char* name, CObject* parent, int priority, std::size_t channels)
        : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 2, 1, 2) {
        PELLUM_CHECK(ASSERT, channels <= CAICAMPROC_CHANNEL_TOT);
    }
};
