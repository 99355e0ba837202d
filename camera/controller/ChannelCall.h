#pragma once
// The context of a channel command's handler (handlers.h). A handler answers 0, or -1 when it
// refuses and has changed nothing, or what a filter has answered.

#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/handlers.h"
#include "pellum/objects/CLogger.h"

#include <cstdio>

namespace camera {

template <typename Controller>
struct ChannelCall {
    Controller& controller;
    sDSCChannelInfo& channel;
    uCIspCmd& command;
    std::uint32_t insize, outsize;
    /// 1 or 2 when a command that answers 0 hasn't been applied. It ends a set file.
    std::uint32_t& status;

    /// A line behind the controller's name and the channel, while the host has enabled printing.
    [[gnu::format(printf, 2, 3)]] void Echo(const char* format, ...) const {
        if (!controller.printEnable) return;
        char text[200];
        va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(text, sizeof(text), format, arguments);
        va_end(arguments);
        controller.Print("[%s] CH = 0x%x %s", controller.NameGet(), command.chHdr.dest.word(),
                         text);
    }
    /// Logs why, and answers -1.
    int Refuse(const char* reason) const { return controller.Refuse(channel, reason); }

    /// False, and "not applied", while the channel has none.
    bool NeedsConfiguration() const {
        if (channel.configNum == CIMAGESENSOR_CONFIG_INVALID) status = 2;
        return status == 0;
    }

    /// Whether the host has sent so many elements of an array of the command's.
    template <typename T, std::size_t most>
    bool Sent(const T (&array)[most], std::uint64_t count) const {
        return count <= most && EndOf(array + count) <= insize;
    }
    /// Whether it has room for so many in the answer.
    template <typename T, std::size_t most>
    bool Fits(const T (&array)[most], std::uint64_t count) const {
        return count <= most && EndOf(array + count) <= outsize;
    }

  private:
    std::size_t EndOf(const void* end) const {
        return static_cast<std::size_t>(static_cast<const std::byte*>(end) -
                                        reinterpret_cast<const std::byte*>(&command));
    }
};

/// How an echo ends.
constexpr const char* verdict(int rc) { return rc != 0 ? "--- FAILED!!!" : ""; }

} // namespace camera
