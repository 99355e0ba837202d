/*
 * Carries messages through shared memory whose cached copies are kept in step by hand: lines are
 * invalidated before they are read and cleaned after they are written. Each read or write begins
 * with Look, which copies the ring's header into a State and checks it; positions and limits then
 * come from that copy, since the peer can change the ring at any moment. A write goes through
 * MakeRoom, the copy, publish and Notify, a read through Await, Locate, CopyOut and Consume. After
 * Initialise the writer moves only _wrptr and the reader only _rdptr, so neither needs a lock.
 */
#include "pellum/mediabus/CIOPRingBuffer.h"

#include "arch/cache.h"
#include "arch/mmio.h"
#include "arch/processor.h"
#include "arch/round_up.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/mediabus/check.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace port = pellum::port;

namespace {

using Header = sIOPRingBufferMsgHeaderV2_t;
constexpr std::size_t line = sIOPRingBuffer_t::line;

/// What a message takes of the ring.
constexpr std::uint64_t slot_of(std::uint64_t payload) {
    // Worked out in 64 bits, so that a payloadSize near UINT32_MAX, which a peer may claim,
    // doesn't wrap round to a small slot. With a 16-byte header and 64-byte lines, for instance,
    // 48 bytes of payload take 64 and 49 take 128.
    return arch::round_up(sizeof(Header) + payload, line);
}

/// Everything in a ring starts a line. The other processor sees it before the next step begins.
[[gnu::always_inline]] inline void maintain(arch::CacheOperation operation, const void* start,
                                            std::size_t size) {
    // The start has to lie on a line boundary: the loop steps from there and so reaches the line
    // of the last byte. With 64-byte lines, 65 bytes need two steps, at 0 and at 64.
    for (std::size_t at = 0; at < size; at += line)
        arch::data_cache_line_operation(operation, reinterpret_cast<std::uintptr_t>(start) + at);
    arch::barrier();
    arch::instruction_barrier();
}
void clean(const void* start, std::size_t size) {
    maintain(arch::CacheOperation::clean, start, size);
}
// Makes the next read fetch what the peer has written. What this side writes into the ring is
// cleaned at once, so no line still holds unsaved data when it is invalidated.
void invalidate(const void* start, std::size_t size) {
    maintain(arch::CacheOperation::invalidate, start, size);
}

// The volatile load happens once, so the value that is checked is also the value that is used,
// even if the peer changes the word in between.
std::uint32_t read_once(const volatile std::uint32_t& word) { return word; }

// One 32-bit store, then a clean. It hands ring space to the other side, so the work on that space
// has to be finished before.
void publish(std::uint32_t& position, std::uint32_t value) {
    static_cast<volatile std::uint32_t&>(position) = value;
    clean(&position, sizeof(position));
}

/// What the other side has to keep to.
#define PEER_CHECK(text, condition)                                                                \
    if (!(condition)) {                                                                            \
        if (!forgiving_) MEDIABUS_CHECK(ASSERT, text, false, return false);                        \
        PELLUM_ERROR(DbgLevelGet(), "%s: %s\n", NameGet(), text);                                  \
        return false;                                                                              \
    }

// Stops short of `reserved`, which keeps whatever the ring held there.
void put_header(std::byte* place, const Header& header) {
    std::memcpy(place, &header, offsetof(Header, reserved));
}

} // namespace

