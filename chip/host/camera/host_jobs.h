#pragma once
// Has the camera's ISP work on pictures of the host's own:
//
//     HostJobs jobs(camera, 0);
//     const auto session = jobs.start(GENERAL_PROCESSING_STRIP);
//     const auto in = jobs.picture(640, 480, CISP_INPUT_FORMAT_YCC420), out = ...;
//     jobs.send(jobs.request(*session, in, parameter_block({.warp = warp}), out)) && jobs.wait();

#include "chip/host/camera/camera_host.h"
#include "chip/host/camera/general_process.h"

namespace chip {

class HostJobs {
  public:
    struct Picture {
        sCIspGeneralProcessImage image;
        std::byte *luma, *chroma; ///< or the only plane, and null
        std::uint32_t stride;
    };

    HostJobs(CameraHost& camera, std::uint16_t channel);
    /// Frees all its memory: the firmware must have given it back.
    ~HostJobs();

    std::optional<std::uint16_t> start(eGeneralProcessingType type);
    bool stop(std::uint16_t session);

    /// Zeros, in memory that lasts as long as this object. 8-bit 4:2:0, or one plane of 16 bits.
    Picture picture(std::uint16_t width, std::uint16_t height, std::uint16_t format);

    sCIspCmdChGeneralProcess request(std::uint16_t session, const Picture& input,
                                     const general_process::Bytes& parameters,
                                     const Picture& output);
    /// The actions' buffers are the pictures' first planes.
    sCIspCmdChGeneralProcessGeneric request(const general_process::Bytes& operations,
                                            const general_process::Bytes& actions,
                                            std::initializer_list<Picture> buffers);

    /// They give the request's memory new tags, and answer its error flags. Nothing when the
    /// firmware has set none and yet not taken the request.
    std::optional<std::uint16_t> send(sCIspCmdChGeneralProcess request);
    std::optional<std::uint16_t> send(sCIspCmdChGeneralProcessGeneric request);
    /// Until the memory of all requests that were taken is back.
    bool wait();

    /// How often each piece of their memory has come back, by its tag.
    std::map<std::uint64_t, unsigned> returns() const;

  private:
    SharedMemory allocate(std::size_t size);
    sCIspHostData copy_of(const general_process::Bytes& bytes);
    template <eCIspCmdID id>
    std::optional<std::uint16_t> ask(const CameraHost::Record<id>& request,
                                     std::uint64_t first_tag);

    CameraHost& camera_;
    const std::uint16_t channel_;
    std::vector<SharedMemory> memory_;
    std::vector<std::uint64_t> taken_; ///< tags
    std::map<std::uint64_t, unsigned> returned_;
    std::uint64_t next_tag_ = std::uint64_t{1} << 31; ///< far from those of lent buffers
};

} // namespace chip
