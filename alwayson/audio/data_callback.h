#pragma once
// How another service of the hub gets the microphones' audio: it sets the audio service's property
// kDataCallback to a registration, with itself as the sender.

#include "alwayson/OSPRY/core/request.h"

namespace audio {

struct DataCallbackRegistration {
    /// The longest packet, with its AudioPacketHeader.
    static constexpr std::size_t largest_packet = 1188;

    /// On the audio run loop. The packet's buffer is soon used again. Time and position, in frames,
    /// are those of its end.
    void (*function)(void* userData, OSPRYBytes packet, std::uint64_t timeStamp,
                     std::uint64_t position) = nullptr;
    void* userData = nullptr;
};

} // namespace audio
