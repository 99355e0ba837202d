#pragma once
// A voice coil that gets one command word for each move. The chip damps the lens by itself.

#include "camera/drivers/FOCUS/CAutoFocusOpenLoop.h"

class CAutoFocusVoiceCoil final : public CAutoFocusOpenLoop {
  public:
    /// How a move of at least so many codes is damped.
    struct Stride {
        std::uint16_t codes;
        std::uint16_t bits;
        std::uint32_t preface = 0; ///< three bytes that go ahead of the word
    };
    /// The way between rest and infinity. Without a step there is none.
    struct Ramp {
        std::uint16_t step = 0; ///< codes
        std::uint16_t bits = 0;
        std::uint32_t delay = 0; ///< ns
    };
    enum class Start : std::uint8_t { whenFound, whenWoken };
    struct Row {
        focus::Chip chip;
        /// A command word is a shifted code with some bits around it.
        int reg = focus::no_register;
        std::uint8_t shift = 0;
        std::uint16_t undamped = 0;
        std::initializer_list<Stride> strides = {}; ///< the short ones first
        Start start = Start::whenFound;
        focus::Script startUp = {};
        bool resets = false; ///< Reset repeats the start-up
        focus::Write park;
        bool parksAlways = false;  ///< even without current
        bool parksForGood = false; ///< it forgets its code then, and parks when it is deleted
        Ramp down = {}, up = {};
    };

    CAutoFocusVoiceCoil(const char* name, CObject* parent, CSMBusController* ioCtrl,
                        const Row& row);
    ~CAutoFocusVoiceCoil() override;

    int Reset() override;
    using CAutoFocusDevice::MoveToPosition;
    int MoveToPosition(unsigned short position) override;
    bool InfinityToStandby(unsigned int* delay) override;
    bool StandbyToInfinity(unsigned int* delay) override;

  private:
    int Wake() override;
    int Park() override;
    unsigned WordOf(std::uint16_t code, std::uint16_t bits) const {
        return static_cast<unsigned>(code << row_.shift | bits);
    }
    int Drive(std::uint16_t code, std::uint16_t bits);

    const Row& row_;
};