CIOPRingBuffer::CIOPRingBuffer(const char* name, CObject* parent, void* pRingBuffer,
                               std::size_t bufferLen, bool reader, int irq, SEMA newMsgSema,
                               std::uintptr_t regAddr, std::uint32_t regValue, bool init,
                               TimeStamp timeStamp, std::size_t grantedLen)
    : CObject(name, parent), pBuffer_(nullptr), bufLen_(bufferLen), reader_(reader),
      timeStamp_(timeStamp), newMsgSema_(newMsgSema), regAddr_(regAddr), regValue_(regValue) {
    // Only a reader that doesn't initialise the ring depends on the peer for the size. For it the
    // host's grantedLen is the limit, for the others bufferLen, and both include the ring's
    // header.
    const bool sized_by_peer = reader && !init;
    const std::size_t block = sized_by_peer ? grantedLen : bufferLen;
    MEDIABUS_CHECK(PRE, "pRingBuffer != 0", pRingBuffer != nullptr, return );
    if (sized_by_peer) PELLUM_CHECK(ASSERT, bufferLen == 0, (void)0);
    MEDIABUS_CHECK(PRE, "bufferLen > sizeof(sIOPRingBuffer_t)", block > sizeof(sIOPRingBuffer_t),
                   return );
    // Set only after the checks. If one of them fails, pBuffer_ stays null and Look refuses every
    // later read and write.
    pBuffer_ = static_cast<sIOPRingBuffer_t*>(pRingBuffer);
    // The subtraction can't go below zero, since the check above wants a block larger than the
    // header. The cap is there because positions and sizes in the ring have 32 bits.
    granted_ = std::min<std::size_t>(block - sizeof(sIOPRingBuffer_t), UINT32_MAX);

    if (init) Initialise();
    if (sized_by_peer) {
        invalidate(pBuffer_, sizeof(*pBuffer_));
        // Taken from the peer unchecked, and used only by Info. The limit for accesses is
        // granted_, against which Look compares _size each time.
        bufLen_ = pBuffer_->_size + sizeof(*pBuffer_);
    }
    // Comes last, so that a task woken by the first interrupt finds the ring set up.
    if (reader && irq != noInterrupt) Listen(irq);
}

CIOPRingBuffer::~CIOPRingBuffer() {
    // Writers have no handler, nor has a reader whose registration failed.
    if (isrHandle_ == 0) return;
    CISRManager& interrupts = *CISRManager::Instance();
    const auto source = static_cast<unsigned>(isrNbr_);
    // Masked first, so that the source is quiet while the handler, which holds a pointer to this
    // ring, is taken out. It is opened again only if other rings still listen on it.
    interrupts.Mask(source);
    interrupts.Unregister(isrHandle_);
    if (interrupts.HasCallbacks(source)) interrupts.Unmask(source);
}

void CIOPRingBuffer::Initialise() {
    *pBuffer_ = {};
    // The size counts the data area alone, without this header. Both positions are 0 by now, and
    // equal positions mean an empty ring.
    pBuffer_->_size = static_cast<std::uint32_t>(granted_);
    pBuffer_->_version = IOP_RINGBUFFER_VERSION_V2 << sIOPRingBuffer_t::versionShift;
    clean(pBuffer_, sizeof(*pBuffer_));
}

void CIOPRingBuffer::Listen(int irq) {
    CISRManager& interrupts = *CISRManager::Instance();
    const auto source = static_cast<unsigned>(irq);
    // Keeps the source quiet until the handler is registered and the semaphore has been signalled
    // once. That signal may stand for no message at all, so a woken reader has to look for itself.
    interrupts.Mask(source);
    isrHandle_ = interrupts.Register(source, NewMessageInterruptHandler, this);
    MEDIABUS_CHECK(ASSERT, "isrHandle", isrHandle_ != 0, return );
    if (newMsgSema_ != 0) port::signal(newMsgSema_); // for what has come before
    interrupts.Unmask(source);
    isrNbr_ = irq;
}

