#include "arch/processor.h"
#include "graphics/core/ring_writer.h"

namespace graphics {

void post_event_record(const wire::EventRecord& record) {
    const RingClaim claim;
    const auto& [control, records] = kqoInitRecord->events;
    while (free_records(control->read, control->write) == 0)
        arch::relax(); // nothing here may get lost: the host waits for it
    records[control->write % wire::ring_size] = record;
    advance(*control);
    notify_host(); // a full mailbox holds others of the kind, which the host will hear
}

} // namespace graphics
