#pragma once
// What comes back for a request: a response, which has the bytes of a read behind its header, or a
// fault.

#include "camera/drivers/SPMI/CSpmiRequest.h"

class CSpmiResponse {
  public:
    /// False for a command byte that the controller doesn't have.
    bool Initialize(std::uint32_t header) {
        header_ = header;
        shape_ = SpmiShape::Of(header & 0xFF);
        return shape_.command != SPMI_NO_COMMAND;
    }

    eSpmiCommand Command() const { return shape_.command; }
    std::uint8_t Size() const {
        return shape_.maxSize > 1 ? (header_ & (shape_.maxSize - 1)) + 1 : shape_.maxSize;
    }
    /// The bytes that follow the header.
    std::span<std::uint8_t> Data() { return std::span(data_).first(shape_.reads ? Size() : 0); }

    bool Answers(const CSpmiRequest& request) const {
        return request.Command() == Command() && request.Id() == shape_.IdOf(header_) &&
               request.Size() == Size() &&
               (!shape_.HasShortAddress() || request.Address() == (header_ & shape_.addressMask));
    }

  private:
    std::uint32_t header_ = 0;
    SpmiShape shape_ = {SPMI_NO_COMMAND, 0, 0, 0, false};
    std::array<std::uint8_t, SpmiShape::largest> data_ = {};
};

struct CSpmiFault {
    /// Types 2 and 3 are a raw error word.
    enum Type : std::uint32_t { extended, queued };

    std::uint32_t word = 0;
    std::uint32_t extension = 0; ///< of an `extended` one

    std::uint32_t TypeGet() const { return word >> 30; }
    std::uint32_t Command() const { return word & 0xFF; }
    bool OfMaster() const { return (word & 1 << 14) != 0; }
    std::uint32_t Id() const { return OfMaster() ? word >> 12 & 3 : word >> 8 & 15; }
    std::uint32_t Address() const { return word >> 16 & 0xFF; }
    std::uint32_t Error() const { return TypeGet() == queued ? word >> 24 & 7 : extension & 0x7F; }
    std::uint32_t QueueId() const { return word >> 27 & 7; }
    bool HasData() const { return (extension & 1 << 15) != 0; }
    std::uint32_t Data() const { return extension >> 16 & 0xFF; }
};
