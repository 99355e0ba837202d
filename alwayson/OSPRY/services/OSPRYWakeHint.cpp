#include "alwayson/OSPRY/services/OSPRYWakeHint.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/core/report_descriptor.h"

OSPRYResult OSPRYWakeHint::getPropertyByName(const char* name, OSPRYRequest& request) {
    if (std::strcmp(name, "ZephSupportsCobrel") == 0) return request.answer(std::uint8_t{1});
    return OSPRYService::getPropertyByName(name, request);
}

OSPRYResult OSPRYWakeHint::getReportDescriptor(OSPRYRequest& request) {
    return request.answer(OSPRY_report_descriptor(0xff00, 0xff, 1));
}

void OSPRY_wakehint_send() {
    static constinit OSPRYServiceRecord* record = nullptr;
    if (!record) OSPRY_service_find_by_name("wakehint", &record);
    const std::uint8_t hint = 1; // its value means nothing
    OSPRY_service_publish_event(record, 0, OSPRY_get_current_timestamp(), &hint, sizeof hint);
}
