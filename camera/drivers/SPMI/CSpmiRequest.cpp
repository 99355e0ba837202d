/*
 * Builds the header word and payload of one bus command, and checks that its id, address and size
 * suit it. SpmiShape::Of() tells what a command may carry, and the request's methods check against
 * that shape. Initialize() has to come first, then one of the two methods that add address and
 * data; a request is ready to send only if both succeed.
 */
#include "camera/drivers/SPMI/CSpmiRequest.h"

#include "pellum/objects/CLogger.h"

#include <algorithm>

SpmiShape SpmiShape::Of(std::uint32_t code) {
    static constexpr SpmiShape shapes[] = {
        {SPMI_EXT_WRITE, 16, 16, 0xFF, false},      {SPMI_EXT_READ, 16, 16, 0xFF, true},
        {SPMI_EXT_WRITE_LONG, 8, 8, 0xFFFF, false}, {SPMI_EXT_READ_LONG, 8, 8, 0xFFFF, true},
        {SPMI_REG_WRITE, 32, 1, 0x1F, false},       {SPMI_REG_READ, 32, 1, 0x1F, true},
        {SPMI_MASTER_WRITE, 1, 1, 0xFF, false},     {SPMI_MASTER_READ, 1, 1, 0xFF, true},
        {SPMI_REG0_WRITE, 128, 1, 0, false},
    };
    // Unsigned subtraction tests a whole range: 0x2F - 0x20 = 15 lies within the 16 codes of
    // SPMI_EXT_READ, while a code below the start wraps and fails.
    for (const SpmiShape& shape : shapes)
        if (code - shape.command < shape.codes) return shape;
    const bool plain = code >= SPMI_RESET && code <= SPMI_AUTHENTICATE;
    return {plain ? static_cast<eSpmiCommand>(code) : SPMI_NO_COMMAND, 1, 0, 0, false};
}

int CSpmiRequest::Initialize(eSpmiCommand command, std::uint8_t id, bool requestFlag,
                             bool interruptEnable, SEMA semaphore) {
    const SpmiShape shape = SpmiShape::Of(command);
    shape_.command = SPMI_NO_COMMAND;
    // A byte such as 0x21 is refused although Of() knows it, because SizeSet() adds the size
    // later.
    if (shape.command != command || command == SPMI_NO_COMMAND) {
        PELLUM_ERROR(debugLevel_, "%s: Unsupported cmdId %#02x", __func__, command);
        return 1;
    }
    if (id >= 16) {
        PELLUM_ERROR(debugLevel_,
                     shape.ToMaster() ? "%s: Invalid Master Id param out of range %u"
                                      : "%s: Invalid Slave Id param out of range %u",
                     __func__, id);
        return 1;
    }
    shape_ = shape;
    // SPMI_EXT_READ for slave 5 with both flags gives 0xC520.
    header_ = command | (shape.ToMaster() ? (id & 3u) << 12 : std::uint32_t{id} << 8) |
              (requestFlag ? flag : 0) | (interruptEnable ? interrupt : 0);
    semaphore_ = semaphore;
    // Transfer() uses its request objects again, and an old destination would make a write look
    // like a read.
    destination_ = nullptr;
    size_ = 0;
    return 0;
}

int CSpmiRequest::AddressSet(std::uint16_t address) {
    const std::uint32_t mask = shape_.addressMask;
    if (mask == 0) {
        PELLUM_ERROR(debugLevel_, "%s: No address for cmdId %#02x", __func__, Command());
        return 1;
    }
    header_ = (header_ & ~(mask << 16)) | (address & mask) << 16;
    return 0;
}

int CSpmiRequest::SizeSet(std::uint8_t size, bool reads) {
    constexpr const char* check = "DataSizeCheck";
    if (Command() == SPMI_NO_COMMAND || shape_.maxSize == 0)
        PELLUM_ERROR(debugLevel_, "%s: No size for cmdId %#02x", check, Command());
    else if (size == 0 || size > shape_.maxSize)
        PELLUM_ERROR(debugLevel_, "%s: Data size invalid, cmdId %#02x, expected %u, got %u", check,
                     Command(), shape_.maxSize, size);
    else if (reads != shape_.reads)
        PELLUM_ERROR(debugLevel_, "%s: No data for cmdId %#02x", check, Command());
    else {
        size_ = size;
        // Three bytes with SPMI_EXT_WRITE_LONG make the command byte 0x32.
        header_ = (header_ & ~0xFFu) | (Command() + size - 1);
        return 0;
    }
    return 1;
}

int CSpmiRequest::InitializeReadInternal(std::uint16_t address, std::uint8_t* destination,
                                         std::uint8_t size) {
    if (AddressSet(address) != 0 || SizeSet(size, true) != 0) return 1;
    destination_ = destination;
    return 0;
}

int CSpmiRequest::InitializeWriteInternal(std::uint16_t address, const std::uint8_t* data,
                                          std::uint8_t size) {
    const bool toRegister0 = Command() == SPMI_REG0_WRITE;
    // SPMI_REG0_WRITE has no address, so AddressSet() would fail. SizeSet() must pass before the
    // copy, as it keeps the size within the payload's 16 bytes.
    if ((!toRegister0 && AddressSet(address) != 0) || SizeSet(size, false) != 0) return 1;
    std::copy_n(data, size, payload_.begin());
    // Writing 0x5A to register 3 of slave 5 gives 0x5A030540, without flags.
    if (shape_.maxSize == 1) // its byte travels in the header
        header_ = (header_ & 0xFFFFFF) | (data[0] & (toRegister0 ? 0x7Fu : 0xFFu)) << 24;
    return 0;
}
