#include "alwayson/OSPRY/bus/I2CService.h"

#include "alwayson/OSPRY/bus/I2CDevice.h"
#include "alwayson/OSPRY/bus/SCMClient.h"
#include "alwayson/kernel/patches.h"

OSPRYResult I2CService::init(RunLoop* loop) {
    board_ = &OSPRYBoard::get();
    return OSPRYService::init(loop);
}

OSPRYResult I2CService::access(const Request& request, BusDevice::Buffer data, bool isRead) {
    if (!board_) return OSPRY_fail("I2CService", 80, OSPRY_ERR_GENERAL);
    const auto address_byte = static_cast<std::uint16_t>(request.device << 1);
    const auto use = [&](BusDevice& device) {
        if (const OSPRYResult result = device.open()) return result;
        return isRead ? device.readRegister(request.address, data)
                      : device.writeRegister(request.address, data);
    };

    if (board_->busKind(request.bus) == OSPRYBoard::BusKind::controller) {
        I2CController* const controller = board_->i2cController(request.bus);
        if (!controller) return OSPRY_fail("I2CService", 132, OSPRY_ERR_GENERAL);
        I2CDevice device(controller, address_byte, request.flags);
        return use(device);
    }

    const auto channels = board_->channels(OSPRYBoard::register_access);
    if (!channels) return OSPRY_fail("I2CService", 90, OSPRY_ERR_GENERAL);
    const kor_lock_guard guard(lock_);
    SCMClient device(
        board_->scriptBus(request.bus),
        {.address = request.device,
         .registerWidth = std::uint8_t(request.flags & I2CDevice::wide_registers ? 2 : 1),
         .bigEndian = !(request.flags & I2CDevice::low_byte_first)},
        channels->immediate);
    device.submit(SCMClient::immediate);
    const OSPRYResult result = use(device);
    device.close();
    return result;
}

OSPRYResult I2CService::probe(RunLoop*, std::uint32_t*) {
    std::uint16_t identity = 0;
    const OSPRYResult result = access({0, 0, zeph::board::companion_address, 0},
                                      std::as_writable_bytes(std::span(&identity, 1)), true);
    OSPRY_log(OSPRY_level::information, "I2CService", 54, "brell presence test: %x", identity);
    has_companion_ = result == OSPRY_OK && identity == zeph::board::companion_identity;
    return OSPRY_OK;
}

bool I2CService::allowed(const Request& request) const {
    return !board_->isProtected(request.bus) || OSPRY_patch_i2c_allow_all.get() != 0 ||
           (has_companion_ && request.device == zeph::board::companion_address);
}

OSPRYResult I2CService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    if (code == 0) return OSPRY_OK;
    if (code != read && code != write) return OSPRYService::processCommand(code, request);

    constexpr std::size_t data_offset = sizeof(Request) + 1, longest_read = 128;
    const auto wanted = request.read<Request>();
    const std::size_t count = request.read<std::uint8_t>(sizeof wanted);
    if (request.data.size() < data_offset + (code == write ? count : 0) ||
        (code == read && count > longest_read))
        return OSPRY_ERR_BAD_ARGUMENT;
    if (code == write) {
        if (!allowed(wanted)) return OSPRY_ERR_NO_DEVICE;
        auto data = request.read<std::array<std::byte, UINT8_MAX>>(data_offset);
        return access(wanted, {data.data(), count}, false);
    }
    // A read that is refused has its length, too.
    if (count > request.reply.size()) return OSPRY_ERR_NO_SPACE;
    const std::span reply = request.reply.first(count);
    std::ranges::fill(reply, std::byte{});
    request.replyLength = count;
    return allowed(wanted) ? access(wanted, reply, true) : OSPRY_ERR_NO_DEVICE;
}
