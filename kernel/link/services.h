#pragma once
// The host link of an image: its endpoints, and what the kernel does with those that are its own.

#include "kernel/status.h"

/// Builds what the image's record asks for, on mailboxes that have started.
kor_status _kor_link_start();
