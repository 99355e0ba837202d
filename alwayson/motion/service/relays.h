#pragma once
// Small modules that stand between a producer and its consumers.

#include "alwayson/motion/core/VQServiceModule.h"

#include <tuple>

/// While the host sleeps, only changes of the activity pass.
class VQActivityRelay final : public VQServiceModule {
    void start(RunLoop* loop, VQModuleHost& service) override {
        fService = &service;
        fClient.subscribe<&VQActivityRelay::relay>(this, loop);
        fClient.activate();
    }
    void relay() {
        const auto essence = [](const VQActivityRecord& r) {
            return std::tuple(r.word, r.code, r.steady, r.inVehicle, r.moving, r.vehicleKind,
                              r.contextFlags, r.forcedValue);
        };
        const VQActivityRecord record = fClient.read();
        if (!fService->isHostAwake() && essence(record) == essence(fLast)) return;
        VQ_channels.relayedActivity.publish(fLast = record);
    }

    VQModuleHost* fService = nullptr;
    VQEventClient<VQActivityRecord> fClient{VQ_channels.activity};
    VQActivityRecord fLast;
};

/// While the host sleeps, only a new count passes, behind the last record with the old one.
class VQStepRelayModule final : public VQServiceModule {
    void start(RunLoop* loop, VQModuleHost& service) override {
        fService = &service;
        fClient.subscribe<&VQStepRelayModule::relay>(this, loop);
        fClient.activate();
    }
    void relay() {
        const VQStepRecord record = fClient.read(), before = std::exchange(fStored, record);
        if (!fService->isHostAwake()) {
            if (record.count == before.count) return;
            if (before.time != fPublishedTime) VQ_channels.relayedSteps.publish(before);
        }
        VQ_channels.relayedSteps.publish(record);
        fPublishedTime = record.time;
    }

    VQModuleHost* fService = nullptr;
    VQEventClient<VQStepRecord> fClient{VQ_channels.steps};
    VQStepRecord fStored;
    std::uint64_t fPublishedTime = 0;
};

/// Passes the host's speed and course on.
class VQMessageRelay final : public VQServiceModule {
    void start(RunLoop*, VQModuleHost&) override {}
    void processCommand(const VQCommand& command) override {
        if (command.opcode() == vq::Opcode::gps) VQ_channels.gps.publish(command.as<vq::Gps>());
    }
};

/// Tells the host the gyroscope's bias, once a second at most.
class VQBiasReporter final : public VQServiceModule {
    void start(RunLoop* loop, VQModuleHost& service) override {
        fService = &service;
        fClient.subscribe<&VQBiasReporter::report>(this, loop);
        fClient.setPassive();
    }
    void processCommand(const VQCommand& command) override {
        if (command.opcode() != vq::Opcode::bias_reports) return;
        command.bytes[1] ? fClient.activate() : fClient.setPassive();
    }
    void report() {
        const std::uint64_t now = OSPRY_get_current_timestamp();
        if (fReportedAt != 0 && now - fReportedAt < vq::one_second) return;
        fReportedAt = now;
        const VQBiasRecord record = fClient.read();
        fService->send(vq::BiasReport{.ready = record.ready,
                                      .bias = record.bias,
                                      .time = record.time,
                                      .variance = record.variance,
                                      .temperature = record.temperature});
    }

    VQModuleHost* fService = nullptr;
    VQEventClient<VQBiasRecord> fClient{VQ_channels.gyroBias};
    std::uint64_t fReportedAt = 0;
};
