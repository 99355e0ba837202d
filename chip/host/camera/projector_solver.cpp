/*
 * Finds the small rotation that brings matched rays back into agreement, and corrects a
 * calibration by it. mend_projector() copies the calibration and the parameters out of the call's
 * buffers, Rays makes pairs of directions from the engine's matches, and ProjectorSolver fits one
 * rotation to them. The outcome goes back into the same buffers. Only a rotation matrix is
 * corrected; the line between the devices is taken as given.
 */
#include "chip/host/camera/projector_solver.h"

#include "camera/records/depth/calibration.h"
#include "camera/wire/projector_calibration.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace chip {

// --- the turn ------------------------------------------------------------------------------------

ProjectorSolver::Miss ProjectorSolver::miss(const Match& match, const Rotation& turn) const {
    // plane is the normal of the plane that the turned ray spans with the line between the
    // devices. At z = 1 that plane shows as a line, and dividing by steep gives the signed
    // distance from it, whatever the lengths of sent and between_. The gradient leaves out that
    // steep changes with the turn too.
    const Vector3 sent = turn(match.sent);
    const Vector3 plane = between_.cross(sent);
    const double steep = std::hypot(plane.x, plane.y);
    const Vector3 seen = match.seen * (1 / match.seen.z);
    return {plane.dot(seen) / steep, sent.cross(seen.cross(between_)) * (1 / steep)};
}

/// One step of least squares, in which matches count less the further off they are.
Vector3 ProjectorSolver::step(const std::vector<Match>& matches, const Rotation& turn,
                              double scale) const {
    Vector3 rows[3] = {}, right;
    for (const Match& match : matches) {
        const auto [distance, gradient] = miss(match, turn);
        const double share = distance / scale;
        // A match that is off by scale counts a quarter, one off by three times as much a
        // hundredth, so wrong matches hardly pull.
        const double weight = 1 / ((1 + share * share) * (1 + share * share));
        // Also drops a match whose distance is infinite or not a number, as when steep is 0. It
        // would spoil the sums.
        if (!(weight > 0)) continue;
        rows[0] = rows[0] + gradient * (weight * gradient.x);
        rows[1] = rows[1] + gradient * (weight * gradient.y);
        rows[2] = rows[2] + gradient * (weight * gradient.z);
        right = right - gradient * (weight * distance);
    }
    // Divided by the determinant, these are the columns of the inverse matrix.
    const Vector3 a = rows[1].cross(rows[2]), b = rows[2].cross(rows[0]),
                  c = rows[0].cross(rows[1]);
    const double determinant = rows[0].dot(a);
    // Without matches the determinant is 0. The zero vector then tells the caller to leave the
    // turn as it is.
    if (!(std::abs(determinant) > 0)) return {};
    return (a * right.x + b * right.y + c * right.z) * (1 / determinant);
}

std::optional<ProjectorSolver::Solution>
ProjectorSolver::operator()(const std::vector<Match>& matches) const {
    constexpr std::size_t least = 300;
    // Wide at first, so that matches many pixels off still pull, then narrower, until the wrong
    // ones have lost their weight. That makes 6 * 5 = 30 steps.
    constexpr double pixels[] = {16, 8, 4, 2, 1, 0.5};
    constexpr int steps = 5;
    Solution solution = {};
    for (const double scale : pixels)
        for (int i = 0; i < steps; ++i) {
            const Vector3 by = step(matches, solution.turn, scale * pixel_);
            // The vector's direction is the axis and its length the angle; zero has no axis, hence
            // the test. The new turn goes on the left, because the step was found for rays that
            // the earlier turns had already moved.
            if (by.length() > 0) solution.turn = Rotation::about(by, by.length()) * solution.turn;
        }

    for (const Match& match : matches) {
        const double after = miss(match, solution.turn).distance;
        // The same matches enter both averages, so that before and after can be compared.
        if (!(std::abs(after) < pixel_)) continue;
        const double before = miss(match, {}).distance;
        solution.before += before * before;
        solution.after += after * after;
        ++solution.agreeing;
    }
    // Of 1000 matches 500 must agree, of 400 still 300. This also keeps the divisor below from
    // being 0.
    if (solution.agreeing < std::max(least, matches.size() / 2)) return std::nullopt;
    const auto count = static_cast<double>(solution.agreeing);
    solution.before = std::sqrt(solution.before / count);
    solution.after = std::sqrt(solution.after / count);
    return solution;
}

// --- the call ------------------------------------------------------------------------------------

