/*
 * Runs a test body against a live filter and a scripted host. The constructor registers a handler
 * for procedures 14, 15 and 17 that notes the call and fills the tiles from measure; run then
 * builds the services, the filter and both cameras around the body and tears them down in reverse
 * order. Tests steer it by changing card, measure and status between frames, and read calls and
 * the cameras' results. The wide camera's kind has to be set before run, which builds the camera
 * from it.
 */
#pragma once
// The filter with two cameras, whose host measures as a script says.

#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/common/test/client.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/filters/Algorithm/PDAF/filter/test/Camera.h"
#include "camera/filters/Algorithm/PDAF/test/Stage.h"
#include "camera/system/CSystemConfigurator.h"
#include "chip/host/camera/phase_engine.h"
#include "pellum/objects/CRoot.h"

namespace PDAF::test {

struct Station : camera::test::Served {
    Station() {
        offer.platform = 0x26;
        for (const std::uint32_t procedure : {14, 15, 17})
            server.serve(procedure, [this, procedure](chip::RpcServer::Buffers buffers) {
                calls.push_back(procedure);
                auto& context = *reinterpret_cast<PixelEngine::Context*>(buffers.back().data());
                // With the card at 180 and the lens at 100, off is 80; it shrinks to 0 as the lens
                // arrives.
                const float off = card - static_cast<float>(context.lensPosition);
                std::fill_n(context.output.tiles, PixelEngine::NTILES, measure(off));
                return status;
            });
    }
    void run(const std::function<void()>& body) {
        Served::run([&] {
            CSystemConfigurator configurator("SysConfigurator", CRoot::Instance(), false);
            CPowerSupply::Instance()->WaitHWReady();
            camera::test::Client client(chip::phase_engine_offered);
            CNoiseModel noise("Noise", nullptr, 4);
            CROIService regions("Regions", nullptr, 0, 0);
            CProcWindowService windows("Windows", nullptr, 4, 4);
            // Counted before the filter exists and again after it has gone, so a semaphore it
            // keeps shows up.
            const auto before = CSemaphorePool::Instance()->Available();
            {
                CPDAF it("PDAF", CRoot::Instance(), 10, 4);
                filter = &it;
                filter->rpcSetupChanged();
                filter->Start();
                {
                    Camera first(it, 0, *kind), second(it, 1);
                    // Both point to locals of run, so the body may use them but nothing after run
                    // may.
                    wide = &first;
                    tele = &second;
                    body();
                    // The filter has to stand still before the pools are counted, or it could
                    // still hold a buffer.
                    filter->Stop();
                    for (Camera* const camera : {wide, tele}) {
                        camera->out.Drop();
                        EXPECT_TRUE(camera->metas.whole() && camera->planes.whole() &&
                                    camera->results.whole());
                    }
                }
            }
            EXPECT_EQ(CSemaphorePool::Instance()->Available(), before);
        });
    }
    void write(std::uint32_t property, std::uint32_t value, std::size_t channel = 0) {
        filter->PropertyWrite(channel, property, value);
    }

    const SensorDescr* kind = &SENSORDESCR_ModA_IMX353_2X1HHC; ///< the wide camera's
    CPDAF* filter = nullptr;
    Camera *wide = nullptr, *tele = nullptr;
    float card = 180; ///< the position at which it is sharp
    std::function<TileResult(float off)> measure = sharp_at;
    rpc::Status status = EXE_STATUS_OK;
    std::vector<std::uint32_t> calls;
};

} // namespace PDAF::test
