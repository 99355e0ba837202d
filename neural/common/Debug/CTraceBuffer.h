#pragma once
// The latest trace lines, formatted, in memory that the host can read at any time. For tasks only.

#include "neural/common/Debug/wire.h"
#include "neural/common/misc/resources.h"
#include "pellum/objects/CObject.h"

#include <cstdarg>

class CTraceBuffer final : public CObject {
  public:
    /// The bit of an object's debug level that switches its trace lines on.
    static constexpr int traceBit = 0x40000000;

    CTraceBuffer(const char* name, CObject* parent, std::uint32_t entries);
    ~CTraceBuffer() override;

    void resetTraceBuffer();
    [[gnu::format(printf, 3, 4)]] void addItem(std::uint32_t category, const char* format, ...);
    void addItemV(std::uint32_t category, const char* format, va_list arguments);
    /// Null when the host has lent no memory.
    const sTraceEntry* Entries() const { return pPtr_; }

    static bool Wanted(int debugLevel) { return (debugLevel & traceBit) && instance != nullptr; }
    static CTraceBuffer* instance;

  private:
    neural::Mutex mutex_;
    const std::uint32_t entries_;
    std::uint32_t count_ = 0;
    sTraceEntry* const pPtr_;
};

/// Takes the debug level of the object that speaks, which is also the line's category.
#define NEURAL_TRACE(level, ...) NEURAL_TRACE_AS(level, level, __VA_ARGS__)
#define NEURAL_TRACE_AS(category, level, ...)                                                      \
    (CTraceBuffer::Wanted(level)                                                                   \
         ? CTraceBuffer::instance->addItem(static_cast<std::uint32_t>(category), __VA_ARGS__)      \
         : void())
