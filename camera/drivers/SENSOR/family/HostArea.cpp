/*
 * Copies a calibration area out of the host's memory and hands out blocks of the copy. Read finds
 * the area through a boot argument; Block then follows 16-bit offsets that are stored in the area
 * itself. Its results are views, valid as long as the copy is.
 */
#include "camera/drivers/SENSOR/family/HostArea.h"

#include "pellum/link/CEnvironment.h"
#include "pellum/link/HostMemory.h"
#include "pellum/objects/CLogger.h"

#include <cstring>

namespace imx {

namespace {

constexpr std::size_t prefix = 36, size_at = 32, largest = 0x10000;

} // namespace

void HostArea::Read(const CObject& owner, unsigned bootArgument) {
    std::uint32_t address = 0;
    // A second call after success does nothing, while one after a failure tries again. A missing
    // argument or a zero address gives no error line.
    if (size_ != 0 || CEnvironment::instance->BootArg(bootArgument, &address) != 0 || address == 0)
        return;
    std::uint32_t size = 0;
    if (const pellum::HostMemory head(address, prefix); !head.bytes().empty())
        std::memcpy(&size, &head.bytes()[size_at], sizeof(size));
    if (size != 0 && size <= largest) {
        // Added in 64 bits, since an address such as 0xFFFFFFF0 plus 36 would wrap in 32.
        const pellum::HostMemory area(std::uint64_t{address} + prefix, size);
        bytes_ = {size, std::nothrow};
        if (!area.bytes().empty() && bytes_) {
            std::memcpy(bytes_.get(), area.bytes().data(), size);
            // Set last, so Bytes() stays empty after a failure.
            size_ = size;
            return;
        }
    }
    PELLUM_ERROR(owner.DbgLevelGet(), "%s: the host's calibration at %#x can't be used",
                 owner.NameGet(), address);
}

Nvm HostArea::Block(const CObject& owner, std::size_t pointer, std::size_t length) const {
    // Offsets count from behind the 36-byte prefix, which isn't copied. Before a successful Read
    // this gives 0, hence an empty block.
    const std::size_t offset = Bytes().le16(pointer);
    if (offset == 0) return Nvm({});
    const nvm::Bytes block = Bytes().from(offset);
    if (block.size() >= length) return Nvm(block.span());
    PELLUM_ERROR(owner.DbgLevelGet(), "%s: the host's calibration ends before its block at %zu",
                 owner.NameGet(), offset);
    return Nvm({});
}

} // namespace imx