// Takes the snapshot on which a whole operation rests. A failed check stops a strict image unless
// the ring is forgiving; otherwise it is logged and the answer is false.
[[gnu::always_inline]] inline bool CIOPRingBuffer::Look(State& state) const {
    MEDIABUS_CHECK(ASSERT, "addr != NULL", pBuffer_ != nullptr, return false);
    invalidate(pBuffer_, sizeof(*pBuffer_));
    state = {.size = read_once(pBuffer_->_size),
             .version = read_once(pBuffer_->_version) >> sIOPRingBuffer_t::versionShift,
             .read = read_once(pBuffer_->_rdptr),
             .write = read_once(pBuffer_->_wrptr)};
    PEER_CHECK("version == IOP_RINGBUFFER_VERSION || version == IOP_RINGBUFFER_VERSION_V2",
               state.version == IOP_RINGBUFFER_VERSION ||
                   state.version == IOP_RINGBUFFER_VERSION_V2);
    // Keeps every place below `size` within the memory that the host has granted.
    PEER_CHECK("pBuf->_header._size <= granted", state.size <= granted_);
    // A size of 0 fails here as well, as no position is below it. The OR tests both positions at
    // once: with 64-byte lines, 128 and 96 give 224, which leaves 32, so the ring is refused.
    PEER_CHECK("pBuf->_header._rdptr and _wrptr are slots below pBuf->_header._size",
               state.read < state.size && state.write < state.size &&
                   (state.read | state.write) % line == 0);
    return true;
}

bool CIOPRingBuffer::IsSound() {
    // Forgiving just for this one look, so that a header that isn't true yet gives an answer
    // instead of an assertion. The former setting is put back.
    const bool forgiving = std::exchange(forgiving_, true);
    State state;
    const bool is_sound = Look(state);
    forgiving_ = forgiving;
    return is_sound;
}

// --- the writer ------------------------------------------------------------------------------

int CIOPRingBuffer::WriteMessage(const void* pMsg, std::size_t msgLen, std::uint32_t secondUserWord,
                                 std::uint32_t firstUserWord) {
    MEDIABUS_CHECK(PRE, "NULL != pMsg", pMsg != nullptr, return -1);
    return WriteMessage({static_cast<const std::byte*>(pMsg), msgLen}, {}, secondUserWord,
                        firstUserWord);
}

// The order is fixed: fill the slot, clean it, publish the position, ring the doorbell. The head
// must not be empty, the tail may be. After -1 the position hasn't moved, and the reader sees
// nothing new.
int CIOPRingBuffer::WriteMessage(Bytes head, Bytes tail, std::uint32_t secondUserWord,
                                 std::uint32_t firstUserWord) {
    const std::size_t msgLen = head.size() + tail.size();
    MEDIABUS_CHECK(PRE, "!reader", !reader_, return -1);
    MEDIABUS_CHECK(PRE, "msgLen > 0", !head.empty(), return -1);
    State state;
    if (!Look(state)) return -1;
    PELLUM_MESSAGE(debugLevel_, "IOP write init: rtPtr %d wtPtr %d msgLen %zu (with header)",
                   state.read, state.write, msgLen + sizeof(Header));

    Message message;
    message.header = {firstUserWord, static_cast<std::uint32_t>(msgLen), secondUserWord, 0};
    // Compares the full length before the header's 32-bit copy is used. A message of 4 GiB and 16
    // bytes would have a payloadSize of 16, but msgLen is then larger than any ring.
    if (msgLen > state.size || !MakeRoom(state, message)) {
        PELLUM_MESSAGE(debugLevel_, "IOP write: buffer overflow");
        return -1;
    }
    std::byte* const slot = At(message.place);
    put_header(slot, message.header);
    std::memcpy(slot + sizeof(Header), head.data(), head.size());
    if (!tail.empty()) std::memcpy(slot + sizeof(Header) + head.size(), tail.data(), tail.size());
    // Must come before the new position is published, or the reader could find the position moved
    // and old bytes in the slot.
    clean(slot, sizeof(Header) + msgLen);
    publish(pBuffer_->_wrptr, message.next);

    // Rung after publishing, so that the reader it wakes finds the message.
    Notify();
    ++writeCount_;
    PELLUM_MESSAGE(debugLevel_, "IOP write done: rtPtr %d wtPtr %d writeCount %d", state.read,
                   message.next, writeCount_);
    return 0;
}

