#pragma once
// A script that changes what the focus and the stabiliser work with, one line for each sample:
//
//     # places: command 1, x, y and z in µm; -1000 leaves one as it is
//     1 -1000 -1000 120.5
//
// A line has up to eight numbers: the command, three values with a fraction, and four whole ones.

#include "camera/common/HeapArray.h"

#include <cstdint>
#include <span>

class AFTestScript {
  public:
    struct Command {
        std::uint32_t command;
        std::int32_t fixed[3]; ///< 8 fraction bits
        std::int32_t whole[4];
    };

    /// False: there is no memory, and no script any more.
    bool Load(std::span<const char> text, bool append);
    std::size_t Count() const { return count_; }

    /// There has to be one. After the last comes the first.
    Command Next();
    bool IsAtStart() const { return next_ == 0; }
    void Restart() { next_ = 0; }

  private:
    HeapArray<Command> commands_;
    std::size_t count_ = 0, next_ = 0;
};
