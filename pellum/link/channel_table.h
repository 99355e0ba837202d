#pragma once
// The board's named channels: their table in memory that host and firmware share, and who serves
// them.

#include "pellum/link/CChannelManager.h"

/// Bytes of memory in which the table surely fits; `total` gets the number of channels.
std::size_t ChannelTableSizeGet(std::size_t* total);
/// Writes the descriptors into memory of that size. Returns where the table begins.
std::byte* ChannelTableCreate(void* memory);

/// A direction as the host sees it; without `host_view` it stays as it is.
constexpr CChannelManagerType TypeAdjust(bool host_view, std::uint32_t direction) {
    // Whatever one side sends the other receives, and the terminal's lines come from the firmware.
    constexpr CChannelManagerType others[] = {CHANNEL_TARGET_TO_HOST, CHANNEL_HOST_TO_TARGET,
                                              CHANNEL_HOST_TO_TARGET};
    return host_view && direction < 3 ? others[direction]
                                      : static_cast<CChannelManagerType>(direction);
}

namespace pellum {

/// The channels of one group, in the table's order.
struct ChannelGroup {
    static constexpr std::size_t most = 8;
    unsigned number = 0;
    std::size_t count = 0;
    CChannelManager::chDescriptor channels[most] = {};

    std::span<const CChannelManager::chDescriptor> all() const { return {channels, count}; }
};
/// Empty unless the group's first channel is this one. The table says only where the rings are:
/// the host can change it.
ChannelGroup channel_group(std::size_t first, std::byte* table, bool host_view);

/// Where a named channel is served.
struct ChannelPlace {
    CChannelManager* manager = nullptr;
    std::size_t index = 0;
};

/// The places of all channels of the board, by name.
class ChannelPlaces {
  public:
    void Add(const ChannelGroup& group, CChannelManager* manager);
    /// Null for an unknown name.
    const ChannelPlace* Find(const char* name) const;
    void Ring() const;
    void Resume() const;

  private:
    static constexpr std::size_t most = 16;
    ChannelPlace places_[most];
};

} // namespace pellum

/// Builds a manager for each group of the table.
void RealChannelCreate(CObject* parent, std::byte* table, bool host_view, int priority);
/// Before a sleep: the host hears at once of all that a cadence holds back.
void RealChannelRing();
/// After a sleep: a doorbell that rang before the power went is lost with it.
void RealChannelResume();
int RealChannelGet(const char* name, CChannelManager** manager, std::size_t* index); ///< 0 or -1
CChannelManager* RealChannelManagerTargetGet(const char* name); ///< null for an unknown name
std::size_t RealChannelIndexTargetGet(const char* name);        ///< 0 for an unknown name
