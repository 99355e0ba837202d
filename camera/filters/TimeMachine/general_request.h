#pragma once
// What the controller tells the time machine of a picture that the host wants processed.

#include "camera/wire/general_process_commands.h"

class CBuffer;

/// The buffers of the message.
enum eGeneralProcessBuffer : std::size_t {
    GENERAL_PROCESS_INPUT,
    GENERAL_PROCESS_PARAMETERS,
    GENERAL_PROCESS_HOST_METADATA, ///< may be absent
    GENERAL_PROCESS_IO_DESCR,
};

/// In a buffer of a CRequestPool, which holds the references to the outputs.
struct sGeneralProcessIODescr {
    struct Image {
        sCIspGeneralProcessPicture picture = {};
        CBuffer* buffer = nullptr;
    };

    void ForEachBuffer(auto visit) const {
        for (const Image& it : outputs)
            visit(it.buffer);
    }

    std::uint16_t sessionId = 0;
    std::uint32_t stripProcessingFrameCnt = 0; ///< before this request
    Image input = {};                          ///< without its buffer
    std::uint32_t outputTot = 0;
    Image outputs[MAX_GENERAL_PROCESS_OUTPUTS] = {};
};
static_assert(sizeof(sGeneralProcessIODescr) == 256);
