#include "graphics/core/gpu.h"
#include "graphics/core/host_page.h"
#include "graphics/core/mapping.h"
#include "graphics/core/shared.h"
#include "kernel/abort.h"
#include "kernel/link/mbi.h"
#include "kernel/sync/wait.h"

namespace graphics {

namespace {

/// Where the host's header is.
std::uint64_t receive_address() {
    std::uint64_t message = 0;
    const kor_status status =
        KOR_mbi_endpoint_receive_msg(wire::message_endpoint, &message, KOR_FOREVER);
    const wire::InitMessage init{message};
    if (status != KOR_ST_OK || !init.is_valid()) KOR_abort("Unable to grab init data from host");
    return init.address();
}

void copy_header(std::uint64_t physical) {
    const HostPage page(physical);
    if (page.status() != KOR_ST_OK)
        KOR_abort("Unable to register init data at PA_%llX size:%u, status:0x%X",
                  static_cast<unsigned long long>(physical), static_cast<unsigned>(wire::host_page),
                  page.status());
    kqoInitHeader = *page.at<wire::InitHeader>(0);
}

void map_described_memory() {
    const std::uint64_t physical = kqoInitHeader.descriptors;
    const std::uint32_t count = kqoInitHeader.descriptor_count;
    const HostPage page(physical);
    const kor_status status =
        count > wire::most_descriptors ? KOR_ST_INVALID_ARGUMENT : page.status();
    if (status != KOR_ST_OK)
        KOR_abort("Unable to register init mem desc at PA_%llX size:%u, status:0x%X",
                  static_cast<unsigned long long>(physical), static_cast<unsigned>(wire::host_page),
                  status);
    for (std::uint32_t i = 0; i < count; ++i)
        map_memory(page.at<wire::MemoryDescriptor>(0)[i]);
}

template <typename T>
T* root(const wire::u64& address) {
    return reinterpret_cast<T*>(static_cast<std::uintptr_t>(address));
}

} // namespace

void kqoGetInitData() {
    copy_header(receive_address());
    map_described_memory();
    kqoInitRecord = root<wire::InitRecord>(kqoInitHeader.init_record);
    kqoFirmwareArea = root<wire::FirmwareArea>(kqoInitHeader.firmware_area);
    kqoMapRequestRing = root<wire::MapRequestRing>(kqoInitHeader.map_requests);
    kqoFirmwareStatus = kqoInitRecord->status;
    kqoHostConfig = *kqoInitRecord->host_config;
    copy_options();
    map_registers(wire::Window::gpu);
}

} // namespace graphics
