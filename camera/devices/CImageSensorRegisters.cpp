// How a sensor's register tables get onto its bus, and the log of that.

#include "camera/devices/CImageSensor.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace {

constexpr std::size_t address_size = 2;
constexpr std::size_t longest_run = 59; // values in one transfer

/// What is left of a register table.
class Table {
  public:
    Table(const unsigned short* words, std::size_t count) : words_(words), count_(count) {}

    bool empty() const { return count_ == 0; }

    /// Takes the next run of consecutive registers, as it goes over the bus: the first address with
    /// its high byte first, then the values. `buffer` may be the run's own memory.
    std::span<const unsigned char> take_run(unsigned char* buffer) {
        const unsigned first = address(0);
        std::size_t length = 1;
        while (length < std::min(count_, longest_run) && address(length) == first + length)
            ++length;
        // A value moves to a place before its pair, or within it: none is lost.
        for (std::size_t i = 0; i < length; ++i)
            buffer[address_size + i] = value(i);
        buffer[0] = static_cast<unsigned char>(first >> 8);
        buffer[1] = static_cast<unsigned char>(first);
        words_ += 2 * length;
        count_ -= length;
        return {buffer, address_size + length};
    }

    /// The value in the first pair for a register; `otherwise` without one.
    unsigned char find(unsigned wanted, unsigned char otherwise) const {
        for (std::size_t i = 0; i < count_; ++i)
            if (address(i) == wanted) return value(i);
        return otherwise;
    }

  private:
    unsigned address(std::size_t pair) const { return words_[2 * pair]; }
    unsigned char value(std::size_t pair) const {
        return static_cast<unsigned char>(words_[2 * pair + 1]);
    }

    const unsigned short* words_;
    std::size_t count_;
};

} // namespace

CSMBusController* CImageSensor::Bus() const { return static_cast<CSMBusController*>(ioCtrl_); }

int CImageSensor::sendSensorConfig(unsigned long count, const unsigned short* table) {
    int failure = 0;
    for (Table rest(table, count); !rest.empty();) {
        unsigned char buffer[address_size + longest_run];
        const auto run = rest.take_run(buffer);
        const int result = ioCtrl_->Write(i2cAddress_, &run[0], address_size, &run[address_size],
                                          run.size() - address_size, CIOController::defaultTimeout);
        if (failure == 0) failure = result;
        LogWrite(run);
    }
    return failure;
}

int CImageSensor::sendSensorConfigQueued(unsigned long count, unsigned short* table) {
    PELLUM_CHECK_TEXT(ASSERT, "p && cfgsize", table != nullptr && count != 0);
    for (Table rest(table, count); !rest.empty();) {
        const auto run = rest.take_run(reinterpret_cast<unsigned char*>(table));
        const std::size_t length = run.size() - address_size;
        Bus()->EnqueueWrite(i2cAddress_, &run[0], address_size, &run[address_size], length,
                            CIOController::defaultTimeout);
        LogWrite(run);
        table += 2 * length;
    }
    return Bus()->Trigger(true, I2C_UPDATE_UNTIMED, 0);
}

void CImageSensor::RegisterListSearch(const sRegSearchEntry* search, unsigned short searchCount,
                                      const unsigned short* table, unsigned long tableCount,
                                      unsigned char* out, bool useDefault) {
    const Table pairs(table, tableCount);
    for (std::size_t i = 0; i < searchCount; ++i)
        out[i] = pairs.find(search[i].address, useDefault ? search[i].defaultValue : out[i]);
}

void CImageSensor::CustomSettingsSet(unsigned short count, const unsigned short* address,
                                     const unsigned char* value) {
    PELLUM_CHECK(PRE, count <= CIMAGESENSOR_MAX_CUSTOM_REG_SETTING);
    PELLUM_CHECK(PRE, address != 0);
    PELLUM_CHECK(PRE, value != 0);
    customSettingCount_ = count;
    std::copy_n(address, count, customSettingAddress_);
    std::copy_n(value, count, customSettingValue_);
}

void CImageSensor::CustomSettingsProgram(bool anew) {
    hasCustomSettings_ = (hasCustomSettings_ && !anew) || customSettingCount_ != 0;
    for (std::size_t i = 0; i < customSettingCount_; ++i) {
        const std::uint16_t address = customSettingAddress_[i];
        const std::uint8_t value = customSettingValue_[i];
        CLogger::Print("%s: sensor setting overwritten! address=%#x, value=%#x.\n", NameGet(),
                       address, value);
        ioCtrl_->Write(i2cAddress_, address, value, CIOController::defaultTimeout);
    }
}

void CImageSensor::EventLog(evtType event, unsigned long long first, unsigned int second) {
    PELLUM_CHECK(ASSERT, event < EVT_MAX);
    Event& entry = evtLog_[evtCount_++ % evtCapacity];
    entry.type = event;
    if (event < EVT_FIRST_NARROW)
        entry.wide = {first, second};
    else
        entry.narrow = {static_cast<std::uint32_t>(first), second};
}

/// The first four bytes, in the order in which they were sent.
void CImageSensor::LogWrite(std::span<const unsigned char> transfer) {
    const unsigned fourth = transfer.size() > 3 ? transfer[3] : 0;
    EventLog(EVT_REGISTER_WRITE, transfer[0] | transfer[1] << 8, transfer[2] | fourth << 8);
}