/// The write position never reaches the read position from behind: the ring would look empty.
inline bool CIOPRingBuffer::MakeRoom(const State& state, Message& message) {
    // The examples below take a size of 1024, a 16-byte header and 64-byte lines. `end` has 64
    // bits and can't wrap.
    const std::uint64_t slot = slot_of(message.header.payloadSize), end = state.write + slot;
    message.place = state.write;
    message.next = static_cast<std::uint32_t>(end);
    // The writer has wrapped already, and the free space ends at the read position. With write 128
    // and read 256, a payload of 48 ends at 192 and fits; one of 100 would end at 256 and is
    // refused.
    if (state.read > state.write) return end < state.read;
    if (end < state.size) return true;
    // The slot fills the ring to its very end, so the next position is 0. With the reader at 0,
    // too, the full ring would look empty.
    if (end == state.size) {
        if (state.read == 0) return false;
        PELLUM_MESSAGE(debugLevel_, "IOP write: buffer wrapup");
        message.next = 0;
        return true;
    }
    // The message doesn't fit before the end and goes to 0. Its header is left here as well, so
    // that the reader sees a slot running past the end and follows. With write 896 and a payload
    // of 200, the slot of 256 would end at 1152. If not even a header fits, the reader wraps
    // without one. The mark lies behind the published position, so it doesn't matter if there
    // turns out to be no room.
    if (state.write + sizeof(Header) <= state.size) {
        put_header(At(state.write), message.header);
        clean(At(state.write), sizeof(Header));
    }
    message.place = 0;
    message.next = static_cast<std::uint32_t>(slot);
    return slot < state.read;
}

inline void CIOPRingBuffer::Notify() {
    // A notifier replaces the register altogether. With neither, the peer has to find the message
    // by looking.
    if (peerNotifier_ != nullptr) return peerNotifier_();
    if (regAddr_ == 0) return;
    arch::write32(regAddr_, regValue_);
    PELLUM_MESSAGE(debugLevel_, "IOP write: register 0x%zx 0x%x", regAddr_, regValue_);
}

// --- the reader ------------------------------------------------------------------------------

/// Whether there is a message.
[[gnu::always_inline]] inline bool CIOPRingBuffer::Await(State& state, std::size_t room,
                                                         bool wait) {
    MEDIABUS_CHECK(PRE, "msgLen > 0", room > 0, return false);
    MEDIABUS_CHECK(PRE, "reader", reader_, return false);
    if (!Look(state)) return false;
    PELLUM_MESSAGE(debugLevel_, "IOP read init: rtPtr %d wtPtr %d msgLen %zu", state.read,
                   state.write, room);
    if (state.read != state.write) return true;
    // Without a semaphore there is nothing to wait on, so `wait` is ignored.
    if (!wait || newMsgSema_ == 0) {
        PELLUM_MESSAGE(debugLevel_, "IOP nothing to read");
        return false;
    }
    PELLUM_MESSAGE(debugLevel_, "IOP wait for Read");
    // Waits once, not until a message comes. A signal may be left over from a message already
    // read, from Listen, or from a ring on the same interrupt, so the header is looked at afresh
    // and the answer can still be false.
    port::wait(newMsgSema_, PELLUM_FOR_EVER);
    if (!Look(state)) return false;
    if (state.read == state.write) PELLUM_WARNING(debugLevel_, "IOP racing");
    return state.read != state.write;
}

// Copies the fields out once each; later steps use the copy, so the peer can't change a length
// after it has been checked.
inline Header CIOPRingBuffer::HeaderAt(const State& state, std::uint32_t place) const {
    invalidate(At(place), sizeof(Header));
    const volatile auto& shared = *reinterpret_cast<const Header*>(At(place));
    const Header header = {shared.firstUserWord, shared.payloadSize, shared.secondUserWord, 0};
    if (state.version == IOP_RINGBUFFER_VERSION_V2) return header;
    // The same bytes read in the older layout, which gives only a length; the user words become 0.
    // bit_cast demands equal sizes, so slot_of holds for both versions.
    return {0, std::bit_cast<sIOPRingBufferMsgHeader_t>(header).payloadSize, 0, 0};
}

