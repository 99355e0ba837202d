/*
 * Tells the host what a light sensor's chip is and gives it access to the chip's registers.
 * Requests that neither method recognises go on to OSPRYService. The driver must have been set
 * before a request arrives, since both methods dereference it.
 */
#include "alwayson/OSPRY/sensors/LightSensorService.h"

OSPRYResult LightSensorService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id != zeph::property::sensor_information) return OSPRYService::getProperty(id, request);
    struct {
        LightSensorDriver::Information chip;
        char name[8];
    } answer{driver->information(), {}};
    // At most seven characters go into the zeroed array, so the name always ends in a null byte.
    std::memcpy(answer.name, record->name, strnlen(record->name, sizeof answer.name - 1));
    return request.answer(answer);
}

OSPRYResult LightSensorService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    using zeph::RegisterAccess;
    static constexpr OSPRYHandler<LightSensorDriver> commands[] = {
        {zeph::command::read_registers, sizeof(RegisterAccess),
         [](LightSensorDriver& chip, OSPRYRequest& r) {
             const auto access = r.read<RegisterAccess>();
             if (access.count > access.most) return OSPRY_ERR_BAD_ARGUMENT;
             if (access.count > r.reply.size()) return OSPRY_ERR_NO_SPACE;
             r.replyLength = access.count;
             return chip.readRegister(access.address, r.reply.first(access.count));
         }},
        {zeph::command::write_registers, sizeof(RegisterAccess),
         [](LightSensorDriver& chip, OSPRYRequest& r) {
             const auto access = r.read<RegisterAccess>();
             // A count above the limit is cut down to it here, where a read refuses it. With a
             // limit of 8, a count of 12 and 8 bytes after the header, those 8 are passed on.
             const std::size_t count = std::min<std::size_t>(access.count, access.most);
             if (count > r.data.size() - sizeof access) return OSPRY_ERR_BAD_ARGUMENT;
             return chip.writeRegister(access.address, r.data.subspan(sizeof access, count));
         }},
    };
    if (const auto result = OSPRY_serve(commands, *driver, code, request)) return *result;
    return OSPRYService::processCommand(code, request);
}
