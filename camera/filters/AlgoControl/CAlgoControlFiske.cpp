/*
 * Supplies the parts of algorithm control that depend on the Fiske engine. Each channel has a set
 * of block drivers that write to the register images of its engine client; CreateHWDriver must
 * build them before ProcessingPipeInit or ChannelInit uses them. For each job GetResource takes a
 * request, ChannelProcess lets FrameSetup prepare the settings, and SendReqToFlow passes the
 * result to the flow. A request can also go back through ReturnIspClientReq.
 */
#include "camera/filters/AlgoControl/CAlgoControlFiske.h"

#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/IspEngine/registers/blocks/hue_map.h"
#include "camera/IspEngine/registers/curves.h"
#include "camera/filters/AlgoControl/FlowRequest.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"
#include "pellum/make.h"

using namespace algo;

namespace {

// The cast is unchecked, so the descriptor must hold a client of exactly this kind, and not null.
CIspEngineClientFiske& client_of(const sAlgoControlChDescr& d) {
    return *static_cast<CIspEngineClientFiske*>(d.pIspEngClient);
}

// Used as a temporary in a constructor call: the text lives until that constructor returns and no
// longer.
struct DriverName {
    DriverName(CObject& owner, const char* suffix, int ch) { owner.NameAppend(text, suffix, ch); }
    char text[CObject::nameSize];
};

/// It changes no colour, but doubles all: it makes up for a colour matrix at half its scale.
void DoublingLookUpLoad(CIspHWRegConfigFiske& image) {
    namespace look_up = isp::colour::look_up;
    constexpr u32 side = look_up::side, step = 8192;
    const HeapArray<u16> nodes(side * side * side, "nodes != 0");
    for (u32 component = 0; component < 3; ++component) {
        for (u32 i = 0; i < side * side * side; ++i) {
            // Splits the running index into three coordinates. With a side of 17, index 307 = 289
            // + 17 + 1 would give 1, 1, 1.
            const u32 at[] = {i / (side * side), i / side % side, i % side};
            // Index 3 gives 24576. At 8 the product would be 65536, one more than 16 bits can
            // hold, hence the cap.
            nodes[look_up::node(at[0], at[1], at[2])] = capped<u16>(step * at[component]);
        }
        // The components are numbered from 1 in the table access. The same nodes array serves all
        // three, refilled before each write.
        image.AccessTable(TABLE_CLUT, nodes.get(), side * side * side, 0, component + 1, true);
    }
}

} // namespace

// Two of these share one register image; blockOffset keeps their registers apart.
Drivers::Statistics::Statistics(CObject& owner, int ch, CIspHWRegConfigFiske& image,
                                std::uint32_t blockOffset, std::size_t requests)
    : hFEStatsDrv(DriverName(owner, "FEStatsProcDrv", ch).text, &owner, &image, blockOffset),
      pipe(owner, std::size_t(ch), hFEStatsDrv), sentHeaders(requests, "statHeaderPool != 0") {
    pipe.cutsWhiteBalance = false;
}

// The drivers write to one shared image, except the face driver, which has its own. They keep
// using these images, so the set must be rebuilt when the client's image changes.
Drivers::Drivers(CObject& owner, int ch, CIspHWRegConfigFiske& image,
                 CIspFDRegConfigFiske& faceImage, std::size_t requests)
    : cfgDb(image), hRawDrv(DriverName(owner, "RawProcDrv", ch).text, &owner, &image),
      hMsProcDrv(DriverName(owner, "MsProcDrv", ch).text, &owner, &image),
      hNoiDrv(DriverName(owner, "NoiProcDrv", ch).text, &owner, &image),
      hClrDrv(DriverName(owner, "ClrProcDrv", ch).text, &owner, &image),
      hBESDrv(DriverName(owner, "BESProcDrv", ch).text, &owner, &image, nullptr),
      hBEIFDrv(DriverName(owner, "BEIFProcDrv", ch).text, &owner, &image),
      hFDDrv(DriverName(owner, "FDDrv", ch).text, &owner, &faceImage),
      hHueMapDrv(DriverName(owner, "HueMapDrv", ch).text, &owner,
                 ImageRegisters::At(&image, isp::hue_map::base)),
      hVisionStats(DriverName(owner, "VisionStatsDrv", ch).text, &owner, &image),
      stats{{owner, ch, image, 0x1C000, requests}, {owner, ch, image, 0x28000, requests}},
      sentKeySettings(requests, "keySettings != 0") {}

CAlgoControlFiske::CAlgoControlFiske(const char* name, CObject* parent, int priority,
                                     std::size_t queueDepth, std::size_t channels)
    : CAlgoControl(name, parent, priority, queueDepth, channels) {
    // Started only once the base is complete: a task running earlier could make virtual calls that
    // do not yet reach this class's overrides.
    TaskSpawn();
}

CAlgoControlFiske::~CAlgoControlFiske() {
    for (Descr& d : shared_->chDescr)
        DeleteHWDriver(d);
}

