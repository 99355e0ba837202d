#pragma once
// The settings and the status of a node or of the controller, in a small hash table.

#include "alwayson/OSPRY/core/request.h"
#include "alwayson/audio/wire.h"
#include "kernel/sync/lock.h"

#include <array>

namespace audio {

/// Room for a property's value. An operation that fills it cuts it to what it has written.
using Answer = std::span<std::byte>;

struct PropertyDescriptor {
    enum Kind : std::uint8_t { kValueType, kDataType };
    enum Access : std::uint8_t { kUninitialized, kReadWrite, kReadOnly };
    enum Result { kSuccess = 0, kAccessRefused = 3, kSizeRefused = 4 };
    struct Listener {
        Code node = 0;
        Listener* next = nullptr;
    };

    /// Makes it a view of memory that its owner keeps.
    void setStorage(const void* data, std::size_t dataSize, Access right = kReadWrite);
    template <typename T>
    void view(T& record, Access right = kReadWrite) {
        setStorage(&record, sizeof record, right);
    }
    void fix(std::uint32_t constant) {
        value = constant;
        access = kReadOnly;
    }

    Result SetPropertyData(OSPRYBytes data);
    Result GetPropertyData(Answer& out) const;

    Kind kind = kValueType;
    Access access = kUninitialized;
    std::uint16_t size = 0; ///< of the data: what was written last, and the most from then on
    std::uint32_t id = 0;
    std::uint32_t value = 0;
    void* valuePtr = nullptr;
    PropertyDescriptor* chain = nullptr;
    Listener* listeners = nullptr;
};

class VemraZEPHAudioPropertyTable {
  public:
    /// Any id that the host names gets a descriptor, so the table's share of the heap is limited.
    static constexpr std::size_t heap_block = 10, most_heap_blocks = 4;

    PropertyDescriptor* find(std::uint32_t id);
    /// A new one is a writable 0. Null when the table can't grow any more.
    PropertyDescriptor* findOrCreate(std::uint32_t id);
    /// For the owner, which touches all of its properties while it is constructed.
    PropertyDescriptor& operator[](std::uint32_t id);

    /// An id for which there is no room reads as 0, and answers OSPRY_ERR_NO_MEMORY to a set.
    OSPRYResult get(std::uint32_t id, Answer& out);
    OSPRYResult set(std::uint32_t id, OSPRYBytes data);
    /// False when there is no room. A listener is added once, and stays.
    bool addListener(std::uint32_t id, Code node);

    struct Statistics {
        std::uint32_t descriptors, longestChain, free;
    };
    Statistics statistics() const;

  protected:
    explicit VemraZEPHAudioPropertyTable(std::span<PropertyDescriptor> block) : free_(block) {}

  private:
    std::array<PropertyDescriptor*, 17> buckets_{};
    std::span<PropertyDescriptor> free_;
    std::size_t heapBlocks_ = 0;
    PropertyDescriptor* lastFound_ = nullptr;
    kor_lock lock_{};
    std::array<PropertyDescriptor::Listener, 4> listeners_{};
    std::size_t listenersUsed_ = 0;
};

template <std::size_t descriptors>
class StaticPropertyTable : public VemraZEPHAudioPropertyTable {
  public:
    StaticPropertyTable() : VemraZEPHAudioPropertyTable(block_) {}

  private:
    PropertyDescriptor block_[descriptors];
};

/// What is missing reads as zeros.
template <typename T>
T value_of(OSPRYBytes data) {
    return OSPRYRequest{data}.read<T>();
}

} // namespace audio
