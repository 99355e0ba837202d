#pragma once
// What a lens's damping gel adds to the drive: up to two terms that resist, and give way in time.

#include "camera/numerics/filter_design.h"

#include <cmath>

class GelTerms {
  public:
    /// A second term acts only beside the first.
    void Design(unsigned terms, const float (&rho)[2], const float (&tau)[2], float period) {
        terms_ = terms;
        for (unsigned i = 0; i < terms_; ++i) {
            sLeadCoeff& it = filters_[i];
            GetAntidampingLeadFilterCoeffs(rho[i], tau[i], period, &it);
            // A module's memory may hold anything.
            if (!(tau[i] > 0) || !std::isfinite(it.k) || !std::isfinite(it.a)) it = {};
        }
    }
    void Take(const sLeadCoeff (&terms)[2]) {
        terms_ = 2;
        for (unsigned i = 0; i < terms_; ++i)
            Term(i) = terms[i];
    }
    unsigned Terms() const { return terms_; }
    sLeadCoeff& Term(unsigned i) { return filters_[i]; }

    float Step(float x) {
        float sum = 0;
        for (unsigned i = 0; i < terms_; ++i)
            sum += CalculateLeadFilter(x, &filters_[i]);
        return sum;
    }
    void Reset() {
        for (sLeadFilter& it : filters_)
            ResetLeadFilter(&it);
    }

  private:
    unsigned terms_ = 0;
    sLeadFilter filters_[2] = {};
};
