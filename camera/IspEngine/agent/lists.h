#pragma once
// The one reader of the host's lists of operations and actions. It reads each byte once, and checks
// the copies: the host may change its memory at any time.

#include "camera/IspEngine/common/refusal.h"
#include "camera/common/HeapArray.h"
#include "camera/wire/general_process.h"
#include "pellum/buffers/CBuffer.h"

#include <cstring>
#include <span>

namespace isp {

using HostBytes = std::span<const std::byte>;

/// Its first plane; nothing without a buffer.
inline std::span<std::byte> bytes_of(const CBuffer* buffer) {
    if (buffer == nullptr || buffer->DataPointer() == nullptr) return {};
    return {static_cast<std::byte*>(buffer->DataPointer()), buffer->Size()};
}

/// False when the record doesn't lie inside.
template <typename Record>
bool copy_from(HostBytes bytes, std::uint64_t offset, Record& record) {
    if (offset + sizeof(Record) > bytes.size()) return false;
    std::memcpy(static_cast<void*>(&record), bytes.data() + offset, sizeof(Record));
    return true;
}

/// As many as the host says, on the heap.
template <typename Item>
class Items {
  public:
    /// All zero. False, and none, when the heap has no room.
    bool Resize(std::size_t count) {
        items_ = {};
        items_ = HeapArray<Item>(count, std::nothrow);
        count_ = items_ ? count : 0;
        return count_ == count;
    }
    std::span<Item> All() const { return {items_.get(), count_}; }

  private:
    HeapArray<Item> items_;
    std::size_t count_ = 0;
};

struct ListedOperation {
    bool IsLocal() const { return opId == CISP_GENERAL_PROCESS_OPERATION_LOCAL_ID; }

    std::uint32_t opId;
    sCIspGeneralProcessGCPrimConf_VelmoResKey config;
    std::uint32_t sizeOfConfig;
};

struct ListedAction {
    bool IsLocal() const { return (opId & sCIspCmdChGeneralProcessAction::local) != 0; }
    /// A global operation's identifier, or a local one's place in its list.
    std::uint32_t Operation() const { return opId & ~sCIspCmdChGeneralProcessAction::local; }

    std::uint32_t opId;
    std::uint32_t nbrOfBuffer;
    /// Those that the host has left out are unused.
    sCIspActionBuffer bufferList[GPISP_GC_PRIMITIVE_VELMO_RES_KEY_IO_BUFFER_ID_TOT];
};

// They check a list's form. What its items mean is OperationRunner's to check.
Refusal read_list(HostBytes list, Items<ListedOperation>& operations);
Refusal read_list(HostBytes list, Items<ListedAction>& actions);

} // namespace isp
