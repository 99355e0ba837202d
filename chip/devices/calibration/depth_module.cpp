/*
 * Computes a depth camera's data files from a scene. factory_file() chooses by number between the
 * calibration record and a reference. A reference is rendered pixel by pixel in
 * recorded_reference(), shrunk if its dots are sparse, and given a trailer; packed_reference()
 * then compresses the picture and carries the trailer over unchanged. Both rely on the trailer
 * being the last 20 bytes. Record and rendering derive their angles from the same optics, so a
 * change to one needs the other.
 */
#include "chip/devices/calibration/depth_module.h"

#include "arch/round_up.h"
#include "chip/devices/calibration/depth_files.h"
#include "chip/devices/calibration/lz4_block.h"
#include "chip/devices/depth/dot_codes.h"

#include <cstring>
#include <memory>

namespace chip::calibration {

namespace {

// Stand-ins for the sensors' pixels, in millimetres. Only what they cover counts.
constexpr double infrared_pixel = 0.0028, color_pixel = 0.0022;

constexpr std::uint32_t alignment = 8; ///< of the engine's pictures, in pixels
constexpr double sparse_scale = 0.8;

struct Trailer {
    std::uint32_t index;
    DotMode mode;
    std::uint32_t celsius[2]; ///< a double, which isn't aligned
    std::uint32_t format;
};
// A real double would give the struct an alignment of 8 and pad it to 24 bytes.
static_assert(sizeof(Trailer) == 20);

// The scene's order of cameras matters here: 3 is infrared and 2 the front camera.
const Optics& infrared_of(const Scene& scene) { return scene.optics[3]; }
const Optics& front_of(const Scene& scene) { return scene.optics[2]; }

/// `reach` is the largest radius of interest, in pixels.
sDepthCameraModel measured_lens(const Optics& optics, double pixel, double width, double height,
                                double reach) {
    sDepthCameraModel lens;
    lens.pixelSize = pixel;
    // The field is the tangent of half the horizontal angle. With 0.5, 1104 pixels of 0.0028 mm
    // give a focal length of 3.09 mm.
    lens.efl = pixel * width / (2 * optics.field);
    lens.ppx = pixel * width / 2;
    lens.ppy = pixel * height / 2;
    const double corner = std::hypot(width, height) / 2;
    // Taken from the member's type, so that the number of rings follows the record's array.
    constexpr std::size_t rings = std::size(decltype(lens.idealRadius){});
    for (std::size_t i = 0; i < rings; ++i) {
        // Dividing by one less than the number of rings puts the first at the centre and the last
        // exactly at the reach.
        const double radius = reach * static_cast<double>(i) / (rings - 1);
        // The distortion goes by the squared share of the half diagonal. It passes 1 where the
        // reach lies outside the picture: the default module's last ring has about 1.13.
        const double share = radius / corner;
        lens.idealRadius[i] = pixel * radius;
        lens.observedRadius[i] =
            pixel * radius * optics.distorted(static_cast<float>(share * share));
    }
    return lens;
}

// Mounts are in metres, the record in millimetres: 0.012 against -0.013 gives 25. The third
// component is left alone.
void put_offset(double (&millimetres)[3], const Mount& to, const Mount& from) {
    millimetres[0] = 1000.0 * (to.x - from.x);
    millimetres[1] = 1000.0 * (to.y - from.y);
}

} // namespace

sCIspCmdChTarsaCalibration measured_depth_module(const Scene& scene, const DepthModule& module) {
    const Optics &infrared = infrared_of(scene), &front = front_of(scene);
    sCIspCmdChTarsaCalibration record;
    record.version = 1;
    for (std::uint8_t i = 0; i < sizeof(record.uuid); ++i)
        record.uuid[i] = i;

    // The projector's record is a copy of the infrared one, so its rings must reach into the
    // padding. They are centred, so the wider pad counts on both sides: 1104 + 2 * 80 columns by
    // 1312 rows reach 911 pixels.
    const double reach =
        std::hypot(module.width + 2 * std::max(module.pad_left, module.pad_right), module.height) /
        2;
    record.ir = measured_lens(infrared, infrared_pixel, module.width, module.height, reach);
    record.irSensorWidth = module.width;
    record.irSensorHeight = module.height;
    record.color = measured_lens(front, color_pixel, module.color_width, module.color_height,
                                 std::hypot(module.color_width, module.color_height) / 2);
    record.colorSensorWidth = module.color_width;
    record.colorSensorHeight = module.color_height;
    record.colorCameraEFLCoeffs[1] = record.color.efl;
    put_offset(record.colorT, front.place, infrared.place);

    // The infrared camera has recorded the references, too.
    record.projector = record.ir;
    record.projectorPadLeft = module.pad_left;
    record.projectorPadRight = module.pad_right;
    put_offset(record.projectorT, scene.dots.place, infrared.place);
    put_offset(record.referenceCameraT, scene.dots.place, infrared.place);
    record.referenceDistance = 1000 * module.wall_metres;
    record.referenceNormal[2] = 1;
    // These are the diagonal of a 3 by 3 matrix, which stands for no turn.
    for (double* const turn : {record.colorR, record.projectorR})
        turn[0] = turn[4] = turn[8] = 1;
    return record;
}

std::vector<std::byte> recorded_reference(const Scene& scene, const Recording& recording,
                                          const DepthModule& module) {
    const Optics& optics = infrared_of(scene);
    // The tangent that one pixel spans at the centre.
    const float pitch = 2 * optics.field / module.width;
    // Scales a squared radius in pixels so that it is 1 at the picture's corner, as the distortion
    // expects.
    const float per_corner =
        4 / static_cast<float>(module.width * module.width + module.height * module.height);
    const auto metres = static_cast<float>(module.wall_metres);
    // How far the camera sits from the projector, as a tangent seen from the wall: 0.025 m aside
    // at 0.5 m is 0.05. Added to a pixel's direction, it gives the projector's direction to the
    // same spot.
    const float aside_x = (optics.place.x - scene.dots.place.x) / metres;
    const float aside_y = (optics.place.y - scene.dots.place.y) / metres;
    Dots dots = scene.dots;
    // Only the copy gets the recording's temperature; the scene keeps its own. The function refers
    // to the caller's recording, so neither dots nor pattern may outlive this call.
    dots.celsius = [&] { return recording.celsius; };
    const DotPattern pattern(dots);
    const std::size_t groups = is_dense(recording.mode) ? 2 : 1;

    depth::Light picture{module.pad_left + module.width + module.pad_right, module.height};
    // Moves on by one for each pixel, so the loops have to go row by row.
    std::uint16_t* pixel = picture.samples.data();
    for (int row = 0; row < picture.height; ++row)
        for (int column = 0; column < picture.width; ++column) {
            // The brightest sample is 2000 + 50000 = 52000, which fits 16 bits. Without the limit
            // of 1, overlapping groups could exceed that.
            constexpr float surroundings = 2000, full = 50000;
            // Measured from the middle of the unpadded picture, at pixel centres: with 32 columns
            // of padding, column 32 lies at -551.5, and those before it further out.
            const float x = static_cast<float>(column - module.pad_left) + 0.5f -
                            static_cast<float>(module.width) / 2;
            const float y = static_cast<float>(row) + 0.5f - static_cast<float>(module.height) / 2;
            const float further = optics.straightened((x * x + y * y) * per_corner) * pitch;
            float light = 0;
            for (std::size_t group = 0; group < groups; ++group)
                light += pattern.light(group, x * further + aside_x, y * further + aside_y);
            *pixel++ = static_cast<std::uint16_t>(surroundings + full * std::min(light, 1.0f));
        }
    if (!is_dense(recording.mode)) {
        const auto smaller = [](int size) {
            // 1216 columns become 972.8, then 973, then 976, the next multiple of 8; 1312 rows
            // become 1056. The sampling still uses exactly 0.8, so rounding adds a margin and
            // doesn't stretch the dots.
            const auto scaled = static_cast<std::uint32_t>(std::ceil(sparse_scale * size));
            return static_cast<int>(arch::round_up(scaled, alignment));
        };
        picture = depth::resampled(picture, smaller(picture.width), smaller(picture.height),
                                   depth::Sampling::scaled(sparse_scale));
    }

    std::vector<std::byte> file = depth::packed(depth::against_surroundings(picture));
    Trailer trailer = {recording.index, recording.mode, {}, 0};
    std::memcpy(trailer.celsius, &recording.celsius, sizeof(recording.celsius));
    const auto* const bytes = reinterpret_cast<const std::byte*>(&trailer);
    file.insert(file.end(), bytes, bytes + sizeof(trailer));
    return file;
}

std::vector<std::byte> packed_reference(std::span<const std::byte> reference) {
    // The input must end in a trailer; with fewer than 20 bytes the subtraction would wrap around.
    const auto picture = reference.first(reference.size() - sizeof(Trailer));
    const std::vector<std::byte> block = lz4_block(picture);
    // Both sizes are in bytes and leave out the trailer. The remaining twelve words are zero,
    // which makes the header 64 bytes.
    const std::uint32_t header[16] = {0x765A7249, 1, static_cast<std::uint32_t>(picture.size()),
                                      static_cast<std::uint32_t>(block.size())};
    std::vector<std::byte> file;
    for (const std::span<const std::byte> part :
         {std::span<const std::byte>(std::as_bytes(std::span(header))),
          std::span<const std::byte>(block), reference.last(sizeof(Trailer))})
        file.insert(file.end(), part.begin(), part.end());
    return file;
}

std::vector<std::byte> factory_file(const Scene& scene, std::uint32_t type) {
    if (type == calibration_file) {
        const auto record =
            std::make_unique<sCIspCmdChTarsaCalibration>(measured_depth_module(scene));
        const auto bytes = std::as_bytes(std::span(record.get(), 1));
        return {bytes.begin(), bytes.end()};
    }
    // Numbers from one base up to the next belong to one mode, and those below 0x140 other than
    // the calibration file count as sparse.
    const DotMode mode = type >= dense_references  ? DotMode::dense
                         : type >= weak_references ? DotMode::sparse_low_power
                                                   : DotMode::sparse;
    // Works because each base is a multiple of 0x40. File 0x142 is low-power sparse reference 2,
    // recorded at 20 + 20 * 2 = 60 degrees.
    const unsigned number = type % (weak_references - sparse_references);
    return packed_reference(recorded_reference(scene, {mode, number, reference_celsius(number)}));
}

} // namespace chip::calibration
