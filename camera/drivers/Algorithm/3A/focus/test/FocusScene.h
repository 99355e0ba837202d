#pragma once
// The small scene with depth: each focus window, each cell of the dense tiles and each blur tile
// shows a subject, and LookAt() fills their statistics for a position of the lens.

#include "camera/drivers/Algorithm/3A/focus/basics.h"
#include "camera/drivers/Algorithm/3A/test/SmallScene.h"

#include <random>

namespace aaa::test {

struct Subject {
    float position = 128; ///< of the lens, at which it is sharp
    float depth = 1;      ///< the share of its score that depends on focus; a flat wall has 0
};

class FocusScene : public SmallScene {
  public:
    static constexpr u16 window_side = 256, cell_side = 16; ///< pixels
    static constexpr int cells = 16;                        ///< each way
    static constexpr float dioptres_a_code = 10.0f / focus::last_code;

    /// With one window, and steps of 10, 21 and 25 at 30 frames a second.
    FocusScene();

    /// A Gaussian with a standard deviation of 40 codes, or what a thin lens leaves of a texture.
    bool thin_lens = false;
    /// The share by which each window's scores change at random from frame to frame.
    double noise = 0;
    focus::PerPlace<Subject> window;
    Subject cell[cells][cells];
    focus::PerPlace<Subject> blur_tile[BLURM_OBJECTS];
    sBlurMOutput blur = {};

    /// The same everywhere.
    void Place(Subject subject);
    void UseWindows(std::size_t count);
    /// 4 x 4 tiles of so many cells each way, from this cell on.
    void UseGrid(std::size_t grid, int left, int top, int side);
    void UseFaceWindow(u16 index);
    void UseBlurObject(eBlurMObject object);

    /// The next frame.
    void LookAt(u16 lens);
    /// The share of a subject's score that is left at this position.
    double Sharpness(Subject subject, u16 lens) const;
    /// The sum of the first filter in one cell; filter f has f + 1 times as much.
    u64 CellSum(int row, int column, u16 lens) const;
    _AF_Stat_Elem_Esko& WindowStats(std::size_t index) {
        return At<_AF_Stat_Elem_Esko>(Header().AFWindowOffset())[index];
    }

  private:
    void FillWindows(u16 lens);
    void FillTiles(u16 lens);
    void FillBlur(u16 lens);

    std::minstd_rand random_;
};

} // namespace aaa::test
