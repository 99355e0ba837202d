#pragma once
// What is bound to which pin. Each table is one operation of the image flow; a later row for a pin
// replaces an earlier one.

#include "camera/imageflow/pipes.h"

namespace imageflow {

/// An input takes what comes through a pipe.
consteval Wire in(eImageFlowFilter filter, std::size_t index, std::string_view suffix,
                  Condition when = always) {
    return {input(filter, index), pipe(suffix), 1, when};
}
/// A pipe goes to the output that it is meant for.
consteval Wire out(std::string_view suffix) { return {pipe(suffix), pipe(suffix)}; }
/// A pin gets what is in its own slot.
consteval Wire own(Pin pin) { return {pin, pin}; }
consteval Wire all_outputs(eImageFlowFilter filter) {
    return {output(filter, 0), output(filter, 0), output(filter, 0).count()};
}
consteval Wire all_pools(eImageFlowFilter filter) {
    return {pool(filter, 0), pool(filter, 0), pool(filter, 0).count()};
}
consteval Wire none(Pin pin) { return {pin, {}}; }

// Pins that operations outside the tables bind.
inline constexpr Pin capture_reprocess_input = input(FILTER_IC, CIC_INPUT_REPROCESS);
inline constexpr Pin capture_motion_input = input(FILTER_IC, CIC_INPUT_MOTION);
inline constexpr Pin capture_notification_output = output(FILTER_IC, CIC_OUTPUT_ERROR);
inline constexpr Pin primary_statistics_pixels = pool(FILTER_IC, CIC_POOL_STAT0);
inline constexpr Pin secondary_statistics_pixels = pool(FILTER_IC, CIC_POOL_STAT1);
inline constexpr Pin statistics_input = input(FILTER_FESTAT, 0);
inline constexpr Pin statistics_ltm_output =
    output(FILTER_FESTAT, CFESTAT_OUTPUT_LTM); ///< has no pipe
inline constexpr Pin statistics_pool = pool(FILTER_FESTAT, CFESTAT_POOL_STATS);
inline constexpr Pin awb_own_input = input(FILTER_AWB, 0), awb_partner_input = input(FILTER_AWB, 1);
inline constexpr Pin lens_motion_input = input(FILTER_LENSCONTROLLER, LC_INPUT_MOTION);

// clang-format off

// --- Bind() ---

inline constexpr Wire common_control_loop[] = {
    in(FILTER_IC, CIC_INPUT_AE, "AE2IC"),
    in(FILTER_IC, CIC_INPUT_AF, "AF2IC"),
    in(FILTER_IC, CIC_INPUT_AWB, "AWB2IC"),
    in(FILTER_IC, CIC_INPUT_LSC, "LSCOut"),
    in(FILTER_IC, CIC_INPUT_DHP, "DHPOut"),
    all_pools(FILTER_IC), all_outputs(FILTER_IC),
    all_pools(FILTER_LSC), all_outputs(FILTER_LSC), in(FILTER_LSC, 0, "ICLSCOut"),
    all_pools(FILTER_DHP), all_outputs(FILTER_DHP), in(FILTER_DHP, 0, "ICDHPOut"),
    all_pools(FILTER_PDAF), all_outputs(FILTER_PDAF), in(FILTER_PDAF, 0, "ICPDAFFPCAFE"),
    all_pools(FILTER_AE), all_pools(FILTER_AF), all_pools(FILTER_AWB),
    in(FILTER_AF, 2, "ICPDAFToCAF"),
    all_outputs(FILTER_AE), all_outputs(FILTER_AF), all_outputs(FILTER_AWB),
};

inline constexpr Wire fiske_control_loop[] = {
    none(pipe("AF2LC")),
    in(FILTER_AE, 0, "Stat2AE"),
    in(FILTER_AE, 2, "PDE2AEIR", with_projector),
    in(FILTER_AF, 0, "Stat2AF"),
    in(FILTER_AWB, 0, "Stat2AWB"),
    in(FILTER_PDAF, 0, "AlgoOutFPCAFE"),
    in(FILTER_LSC, 1, "Stat2LSC"),
    in(FILTER_FOD, 0, "Stat2FOD"), out("FOD2Algo"), in(FILTER_ALGOCONTROL, 11, "FOD2Algo"),
    in(FILTER_ALGOCONTROL, 1, "AWB2Algo"),
};

inline constexpr Wire primary_statistics[] = {
    out("ICStatOut0"), own(primary_statistics_pixels),
    in(FILTER_FESTAT, 0, "ICStatOut0"),
    in(FILTER_AWB, 0, "Stat2AWB"),
    all_outputs(FILTER_FESTAT),
    out("Algo2AE"), out("Algo2AF"), out("Algo2AWB"), out("Algo2LSC"), out("Algo2FOD"),
};

/// The road of a frame, from the history to the flows.
inline constexpr Wire frame_path[] = {
    all_pools(FILTER_FESTAT),

    all_pools(FILTER_TIMEMACHINE),
    in(FILTER_TIMEMACHINE, 0, "ICOut"),
    in(FILTER_TIMEMACHINE, 4, "VISRES"),
    in(FILTER_TIMEMACHINE, 5, "VISRES1"),
    out("TimeMachineOut"), out("TimeMachineStripProcess"), out("TimeMachineSink"),
    out("TimeMachinePDE"), // nobody consumes it
    out("TimeMachine2FDDcn"),

    all_pools(FILTER_PDEPROC),
    in(FILTER_PDEPROC, 0, "VFlowTMRscl"),
    in(FILTER_PDEPROC, 3, "SFlowTMRscl"),
    out("PDE2Sink"), out("PDE2IC"), out("PDE2AEIR"),
    in(FILTER_IC, CIC_INPUT_PDE, "PDE2IC"),

    in(FILTER_ALGOCONTROL, 6, "TimeMachineOut"),
    in(FILTER_ALGOCONTROL, 4, "VFlowAlgDataOut"),
    in(FILTER_ALGOCONTROL, 5, "SFlowAlgDataOut"),
    in(FILTER_ALGOCONTROL, 0, "TimeMachineLTM"),
    in(FILTER_ALGOCONTROL, 2, "dpcSettingsOut"),
    all_outputs(FILTER_ALGOCONTROL), all_pools(FILTER_ALGOCONTROL),

    all_pools(FILTER_VIDEOFLOW),
    in(FILTER_VIDEOFLOW, FLOWBASE_INPUT_FRAME, "AlgoOutVFlow"),
    in(FILTER_VIDEOFLOW, FLOWBASE_INPUT_JOB_DONE, "ISPEngeVFlowACK"),
    in(FILTER_VIDEOFLOW, FLOWBASE_INPUT_SYNC_BUF, "SFlowSyncBufOut"),
    all_outputs(FILTER_VIDEOFLOW), none(pipe("VFlowVIOOut")),

    all_pools(FILTER_STILLFLOW),
    in(FILTER_STILLFLOW, FLOWBASE_INPUT_FRAME, "AlgoOutSFlow"),
    in(FILTER_STILLFLOW, FLOWBASE_INPUT_JOB_DONE, "ISPEngeSFlowACK"),
    all_outputs(FILTER_STILLFLOW),

    in(FILTER_USERAGENT, 0, "TimeMachineStripProcess"), out("UserAgent2Sink"),

    in(FILTER_VISRESIZE, 0, "ICVisionRes"),
    all_pools(FILTER_VISRESIZE), all_outputs(FILTER_VISRESIZE),
};

inline constexpr Wire tone_curve[] = {
    out("AlgoOutRGBHist"), in(FILTER_TONECURVE, 0, "AlgoOutRGBHist"),
    all_outputs(FILTER_TONECURVE), all_pools(FILTER_TONECURVE),
    in(FILTER_ALGOCONTROL, 3, "gammaOut"),
};

inline constexpr Wire local_tone_mapping[] = {
    {input(FILTER_LTM, 0), statistics_ltm_output},
    in(FILTER_LTM, 1, "AlgoOutLTM"),
    out("ltmOut"), in(FILTER_TIMEMACHINE, 2, "ltmOut"),
    out("TimeMachineLTM"), in(FILTER_ALGOCONTROL, 0, "TimeMachineLTM"),
    all_pools(FILTER_LTM),
    in(FILTER_AE, 1, "hdrOut"),
};

inline constexpr Wire defect_pixels[] = {
    in(FILTER_DPC, 0, "AlgoOutDPCStat"), all_outputs(FILTER_DPC), all_pools(FILTER_DPC),
};

inline constexpr Wire vision[] = {
    out("Algo2PDE"), out("Algo2DPM"), out("Algo2KEY"),
    in(FILTER_PDEPROC, 1, "VFlowSyncBufOut"),
    in(FILTER_ALGOCONTROL, 12, "Key2Algo"),
    in(FILTER_KEY, 0, "Algo2KEY"), all_outputs(FILTER_KEY), all_pools(FILTER_KEY),
};

inline constexpr Wire blur[] = {
    in(FILTER_AF, 3, "BlurM2CAF"), in(FILTER_BLURM, 0, "VFlowBlurMOut"), out("BlurM2CAF"),
};

inline constexpr Wire sink[] = {
    in(FILTER_SINK, CSyncSink::INPUT_VIDEO, "VFlowFrameOut"),
    in(FILTER_SINK, CSyncSink::INPUT_FACES, "Algo2FDSink"),
    in(FILTER_SINK, CSyncSink::INPUT_HISTORY, "TimeMachineSink"),
    in(FILTER_SINK, CSyncSink::INPUT_STILL, "SFlowFrameOut"),
    in(FILTER_SINK, CSyncSink::INPUT_DEPTH, "PDE2Sink"),
    in(FILTER_SINK, CSyncSink::INPUT_USER_AGENT, "UserAgent2Sink"),
    in(FILTER_SINK, CSyncSink::INPUT_VIO, "Vio2Sink"),
};

// --- on the host's request ---

inline constexpr Wire vio[] = {
    in(FILTER_VIO, 0, "VFlowVIOOut"), all_outputs(FILTER_VIO), all_pools(FILTER_VIO),
};

inline constexpr Wire vio_source[] = {out("VFlowVIOOut")};

inline constexpr Wire scene_detection[] = {
    in(FILTER_BEFDPROC, 0, "VFlowPYROut"), all_pools(FILTER_BEFDPROC), out("FDProc2Algo"),
    in(FILTER_ALGOCONTROL, 7, "FDProc2Algo"),
    {pool(FILTER_ALGOCONTROL, 2), pool(FILTER_BEFDPROC, 0)},
};

inline constexpr Wire depth_for_networks[] = {out("PDEDepth"), out("PDENormalizedDepth")};

/// What a channel gives up when its statistics filter works for the partner.
inline constexpr Wire lent_statistics[] = {
    out("ICStatOut0"), own(primary_statistics_pixels),
    out("Stat2AE"), out("Stat2AF"), own(statistics_ltm_output), out("Stat2HDR"),
    in(FILTER_AWB, 0, "Stat2AWB"),
};

/// What a channel has only while it borrows its partner's statistics.
inline constexpr Wire second_statistics[] = {
    none(awb_partner_input), none(secondary_statistics_pixels), out("ICStatOut1"),
};

// --- MakeFlowConnection() ---

/// The partner's statistics filter may feed these in place of the channel's own.
inline constexpr Pin hdr_statistics_outputs[] = {statistics_ltm_output, pipe("Stat2HDR")};

inline constexpr Wire statistics_on_the_fly[] = {
    in(FILTER_FESTAT, 0, "ICStatOut0"),
    none(pool(FILTER_VIDEOFLOW, VFLOWFISKE_BUFFER_POOL_STATS)),
    own(statistics_pool),
    in(FILTER_AE, 0, "Stat2AE"),
    in(FILTER_AF, 0, "Stat2AF"),
    in(FILTER_AWB, 0, "Stat2AWB"),
    in(FILTER_LSC, 1, "Stat2LSC"),
    in(FILTER_FOD, 0, "Stat2FOD"),
};

inline constexpr Wire statistics_from_memory[] = {
    none(statistics_input),
    none(statistics_pool),
    {pool(FILTER_VIDEOFLOW, VFLOWFISKE_BUFFER_POOL_STATS), statistics_pool},
    in(FILTER_AE, 0, "Algo2AE"),
    in(FILTER_AF, 0, "Algo2AF"),
    in(FILTER_AWB, 0, "Algo2AWB"),
    in(FILTER_LSC, 1, "Algo2LSC"),
    in(FILTER_FOD, 0, "Algo2FOD"),
};

inline constexpr Wire every_connection[] = {
    in(FILTER_ALGOCONTROL, 6, "TimeMachineOut"),
    in(FILTER_FDDCN, 1, "PDEDepth"), all_outputs(FILTER_FDDCN),
    in(FILTER_ADDCN, 0, "FDDCN"), in(FILTER_ADDCN, 1, "FDDCN_D"),
    none(pipe("ADDCN")), out("ADDCN-AE"), in(FILTER_AE, 3, "ADDCN-AE"),
    in(FILTER_PDEPROC, 2, "KVZDCN"),
    in(FILTER_LENSCONTROLLER, LC_INPUT_FRAME_DONE, "IC2LC"), out("IC2LC"),
};
// clang-format on

} // namespace imageflow
