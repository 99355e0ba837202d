// The probes look for their chip on the bus that they are given. What they build gives no light.

#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/STROBE/CStrobeDunmor.h"
#include "camera/drivers/STROBE/CStrobeFenwa.h"
#include "pellum/check.h"

#include <new>

namespace {

struct Chip {
    std::uint16_t identifier;
    unsigned short address;
};

class DarkStrobe final : public CStrobeDriver {
  public:
    DarkStrobe(const char* name, CObject* parent, CSMBusController* bus, const Chip& chip)
        : CStrobeDriver(name, parent, nullptr, bus, chip.address), identifier_(chip.identifier) {}

    std::uint64_t IDGet() const override { return identifier_; }
    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }
    void PowerOff() override {}
    int SetStrobe(unsigned int) override { return 0; }
    void DurationGet(unsigned int* first, unsigned int* second) override { *first = *second = 0; }
    void SetLEDType(eFlashLEDType type, unsigned short) override { ledType_ = type; }
    eFlashLEDType GetLEDType() const override { return ledType_; }

  private:
    const std::uint16_t identifier_;
};

CStrobeDriver* probe(const Chip& chip, CSMBusController* bus, const char* name, CObject* parent) {
    const unsigned char reg = 0;
    unsigned char value;
    if (bus->Read(chip.address, &reg, 1, &value, 1, bus->defaultTimeout) != SMB_OK) {
        bus->CounterAdd(-1u); // that was no error of the bus's
        return nullptr;
    }
    CStrobeDriver* const hDriver = new (std::nothrow) DarkStrobe(name, parent, bus, chip);
    PELLUM_CHECK(ASSERT, hDriver != 0);
    return hDriver;
}

} // namespace

#define PROBE(Driver, ...)                                                                         \
    CStrobeDriver* Driver::IsAttached(CSMBusController* bus, const char* name, CObject* parent,    \
                                      unsigned long) {                                             \
        return probe({__VA_ARGS__}, bus, name, parent);                                            \
    }
PROBE(CStrobeFenwa, 0x00B6, 0x55)
PROBE(CStrobeDunmor, 0x0E75, 0x30)