void CAlgoControlFiske::CreateHWDriver(Descr& d) {
    CIspHWRegConfigFiske* const pCfgDb = client_of(d).CfgDbGet();
    PELLUM_CHECK_TEXT(ASSERT, "chDescrFiske[ch].pCfgDb", pCfgDb != nullptr);
    // The image's address tells whether the drivers still fit. If it is the same, they are kept
    // along with their state; if not, the old set is deleted before a new one is built.
    if (d.drivers != nullptr && &d.drivers->cfgDb == pCfgDb) return;
    DeleteHWDriver(d);
    d.drivers =
        pellum::create<Drivers>("chDescr[ch].hRawDrv != 0", *this, static_cast<int>(d.channel),
                                *pCfgDb, *client_of(d).FDDbGet(), client_of(d).RequestsGet());
}

// The pointer is null afterwards, so a second call does nothing, and a channel without drivers
// needs no test.
void CAlgoControlFiske::DeleteHWDriver(Descr& d) { delete std::exchange(d.drivers, nullptr); }

void CAlgoControlFiske::ProcessingPipeInit(Descr& d) {
    constexpr std::int8_t chroma_in[] = {18, -2, 0}, chroma_out[] = {16, 9, 0, 0, 0};
    const NoiClrParams& noi = d.paramNoiClr;
    CISPNOIProcDrvFiske& noise = d.drivers->hNoiDrv;
    noise.CTFConfig(noi.kSelect, noi.deltaSelect, noi.tfHistory, false, NOI_PROC_MLUT_MODE_DEFAULT);
    noise.CTFBypass(noi.bypassTF);
    noise.CTFChromaCoeffInOutSet(chroma_in, chroma_out);
}

void CAlgoControlFiske::ChannelInit(Descr& d) {
    constexpr u32 sums = 240;
    PELLUM_CHECK_TEXT(ASSERT, "chDescrFiske[ch].pCfgDb", d.drivers != nullptr);
    Drivers& drv = *d.drivers;
    drv.cfgDb.WriteTable(TABLE_RAW_GAMMA, isp::curves::bt709.data(), isp::curves::points);
    drv.cfgDb.WriteTable(TABLE_NOISE_GAMMA1, isp::curves::inverse_bt709.data(),
                         isp::curves::points);
    DoublingLookUpLoad(drv.cfgDb);
    // The scratch curve serves as a block of zeros to clear both tables of sums, so its earlier
    // content is lost.
    std::ranges::fill(drv.scratch.curves[0], 0);
    for (const Table table : {TABLE_STATS0_SUMS, TABLE_STATS1_SUMS})
        drv.cfgDb.WriteTable(table, drv.scratch.curves[0], sums);

    // The reset comes first, so that it cannot undo the scaler settings made after it.
    drv.hBESDrv.Reset();
    for (const u8 scaler : {VFLOWFISKE_BES_SCL, VFLOWFISKE_AUX_SCL}) {
        drv.hBESDrv.EnableScaler(true, scaler);
        drv.hBESDrv.EnableScalerOutput(true, scaler);
    }
    drv.hRawDrv.HRBlockInit();
    RNFRadialGainsLoad(d);
    if (CPipelineDecimationService* const service = CPipelineDecimationService::instance)
        service->AddOrModifyOneConfig(static_cast<u16>(Slot::depth), 1,
                                      d.pdeEnable[ALGOCTRL_FLOW_VIDEO] ? 2 : 1);
}

void CAlgoControlFiske::GetResource(Descr& d) {
    d.currHWConfigId = client_of(d).ReqGet(&d.pCurrHWRegConfig);
    // FSMChProcess looks only at the pointer, so an invalid id has to become null here to make the
    // machine wait.
    if (d.currHWConfigId == CIspEngineClientFiske::invalid_id) d.pCurrHWRegConfig = nullptr;
}

void CAlgoControlFiske::ReturnIspClientReq(Descr& d, unsigned int reqId) {
    client_of(d).ReqReturn(reqId);
}

void CAlgoControlFiske::ChannelProcess(Descr& d, const Frame& frame) {
    // Built anew for each job, so anything that must last until the next one has to be kept
    // outside it, as in the descriptor.
    FrameSetup(d, frame, {Pool(d, CALGOCONTROL_POOL_STATIC_DPC), Pool(d, CALGOCONTROL_POOL_HPP)},
               hDist_)
        .Run();
}

void CAlgoControlFiske::SendReqToFlow(Descr& d, const Frame& frame) {
    PELLUM_CHECK_TEXT(ASSERT, "pDescr->pCurrHWRegConfig != 0", d.pCurrHWRegConfig != nullptr);
    FlowRequest request(d, frame, mFlowAckSema);
    // A restart must be finished before Send, or the new request would be caught up in the stop
    // and flush meant for the older ones.
    if (request.NeedsRestart()) {
        StopFlow(d, ALGOCTRL_FLOW_VIDEO);
        FlushSentQueue(d);
    }
    // The request goes out before the output that was set aside returns to its place. The exchange
    // empties setAside, so each one is restored only once.
    request.Send();
    // The next frame from the host may have recorded none.
    if (const auto own = std::exchange(d.paramBES.setAside, {}))
        d.paramBES.output[own->first] = own->second;
}