[[gnu::always_inline]] inline bool CIOPRingBuffer::Locate(const State& state,
                                                          Message& message) const {
    // Tries one place: the header and then the whole slot must end by `limit`. `next` means
    // something only if the answer is true.
    const auto lies_at = [&](std::uint32_t place, std::uint32_t limit) {
        if (place + sizeof(Header) > limit) return false;
        message.header = HeaderAt(state, place);
        const std::uint64_t end = place + slot_of(message.header.payloadSize);
        message.place = place;
        message.next = end == state.size ? 0 : static_cast<std::uint32_t>(end);
        return end <= limit;
    };
    // Behind a wrapped writer the data runs from the read position to the end and goes on from 0
    // to the write position. With size 1024, read 896 and write 256, a payload of 200 at 896 would
    // end at 1152, so the second try takes it at 0, where it ends at 256.
    const bool wrapped = state.read > state.write;
    const bool found = lies_at(state.read, wrapped ? state.size : state.write) ||
                       (wrapped && lies_at(0, state.write));
    PEER_CHECK("pBuf->_header._rdptr + GET_CACHE_LINE_ALGIN_SIZE(payloadSize + "
               "sizeof(sIOPRingBufferMsgHeaderV2_t)) <= pBuf->_header._wrptr",
               found);
    return true;
}

inline void CIOPRingBuffer::CopyOut(const Message& message, void* to) const {
    // The caller has compared payloadSize with the room at `to`; Locate has kept it within the
    // ring.
    invalidate(At(message.place), sizeof(Header) + message.header.payloadSize);
    std::memcpy(to, At(message.place) + sizeof(Header), message.header.payloadSize);
}

inline void CIOPRingBuffer::Consume(const State& state, const Message& message) {
    arch::memory_barrier(); // the writer may have the slot only when it has been read
    publish(pBuffer_->_rdptr, message.next);
    ++readCount_;
    PELLUM_MESSAGE(debugLevel_, "IOP read done: rtPtr %d wtPtr %d readCount %d", message.next,
                   state.write, readCount_);
}

// Copies the oldest message and only then gives up its slot. After -1, msgLen is unchanged.
int CIOPRingBuffer::ReadMessage(void* pMsg, std::size_t& msgLen, bool wait,
                                std::uint32_t* firstUserWord, std::uint32_t* secondUserWord,
                                std::uint32_t* version) {
    MEDIABUS_CHECK(PRE, "NULL != pMsg", pMsg != nullptr, return -1);
    State state;
    Message message;
    if (!Await(state, msgLen, wait) || !Locate(state, message)) return -1;
    // The read position stays, so this message holds up the ones behind it until a call brings
    // more room, or TakeMessage or DiscardAllMessage removes it.
    if (message.header.payloadSize > msgLen) {
        PELLUM_WARNING(debugLevel_, "IOP Ring buffer skip item with larger size");
        return -1;
    }
    CopyOut(message, pMsg);
    Consume(state, message);

    msgLen = message.header.payloadSize;
    if (version != nullptr) *version = state.version;
    // The older layout has no user words; the caller's variables keep what they held.
    if (state.version != IOP_RINGBUFFER_VERSION_V2) return 0;
    if (firstUserWord != nullptr) *firstUserWord = message.header.firstUserWord;
    if (secondUserWord != nullptr) *secondUserWord = message.header.secondUserWord;
    return 0;
}

// Never waits. Unlike ReadMessage it also consumes a message that is too long, so one such message
// can't block the ring; an answer above room.size() tells the caller that nothing was copied. 64
// bits hold every 32-bit length as well as -1.
std::int64_t CIOPRingBuffer::TakeMessage(std::span<std::byte> room, std::uint32_t* version) {
    State state;
    Message message;
    if (!Await(state, room.size(), false) || !Locate(state, message)) return -1;
    if (message.header.payloadSize <= room.size())
        CopyOut(message, room.data());
    else
        PELLUM_WARNING(debugLevel_, "IOP Ring buffer skip item with larger size");
    Consume(state, message);
    if (version != nullptr) *version = state.version;
    return message.header.payloadSize;
}