namespace {

struct Place {
    double x, y;
};

/// Where an ideal lens would show a point that this one shows there, in millimetres from its
/// centre.
Place straightened(const sDepthCameraModel& lens, Place at) {
    const double radius = std::hypot(at.x, at.y);
    const auto* const end = std::end(lens.observedRadius);
    const auto* after = std::upper_bound(lens.observedRadius, end, radius);
    // Picks the two entries around the radius, which needs ascending radii. Beyond the table the
    // last two are used and their line is extended. With observed radii 1 and 2 and ideal ones 1
    // and 2.2, a radius of 1.5 becomes 1.6.
    after = std::clamp(after, lens.observedRadius + 1, end - 1);
    const std::size_t i = static_cast<std::size_t>(after - lens.observedRadius) - 1;
    const double width = lens.observedRadius[i + 1] - lens.observedRadius[i];
    if (!(radius > 0) || !(width > 0)) return at;
    const double ideal = std::lerp(lens.idealRadius[i], lens.idealRadius[i + 1],
                                   (radius - lens.observedRadius[i]) / width);
    return {at.x * ideal / radius, at.y * ideal / radius};
}

Vector3 vector(const double (&of)[3]) { return {of[0], of[1], of[2]}; }
Vector3 turned(const double (&R)[9], const Vector3& by) {
    const auto row = [&](int i) { return Vector3{R[i], R[i + 1], R[i + 2]}.dot(by); };
    return {row(0), row(3), row(6)};
}

/// Makes rays of the engine's matches.
class Rays {
  public:
    Rays(const sCIspCmdChTarsaCalibration& module, const sGMCParams& params)
        : module_(module), config_(params.config), is_pair_(params.kind == sGMCParams::RGB_IR),
          scale_(is_pair_ ? params.shift.irScale : config_.processingScale),
          shift_{(is_pair_ ? params.shift.shiftX : config_.defaultShiftX) - 0.5,
                 (is_pair_ ? params.shift.shiftY : config_.defaultShiftY) - 0.5} {}

    /// From the middle of a window in the primary picture and its displacement in the other one,
    /// which is in 32nds of a pixel.
    void add(Place window, unsigned dx, unsigned dy) {
        constexpr unsigned most = 510 * 32, sign = 0x1000;
        if (dx > most) return;
        // A signed number of 13 bits: 0x1FFF gives 4095 - 4096 = -1, which is -1/32 of a pixel.
        const double down = static_cast<double>(dy & (sign - 1)) - (dy & sign);
        const Place match = {window.x + dx / 32.0 + shift_.x, window.y + down / 32 + shift_.y};
        // What the infrared camera sees always comes first. In a pair the colour picture is the
        // primary one, so window and match change places.
        if (is_pair_)
            matches.push_back({infrared(match), turned(module_.colorR, color(window))});
        else
            matches.push_back({infrared(window), turned(module_.projectorR, dot(match))});
    }

    /// The primary picture's width, in cells.
    std::size_t columns() const {
        return is_pair_ ? color_width() / 2 : cells(module_.irSensorWidth);
    }
    std::size_t rows() const {
        return is_pair_ ? static_cast<std::size_t>(config_.depthHeight) / 2
                        : cells(module_.irSensorHeight);
    }

    std::vector<ProjectorSolver::Match> matches;

  private:
    std::size_t cells(std::uint16_t pixels) const {
        // Rounds up to blocks of 8 pixels, each 4 cells wide: 550 pixels give 557 / 8 * 4 = 276
        // cells.
        return (static_cast<std::size_t>(std::ceil(scale_ * pixels)) + 7) / 8 * 4;
    }
    std::size_t color_width() const {
        return (static_cast<std::size_t>(std::ceil(config_.depthWidth)) + 15) / 16 * 16;
    }

    static Vector3 through(const sDepthCameraModel& lens, Place at) {
        const Place it = straightened(lens, at);
        return {it.x, it.y, lens.efl};
    }
    Vector3 infrared(Place at) const {
        const sDepthCameraModel& lens = module_.ir;
        const double pixel = lens.pixelSize / scale_;
        return through(lens, {pixel * at.x - lens.ppx, pixel * at.y - lens.ppy});
    }
    /// The projector's, in its own axes. The reference shows where its dots have hit a wall.
    Vector3 dot(Place at) const {
        const sDepthCameraModel& lens = module_.projector;
        const double pixel = lens.pixelSize / scale_;
        const Vector3 to_wall =
            through(lens, {pixel * at.x - lens.ppx - module_.projectorPadLeft * lens.pixelSize,
                           pixel * at.y - lens.ppy});
        // Stretches the ray until it meets the reference plane, then subtracts the offset, which
        // leaves the direction from the projector to that point on the wall.
        return to_wall *
                   (module_.referenceDistance / vector(module_.referenceNormal).dot(to_wall)) -
               vector(module_.referenceCameraT);
    }
    /// The engine gets the middle of the colour picture, and turns it by a quarter.
    Vector3 color(Place at) const {
        const sDepthCameraModel& lens = module_.color;
        const double pixel = lens.pixelSize * config_.colorWidth / config_.depthHeight;
        const double left = lens.pixelSize * (module_.colorSensorWidth - config_.colorWidth) / 2,
                     above = lens.pixelSize * (module_.colorSensorHeight - config_.colorHeight) / 2;
        const auto width = static_cast<double>(color_width());
        // The picture's y runs along the sensor's x, and its x against the sensor's y, so column 0
        // has the largest y there.
        return through(lens,
                       {left + pixel * at.y - lens.ppx, above + pixel * (width - at.x) - lens.ppy});
    }

