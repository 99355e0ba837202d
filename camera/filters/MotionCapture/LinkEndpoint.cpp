/*
 * Builds and removes the two rings of a link, and takes messages from the incoming one. Set drops
 * the old rings, maps the host's memory, checks it and then creates the writer and the reader; a
 * failure at any step leaves the link without rings. The mutex is held while a ring is created or
 * destroyed, because Write and Info may run on other tasks. Read goes without it, and so must run
 * on the task that calls Set and Reset.
 */
#include "camera/filters/MotionCapture/LinkEndpoint.h"

#include "camera/common/SysUtil.h"
#include "pellum/objects/CObjectTree.h"

namespace camera::always_on {

namespace {

constexpr int interrupt = 103;
constexpr std::uintptr_t acknowledge_register = 0x22B40098C;
constexpr std::uint32_t acknowledge_value = 0x80;
/// Where the camera sees the registers that it shares with other processors.
constexpr std::uint32_t device_window = 0xF0000000, device_window_size = 0x0FF00000;

// The memory must be larger than the ring's header, so that at least a byte is left for messages.
bool is_ring(std::span<const std::byte> memory) {
    return memory.size() > sizeof(sIOPRingBuffer_t) &&
           reinterpret_cast<std::uintptr_t>(memory.data()) % sIOPRingBuffer_t::line == 0;
}

// The ends are exclusive: a ring that begins where the other one stops does not overlap it.
bool overlap(std::span<const std::byte> a, std::span<const std::byte> b) {
    return a.data() < b.data() + b.size() && b.data() < a.data() + a.size();
}

/// Rings are objects of the tree, and whoever describes the tree has locked it before Info() locks
/// the endpoint.
struct Change {
    // Members lock in the order of their declaration and unlock in reverse, so swapping the two
    // would allow a deadlock with Info().
    explicit Change(PELLUMMUTEX mutex) : endpoint(mutex) {}
    const CObjectTree::Guard tree;
    const CScopedLock endpoint;
};

} // namespace

int LinkEndpoint::Set(const sZephRings& rings) {
    Reset();
    const bool writes = rings.writeAddress != 0 && rings.writeLength != 0;
    // The upper four bits don't matter, as they are set here: 0x0B400100 and 0xFB400100 both give
    // 0xFB400100. That also keeps the subtraction below from wrapping.
    const auto doorbell = static_cast<std::uint32_t>(rings.notifierAddress) | device_window;
    if (writes && (doorbell - device_window >= device_window_size || doorbell % 4 != 0)) return -1;

    const std::span<std::byte> read =
        readMemory_.emplace(rings.readAddress, rings.readLength).bytes();
    std::span<std::byte> written;
    if (writes) written = writeMemory_.emplace(rings.writeAddress, rings.writeLength).bytes();
    if (!is_ring(read) || (writes && (!is_ring(written) || overlap(read, written))))
        return Reset(), -1;

    if (writes) {
        const Change change(mutex_);
        writer_.emplace("IOPRingBufferWriter", parent_, written.data(), written.size(), false,
                        interrupt, SEMA{0}, std::uintptr_t{doorbell}, rings.notifierValue, init_,
                        IspTimeCodeGet);
        writer_->Forgive();
    }
    {
        const Change change(mutex_);
        reader_.emplace("IOPRingBufferReader", parent_, read.data(), std::size_t{0}, true,
                        interrupt, newMessage_, acknowledge_register, acknowledge_value, false,
                        IspTimeCodeGet, read.size());
        reader_->Forgive();
    }
    if (!reader_->IsSound() || (writes && !writer_->IsSound())) return Reset(), -1;
    // What was already in the ring belongs to the time before this link and must not be taken for
    // new messages.
    reader_->DiscardAllMessage();
    return 0;
}

void LinkEndpoint::Reset() {
    {
        const Change change(mutex_);
        reader_.reset();
        writer_.reset();
    }
    // The memory goes after the rings that lie in it; the other way round they would point into a
    // released mapping.
    readMemory_.reset();
    writeMemory_.reset();
}

std::optional<std::span<const std::byte>> LinkEndpoint::Read(std::span<std::byte> room,
                                                             bool& umbel) {
    std::uint32_t version = 0;
    const std::int64_t length = reader_ ? reader_->TakeMessage(room, &version) : -1;
    if (length < 0) return std::nullopt;
    umbel = version == IOP_RINGBUFFER_VERSION;
    // With a room of 256 bytes a message of 300 comes back empty. The caller then counts it as
    // damaged and reads on, whereas nullopt would end its loop.
    return room.first(static_cast<std::size_t>(length) <= room.size() ? length : 0);
}

void LinkEndpoint::Info() const {
    const CScopedLock guard(mutex_);
    if (reader_) reader_->Info();
    if (writer_) writer_->Info();
}

} // namespace camera::always_on
