#pragma once
// The end of every channel's graph: the buffers that the host has lent go back to it from here.
// Those of one frame arrive on several inputs. They are held until nobody else uses any of them,
// and then go back in one message, the frames of a channel in the order of their arrival.

#include "camera/records/channels.h"
#include "pellum/containers/CPool.h"
#include "pellum/filters/CMultiSink.h"

class CBufferPoolDynamicManager;

class CSyncSink final : public CMultiSink {
  public:
    /// Faces, stills and the agent's results wait for nothing.
    enum Input : std::size_t {
        INPUT_VIDEO,
        INPUT_FACES,
        INPUT_DEPTH,
        INPUT_HISTORY,
        INPUT_STILL,
        INPUT_USER_AGENT,
        INPUT_VIO,
        INPUT_TOT
    };
    /// Frames that may wait on a channel; one more pushes the oldest out.
    static constexpr std::size_t queueDepth = 14;

    CSyncSink(const char* name, CObject* parent, int priority, std::size_t inchannels,
              std::size_t inports, std::size_t portInputs, CBufferPoolDynamicManager* hManager);
    ~CSyncSink() override;

    void BufferProcessor(std::size_t input, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int SignalProcessor(SEMA semaphore) override;
    // Both deliver what waits, whoever still uses it.
    void ChannelStopped(std::size_t ch) override;
    void Stopped() override;

    using CObject::Info;
    int Info() const override;

  private:
    using Buffers = std::span<CBuffer* const>;
    using Extra = std::span<const std::byte>;

    /// The buffers of a frame, each with a reference of the sink's.
    struct SyncBuffer {
        CSyncSink* sink;
        std::size_t count;
        CBuffer* buffers[PELLUMMSG_REF_MAX];
        std::size_t extraSize;
        std::byte extra[PELLUMMSG_REF_EXTRA_SIZE];

        Buffers Held() const { return {buffers, count}; }
        bool IsComplete() const; ///< only the sink holds its buffers
        void Add(CBuffer* buffer);
        void Remove(CBuffer* buffer);
        void Reset();
        /// On the task of whoever has released the buffer.
        static void Callback(void* record, CBuffer* buffer);
    };
    struct Channel {
        CFifo mpSyncBufferQ{queueDepth};
        std::size_t waterMark = 0, drops = 0;
        std::uint64_t lastPopTime = 0;

        SyncBuffer* At(std::size_t n) const {
            return static_cast<SyncBuffer*>(mpSyncBufferQ.PeekByIndex(n));
        }
    };

    void Hold(std::size_t ch, Buffers lent, Extra extra);
    SyncBuffer* RecordOf(const CBuffer* buffer) const;
    SyncBuffer* GetSyncBuffer(std::size_t ch, Extra extra);
    void DropOldest(std::size_t ch);
    void CheckSyncBufferQ();
    void PopSyncBufferQ(std::size_t ch);
    void Drain(std::size_t ch);
    void GiveToHost(std::size_t input, Buffers buffers, Extra extra);
    void UpdateMetaDataCrc(Buffers buffers) const;
    void LogLatency(Channel& channel, Buffers buffers) const;

    CBufferPoolDynamicManager* const hManager_;
    CPool mpSyncBufferPool_;
    Channel channels_[ISP_CAMERA_CHANNEL_TOT];
    SEMA mSyncEventSema_ = 0; ///< a frame may have become complete
};
