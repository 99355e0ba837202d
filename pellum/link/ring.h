#pragma once
// The rings of slots that carry messages between the firmware and its host. One bit of a slot says
// whose it is. A side that receives first answers each message in the slot where it came; a one-way
// ring only gets its slots back.
//
// Functions answer 0, or -1 when nothing was done.

#include "pellum/link/wire.h"

/// The kind of ring as one side sees it. Bit 0 is what the owner bit shows in this side's slots.
enum class RingType : std::uint32_t {
    receives_first = 0, ///< also the side that empties a one-way ring
    sends_first = 1,
    one_way = 3, ///< the side that fills it
};

struct sIOPChannel {
    using DoorBell = void (*)(void* argument);

    DoorBell doorbell; ///< after every message sent
    void* argument;
    RingType type;
    std::int32_t count;
    pellumIOPMessageEntry* slots;
    std::int32_t receive; ///< the next slot to receive from; -1: nothing can come
    std::int32_t send;    ///< the next slot to fill; -1: none is free
    std::uint32_t received;
    std::uint32_t sent;
};

/// What the platform does for all rings. Only the first two must be there. Clean and invalidate are
/// for slots that this side caches.
void IOProcessorInit(void* (*allocate)(std::size_t count, std::size_t size),
                     void (*release)(void* memory), void (*lock)(void* context),
                     void (*unlock)(void* context), void* context,
                     void (*clean)(const void* address, std::size_t length),
                     void (*invalidate)(const void* address, std::size_t length));

/// Null without memory.
sIOPChannel* IOProcessorChannelCreate(RingType type, pellumIOPMessageEntry* slots,
                                      std::int32_t count, sIOPChannel::DoorBell doorbell,
                                      void* argument);
void IOProcessorChannelDelete(sIOPChannel* ring);
/// 1 when a message waits for this side.
int IOProcessorChannelMessageAvailable(const sIOPChannel* ring);

int IOProcessorChannelSend(sIOPChannel* ring, std::uint32_t address, std::uint32_t size,
                           std::uint32_t argument);
int IOProcessorChannelReceive(sIOPChannel* ring, std::uint64_t* address, std::uint32_t* size,
                              std::uint32_t* argument);

int IOProcessorChannelUnidirectionalSend(sIOPChannel* ring, std::uint32_t address,
                                         std::uint32_t size, std::uint32_t argument);
/// Sends a text in the piece of `pool` that belongs to the slot: nobody reads that any more.
int IOProcessorChannelUnidirectionalSendText(sIOPChannel* ring, std::byte* pool, std::size_t piece,
                                             const char* text, std::uint32_t size,
                                             std::uint32_t argument);
int IOProcessorChannelUnidirectionalReceive(sIOPChannel* ring, std::uint64_t* address,
                                            std::uint32_t* size, std::uint32_t* argument);

struct RingStats {
    std::uint32_t sent;
    std::uint32_t received;
    std::int32_t receive;
    std::int32_t send;
};
RingStats IOProcessorChannelStats(const sIOPChannel* ring);
