/*
 * Runs the registered subjects, last constructed first. The list head is null before any
 * constructor runs, so the files may initialise in any order.
 */
#include "encoder/bench/bench.h"

#include <cstdio>

namespace bench {
namespace {
const Subject* subjects = nullptr;
}

Subject::Subject(const char* title_, void (*run_)()) : title(title_), run(run_), next(subjects) {
    subjects = this;
}
} // namespace bench

int main() {
    for (const bench::Subject* subject = bench::subjects; subject; subject = subject->next) {
        std::printf("\n%s\n", subject->title);
        subject->run();
    }
}
