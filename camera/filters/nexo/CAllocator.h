#pragma once
// One block for all the buffers of a job: say what each needs, then allocate once. For one task.

#include <cstdint>

class CAllocatorLinear {
  public:
    enum Type : std::uint32_t {
        ALLOC_TYPE_SHARED, ///< with the host
        ALLOC_TYPE_NEXO,   ///< with the neural accelerator's firmware
        ALLOC_TYPE_TOT
    };
    static constexpr std::uint32_t kMaxRequests = 1000;

    /// `maxSize` 0: any.
    CAllocatorLinear(std::uint64_t maxSize, Type type);
    ~CAllocatorLinear() { deallocate(); }
    CAllocatorLinear(const CAllocatorLinear&) = delete;
    CAllocatorLinear& operator=(const CAllocatorLinear&) = delete;

    // Each answers 1; what goes wrong stops the firmware.

    /// allocate() will write the buffer's address into `slot`. It is the size that is rounded up to
    /// the alignment: buffers are aligned when all ask for the same.
    int request(std::uint64_t* slot, std::uint64_t size, std::uint32_t alignment);
    int allocate();
    int deallocate(); ///< and forgets the slots, which may be gone by now

    void* startAddr() const { return startAddr_; }
    std::uint64_t totSize() const { return totSize_; }
    /// By which the neural accelerator knows the block; -1: it doesn't.
    std::int32_t index() const { return index_; }

  private:
    struct Request {
        std::uint64_t offset;
        std::uint64_t* slot;
    };
    void* FromNexo();

    const Type type_;
    std::int32_t index_ = -1;
    const std::uint64_t maxSize_;
    std::uint64_t totSize_ = 0;
    std::uint32_t totReq_ = 0;
    void* startAddr_ = nullptr;
    Request requests_[kMaxRequests] = {};
};
