#pragma once
// One transfer on an I2C bus, and the queue that the controllers keep them in.

#include "pellum/types.h"

#include <array>
#include <span>

struct sSMBRequest {
    enum Flags : std::uint16_t { READ = 1, WRITE = 2 };
    using Bytes = std::span<const unsigned char>;

    /// These two refer to the caller's buffers.
    static sSMBRequest Read(unsigned short dev, Bytes subAddr, unsigned char* pData,
                            std::size_t dataLen);
    static sSMBRequest Write(unsigned short dev, Bytes subAddr, const unsigned char* pData,
                             std::size_t dataLen);
    /// Carries register and value itself, high bytes first.
    static sSMBRequest QuickWrite(unsigned short dev, unsigned short reg, std::size_t regLen,
                                  unsigned int data, std::size_t dataLen);

    bool IsRead() const { return flags == READ; }
    Bytes SubAddr() const { return {quick ? quickBytes.data() : subAddr, subAddrLen}; }
    Bytes Data() const { return {quick ? &quickBytes[subAddrLen] : source, dataLen}; }
    /// The device's address as it travels.
    std::uint8_t AddressByte(bool read) const { return static_cast<std::uint8_t>(dev << 1 | read); }
    /// For the log: the register's first two bytes as a number.
    std::uint32_t Register(std::uint32_t none) const;

    std::uint64_t enqueued = 0; ///< time code
    TASK owner = 0;
    const unsigned char* subAddr = nullptr;
    const unsigned char* source = nullptr;
    unsigned char* destination = nullptr;
    std::size_t subAddrLen = 0;
    std::size_t dataLen = 0;
    SEMA notiSema = 0;
    Flags flags = WRITE;
    std::uint16_t dev = 0;
    std::array<unsigned char, 6> quickBytes = {};
    bool quick = false;
    bool synchronous = false; ///< its caller waits for it

    // Behind a bridge.
    std::uint8_t priority = 0;
    std::uint8_t cmdId = 0;
    bool notify = false; ///< the bridge interrupts when it is done
};

/// Oldest first.
template <std::size_t capacity>
class SmbQueue {
  public:
    std::size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    bool full() const { return size_ == capacity; }
    sSMBRequest& operator[](std::size_t n) { return requests_[(first_ + n) % capacity]; }
    sSMBRequest& back() { return (*this)[size_ - 1]; }

    sSMBRequest& push(const sSMBRequest& request) { return (*this)[size_++] = request; }
    sSMBRequest pop() {
        const sSMBRequest oldest = (*this)[0];
        first_ = (first_ + 1) % capacity;
        --size_;
        return oldest;
    }
    void clear() { size_ = 0; }
    /// The others keep their order.
    void drop(TASK owner) {
        for (std::size_t left = size_; left != 0; --left)
            if (const sSMBRequest request = pop(); request.owner != owner) push(request);
    }

  private:
    std::array<sSMBRequest, capacity> requests_;
    std::size_t first_ = 0, size_ = 0;
};

/// Bytes as hexadecimal digits, for traces. What doesn't fit is left out.
class HexText {
  public:
    explicit HexText(sSMBRequest::Bytes bytes, const char* format = "%02x");
    const char* c_str() const { return text_.data(); }

  private:
    std::array<char, 256> text_ = {};
};
