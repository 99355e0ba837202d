#pragma once
// The records in which the controller hands on what the host asks for. Each holds references to
// the host's buffers, and they go with the record's own last release: also when a stopped filter or
// a full pipe drops it.

#include "camera/wire/general_process.h"
#include "pellum/buffers/CBuffer.h"
#include "pellum/buffers/CBufferPoolStatic.h"

/// Lists of operations and actions, for the vision agent.
struct sGeneralProcessGPInfo {
    static constexpr std::uint32_t max_gp_buffer_nbr = 16;

    void ForEachBuffer(auto visit) const {
        for (CBuffer* const it : {opBuf, actBuf, metaBuf})
            visit(it);
        for (CBuffer* const it : ioBufs)
            visit(it);
    }

    std::uint32_t unused = 0, ioBufTot = 0;
    CBuffer *opBuf = nullptr, *actBuf = nullptr, *metaBuf = nullptr;
    std::uint64_t receiveTime = 0, dispatchTime = 0; ///< time codes
    CBuffer* ioBufs[max_gp_buffer_nbr] = {};
};
static_assert(sizeof(sGeneralProcessGPInfo) == 176);

/// The buffers of a warp's message to the agent. An sFrameExtraInfo goes with them.
enum eStripJobBuffer : std::size_t {
    STRIP_JOB_INPUT,
    STRIP_JOB_OUTPUT,
    STRIP_JOB_PARAMETERS,
    STRIP_JOB_METADATA,      ///< may be absent
    STRIP_JOB_HOST_METADATA, ///< likewise
    STRIP_JOB_BUFFER_TOT
};

template <typename Record>
class CRequestPool final : public CBufferPoolStatic {
  public:
    CRequestPool(const char* name, CObject* parent, std::size_t buffers)
        : CBufferPoolStatic(name, parent, buffers, sizeof(Record)) {}

    /// A buffer with a copy of the record and references of its own; null when none is free.
    CBuffer* Carry(const Record& record) {
        CBuffer* const carrier = Get(0);
        if (carrier == nullptr) return nullptr;
        carrier->PayloadSet(sizeof(Record));
        *static_cast<Record*>(carrier->DataPointer()) = record;
        record.ForEachBuffer([](CBuffer* it) { it != nullptr ? it->Retain() : void(); });
        return carrier;
    }
    void Return(CBuffer* carrier) override {
        static_cast<const Record*>(carrier->DataPointer())->ForEachBuffer([](CBuffer* it) {
            it != nullptr ? it->Release() : void();
        });
        CBufferPoolStatic::Return(carrier);
    }
};
