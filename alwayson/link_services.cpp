// The camera's links, and the service through which the host reaches them.

#include "alwayson/OSPRY/links/IspTarsaService.h"
#include "alwayson/services.h"

namespace {

namespace isp_link = zeph::link;

IspTarsaService isp_tarsa_service;

/// Carries the motion service's samples to the camera, and the camera's wishes back.
class IspMotionService final : public GaldrinService {
    void start(RunLoop* loop) override {
        motion_ = OSPRY_service_named("vqa");
        GaldrinService::start(loop);
    }
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override {
        return id == isp_link::motion_rate ? OSPRY_forward_get(motion_, id, request)
                                           : GaldrinService::getProperty(id, request);
    }
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override {
        if (suspended || (id != isp_link::motion_rate && id != isp_link::motion_option))
            return GaldrinService::setProperty(id, request);
        if (id == isp_link::motion_option) {
            if (!request.hasWord(1)) return OSPRY_ERR_BAD_ARGUMENT;
            request.data = request.data.subspan(4, 4); // behind the link's index
        }
        return OSPRY_forward_set(motion_, id, request);
    }

    OSPRYServiceRecord* motion_ = nullptr;
} isp_motion_service;

/// Gives the camera the chips on the hub's I2C buses.
class IspControlService final : public GaldrinService {
    void start(RunLoop* loop) override {
        i2c_ = OSPRY_service_named("i2c");
        GaldrinService::start(isp_tarsa_service.runLoop ? isp_tarsa_service.runLoop : loop);
    }
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override {
        if (code == isp_link::ping || code == isp_link::ping_answer ||
            code == isp_link::read_ping || code >= zeph::command::first_internal)
            return GaldrinService::processCommand(code, request);
        return i2c_ ? OSPRY_forward_command(i2c_, code, request.data, request)
                    : OSPRY_ERR_NO_DEVICE;
    }

    OSPRYServiceRecord* i2c_ = nullptr;
} isp_control_service;

OSPRYServiceRecord* OSPRY_link_service_for(std::uint32_t index) {
    constexpr const char* names[isp_link::count] = {"galdrin", "ispcontrol", "isptarsa"};
    return index < isp_link::count ? OSPRY_service_named(names[index]) : nullptr;
}

class GaldrinControlService final : public OSPRYService {
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override {
        if (id == isp_link::last_payload) {
            OSPRYServiceRecord* const link = OSPRY_link_service_for(isp_link::tarsa);
            return link ? OSPRY_forward_get(link, id, request) : OSPRY_ERR_BAD_ARGUMENT;
        }
        if (id != isp_link::statistics) return OSPRYService::getProperty(id, request);
        constexpr isp_link::Index order[] = {isp_link::motion, isp_link::tarsa, isp_link::control};
        std::byte all[isp_link::count][sizeof(isp_link::Statistics)] = {};
        for (std::size_t i = 0; i < isp_link::count; ++i) {
            OSPRYRequest part{.reply = all[i]};
            OSPRY_forward_get(OSPRY_link_service_for(order[i]), id, part);
        }
        return request.answer(all);
    }

    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override {
        const auto pass_on = [&](std::uint32_t index) {
            OSPRYServiceRecord* const link = OSPRY_link_service_for(index);
            return link ? OSPRY_forward_set(link, id, request) : OSPRY_ERR_BAD_ARGUMENT;
        };
        switch (id) {
        case isp_link::enabled:
        case isp_link::configuration:
        case isp_link::motion_option:
            return request.hasWord(0) ? pass_on(request.word()) : OSPRY_ERR_BAD_ARGUMENT;
        case isp_link::hexdump:
            return pass_on(isp_link::tarsa);
        case isp_link::statistics:
            for (std::uint32_t index = 0; index < isp_link::count; ++index)
                pass_on(index);
            return OSPRY_OK;
        case zeph::property::locked:
            return OSPRY_OK;
        default:
            return OSPRYService::setProperty(id, request);
        }
    }

    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override {
        if (code != isp_link::ping && code != isp_link::read_ping)
            return OSPRYService::processCommand(code, request);
        OSPRYServiceRecord* const link = OSPRY_link_service_for(request.read<std::uint8_t>());
        if (!link || request.data.empty()) return OSPRY_ERR_BAD_ARGUMENT;
        return OSPRY_forward_command(link, code, request.data.subspan(1), request);
    }
} galdrin_control_service;

} // namespace

namespace OSPRY_services {
constinit OSPRYService* const galdrin = &isp_motion_service;
constinit OSPRYService* const isp_control = &isp_control_service;
constinit OSPRYService* const isp_tarsa = &isp_tarsa_service;
constinit OSPRYService* const galdrin_control = &galdrin_control_service;
} // namespace OSPRY_services
