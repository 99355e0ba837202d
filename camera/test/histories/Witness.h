#pragma once
// What the host sees of one camera's stream, as a judge compares it.

#include "camera/test/histories/Device.h"

#include <cmath>

namespace camera::test {

/// Everything that the host has seen, by name. A name that begins with ~ is a measured value, where
/// a difference of up to `visible` isn't one.
using Sight = std::map<std::string, std::string>;
inline constexpr int visible = 16;
/// With what is just visible.
inline void note_measured(Sight& sight, const std::string& name, double value, double limit) {
    sight["~" + name] = std::to_string(std::lround(value * visible / limit));
}

class Witness {
  public:
    Witness(Device& device, std::uint16_t channel, Sight& sight);
    ~Witness() { device_.on_frame = nullptr; }

    /// Frames with more in them; before the start.
    void ask_for_sections();
    /// Notes the last of so many more frames, and how those just before it are. The hand shakes
    /// during the last few, after the picture has been noted. False: some don't come.
    bool watch(unsigned frames);
    /// What the firmware has told its host unasked, from the beginning or since it was forgotten.
    void note_reports();
    void forget_reports();
    /// To all commands that ask for something, but for those with one of these parts of names.
    void ask_all(std::span<const char* const> spared);

  private:
    void take(const Device::Frame& frame);
    void note_input(const HostBlock& block);
    void note_lens(const HostBlock& block);
    void note_light(const HostBlock& block);
    void note_picture(const chip::PreviewStream::Picture& picture);
    void note(const std::string& name, auto value) { sight_[name] = std::to_string(value); }
    void note_measured(const std::string& name, double value, double limit) {
        test::note_measured(sight_, name, value, limit);
    }

    Device& device_;
    const std::uint16_t channel_;
    Sight& sight_;
    unsigned seen_ = 0, last_ = 0; ///< frames, and the one to note
    unsigned exposed_ = 0, balanced_ = 0, focused_ = 0;
    double brightest_ = 0; ///< exposure
    std::map<std::string, unsigned> lights_;
    std::uint64_t before_ = 0; ///< when the last frame began
};

} // namespace camera::test
