// The ways to a camera's module: its buses, and the link on which its frames come.

#include "camera/controller/commands/forward.h"
#include "camera/controller/host_memory.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/LPDP/CLPDPFISKE.h"
#include "camera/system/CSystemConfigurator.h"

#include <algorithm>
#include <bit>

namespace camera {

namespace {

/// The registers lie beyond what 32 bits can name, so only the host's own memory is within reach.
int register_file_load(BaseCall& call, const wire::List<wire::u32>& words) {
    const std::uint32_t address = words.header.dest.word();
    if (words.count == 0) return 0;
    if (!call.Sent(words.data, words.count)) return call.Refuse("the words aren't all there");
    const std::uint32_t size = words.count * sizeof(words.data[0]);
    if (!is_host_memory(address, size)) return call.Refuse("that is not the host's memory");
    std::memcpy(WiredHostMemory(address, size).bytes().data(), words.data, size);
    return 0;
}

// --- I2C -----------------------------------------------------------------------------------------

constexpr unsigned int i2c_for_ever = 0x7FFFFFFF;

/// The low `length` bytes of the value, the most significant first.
std::array<std::uint8_t, 4> on_the_bus(std::uint32_t value, std::uint32_t length) {
    const auto left = static_cast<std::uint32_t>(std::uint64_t{value} << (32 - 8 * length));
    return std::bit_cast<std::array<std::uint8_t, 4>>(__builtin_bswap32(left));
}

/// Null, with a line in the log, when the transfer can't be made.
CSMBusController* bus_for(const BaseCall& call, const sCIspCmdChI2C& transfer) {
    constexpr std::uint32_t longest_subaddress = 2; // that the buses' drivers send
    if (transfer.dataLen == 0 || transfer.dataLen > CIC_I2C_DATA_MAX ||
        transfer.subaddressLen > longest_subaddress) {
        call.Refuse("an I2C transfer has one to four bytes of data, and up to two of address");
        return nullptr;
    }
    return call.controller.BusGet(transfer.header.dest.channel);
}

/// Asks the camera of the bus's number, and all that have a device on the bus. Only they know what
/// mustn't be written to, and hear that the host writes.
bool may_write(const BaseCall& call, std::size_t bus, std::uint32_t address) {
    for (const sDSCChannelInfo& channel : call.controller.Channels()) {
        const auto& buses = CSystemConfigurator::ConnectivitiesGet(channel.id)->i2c;
        if (channel.id != bus && std::ranges::find(buses, int(bus)) == buses.end()) continue;
        bool allowed = false;
        channel.hIC->DevAccessAllowed(channel.id, address, &allowed);
        if (!allowed) return false;
    }
    return true;
}

/// The projector's registers have addresses of one byte. It takes a second one for a value.
bool writes_to_projector(const sCIspCmdChI2C& read) {
    constexpr std::uint32_t projector = 0x55, sent = 0x7F;
    return (read.address & sent) == projector && read.subaddressLen > 1;
}

int i2c_read(BaseCall& call, sCIspCmdChI2C& it) {
    call.Echo("I2C read addr %#x subAddr %#x subAddrLen %u dataLen %u\n", it.address, it.subaddress,
              it.subaddressLen, it.dataLen);
    CSMBusController* const bus = bus_for(call, it);
    if (bus == nullptr) return -1;
    if (writes_to_projector(it) && !may_write(call, it.header.dest.channel, it.address))
        return call.Refuse("that would write to the projector");
    std::array<std::uint8_t, CIC_I2C_DATA_MAX> data = {};
    const int rc = bus->Read(it.address, on_the_bus(it.subaddress, it.subaddressLen).data(),
                             it.subaddressLen, data.data(), it.dataLen, i2c_for_ever);
    it.data = __builtin_bswap32(std::bit_cast<std::uint32_t>(data));
    return rc;
}

int i2c_write(BaseCall& call, const sCIspCmdChI2C& it) {
    call.Echo("I2C write addr %#x subAddr %#x subAddrLen %u data %#x dataLen %u\n", it.address,
              it.subaddress, it.subaddressLen, it.data, it.dataLen);
    CSMBusController* const bus = bus_for(call, it);
    if (bus == nullptr) return -1;
    if (const std::size_t number = it.header.dest.channel; !may_write(call, number, it.address)) {
        PELLUM_ERROR(call.controller.DbgLevelGet(), "I2C access to (%lu %02x) don't allowed",
                     number, it.address);
        return -1;
    }
    return bus->Write(it.address, on_the_bus(it.subaddress, it.subaddressLen).data(),
                      it.subaddressLen, on_the_bus(it.data, it.dataLen).data(), it.dataLen,
                      i2c_for_ever);
}

// --- frequencies, by their places in the sensor's lists ------------------------------------------

template <typename Word, typename... Index>
int word_get(BaseCall& call, int (CICBase::*get)(std::size_t, Word*, Index...), auto& record,
             auto... index) {
    Word word = {};
    const int rc = (call.channel.hIC->*get)(call.channel.id, &word, index...);
    record.value = word.value;
    return rc;
}
template <auto get>
int number_get(BaseCall& call, wire::Answer<wire::u32>& answer) {
    return word_get(call, get, answer);
}
template <auto get>
int frequency_get(BaseCall& call, wire::Entry<wire::u32>& entry) {
    return word_get(call, get, entry, entry.index);
}

template <typename Selection>
int frequency_choose(BaseCall& call, int (CICBase::*set)(std::size_t, Selection*),
                     std::uint32_t index) {
    Selection selection = {};
    selection.index = index;
    return (call.channel.hIC->*set)(call.channel.id, &selection);
}
template <auto set, detail::Text text>
int frequency_select(BaseCall& call, const wire::Value<wire::u32>& index) {
    const int rc = frequency_choose(call, set, index.value);
    call.Echo(text.chars, index.value, call.channel.activeConfigNum, call.channel.configNum,
              verdict(rc));
    return rc;
}

int pixel_clock_select(BaseCall& call, const wire::Value<wire::u32>& index) {
    if (call.channel.configNum == CIMAGESENSOR_CONFIG_INVALID)
        return call.Refuse("no configuration is selected");
    const int rc = frequency_choose(call, &CICBase::SensorPixFreqSet, index.value);
    return rc != 0 ? rc : call.controller.PixelClockFollow(call.channel);
}

int lpdp_frequency_get(BaseCall& call, wire::Entry<wire::u64>& entry) {
    call.controller.Print("CISP_CMD_CH_CAMERA_LPDP_FREQUENCY_GET: Line:%d \n", __LINE__);
    return word_get(call, &CICBase::SensorLpdpFrequencyGet, entry, entry.index);
}

// --- the receiver --------------------------------------------------------------------------------

int error_count_get(BaseCall& call, sCIspCmdChErrorCountGet& record) {
    if (record.source >= CIC_ERR_SRC_TOT) return call.Refuse("no such source of errors");
    const int rc = call.channel.hIC->ErrorCountGet(call.channel.id, eCICErrorSource{record.source},
                                                   &record.count);
    call.controller.Print("CISP_CMD_CH_CAMERA_ERR_COUNT_GET ch %zu src %d count %d\n",
                          call.channel.id, record.source, record.count);
    return rc;
}

int receiver_tune(BaseCall& call, const wire::List<wire::u32>& values) {
    if (!call.Sent(values.data, values.count)) return call.Refuse("the values aren't all there");
    CLPDPFISKE* const link = call.controller.pSysConfigurator->LPDPInstanceGet();
    return link != nullptr ? link->ReceiverTuningSet(values.data, values.count) : -1;
}

int equaliser_set(BaseCall& call, const sCIspCmdChLpdpEqualization& it) {
    CLPDPFISKE* const link = call.controller.pSysConfigurator->LPDPInstanceGet();
    if (link == nullptr) return call.Refuse("the board has no such link");
    const auto [a, b, c, d, e] = it.values;
    link->PHYAdaptiveEqualization(it.lane, a, b, c, d, e, it.vmMode, it.last);
    return 0;
}

int equaliser_get(BaseCall& call, wire::Answer<sCIspLpdpCoefficients>& answer) {
    CLPDPFISKE* const link = call.controller.pSysConfigurator->LPDPInstanceGet();
    if (link == nullptr) return call.Refuse("the board has no such link");
    auto& [a, b, c, d, e, f] = answer.value.sets;
    link->GetAdaptiveEqualizationCoefficients(a, b, c, d, e, f);
    return 0;
}

constexpr HostHandler<BaseCall> link_handlers[] = {
    on<CISP_CMD_REG_FILE_LOAD, register_file_load>,
    on<CISP_CMD_CH_I2C_READ, i2c_read>,
    on<CISP_CMD_CH_I2C_WRITE, i2c_write>,

    on<CISP_CMD_CH_CAMERA_MIPI_FREQUENCY_TOTAL_GET,
       number_get<&CICBase::SensorCurrentMipiFrequencyTotalGet>>,
    on<CISP_CMD_CH_CAMERA_MIPI_FREQ_CURRENT_GET, number_get<&CICBase::SensorCurrentMipiFreqGet>>,
    on<CISP_CMD_CH_CAMERA_MIPI_FREQUENCY_GET, frequency_get<&CICBase::SensorMipiFrequencyGet>>,
    on<CISP_CMD_CH_CAMERA_MIPI_FREQ_SELECT,
       frequency_select<&CICBase::SensorMipiFreqSet,
                        "  MIPI FREQ Set [%u] in config [%u/%u] %s\n">>,
    on<CISP_CMD_CH_CAMERA_PIX_FREQ_CURRENT_GET, number_get<&CICBase::SensorCurrentPixFreqGet>>,
    on<CISP_CMD_CH_CAMERA_PIX_FREQUENCY_GET, frequency_get<&CICBase::SensorPixFrequencyGet>>,
    on<CISP_CMD_CH_CAMERA_PIX_FREQ_SELECT, pixel_clock_select>,
    on<CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQUENCY_TOTAL_GET,
       number_get<&CICBase::SensorCurrentChargePumpFrequencyTotalGet>>,
    on<CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQ_CURRENT_GET,
       number_get<&CICBase::SensorCurrentChargePumpFreqGet>>,
    on<CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQUENCY_GET,
       frequency_get<&CICBase::SensorChargePumpFrequencyGet>>,
    on<CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQ_SELECT,
       frequency_select<&CICBase::SensorChargePumpFreqSet,
                        "  ChargePump Freq Set [%u] in config [%u/%u] %s\n">>,
    on<CISP_CMD_CH_CAMERA_AGILE_FREQ_ARRAY_TOTAL_GET,
       number_get<&CICBase::SensorAgileFreqArrayTotalGet>>,
    on<CISP_CMD_CH_CAMERA_AGILE_FREQ_ARRAY_CURRENT_GET,
       number_get<&CICBase::SensorCurrentAgileFreqArrayGet>>,
    on<CISP_CMD_CH_CAMERA_AGILE_FREQ_ARRAY_CURRENT_SET,
       frequency_select<&CICBase::SensorCurrentAgileFreqArraySet,
                        " AGILE_FREQ_ARRAY Set [%u] in config [%u/%u] %s\n">>,
    on<CISP_CMD_CH_CAMERA_LPDP_FREQUENCY_GET, lpdp_frequency_get>,

    on<CISP_CMD_CH_CAMERA_ERR_COUNT_GET, error_count_get>,
    on<CISP_CMD_CH_SENSOR_HS_OUTPUT_LEVEL_SET, passed<&CICBase::SensorHsOutputLevelSet>>,
    on<CISP_CMD_CH_LPDP_HS_RECEIVER_TUNING_SET, receiver_tune>,
    on<CISP_CMD_CH_LPDP_EQUALIZTION, equaliser_set>,
    on<CISP_CMD_CH_LPDP_EQUALIZTION_COE_GET, equaliser_get>,
};

} // namespace

HostHandlers<BaseCall> link_commands() { return link_handlers; }

} // namespace camera
