/*
 * Carries out the commands of one endpoint: it binds a pair of rings, lends memory blocks, sends
 * buffers that lie in them and keeps the table of access points. Blocks lent by this side are in
 * shareMem_.item, those borrowed from the peer in shareMem_.remap, and messages name both by
 * handle and offset. Set takes the endpoint from idle to running, Unset to closing, and LetGo back
 * to idle once no borrowed block is left. Nothing here takes a lock, so the commands have to run
 * one at a time.
 */
#include "pellum/mediabus/Endpoint.h"

#include "arch/tag.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/mediabus/check.h"

#include <algorithm>
#include <new>

namespace pellum::mediabus {

namespace {

constexpr std::uint32_t memory_tag = arch::tag("EPSM");

// Where a processor sees the registers of the others.
constexpr std::uintptr_t device_window = 0xf0000000;
constexpr std::uintptr_t BSP_SHARED_DEVICE_VIRTUAL_LENGTH = 0x0ff00000;

// The bound for an index into either table, once its `borrowed` bit has been taken off.
constexpr std::size_t most_blocks = sCDMediaBusManagerShareMemInfo::maxSharedMemInfo;

/// Strict images want the address as they see it; the others put it there.
std::uintptr_t in_device_window(std::uintptr_t address) {
    // Where a check doesn't stop the image, it only reports, and the address is used all the same:
    // 0x01234000 becomes 0xf1234000, and one that lies in the window already stays as it is.
    PELLUM_CHECK_TEXT(ASSERT,
                      "((size_t)(pCmd->mappedWriteNotifierRegisterAddr)&0xF0000000) == 0xF0000000",
                      (address & device_window) == device_window, (void)0);
    PELLUM_CHECK_TEXT(ASSERT,
                      "((size_t)(pCmd->mappedWriteNotifierRegisterAddr)&0x0FFFFFFF) < "
                      "BSP_SHARED_DEVICE_VIRTUAL_LENGTH",
                      (address & 0x0fffffff) < BSP_SHARED_DEVICE_VIRTUAL_LENGTH, (void)0);
    return address | device_window;
}

} // namespace

Endpoint::Endpoint(Bus& bus, std::uint32_t id, SEMA newMessage)
    : bus_(bus), id_(id), newMessage_(newMessage), tickets_(bus.cmdDepth) {}

Endpoint::~Endpoint() {
    // The rings exist only while the endpoint is running, and Unset asserts in any other state.
    if (Running()) CmdIpcEndpointUnset();
}

// --- rings -----------------------------------------------------------------------------------

int Endpoint::CmdIpcEndpointSet(const Binding& to) {
    // A closing endpoint is refused, too: it still has borrowed blocks in which somebody holds
    // buffers.
    MEDIABUS_CHECK(
        ASSERT, "ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE == endPointCb[pCmd->endPointId].curState",
        curState_ == ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE, return -1);
    MEDIABUS_CHECK(ASSERT, "(0 != pCmd->readRingBufferAddr) && (0 != pCmd->readRingBufferLen)",
                   to.readRingBufferAddr != 0 && to.readRingBufferLen != 0, return -1);
    MEDIABUS_CHECK(ASSERT, "(0 != pCmd->writeRingBufferAddr) && (0 != pCmd->writeRingBufferLen)",
                   to.writeRingBufferAddr != 0 && to.writeRingBufferLen != 0, return -1);
    // Both lengths are checked before anything is built, because a ring on too small a block has
    // no buffer and can't be used.
    MEDIABUS_CHECK(PRE, "bufferLen > sizeof(sIOPRingBuffer_t)",
                   std::min(to.readRingBufferLen, to.writeRingBufferLen) > sizeof(sIOPRingBuffer_t),
                   return -1);
    const std::uintptr_t doorbell = in_device_window(to.mappedWriteNotifierRegisterAddr);

    // The side that doesn't write the headers passes 0 as the length; the reader then takes the
    // size from the header, with readRingBufferLen as the most it may be.
    pIpcRingBufferIn_ = new (std::nothrow) CIOPRingBuffer(
        "IpcRingBufferIn", &bus_.manager, reinterpret_cast<void*>(to.readRingBufferAddr),
        bus_.initRings ? to.readRingBufferLen : 0, true, static_cast<int>(to.readIrq), newMessage_,
        to.readAckRegisterAddr, to.readAckValue, bus_.initRings, nullptr, to.readRingBufferLen);
    MEDIABUS_CHECK(ASSERT, "NULL != pIpcRingBufferIn[pCmd->endPointId]",
                   pIpcRingBufferIn_ != nullptr, return -1);
    // Messages left from an earlier binding are dropped unread.
    pIpcRingBufferIn_->DiscardAllMessage();

    pIpcRingBufferOut_ = new (std::nothrow) CIOPRingBuffer(
        "IpcRingBufferOut", &bus_.manager, reinterpret_cast<void*>(to.writeRingBufferAddr),
        to.writeRingBufferLen, false, CIOPRingBuffer::noInterrupt, 0, doorbell,
        to.writeNotifierValue, bus_.initRings, nullptr);
    MEDIABUS_CHECK(ASSERT, "NULL != pIpcRingBufferOut[pCmd->endPointId]",
                   pIpcRingBufferOut_ != nullptr, delete pIpcRingBufferIn_;
                   return -1);
    // The host has bound this side first, though the other one writes the headers.
    if (!pIpcRingBufferIn_->IsSound() || !pIpcRingBufferOut_->IsSound()) {
        // Both rings go, and the state stays idle, so the host can simply bind again later.
        // Whether there are rings is told by Running(), not by these pointers.
        delete pIpcRingBufferIn_;
        delete pIpcRingBufferOut_;
        return -1;
    }
    PELLUM_MESSAGE(DbgLevelGet(),
                   "create writeRingBufferLen %d with writeRingBufferAddr at 0x%lx %d\n",
                   to.writeRingBufferLen, to.writeRingBufferAddr, id_);
    PELLUM_MESSAGE(DbgLevelGet(), "Writer regAddr 0x%lx regValue 0x%x\n", doorbell,
                   to.writeNotifierValue);
    // Set last, when both rings exist and their headers have been found sound, since the other
    // commands take a running endpoint to have both.
    curState_ = ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_RUNNING;
    return 0;
}

/// The peer isn't told: the host unbinds both.
int Endpoint::CmdIpcEndpointUnset() {
    MEDIABUS_CHECK(
        ASSERT,
        "ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_RUNNING == endPointCb[pCmd->endPointId].curState",
        Running(), return -1);
    // Blocks lent to the peer are freed without an UNMAP command, even if the peer still uses
    // them.
    for (Item& item : shareMem_.item) {
        if (!item.used) continue;
        PELLUM_MESSAGE(DbgLevelGet(), "UnsetMem : %p 0x%lx 0x%x\n", static_cast<void*>(item.pBase),
                       item.memSize, item.handle);
        Free(item);
    }
    for (Item& item : shareMem_.remap) {
        if (!item.used) continue;
        PELLUM_MESSAGE(DbgLevelGet(), "UnsetRemap : %p 0x%lx 0x%x\n",
                       static_cast<void*>(item.pBase), item.memSize, item.handle);
        if (item.refCount) PELLUM_MESSAGE(DbgLevelGet(), "EndPointUnset remap not by peer %d\n", 1);
        // No UNMAP will come from the peer any more, so its claim ends here. bufferRefCount stays:
        // tasks on this side still hold those buffers, and the block must remain mapped until they
        // have sent them back.
        item.refCount = false;
        if (item.bufferRefCount != 0)
            PELLUM_WARNING(DbgLevelGet(), "EndPointUnset remap not by local %llu\n",
                           static_cast<unsigned long long>(item.bufferRefCount));
    }
    // Leaves the shared ring empty, as its memory outlives this object.
    pIpcRingBufferIn_->DiscardAllMessage();
    delete pIpcRingBufferIn_;
    delete pIpcRingBufferOut_;
    pIpcRingBufferIn_ = pIpcRingBufferOut_ = nullptr;
    // Acknowledgements still due can't arrive without rings, so their tickets are taken back
    // together.
    tickets_.Reset();
    curState_ = ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_CLOSING;
    // Has to follow the change of state, because LetGo makes only an endpoint that isn't running
    // idle. With nothing borrowed, the endpoint is idle at once.
    LetGo();
    return 0;
}

// For commands that can't do without rings: unlike a plain Running(), it reports the missing
// binding.
bool Endpoint::HasRings() const {
    MEDIABUS_CHECK(ASSERT, "NULL != pIpcRingBufferOut[pCmd->endPointId]", Running(), return false);
    return true;
}

void Endpoint::Info(PellumPrinter printer) const {
    if (!Running()) return;
    pIpcRingBufferIn_->Info(printer);
    pIpcRingBufferOut_->Info(printer);
}

// --- commands to the peer --------------------------------------------------------------------

/// No fault of this side: a peer that has crashed acknowledges nothing.
bool Endpoint::HasTicket() const {
    if (tickets_.Size() != 0) return true;
    PELLUM_ERROR(DbgLevelGet(), "Run out of cmdDepth !!!\n");
    return false;
}

/// Numbers the command that starts with this header and sends it. One that stays here has no
/// ticket, and where there is none left, nobody waits for the acknowledgement.
int Endpoint::Post(Header& hdr, std::size_t size, CIOPRingBuffer::Bytes tail) {
    hdr.len = static_cast<std::uint32_t>(size + tail.size());
    // The count belongs to the bus, so one endpoint's numbers have gaps where others have sent. A
    // command that fails to go out uses up a number, too.
    hdr.seq = ++bus_.seq;
    // With a cmdDepth of 4 and four commands unacknowledged, a fifth ping or block command still
    // goes out, marked noTicket. Buffer messages don't get that far, since CmdSendBufMsg asks
    // HasTicket first.
    const bool has_ticket = tickets_.Size() != 0;
    hdr.ticket = has_ticket ? static_cast<std::uint16_t>(tickets_.Get()) : Header::noTicket;
    const int rc =
        pIpcRingBufferOut_->WriteMessage({reinterpret_cast<std::byte*>(&hdr), size}, tail);
    // What was never sent is never acknowledged; without this, each failed write would cost a
    // ticket for good.
    if (rc != 0 && has_ticket) tickets_.Return(hdr.ticket);
    return rc;
}

int Endpoint::Ping() {
    PingCmd message = {.hdr = {.cmd = CDMEDIABUSMANAGER_ENDPOINT_CMD_PING},
                       .text = "hello DMBus\n"};
    if (Post(message.hdr, sizeof(message)) != 0) return -1;
    PELLUM_MESSAGE(DbgLevelGet(), "EndPoint %d sends the Ping Message\n", id_);
    return 0;
}

// --- memory ----------------------------------------------------------------------------------

int Endpoint::PostBlock(eCDMediaBusManagerEndPointCmd cmd, const Item& item) {
    // Names the block by handle and size alone; this side's address isn't sent.
    RemapCmd message = {.hdr = {.cmd = cmd}, .handle = item.handle, .size = item.memSize};
    return Post(message.hdr, sizeof(message));
}

// Allocates the block, enters it in the table and tells the peer, in that order. If the peer can't
// be told, both earlier steps are undone, so a block in the table is one that the peer has been
// sent.
int Endpoint::CmdIpcSharedMemoryMalloc(Block& block) {
    if (!HasRings()) return -1;
    // Tested before allocating, so that Add always finds a free place and no block has to be given
    // back.
    if (shareMem_.nbrOfItem() == most_blocks) {
        PELLUM_ERROR(DbgLevelGet(), "Run out of Shared Mem Info !!!\n");
        return give_up();
    }
    std::uint32_t handle = 0;
    void* const base = CSharedMemory::Malloc(block.size, memory_tag, &handle, CACHE_MODE_LEGACY);
    if (base == nullptr) { // the host's business, no fault of ours
        PELLUM_ERROR(DbgLevelGet(), "Run out of CSharedMemory !!!\n");
        return -1;
    }
    Item& item = shareMem_.item.Add(handle, base, block.size);
    if (PostBlock(CDMEDIABUSMANAGER_ENDPOINT_CMD_REMAP, item) != 0) { // the peer may have crashed
        PELLUM_ERROR(DbgLevelGet(), "remap WriteMessage failed\n");
        Free(item);
        return -1;
    }
    // `block` comes in with the size alone and gets the rest only on success; after -1 it is as
    // the caller left it.
    block = {block.size, shareMem_.item.IndexOf(item), handle, base};
    return 0;
}

/// Doesn't wait for the peer: the host keeps the block until both have let go of it. One of which
/// the peer can't be told stays until the endpoint is unbound.
int Endpoint::CmdIpcSharedMemoryFree(const Block& block) {
    // The block is named twice, by index and by address, and both must agree.
    const auto unknown = [this] {
        PELLUM_ERROR(DbgLevelGet(), "Couldn't find ShareMemInfoItem to free !!!\n");
        return -1;
    };
    PELLUM_CHECK_TEXT(ASSERT,
                      "pCmd->sharedMemIndex < sCDMediaBusManagerShareMemInfo::maxSharedMemInfo",
                      block.index < most_blocks, return unknown());
    Item& item = shareMem_.item[block.index];
    // Catches a block that was freed before, also when its place now holds another one. Unset
    // empties the table, so on an unbound endpoint the command ends here, before PostBlock would
    // need a ring.
    PELLUM_CHECK_TEXT(ASSERT, "pItem->pBase == pCmd->sharedMemPtr",
                      item.used && item.pBase == block.address, return unknown());
    // The peer is told first. If the ring is full, the block stays in the table unchanged, and the
    // caller can try again.
    if (PostBlock(CDMEDIABUSMANAGER_ENDPOINT_CMD_UNMAP, item) != 0) {
        PELLUM_ERROR(DbgLevelGet(), "unremap WriteMessage failed\n");
        return -1;
    }
    Free(item);
    return 0;
}

// Clear comes second, as the entry holds the address that has to be freed. Unmap keeps to the same
// order.
void Endpoint::Free(Item& item) {
    CSharedMemory::Free(item.pBase);
    shareMem_.item.Clear(item);
}

void Endpoint::Unmap(Item& item) {
    CSharedMemory::UnRemap(item.pBase);
    PELLUM_MESSAGE(DbgLevelGet(), "UnRemap :  handle 0x%x : base : %p len : 0x%lx\n", item.handle,
                   static_cast<void*>(item.pBase), item.memSize);
    shareMem_.remap.Clear(item);
}

/// Lets go of borrowed blocks that their lender has taken back and in which nobody holds a buffer.
void Endpoint::LetGo() {
    // Two claims keep a borrowed block mapped: refCount, the lender's, and bufferRefCount, the
    // buffers held on this side. Either may end first, so this is called where one of them has
    // just dropped.
    for (Item& item : shareMem_.remap)
        if (item.used && !item.refCount && item.bufferRefCount == 0) Unmap(item);
    // The way from closing to idle. It waits for the whole table to empty, so that a new binding
    // doesn't meet blocks of the old one.
    if (!Running() && shareMem_.nbrOfRemapItem() == 0)
        curState_ = ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE;
}

// --- buffers ---------------------------------------------------------------------------------

/// Puts a buffer into the message. Answers its block, or null when there is no such buffer.
inline Endpoint::Item* Endpoint::Describe(const Parcel& parcel, std::size_t i, BufMsgCmd& message) {
    // Only reads the tables; the counts are left to CmdSendBufMsg. What it has put into the
    // message before a failure doesn't matter, as the message isn't sent then.
    const auto address = reinterpret_cast<std::uintptr_t>(parcel.pBufAddr[i]);
    const std::size_t size = parcel.pBufSize[i];
    const std::uint32_t index = parcel.pBufIndex[i];
    PELLUM_MESSAGE(DbgLevelGet(), "%d : buf %p size 0x%lx index 0x%x\n", static_cast<int>(i),
                   parcel.pBufAddr[i], size, index);
    // The `borrowed` bit chooses the table and the rest is the place in it: borrowed | 3 is
    // remap[3], a plain 3 is item[3].
    const bool is_borrowed = (index & borrowed) != 0;
    MEDIABUS_CHECK(ASSERT, "index < sCDMediaBusManagerShareMemInfo::maxSharedMemInfo",
                   (index & ~borrowed) < most_blocks, return nullptr);
    Item& item = (is_borrowed ? shareMem_.remap : shareMem_.item)[index & ~borrowed];
    MEDIABUS_CHECK(ASSERT, "pItem->used", item.used, return nullptr);
    // A borrowed buffer can be sent back only while one is counted as held, so the count can't
    // fall below 0. Blocks of this side aren't counted here.
    MEDIABUS_CHECK(ASSERT, "pItem->bufferRefCount", !is_borrowed || item.bufferRefCount != 0,
                   return nullptr);
    // Unsigned on purpose: an address below the block wraps to a huge offset, and one comparison
    // covers both ends. With a base of 0x1000, address 0xff0 gives 2^64 - 16, far above any
    // memSize.
    const std::uint64_t offset = address - reinterpret_cast<std::uintptr_t>(item.pBase);
    MEDIABUS_CHECK(ASSERT, "pItem->pBase <= addr && addr <= pItem->pBase + pItem->memSize",
                   offset <= item.memSize, return nullptr);
    // The start alone isn't enough: in a block of 4096 bytes, 100 bytes at offset 4000 would end
    // at 4100 and are refused.
    MEDIABUS_CHECK(ASSERT, "addr + size <= pItem->pBase + pItem->memSize",
                   item.Contains(offset, size), return nullptr);
    // The bit goes along with the handle, so the peer can tell its own block coming back from one
    // lent to it.
    message.handle[i] = is_borrowed ? item.handle | borrowed : item.handle;
    message.offset[i] = offset;
    message.length[i] = size;
    return &item;
}

int Endpoint::CmdSendBufMsg(const Parcel& parcel) {
    // A closing endpoint is let through, because sending borrowed buffers back is what makes it
    // idle.
    PELLUM_CHECK_TEXT(
        ASSERT, "ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE != endPointCb[pCmd->endPointId].curState",
        curState_ != ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE,
        PELLUM_ERROR(DbgLevelGet(), "Recieved a SendBufMsg command during idle state %d\n", id_);
        return -1);
    MEDIABUS_CHECK(ASSERT, "bufMsg->hdr.len <= sizeof(msg)",
                   parcel.subPacket.size() <= longest_sub_packet, return -1);
    alignas(std::uint64_t)
        BufMsgCmd message = {.hdr = {.cmd = CDMEDIABUSMANAGER_ENDPOINT_CMD_SEND_BUF_MSG},
                             .sapId = parcel.sapId,
                             .bufNbr = parcel.bufNbr};

    // Borrowed buffers go back with the message, or stay with the caller if it fails.
    Item* returned[maxNexoIpcBufMsg];
    std::size_t returns = 0;
    // Raises again just the counts that were lowered so far. A block with two buffers in the
    // message is listed twice and gets both back.
    const auto fail = [&] {
        for (Item* const item : std::span(returned, returns))
            ++item->bufferRefCount;
        return -1;
    };
    // False from the start when the endpoint is closing: the buffers are still checked and counted
    // off, but nothing is sent.
    bool is_wanted = Running();
    for (std::size_t i = 0; i < parcel.bufNbr; ++i) {
        Item* const item = Describe(parcel, i, message);
        if (item == nullptr) return fail();
        if ((parcel.pBufIndex[i] & borrowed) == 0) continue;
        // Lowered within the loop so that duplicates are noticed. If a block has one buffer out
        // and the message names it twice, the second Describe finds 0 and refuses, and fail() puts
        // the count back to 1.
        --item->bufferRefCount;
        returned[returns++] = item;
        is_wanted = is_wanted && item->refCount; // its lender wouldn't know the block any more
    }
    // One buffer whose lender has taken the block back is enough to drop the whole message. The
    // counts stay lowered, so LetGo may now unmap the block. After a real send that isn't needed:
    // every borrowed block in it is still lent.
    if (!is_wanted) {
        LetGo();
        return 0;
    }
    PELLUM_MESSAGE(DbgLevelGet(), "[ipc] Send %llu", TimeCode());
    // Without a ticket nothing is posted, and the caller keeps the buffers just as it does when
    // the ring is full.
    return HasTicket() && Post(message.hdr, sizeof(message), parcel.subPacket) == 0 ? 0 : fail();
}

// --- access points ---------------------------------------------------------------------------

int Endpoint::CmdRegSAP(const AccessPoint& point) {
    PELLUM_CHECK_TEXT(ASSERT, "NULL != pIpcRingBufferIn[pCmd->endPointId]", Running(), (void)0);
    // Takes the first free place and doesn't look whether the sapId is there already; of two equal
    // ones, FindSAP answers the one nearer the front. `point` has to come with inUse set, or its
    // place would still count as free. Unbinding leaves this table alone, so access points outlast
    // it.
    AccessPoint* const place = std::ranges::find(sap_, false, &AccessPoint::inUse);
    if (place == std::end(sap_)) {
        PELLUM_ERROR(DbgLevelGet(), "Couldn't find spare SapInfo !!!\n");
        return give_up();
    }
    *place = point;
    return 0;
}

int Endpoint::CmdUnRegSAP(std::uint32_t sapId) {
    PELLUM_CHECK_TEXT(ASSERT, "NULL != pIpcRingBufferIn[pCmd->endPointId]", Running(), (void)0);
    // Clears one entry only. If the same sapId was entered twice, the other one takes over from
    // then on.
    AccessPoint* const point = FindSAP(sapId);
    if (point == nullptr) {
        PELLUM_ERROR(DbgLevelGet(), "Couldn't find SapId %d registered !!!\n", sapId);
        return give_up();
    }
    *point = {};
    return 0;
}

// A cleared place still has some value as its sapId, hence the test of inUse. The answer points
// into the table and holds until that access point is unregistered.
AccessPoint* Endpoint::FindSAP(std::uint32_t sapId) {
    for (AccessPoint& point : sap_)
        if (point.inUse && point.sapId == sapId) return &point;
    return nullptr;
}

} // namespace pellum::mediabus
