// camera-photograph IMAGE NAME KELVIN...: the wide camera looks at the photograph NAME.ppm under
// each of these lamps, and the host saves its previews as NAME-KELVIN.png.

#include "camera/demo/run.h"
#include "camera/records/host/sections_3a.h"
#include "chip/files.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/camera/shading.h"

#include <cstdio>
#include <cstdlib>

namespace {

constexpr std::uint16_t wide = 0;
constexpr std::uint32_t whole_sensor = 0, width = 1056, height = 756;

// The picture callback links the parts: it keeps is_settled_ up to date for `settle`, and saves a
// picture whenever `save` has left a path. It holds `this`, so the object must stay where it was
// built.
class Show {
  public:
    explicit Show(chip::CameraSystem& system) : system_(system) {
        stream_.on_picture = [this](const chip::PreviewStream::Picture& it) { take(it); };
    }

    bool hang_up(const std::string& name) {
        const auto file = chip::read_file((name + ".ppm").c_str());
        const auto photograph = file ? chip::Photograph::read(*file) : nullptr;
        // A file that can't be read and one that isn't a usable photograph end the same way.
        if (photograph == nullptr) return false;
        const float across = 2 * system_.board.scene().optics[wide].field;
        // The photograph's area spans twice the camera's field and has the preview's proportions:
        // 1.056 across makes 0.756 high.
        const auto view = chip::Area::around(0, 0, across, across * height / width);
        system_.board.scene().surfaces = chip::subjects::photograph(photograph, view);
        return true;
    }

    /// Each lamp has a stream of its own, so white balance begins anew.
    bool light(double kelvin, const std::string& path) {
        // The lamp is changed before the stream starts, so its first frames are already lit by it.
        system_.board.scene().light.kelvin = kelvin;
        return chip::start_shading_and_tones(system_.camera, wide) &&
               stream_.configure(whole_sensor, width, height) && stream_.start() && settle() &&
               save(path) && stream_.stop();
    }

  private:
    bool settle() {
        constexpr unsigned enough = 6, patience = 240; // frames
        // Six pictures in a row must be settled, and a single unsettled one starts the count
        // again. After 240 frames the lamp is given up. The wait comes before the flag is read, so
        // a value left by the previous lamp isn't counted.
        for (unsigned calm = 0, frames = 0; calm < enough; ++frames) {
            if (frames == patience || !stream_.wait_for_pictures(1)) return false;
            calm = is_settled_ ? calm + 1 : 0;
        }
        return true;
    }
    /// Fine pictures take the models long, and the first two are still coarse.
    bool save(const std::string& path) {
        set_detail(chip::Detail::fine);
        // The path is still empty during these two pictures, so the callback doesn't save them.
        if (!stream_.wait_for_pictures(2)) return false;
        path_ = path;
        if (!stream_.wait_for_pictures(1)) return false;
        set_detail(chip::Detail::coarse);
        // The callback empties the path only after a successful save, so an empty path here means
        // that the file was written.
        return path_.empty();
    }
    void set_detail(chip::Detail detail) {
        system_.board.front_end().set_detail(detail);
        system_.board.isp().set_detail(detail);
    }
    void take(const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto* const exposure = block.section<sCIspMetaDataSharedAE>();
        const auto* const colours = block.section<sCIspMetaDataSharedAWB>();
        // A picture that lacks either section counts as unsettled, and both exposure and white
        // balance must be stable.
        is_settled_ = exposure != nullptr && colours != nullptr && exposure->aeStable != 0 &&
                      colours->stable != 0;
        // Without the white balance section the path stays set, and `save` then reports a failure.
        if (path_.empty() || colours == nullptr) return;
        const chip::HeldTime held(system_.host.coprocessor());
        if (!picture.save(path_.c_str())) return;
        // The first figure is the lamp's true temperature, the second what the firmware's white
        // balance took it for.
        std::printf("%4.0f K, taken for %4u K: build/%s\n", system_.board.scene().light.kelvin,
                    colours->cct, path_.c_str());
        path_.clear();
    }

    chip::CameraSystem& system_;
    chip::PreviewStream stream_{system_.camera, wide};
    bool is_settled_ = false;
    std::string path_; ///< where the next picture goes, if anywhere
};

} // namespace

int main(int argc, char** argv) {
    // The program needs an image, a name and at least one lamp.
    if (argc < 4) return 2;
    return camera::demo::run(argc, argv, [&](chip::CameraSystem& system) {
        const std::string name = argv[2];
        Show show(system);
        if (!show.hang_up(name) || !system.camera.start(1 << wide)) return false;
        // The argument is used twice, as a number for the lamp and as text for the file, so "2700"
        // gives NAME-2700.png. The first lamp that fails ends the run.
        for (const char* const kelvin : std::span(argv + 3, argv + argc))
            if (!show.light(std::atof(kelvin), name + '-' + kelvin + ".png")) return false;
        return true;
    });
}
