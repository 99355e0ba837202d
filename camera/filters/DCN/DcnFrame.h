#pragma once
// A frame on its way through the infrared camera's detectors: the picture, the frame's own
// metadata, the host's block, and a small picture, which the networks see. It holds its buffers.

#include "camera/bases/HeldBuffer.h"
#include "camera/records/host/metadata.h"
#include "pellum/filters/message.h"

#include <span>

class CPipe;
struct sMetaData;

struct DcnFrame {
    enum Buffer : std::size_t { RAW, SMETA, HMETA, TARSA, BUFFERS };

    // What the small picture has to be.
    static constexpr std::uint32_t width = 216, height = 256, stride = 448;

    DcnFrame() = default;
    /// Takes over the references; what is missing stays empty.
    DcnFrame(std::span<CBuffer* const> from, const void* payload, std::size_t size);

    bool IsWhole() const;
    sMetaData* meta() const;
    HostBlock host() const { return HostBlock(refs[HMETA].get()); }
    /// -1 without a host's block.
    std::uint32_t number() const;
    /// The host has sent it back, with what was found in it.
    bool IsReplayed() const;
    /// Null unless it has that size, and no other.
    const std::byte* small_picture() const;

    /// Hands it on as it has come. False: the pipe is full. Without one, it goes nowhere.
    bool Post(CPipe* to, std::size_t& sequence, int timeout) const;

    HeldBuffer refs[BUFFERS];
    std::byte payload[PELLUMMSG_REF_EXTRA_SIZE] = {};
    std::size_t payloadSize = 0;
};

/// Renews a section's check value, if the host has asked for those.
void UpdateCrcNode(const HostBlock& host, std::size_t sectionIdx);
