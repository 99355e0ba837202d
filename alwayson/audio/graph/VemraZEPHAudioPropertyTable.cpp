#include "alwayson/audio/graph/VemraZEPHAudioPropertyTable.h"

#include "alwayson/audio/check.h"
#include "kernel/memory/malloc.h"

#include <limits>

namespace audio {

// --- a descriptor -----------------------------------------------------------------------------

void PropertyDescriptor::setStorage(const void* data, std::size_t dataSize, Access right) {
    AUDIO_PANIC_IF(dataSize > std::numeric_limits<uint16_t>::max());
    kind = kDataType;
    access = right;
    valuePtr = const_cast<void*>(data);
    size = static_cast<std::uint16_t>(dataSize);
}

PropertyDescriptor::Result PropertyDescriptor::SetPropertyData(OSPRYBytes data) {
    if (access != kReadWrite) {
        AUDIO_LOG("this->access != kReadWrite");
        return kAccessRefused;
    }
    if (!valuePtr) {
        if (data.size() != sizeof value) {
            AUDIO_LOG("kDataType with valuePtr == nullptr");
            return kSizeRefused;
        }
        value = value_of<std::uint32_t>(data);
        return kSuccess;
    }
    if (data.size() > size) {
        AUDIO_LOG("dataSize(%zu) > size(%hu)", data.size(), size);
        return kSizeRefused;
    }
    size = static_cast<std::uint16_t>(data.size());
    std::ranges::copy(data, static_cast<std::byte*>(valuePtr));
    return kSuccess;
}

PropertyDescriptor::Result PropertyDescriptor::GetPropertyData(Answer& out) const {
    if (access == kUninitialized) {
        AUDIO_LOG("this->access == kUninitialized");
        return kAccessRefused;
    }
    const OSPRYBytes data = valuePtr ? OSPRYBytes(static_cast<const std::byte*>(valuePtr), size)
                                     : OSPRY_bytes_of(value);
    if (out.size() < data.size()) {
        if (!valuePtr) return kAccessRefused;
        AUDIO_LOG("dataSize(%d) < size(%d)", static_cast<int>(out.size()), size);
        out = {};
        return kSizeRefused;
    }
    out = out.first(data.size());
    std::ranges::copy(data, out.begin());
    return kSuccess;
}

// --- the table --------------------------------------------------------------------------------

PropertyDescriptor* VemraZEPHAudioPropertyTable::find(std::uint32_t id) {
    PropertyDescriptor* found = lastFound_;
    if (found && found->id == id) return found;
    for (found = buckets_[id % buckets_.size()]; found && found->id != id;)
        found = found->chain;
    return lastFound_ = found;
}

PropertyDescriptor* VemraZEPHAudioPropertyTable::findOrCreate(std::uint32_t id) {
    const kor_lock_guard guard(lock_);
    if (PropertyDescriptor* const found = find(id)) return found;
    if (free_.empty()) {
        if (heapBlocks_ == most_heap_blocks) return nullptr;
        AUDIO_LOG("Allocating %d PropertyDescriptor", static_cast<int>(heap_block));
        void* const block = _kor_calloc(heap_block, sizeof(PropertyDescriptor));
        if (!block) return nullptr;
        free_ = {static_cast<PropertyDescriptor*>(block), heap_block};
        ++heapBlocks_;
    }
    PropertyDescriptor& created = free_.back();
    free_ = free_.first(free_.size() - 1);
    created = {.access = PropertyDescriptor::kReadWrite, .id = id};
    PropertyDescriptor** link = &buckets_[id % buckets_.size()];
    while (*link)
        link = &(*link)->chain;
    return *link = &created;
}

PropertyDescriptor& VemraZEPHAudioPropertyTable::operator[](std::uint32_t id) {
    // Descriptors never go, so one that exists is found without the lock.
    PropertyDescriptor* descriptor = find(id);
    if (!descriptor) descriptor = findOrCreate(id);
    AUDIO_PANIC_IF(descriptor == nullptr);
    return *descriptor;
}

OSPRYResult VemraZEPHAudioPropertyTable::get(std::uint32_t id, Answer& out) {
    static constexpr PropertyDescriptor unknown{.access = PropertyDescriptor::kReadOnly};
    const PropertyDescriptor* const descriptor = findOrCreate(id);
    if ((descriptor ? descriptor : &unknown)->GetPropertyData(out) == PropertyDescriptor::kSuccess)
        return OSPRY_OK;
    AUDIO_LOG_FAILURE(condition,
                      "!(mPropertyTable[inProperty].GetPropertyData(outPropertyData, "
                      "inoutPropertyDataSize) != kSuccess)",
                      OSPRY_ERR_BAD_ARGUMENT);
    return OSPRY_ERR_BAD_ARGUMENT;
}

OSPRYResult VemraZEPHAudioPropertyTable::set(std::uint32_t id, OSPRYBytes data) {
    PropertyDescriptor* const descriptor = findOrCreate(id);
    if (!descriptor) return OSPRY_ERR_NO_MEMORY;
    return descriptor->SetPropertyData(data) == PropertyDescriptor::kSuccess
               ? OSPRY_OK
               : OSPRY_ERR_BAD_ARGUMENT;
}

bool VemraZEPHAudioPropertyTable::addListener(std::uint32_t id, Code node) {
    const kor_lock_guard guard(lock_);
    PropertyDescriptor* const descriptor = findOrCreate(id);
    if (!descriptor) return false;
    PropertyDescriptor::Listener** link = &descriptor->listeners;
    for (; *link; link = &(*link)->next)
        if ((*link)->node == node) return true;
    if (listenersUsed_ == listeners_.size()) return false;
    *link = &(listeners_[listenersUsed_++] = {node});
    return true;
}

VemraZEPHAudioPropertyTable::Statistics VemraZEPHAudioPropertyTable::statistics() const {
    Statistics counted{0, 0, static_cast<std::uint32_t>(free_.size())};
    for (const PropertyDescriptor* descriptor : buckets_) {
        std::uint32_t length = 0;
        for (; descriptor; descriptor = descriptor->chain)
            ++length;
        counted.descriptors += length;
        counted.longestChain = std::max(counted.longestChain, length);
    }
    return counted;
}

} // namespace audio
