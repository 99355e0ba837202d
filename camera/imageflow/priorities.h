#pragma once
// The priorities of the filters' tasks; the lower number runs first. What a frame waits for comes
// before what only prepares later ones, and what scales with the picture's content comes last.

namespace imageflow::priority {

/// From the flow's own.
enum Relative : int {
    capture = -16,
    statistics = -15,
    lens_controller = -14,
    motion = 0,
    vision_resize = 1,
    user_agent = 2,
    exposure = 3,
    focus = 3,
    history = 4,
    picture_flow = 4,
    algorithm_control = 5,
    key_points = 5,
    tone_curve = 11,
    white_balance = 12,
    depth = 12,
    defect_pixels = 14,
    finger_detection = 76,
    attention = 79,
    lens_shading = 79,
    infrared_faces = 80,
};

/// Whatever the flow's own is.
enum Fixed : int {
    odometry = 50,
    tone_mapping = 120,
    phase_detection = 122,
    faces = 123,
    blur = 123,
    statistics_requests = 255,
};

} // namespace imageflow::priority
