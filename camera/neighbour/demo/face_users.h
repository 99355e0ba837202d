#pragma once
// What the firmware does with the faces that it has found, besides telling the host.

#include "camera/neighbour/demo/FaceWatch.h"

namespace neighbour {

/// Exposure and focus keep to somebody who comes near. Starts the stream, and leaves it running.
bool come_near(FaceWatch& it);
/// The tele camera tells of the faces that the wide one has found. Before it nothing streams.
bool tell_of_partner(FaceWatch& it);

} // namespace neighbour
