#pragma once
// A filter that keeps the command it is sent, and answers with a pattern.

#include "pellum/filters/CIOObject.h"

#include <cstring>

struct Sent {
    sCIOObjectCmd command = {};
    int timeout = 0;
    int result = 0; ///< what Cmd() answers

    /// A part of the payload, which the opcode starts.
    template <typename T>
    T at(std::size_t place) const {
        T value;
        std::memcpy(&value, reinterpret_cast<const char*>(&command.message.command) + place,
                    sizeof(value));
        return value;
    }
    static std::uint8_t answer(std::size_t place) {
        return static_cast<std::uint8_t>(0xA0 + 7 * place);
    }
};

template <typename Base>
struct Probe : Base, Sent {
    using Base::Base;

    int Cmd(sCIOObjectCmd* cmd, int patience) override {
        command = *cmd;
        timeout = patience;
        for (std::size_t place = 4; result == 0 && place < PELLUMMSG_PAYLOAD_MAX; ++place)
            cmd->message.command.arguments[place - 4] = std::byte{answer(place)};
        return result;
    }
    bool ChannelInMF(std::size_t) const { return true; }
    void Run() {}
};
