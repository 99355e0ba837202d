#include "alwayson/OSPRY/bus/I2CService.h"

#include "alwayson/OSPRY/bus/I2CDevice.h"
#include "alwayson/OSPRY/bus/SCMClient.h"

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
