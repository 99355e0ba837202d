#pragma once
// The eight networks of neural-fw's image. They are placeholders of our own, made by hand, that
// know the scene's face card and no real face. layouts.h says what they read and write.

#include "chip/host/neural/program_writer.h"
#include "neural/server/wire.h"

#include <optional>

namespace chip::builtin {

/// What a slot's network does, without the idle TDs. The slot must have one.
Procedure procedure_of(std::uint32_t slot, std::uint32_t number);
/// With all its procedures, and filled up to the sizes that the image has room for. Nothing when it
/// has outgrown them.
std::optional<NeuralProgram> program_of(std::uint32_t slot);

// Each is for so many objects, where it has more than one.
Procedure face_detector(std::uint32_t);
Procedure scene_detector(std::uint32_t);
Procedure attention_network(std::uint32_t);
Procedure landmark_network(std::uint32_t);
Procedure obstruction_network(std::uint32_t);
Procedure attribute_network(std::uint32_t objects);
Procedure template_network(std::uint32_t objects);
Procedure correlation_network(std::uint32_t objects);

} // namespace chip::builtin
