// The service "zeph-voicetrigger": joins the controller to the audio service and to the host.

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/audio/voice/VemraZEPHVoiceTriggerController.h"
#include "alwayson/audio/voice/check.h"
#include "alwayson/services.h"

namespace voice {
namespace {

// Joins three parties by callbacks. Packets enter through _sDataCallback and go to the
// controller's queue; triggers leave through _sSendTrigger as reports to the host. Both are plain
// functions, so the service's own address travels with them as context. setUp() gives the
// controller its way out, and start() then asks the audio service for packets.
class VemraZEPHVoiceTriggerOSPRYService final : public OSPRYService {
  public:
    OSPRYResult init(RunLoop*) override {
        controller_.init();
        return OSPRY_OK;
    }
    OSPRYResult setUp(RunLoop*) override { return controller_.start(_sSendTrigger, this); }

    void start(RunLoop* loop) override {
        using namespace audio::ControllerProperties;
        constexpr char name[] = "zeph-audio";
        OSPRYServiceRecord* microphones;
        // This call is true on success, whereas the property calls below return an OSPRYResult,
        // where zero is success. Without the audio service the controller never gets
        // systemReady().
        if (!OSPRY_service_find_by_name(name, &microphones))
            return AUDIO_LOG("failed to find %s service", name);
        const audio::DataCallbackRegistration registration{_sDataCallback, this};
        OSPRY_service_set_property(microphones, kDataCallback, &registration, sizeof registration,
                                   this);
        audio::KeshamInfo info;
        std::size_t size = sizeof info;
        // size goes in as the room in info and comes back as the length written. info starts
        // uninitialised, so any length but its 32 bytes leaves the controller without it;
        // systemReady() follows all the same.
        if (!OSPRY_service_get_property(microphones, kKeshamInfoProperty, &info, &size, this) &&
            size == sizeof info)
            controller_.setKeshamInfo(info);
        controller_.systemReady(*loop);
    }

    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override {
        const OSPRYResult result = controller_.getProperty(id, request);
        // Only OSPRY_ERR_UNSUPPORTED passes the request on to the base class. Any other error of
        // the controller's is the final answer.
        return result == OSPRY_ERR_UNSUPPORTED ? OSPRYService::getProperty(id, request) : result;
    }
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest&) override {
        // The controller gets the id alone, so the request's data play no part here.
        return controller_.setProperty(id);
    }
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override {
        const OSPRYResult result = controller_.processCommand(code, request);
        return result == OSPRY_ERR_UNSUPPORTED ? OSPRYService::processCommand(code, request)
                                               : result;
    }

  private:
    using Self = VemraZEPHVoiceTriggerOSPRYService;

    static void _sDataCallback(void* service, OSPRYBytes packet, std::uint64_t timeStamp,
                               std::uint64_t sampleTime) {
        // Both times are 64-bit integers, so the compiler would not notice them swapped.
        if (service)
            static_cast<Self*>(service)->controller_.enqueueData({timeStamp, sampleTime, packet});
    }

    static OSPRYResult _sSendTrigger(void* service, std::uint16_t reportType, OSPRYBytes event,
                                     std::uint32_t count) {
        const Self* const self = static_cast<Self*>(service);
        if (!self) KOR_abort("null service in VemraZEPHVoiceTriggerOSPRYService::_sSendTrigger()");
        // The header counts the event alone: 156 for a VoiceTriggerEventRecord.
        const OSPRYReportHeader header =
            OSPRY_report_header_init(reportType, event.size(), ZephPacketKind::report, count);
        const OSPRYBytes pieces[] = {OSPRY_bytes_of(header), event};
        // The wake reason is the phrase, whatever the reportType.
        OSPRY_endpoint_report_wake(self->endpoint, self->record, zeph::wake::phrase, pieces);
        return OSPRY_OK;
    }

    VemraZEPHVoiceTriggerController controller_;
};

VemraZEPHVoiceTriggerOSPRYService voice_trigger_service;

} // namespace
} // namespace voice

// The address is a constant, so this pointer is set before any constructor runs at start-up.
constinit OSPRYService* const OSPRY_services::voice_trigger = &voice::voice_trigger_service;