    const sCIspCmdChTarsaCalibration& module_;
    const PCEDepthConfig& config_;
    // Has to stay ahead of scale_ and shift_, whose initialisers read it: members are initialised
    // in the order of their declaration.
    bool is_pair_;
    double scale_; ///< of the infrared picture
    Place shift_;
};

template <typename Number>
Number number_at(std::span<const std::byte> memory, std::size_t at) {
    Number number = {};
    // A number that would reach past the end reads as 0, so cells without a score in memory are
    // skipped.
    if (at + sizeof(number) <= memory.size())
        std::memcpy(&number, memory.data() + at, sizeof(number));
    return number;
}

void add_points(Rays& rays, std::span<const std::byte> list) {
    constexpr std::size_t head = 64;
    const std::size_t count = number_at<std::uint16_t>(list, 0);
    // The list's real size is a limit as well as the count: 88 bytes hold no more than three
    // points.
    for (std::size_t i = 0; i < count && head + 8 * (i + 1) <= list.size(); ++i) {
        const auto point = number_at<std::uint64_t>(list, head + 8 * i);
        const auto bits = [point](unsigned first, unsigned size) {
            return static_cast<unsigned>(point >> first & ((1u << size) - 1));
        };
        // From the lowest bit up: 16 bits of x and 12 of y, both in steps of two pixels, then 14
        // of dx and 13 of dy. An x of 100 means pixel 200.
        rays.add({2.0 * bits(0, 16), 2.0 * bits(16, 12)}, bits(28, 14), bits(42, 13));
    }
}

/// A cell stands for a window of 16 pixels, and the next one for one two pixels further.
void add_cells(Rays& rays, RpcServer::Buffers buffers) {
    constexpr std::size_t stride = 1216, score_stride = 448, every = 4;
    // A wider picture would otherwise read on into the next row of scores.
    const std::size_t columns = std::min(rays.columns(), score_stride);
    // One cell in 16 is used, which sets the windows 8 pixels apart. Cell 4 begins at pixel 8 and
    // has its middle at 16.
    for (std::size_t y = 0; y < rays.rows(); y += every)
        for (std::size_t x = 0; x < columns; x += every) {
            if (number_at<std::uint8_t>(buffers[sGMCParams::SCORES], y * score_stride + x) == 0)
                continue;
            const std::size_t at = y * stride + 2 * x;
            rays.add({2.0 * static_cast<double>(x) + 8, 2.0 * static_cast<double>(y) + 8},
                     number_at<std::uint16_t>(buffers[sGMCParams::DX], at),
                     number_at<std::uint16_t>(buffers[sGMCParams::DY], at));
        }
}

} // namespace

rpc::Status mend_projector(RpcServer::Buffers buffers) {
    // Why there is no better calibration.
    constexpr double too_few_agree = -3;
    sCIspCmdChTarsaCalibration module;
    sGMCParams params;
    if (buffers.size() <= sGMCParams::PARAMS ||
        buffers[sGMCParams::CALIBRATION].size() != sizeof(module) ||
        buffers[sGMCParams::PARAMS].size() != sizeof(params))
        return EXE_STATUS_RUN_ERROR_PARAMETER;
    std::memcpy(&module, buffers[sGMCParams::CALIBRATION].data(), sizeof(module));
    std::memcpy(&params, buffers[sGMCParams::PARAMS].data(), sizeof(params));
    // The call counts as done even without a solution; the status in the results tells the two
    // apart. The calibration's buffer is then left as it was.
    const auto answer = [&](double status) {
        params.results.status = status;
        std::memcpy(buffers[sGMCParams::PARAMS].data(), &params, sizeof(params));
        return EXE_STATUS_OK;
    };
    params.results = {};
    const bool is_pair = params.kind == sGMCParams::RGB_IR;

    Rays rays(module, params);
    if (buffers.size() == sGMCParams::BUFFERS)
        add_cells(rays, buffers);
    else
        add_points(rays, buffers[sGMCParams::POINTS]);
    const Vector3 between = vector(is_pair ? module.colorT : module.projectorT);
    const double pixel = module.ir.pixelSize / module.ir.efl;
    const auto solution = ProjectorSolver(between, pixel)(rays.matches);
    if (!solution) return answer(too_few_agree);

    double* const R = is_pair ? module.colorR : module.projectorR;
    // Turning each column gives turn * R: a ray passes through the old matrix first and then
    // through the turn, as it did in the solver.
    for (int column = 0; column < 3; ++column) {
        const Vector3 axis = solution->turn({R[column], R[3 + column], R[6 + column]});
        R[column] = axis.x;
        R[3 + column] = axis.y;
        R[6 + column] = axis.z;
    }
    params.results.code = static_cast<double>(solution->agreeing);
    // A tangent times the focal length is a distance on the infrared sensor.
    params.results.scoreBefore = solution->before * module.ir.efl;
    params.results.scoreAfter = solution->after * module.ir.efl;
    std::memcpy(buffers[sGMCParams::CALIBRATION].data(), &module, sizeof(module));
    return answer(0);
}

} // namespace chip
