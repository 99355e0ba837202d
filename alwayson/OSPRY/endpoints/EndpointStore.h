#pragma once
// Where reports wait while the host sleeps. All stores share one buffer in the firmware's memory,
// the history. Some have a ring in the host's memory too, into which the history is moved when it
// fills up, so that the host's memory needs power only now and then.

#include "alwayson/OSPRY/endpoints/OSPRYRing.h"

/// Thread context.
class EndpointStore {
  public:
    enum class Mode : std::uint16_t {
        waking,  ///< goes into the report ring when the host is back
        kept,    ///< goes into the store ring, by way of the history
        at_once, ///< goes there directly
    };
    static constexpr std::size_t history_size = 0x4000;
    static constexpr std::size_t history_threshold = history_size * 75 / 100;

    virtual void init(SharedMemoryEndpoint& endpoint, std::span<std::byte> memory,
                      std::uint32_t thresholdPercent);
    /// False when there is no room.
    virtual bool keep(SharedMemoryEndpoint& endpoint, Mode mode, std::uint32_t channel,
                      OSPRYPieces pieces, std::uint32_t flags, std::uint32_t wakeReason);
    virtual bool writeRing(std::uint32_t channel, OSPRYPieces pieces);

    /// Hands the history on, oldest first: of one endpoint or all, and at most so many entries
    /// unless that is 0. Answers how many they were.
    static std::size_t sendToHistorical(const SharedMemoryEndpoint* only = nullptr,
                                        std::size_t most = 0);

  protected:
    ~EndpointStore() = default;
};

class PlainEndpointStore final : public EndpointStore {};

class RingEndpointStore final : public EndpointStore {
  public:
    void init(SharedMemoryEndpoint& endpoint, std::span<std::byte> memory,
              std::uint32_t thresholdPercent) override;
    bool keep(SharedMemoryEndpoint& endpoint, Mode mode, std::uint32_t channel, OSPRYPieces pieces,
              std::uint32_t flags, std::uint32_t wakeReason) override;
    bool writeRing(std::uint32_t channel, OSPRYPieces pieces) override;

  private:
    std::optional<OSPRYRing> ring_;
};
