#pragma once

#include "pellum/port/port.h"
#include "pellum/tasks/CTaskPool.h"

/// The calling task's label, for log lines.
inline const char* own_task_label() {
    const char* const label = CTaskPool::Instance()->LabelGet(pellum::port::self());
    return label != nullptr ? label : "";
}
