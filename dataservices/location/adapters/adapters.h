// Adapters hold the state of all location clients. They turn the clients' commands into operations
// of the engine, and its reports into callbacks. A command function runs in its caller's thread and
// only posts; everything else runs in the context's task.
//
//     flp.h            tracking, single shots, batches and NMEA
//     geofence.h       geofences
//     pcid.h           tells the engine the device's pseudo client id
//     clients.h        the callbacks
//     system_status.h  what the engine says about itself in NMEA
#pragma once

#include <cstdint>
#include <utility>

#include "dataservices/location/adapters/clients.h"
#include "dataservices/location/engine/engine.h"

namespace geon_core {

class GeonAdapterBase;

// What the clients for assistance data and for terrestrial positions fill in, before the first
// location client exists. All but the last two run in the context's task.
struct AssistanceHooks {
    // In a message of its own, whenever an adapter registers.
    void (*initOrbdIfNot)() = [] {};
    void (*setGnssEnabled)(bool enabled) = [](bool) {};
    // While an integrity download is due now, new sessions wait for it.
    bool (*isIntegrityDownloadDue)() = [] { return false; };
    void (*requestIntegrityDownload)() = [] {};

    // In the thread of a client, with the API's mutex held.
    void (*switchTerraWwan)(bool on) = [](bool) {};  // on while a client may take single shots
    void (*lastClientDestroyed)() = [] {};
};
extern AssistanceHooks assistance;

// How long, and how often, new sessions wait for an integrity download.
struct DelaySettings {
    std::uint32_t waitSeconds = 0;
    std::uint32_t retryLimit = 0;
};

class GeonAdapterBase : public GeonListener, public loc::Allocated {
  public:
    // Makes an adapter from the context and the arguments, and registers it with the engine once it
    // is whole. From any thread. Null: no memory.
    template <typename Adapter, typename... Arguments>
    static Adapter* create(const char* contextName, const Arguments&... arguments) {
        ContextBase* context = LocDualContext::getContext(contextName);
        Adapter* adapter = context != nullptr ? new Adapter(*context, arguments...) : nullptr;
        if (adapter != nullptr) adapter->attach();
        return adapter;
    }

    // The adapter's last command: it leaves the engine, and is deleted. Its messages that are still
    // on their way do nothing.
    void cleanUpCommand();

    MsgTask& task() const { return task_; }

    // From any thread. The function is left out when the adapter has been cleaned up by its turn.
    template <typename Function>
    bool post(const char* name, Function function) {
        return task_.post(name, guarded(std::move(function)));
    }
    template <typename Function>
    void postSurely(const char* name, Function function) {
        task_.postSurely(name, guarded(std::move(function)));
    }

  protected:
    // What a command is about. All geofences of a client have the id 0.
    struct Key {
        LocationAPI* client;
        std::uint32_t id;
        bool operator==(const Key&) const = default;
    };
    struct Client {
        LocationAPI* api;
        LocationCallbacks callbacks;
    };

    GeonAdapterBase(ContextBase& context, std::uint32_t mask, const char* cleanUpName,
                    const DelaySettings& delay = {});

    virtual void cleanUp() {}  // stops the adapter's work in the engine and its timers
    // Has the engine do what the clients want. Called whenever it has come up, and a while after
    // `settleLater`, which is for what it may accept later.
    virtual void settle() {}
    void settleLater();
    void handleEngineUpEvent() override;

    static std::uint32_t generateSessionId();  // never 0

    // A client's command, which runs as `function(client)` unless the client is unknown by then.
    // One that starts something has a `start` name for the log, and waits while an integrity
    // download is due or, unless it has a time-out, the engine is away. Later commands about the
    // same key wait behind it.
    struct Start {
        constexpr Start(const char* text = nullptr, bool timed = false)
            : name(text), hasTimeout(timed) {}
        const char* name;
        bool hasTimeout;
    };
    template <typename Function>
    bool postCommand(const char* name, Key key, Function function, Start start = {}) {
        return post(name, [=, this, run = std::move(function)]() mutable {
            auto command = [this, key, call = std::move(run)]() mutable {
                if (const Client* client = findClient(key.client)) call(*client);
            };
            if (!mustHold(key, start)) return command();
            LocMsg* held = new LocCall(name, std::move(command));
            if (held != nullptr) return hold(key, held, start.hasTimeout);
            command();
        });
    }

    void addClient(LocationAPI* api, const LocationCallbacks& callbacks);
    void eraseClient(LocationAPI* api);  // with its commands that wait
    const Client* findClient(LocationAPI* api) const;

    GeonApiV02& engine_;
    loc::List<Client> clients_;
    bool hasWaitedForEngine_ = false;  // the command that runs

  private:
    struct Held {
        Key key;
        LocMsg* message;
        bool needsEngine;
    };

    static bool exists(std::uint32_t serial);
    template <typename Function>
    auto guarded(Function function) const {
        return [serial = serial_, run = std::move(function)]() mutable {
            if (exists(serial)) run();
        };
    }

    void attach();
    bool mustHold(Key key, Start start);
    bool startDelay(const char* start);
    void endDelay();
    void hold(Key key, LocMsg* message, bool hasTimeout);
    void runHeld();

    MsgTask& task_;
    const std::uint32_t mask_;
    const char* const cleanUpName_;
    std::uint32_t serial_ = 0;  // no other adapter ever has it
    GeonAdapterBase* next_ = nullptr;

    const DelaySettings delay_;
    loc::List<Held> held_;
    LocUtilTimer pendingTimer_{"geon_adapter_pending_msg_timer"};
    LocUtilTimer settleTimer_{"geon_adapter_settle_timer"};
    bool isDelaying_ = false;
    std::uint32_t delays_ = 0;
};

}  // namespace geon_core
