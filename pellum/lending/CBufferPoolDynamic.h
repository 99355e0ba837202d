#pragma once
// A pool whose memory the host lends. It has descriptors only; its manager adds what the host lends
// under the pool's identifier, and gets each buffer after its last release: for the host, or for
// another trip.
//
// That release may wait for the host, so it is for tasks only.

#include "pellum/buffers/CBufferPool.h"

class CBufferPoolDynamicManager;

class CBufferPoolDynamic : public CBufferPool {
  public:
    /// `noWiring`: the firmware never looks into the buffers. `synced`: a buffer that is shown to
    /// the host twice is listed once. The last flag changes nothing: every buffer is unwired with
    /// the sizes that it was wired with.
    CBufferPoolDynamic(const char* name, CObject* parent, CBufferPoolDynamicManager* manager,
                       bool cached, std::size_t id, std::size_t buffers, std::size_t bundledBlocks,
                       const std::size_t* size, const std::size_t* alignment,
                       const std::size_t* stride, bool noWiring, bool synced, bool perBufferSizes);
    /// Without planes, until Configure().
    CBufferPoolDynamic(const char* name, CObject* parent, CBufferPoolDynamicManager* manager,
                       bool cached, std::size_t id, std::size_t buffers, bool noWiring, bool synced,
                       bool perBufferSizes);
    ~CBufferPoolDynamic() override; ///< when nobody holds a buffer; the host gets what is free

    /// The planes of the buffers that come from now on. The host lends none meanwhile. 0, or -1.
    int Configure(std::size_t bundledBlocks, const std::size_t* size, const std::size_t* alignment,
                  const std::size_t* stride);
    int Configure(std::size_t bundledBlocks, const std::size_t* size, const std::size_t* alignment,
                  const std::size_t* stride, const sCompressBufferConfig* pCompressConfig);

    void Return(CBuffer* buffer) override;
    bool ToBeSynced() const { return toBeSynced_; }

    // --- for the manager ---
    /// One address for each plane of the pool. False: no descriptor has come free in that time.
    bool Add(std::uint64_t tag, const void* const* blockArray, int timeout);

    /// What a buffer had of the host's.
    struct Memory {
        std::size_t id;
        std::uint64_t tag;
        std::size_t blocks;
        const void* blockArray[CBuffer::idTot];
    };
    /// A buffer that has returned is free again, with the memory that it has.
    void Refill(CBuffer* buffer);
    /// It gives up its memory and is there for the next. The pool may be gone afterwards.
    Memory Vacate(CBuffer* buffer);

    using CObject::Info;
    int Info() const override;

  protected:
    /// A buffer over memory that the caller names, with one reference; it leaves as lent ones do.
    /// Null when every descriptor is in use.
    CBuffer* BufferLink(std::uint64_t tag, std::size_t blocks, const void* const* blockArray,
                        const std::size_t* size, const std::size_t* stride,
                        const std::size_t* payload);

  private:
    void CBufferPoolDynamicInit(std::size_t id, bool noWiring);
    int Reconfigure(std::size_t bundledBlocks, const std::size_t* size,
                    const std::size_t* alignment, const std::size_t* stride,
                    const sCompressBufferConfig* compressConfig);
    void Fill(CBuffer* buffer, std::uint64_t tag, const void* const* blockArray);
    Memory MemoryOf(const CBuffer* buffer) const;
    void Wire(const CBuffer* buffer) const;

    CBufferPoolDynamicManager* const hManager_;
    std::size_t received_ = 0;
    std::size_t returned_ = 0;
    bool toBeWired_ = false;
    const bool toBeSynced_;
};
