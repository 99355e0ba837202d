#pragma once
// One end of a ring of messages between two processors. The writer copies a message in, publishes
// its position and rings the other's doorbell; the reader's interrupt wakes the task that copies it
// out. There is no lock: one task may use each side.
//
// All that the ring says may be wrong. Strict images stop then, the others answer -1. Several rings
// may share an interrupt.

#include "pellum/mediabus/ring_layout.h"
#include "pellum/objects/CObject.h"

#include <span>

struct ringbufferInfo {
    std::uint32_t rdptr, wrptr;
    std::uint32_t readCount, writeCount, intCount;
};

class CIOPRingBuffer final : public CObject {
  public:
    using TimeStamp = std::uint64_t (*)();
    using Bytes = std::span<const std::byte>;
    static constexpr int noInterrupt = -1;

    /// The register is the reader's doorbell for a writer, and where a reader acknowledges it; 0:
    /// none. One of the two ends, the first, has `init`. A reader without it takes the size from
    /// the header: its `bufferLen` is 0, and `grantedLen` is what the host has given for the ring.
    CIOPRingBuffer(const char* name, CObject* parent, void* pRingBuffer, std::size_t bufferLen,
                   bool reader, int irq, SEMA newMsgSema, std::uintptr_t regAddr,
                   std::uint32_t regValue, bool init, TimeStamp timeStamp,
                   std::size_t grantedLen = 0);
    ~CIOPRingBuffer() override;

    /// A bad ring is only an error from now on, in strict images as well.
    void Forgive() { forgiving_ = true; }
    /// Whether its header can be true. No image stops over that.
    bool IsSound();

    // --- the writer; -1: no room ---
    int WriteMessage(const void* pMsg, std::size_t msgLen, std::uint32_t secondUserWord,
                     std::uint32_t firstUserWord);
    /// A message whose two parts lie apart.
    int WriteMessage(Bytes head, Bytes tail, std::uint32_t secondUserWord = 0,
                     std::uint32_t firstUserWord = 0);
    /// Is called instead of the doorbell.
    void PeerNotifierSet(void (*notifier)()) { peerNotifier_ = notifier; }

    // --- the reader ---
    /// `msgLen` is the room at `pMsg`, then the message's length. -1: there is none, or it is too
    /// long and stays where it is.
    int ReadMessage(void* pMsg, std::size_t& msgLen, bool wait,
                    std::uint32_t* firstUserWord = nullptr, std::uint32_t* secondUserWord = nullptr,
                    std::uint32_t* version = nullptr);
    /// The length of the oldest message, which leaves the ring; it is copied only if it fits. -1:
    /// there is none.
    std::int64_t TakeMessage(std::span<std::byte> room, std::uint32_t* version = nullptr);
    void DiscardAllMessage();
    static int NewMessageInterruptHandler(void* ring);

    void DebugInfo(ringbufferInfo* out) const;
    using CObject::Info;
    int Info() const override;

  private:
    /// The header at one moment, checked.
    struct State {
        std::uint32_t size, version, read, write;
    };
    /// A message that lies within the ring.
    struct Message {
        std::uint32_t place;
        std::uint32_t next; ///< the read position behind it
        sIOPRingBufferMsgHeaderV2_t header;
    };

    void Initialise();
    void Listen(int irq);
    bool Look(State& state) const;
    bool MakeRoom(const State& state, Message& message);
    void Notify();
    bool Await(State& state, std::size_t room, bool wait);
    bool Locate(const State& state, Message& message) const;
    sIOPRingBufferMsgHeaderV2_t HeaderAt(const State& state, std::uint32_t place) const;
    void CopyOut(const Message& message, void* to) const;
    void Consume(const State& state, const Message& message);
    void Measure();
    std::byte* At(std::uint32_t place) const {
        return reinterpret_cast<std::byte*>(pBuffer_ + 1) + place;
    }

    sIOPRingBuffer_t* pBuffer_; ///< null when the block is too small for a ring
    std::size_t bufLen_;
    std::size_t granted_ = 0; ///< the most that the data area can be
    const bool reader_;
    bool forgiving_ = false;
    void (*peerNotifier_)() = nullptr;
    const TimeStamp timeStamp_;
    const SEMA newMsgSema_;
    std::uint32_t isrHandle_ = 0;
    int isrNbr_ = noInterrupt;
    std::uint32_t readCount_ = 0, writeCount_ = 0, intCount_ = 0;
    std::uint32_t longestInterval_ = 0, shortestInterval_ = UINT32_MAX; ///< between interrupts
    std::uint64_t lastInterrupt_ = 0;
    const std::uintptr_t regAddr_;
    const std::uint32_t regValue_;
};
