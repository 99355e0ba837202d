#include "arch/processor.h"
#include "graphics/core/ring_writer.h"

namespace graphics {

void post_event_record(const wire::EventRecord& record) {
    const RingClaim claim;
    const auto& [control, records] = kqoInitRecord->events;
    // Nothing here may get lost: the host waits for it.
    while (free_records(control->read, control->write) == 0) {
        notify_host();
        arch::relax();
    }
    records[control->write % wire::ring_size] = record;
    advance(*control);
    while (tell_host() == KOR_ST_FULL)
        arch::relax();
}

} // namespace graphics