// Moves the read position to the write position without Look's checks, so it can be called before
// the peer has written a proper header. A bad position copied here is caught by the next Look.
void CIOPRingBuffer::DiscardAllMessage() {
    MEDIABUS_CHECK(PRE, "reader", reader_, return );
    readCount_ = intCount_ = 0;
    if (pBuffer_ == nullptr) return;
    invalidate(pBuffer_, sizeof(*pBuffer_));
    publish(pBuffer_->_rdptr, read_once(pBuffer_->_wrptr));
}

// Acknowledges the doorbell and wakes the task, but doesn't touch the ring: the messages are read
// by the task.
int CIOPRingBuffer::NewMessageInterruptHandler(void* ring) {
    auto& it = *static_cast<CIOPRingBuffer*>(ring);
    if (it.regAddr_ != 0) arch::write32(it.regAddr_, it.regValue_);
    if (it.timeStamp_ != nullptr) it.Measure();
    if (it.newMsgSema_ != 0) port::signal(it.newMsgSema_);
    ++it.intCount_;
    return 1;
}

void CIOPRingBuffer::Measure() {
    const std::uint64_t now = timeStamp_();
    const auto interval =
        static_cast<std::uint32_t>(std::min<std::uint64_t>(now - lastInterrupt_, UINT32_MAX));
    lastInterrupt_ = now;
    // The first interrupt has none before it, so its interval would count from the clock's zero.
    // DiscardAllMessage sets intCount_ back, and the interval after it is left out as well.
    if (intCount_ == 0) return;
    if (interval > longestInterval_)
        longestInterval_ = interval;
    else if (interval < shortestInterval_)
        shortestInterval_ = interval;
}

// --- description -----------------------------------------------------------------------------

void CIOPRingBuffer::DebugInfo(ringbufferInfo* out) const {
    *out = {0, 0, readCount_, writeCount_, intCount_};
    // Positions are shown as they stand, without Look, so that even a broken ring can be
    // described. Without a ring they stay 0.
    if (pBuffer_ == nullptr) return;
    invalidate(pBuffer_, sizeof(*pBuffer_));
    out->rdptr = pBuffer_->_rdptr;
    out->wrptr = pBuffer_->_wrptr;
}

int CIOPRingBuffer::Info() const {
    const PellumPrinter print = Outputter();
    print("pBuffer is %p\n", static_cast<void*>(pBuffer_));
    print("bufLen is %lu\n", bufLen_);
    print("reader is %d\n", reader_);
    print("peerNotifier is %p\n", reinterpret_cast<void*>(peerNotifier_));
    print("newMsgSema is %lu\n", newMsgSema_);
    print("isrHandle is %d\n", isrHandle_);
    print("isrNbr is %d\n", isrNbr_);
    print("regAddr is 0x%x regValue is 0x%x\n", static_cast<unsigned>(regAddr_), regValue_);
    print("count (0x%x 0x%x 0x%x)\n", readCount_, writeCount_, intCount_);
    print("TC %p int (0x%x 0x%x 0x%llu)\n", reinterpret_cast<void*>(timeStamp_), longestInterval_,
          shortestInterval_, static_cast<unsigned long long>(lastInterrupt_));
    if (pBuffer_ == nullptr) return 0;
    invalidate(pBuffer_, sizeof(*pBuffer_));
    print("Read IOP_RINGBUFFER_VERSION is 0x%x\n", pBuffer_->_version);
    return print("Read rdptr is 0x%x and wrptr is 0x%x\n", pBuffer_->_rdptr, pBuffer_->_wrptr);
}
