#pragma once
// Where the lens would rest without a drive, along one axis: what is left between place and drive,
// slowly averaged. With the third order nothing of the shake comes through.

class GravityOffset {
  public:
    double Step(double rest) {
        const double sum = b[0] * (rest + in_[2]) + b[1] * (in_[0] + in_[1]) - a[0] * out_[0] -
                           a[1] * out_[1] - a[2] * out_[2];
        in_[2] = in_[1], in_[1] = in_[0], in_[0] = rest;
        out_[2] = out_[1], out_[1] = out_[0], out_[0] = sum;
        return sum;
    }

  private:
    static constexpr double b[] = {3.0812373014166297e-8, 9.24371190424988e-8};
    static constexpr double a[] = {-2.987433650055722, 2.974946132665442, -0.987512236110736};

    double in_[3] = {}, out_[3] = {};
};
