#pragma once
// The host's part when a depth camera's calibration is to be mended: it finds how the projector has
// turned, or the colour camera beside the infrared one. It knows no more than the call brings.
//
//     server.serve(sGMCParams::procedure, chip::mend_projector);
//
// A match is right when the ray of the frame's pixel, the ray of the projector's dot and the line
// between both devices lie in one plane. The same holds for the rays of two cameras.

#include "chip/host/camera/rpc_server.h"
#include "chip/surroundings/geometry.h"

#include <optional>
#include <vector>

namespace chip {

class ProjectorSolver {
  public:
    struct Match {
        Vector3 seen; ///< by the infrared camera, in the common axes
        Vector3 sent; ///< by the projector, in its own
    };
    struct Solution {
        Rotation turn;        ///< of the projector, in the common axes, from where it was thought
        double before, after; ///< how far the matches are off, as tangents
        std::size_t agreeing;
    };

    /// The line from the camera to the projector, and what a pixel is as a tangent.
    ProjectorSolver(const Vector3& between, double pixel) : between_(between), pixel_(pixel) {}

    /// None: too few matches agree.
    std::optional<Solution> operator()(const std::vector<Match>& matches) const;

  private:
    struct Miss {
        double distance;  ///< of what is seen from the line where it should be, as a tangent
        Vector3 gradient; ///< by a small turn of the projector
    };
    Miss miss(const Match& match, const Rotation& turn) const;
    Vector3 step(const std::vector<Match>& matches, const Rotation& turn, double scale) const;

    Vector3 between_;
    double pixel_;
};

rpc::Status mend_projector(RpcServer::Buffers buffers);

} // namespace chip
