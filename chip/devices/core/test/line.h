#pragma once

#include "chip/device.h"

/// What a model has reported.
struct Level : chip::Line {
    void set(bool level) override { raised = level; }
    bool raised = false;
};
