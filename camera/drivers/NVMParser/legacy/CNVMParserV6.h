#pragma once
// The later generations of the legacy parser. Sensor drivers build the sixth, which reads all.

#include "camera/drivers/NVMParser/legacy/CNVMParserV1.h"

template <unsigned generation>
class CNVMParserOfGeneration : public CNVMParserV1 {
  public:
    CNVMParserOfGeneration(const char* name, CObject* parent, std::span<std::uint8_t> image)
        : CNVMParserV1(name, parent, image, generation) {}
};

using CNVMParserV2 = CNVMParserOfGeneration<2>;
using CNVMParserV3 = CNVMParserOfGeneration<3>;
using CNVMParserV4 = CNVMParserOfGeneration<4>;
using CNVMParserV5 = CNVMParserOfGeneration<5>;
using CNVMParserV6 = CNVMParserOfGeneration<6>;
