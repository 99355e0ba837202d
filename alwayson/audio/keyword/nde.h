#pragma once
// The keyword detector: front end, mean normalisation, network and decoder, and the decision to
// trigger. Not thread-safe. There is one context at a time; it comes from the heap, and all of its
// tables from the work area that the blob names.

#include "alwayson/audio/keyword/blob_wire.h"

#include <span>

struct nde_context;

/// The blob fills the first `size` bytes of the buffer, which has to stay until the context is
/// destroyed. Null when anything in it is out of range, or when a context exists.
nde_context* nde_create(std::span<std::byte> buffer, std::size_t size);
/// Whether the last blob was refused for its header. Holds until nde_destroy().
bool nde_configuration_invalid();
void nde_destroy(nde_context* handle);

// Both answer -1 for a handle that isn't the live one.
/// Keeps the alignment of the frames.
int nde_reset(nde_context* handle);
/// The state is that before a trigger has cleared the best candidate.
int nde_process(nde_context* handle, const std::int16_t* samples, int count, bool* triggered,
                VoiceTriggerEngineState* state);
