#include "camera/drivers/I2C/smb_request.h"

#include "arch/big_endian.h"
#include "camera/common/SysUtil.h"
#include "pellum/check.h"

#include <algorithm>
#include <cstdio>

sSMBRequest sSMBRequest::Write(unsigned short dev, Bytes subAddr, const unsigned char* pData,
                               std::size_t dataLen) {
    PELLUM_CHECK(ASSERT, pData != 0);
    PELLUM_CHECK(ASSERT, dataLen > 0);
    return {.enqueued = IspTimeCodeGet(),
            .subAddr = subAddr.data(),
            .source = pData,
            .subAddrLen = subAddr.size(),
            .dataLen = dataLen,
            .dev = dev};
}

sSMBRequest sSMBRequest::Read(unsigned short dev, Bytes subAddr, unsigned char* pData,
                              std::size_t dataLen) {
    sSMBRequest request = Write(dev, subAddr, pData, dataLen);
    request.flags = READ;
    request.destination = pData;
    return request;
}

sSMBRequest sSMBRequest::QuickWrite(unsigned short dev, unsigned short reg, std::size_t regLen,
                                    unsigned int data, std::size_t dataLen) {
    PELLUM_CHECK(ASSERT, (dataLen > 0) && (dataLen <= sizeof(data)));
    PELLUM_CHECK_TEXT(ASSERT, "subAddrLen <= 2", regLen <= sizeof(reg));
    sSMBRequest request = {.enqueued = IspTimeCodeGet(),
                           .subAddrLen = regLen,
                           .dataLen = dataLen,
                           .dev = dev,
                           .quick = true};
    unsigned char* next = request.quickBytes.data();
    while (regLen-- > 0)
        *next++ = static_cast<unsigned char>(reg >> 8 * regLen);
    while (dataLen-- > 0)
        *next++ = static_cast<unsigned char>(data >> 8 * dataLen);
    return request;
}

std::uint32_t sSMBRequest::Register(std::uint32_t none) const {
    return SubAddr().empty() ? none : arch::big_endian(SubAddr());
}

HexText::HexText(sSMBRequest::Bytes bytes, const char* format) {
    std::size_t used = 0;
    for (const unsigned char byte : bytes) {
        used += static_cast<std::size_t>(
            std::snprintf(&text_[used], text_.size() - used, format, byte));
        if (used >= text_.size()) return;
    }
}
