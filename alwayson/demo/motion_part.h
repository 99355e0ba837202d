#pragma once

/// Boots the image with its motion services and shows each of them. False when a scene goes wrong.
bool show_motion(const char* image);
