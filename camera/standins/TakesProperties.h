#pragma once
// The two commands by which a stand-in is told and asked properties, until its filter has its own.

#include "camera/bases/command.h"

namespace camera {

template <typename Filter>
class TakesProperties {
  public:
    int PropertyWrite(std::size_t channel, std::uint32_t id, std::uint32_t value) {
        constexpr Command<ChannelHead, std::uint32_t, std::uint32_t> write{0x70};
        return write.send(static_cast<Filter&>(*this), {channel, true}, id, value);
    }
    int PropertyRead(std::size_t channel, std::uint32_t id, std::uint32_t* value) {
        constexpr Command<ChannelHead, std::uint32_t, Answer<std::uint32_t>> read{0x71};
        return read.send(static_cast<Filter&>(*this), {channel, true}, id, value);
    }
};

} // namespace camera
