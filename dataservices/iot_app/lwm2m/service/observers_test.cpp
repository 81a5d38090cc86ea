// Servers observe an application's object, while each of them, the application, the client and the
// network come and go. Soon after the last mishap all servers have its values, and nothing else.
//
// SEED and LIVES in the environment try others.
#include <cmath>
#include <random>

#include "dataservices/iot_app/lwm2m/service/testing.h"

namespace {

using namespace lwm2m_client;
using namespace testing_client;
using namespace std::string_literals;

std::mt19937 source;
int draw(int below) { return source() % below; }

// It observes whatever lists the object, and does not ask again while that registration lasts.
class Observer : public Scripted {
  public:
    enum Mood { kServes, kIsBusy, kIsSilent };

    void turn() {
        while (const Request got = receive(0)) {
            if (mood != kIsSilent) on_the_way_.push_back({now_s() + delay_s, got, from_port()});
        }
        while (!on_the_way_.empty() && on_the_way_.front().due_s <= now_s()) {
            const Arrival it = on_the_way_.front();
            on_the_way_.pop_front();
            if (mood != kIsSilent) take(it.request, it.port);
        }
        if (mood != kIsSilent && is_listed_ && !holds && now_s() >= ask_at_s_) observe();
    }
    void forget() {
        is_known_ = is_listed_ = holds = false;
        token_.clear();
    }

    Mood mood = kServes;
    int delay_s = 0;
    bool resets = true;  // what it does not know, or passes over that
    bool holds = false;  // the observation
    double heard_s = 0, value_s = 0, unknown_s = 0;

  private:
    struct Arrival {
        double due_s;
        Request request;
        std::uint16_t port;
    };

    void observe() {
        ask_at_s_ = now_s() + 30;
        token_ = "t" + std::to_string(++count_);
        coap_message message;
        coap_message_init(&message, coap::kConfirmable, coap::kGet, count_);
        coap_set_token(&message, token_.data(), token_.size());
        coap_set_uri_path(&message, "/3303/0");
        coap_set_observe(&message, 0);
        std::uint8_t bytes[100];
        const std::size_t length = coap_message_serialize(&message, bytes, sizeof bytes);
        coap_free_option_lists(&message);
        post({reinterpret_cast<const char*>(bytes), length});
    }

    void take(const Request& got, std::uint16_t port) {
        const int type = got.bytes[0] >> 4 & 3, token_length = got.bytes[0] & 15;
        const std::string id = got.bytes.substr(2, 2), token = got.bytes.substr(4, token_length);
        if (coap::is_request(got.method)) {
            const auto [code, options] = judge(got, port);
            return post(std::string{char(0x60 | token_length), char(code)} + id + token + options);
        }
        if (got.method == coap::kEmpty) return;
        if (!is_known_ || port != port_ || token != token_) {
            unknown_s = now_s();
            if (resets) post("\x70"s + '\0' + id);
            return;
        }
        if (type == coap::kConfirmable) post("\x60"s + '\0' + id);
        holds = got.method < coap::kBadRequest;
        if (holds) value_s = now_s();
    }

    std::pair<coap::Code, std::string> judge(const Request& got, std::uint16_t port) {
        heard_s = now_s();
        if (mood == kIsBusy) return {coap::kUnavailable, ""};
        const bool begins = got.path == "/rd";
        if (!begins && !is_known_) return {coap::kNotFound, ""};
        is_known_ = got.method != coap::kDelete;
        if (begins) token_.clear();
        holds = holds && is_known_ && !begins;
        port_ = port;
        if (!got.payload.empty()) is_listed_ = got.payload.find("</3303/0>") != std::string::npos;
        ask_at_s_ = now_s() + 1;
        if (!begins) return {is_known_ ? coap::kChanged : coap::kDeleted, ""};
        return {coap::kCreated,
                "\x82rd\x02"
                "5a"};
    }

    std::deque<Arrival> on_the_way_;
    bool is_known_ = false, is_listed_ = false;  // the client, and the object
    std::uint16_t port_ = 0, count_ = 0;
    std::string token_;
    double ask_at_s_ = 0;
};

// It begins anew whenever the client does, and tells a value every five seconds for each
// observation that it has heard of since, until it hears of its end.
class User {
  public:
    ~User() { is_over_ = true; }

    bool is_wanted = false, has_room = true;

  private:
    static int hear(lwm2m_handle, lwm2m_info* message, void* self) {
        User& it = *static_cast<User*>(self);
        const std::string id(message->msg_id, message->msg_id + message->msg_id_len);
        if (message->msg_type == LWM2M_MSG_EVENT) {
            it.has_ended_ |= message->event == LWM2M_EVENT_RESTART;
        } else if (message->msg_type == LWM2M_MSG_OBSERVE) {
            if (!it.has_room) return LWM2M_NO_MEMORY;
            it.observations_[id] = *message;
        } else if (message->msg_type == LWM2M_MSG_CANCEL_OBSERVE) {
            it.observations_.erase(id);
        }
        return 0;
    }

    void live() {
        while (!is_over_) {
            testing_kernel::sleep_ms(500);
            if (std::exchange(has_ended_, false)) handle_ = 0;
            if (!is_wanted && handle_ != 0) end();
            if (is_wanted && handle_ == 0) begin();
            if (handle_ != 0 && now_s() >= next_s_) tell();
        }
        if (handle_ != 0) end();
    }
    void begin() {
        observations_.clear();
        lwm2m_instance_info one{nullptr, 0, 0, nullptr};
        const lwm2m_data data{nullptr, 3303, 1, &one};
        if (!is_ready() || dxi_Net_LWM2M_Register_App_Cb(&handle_, this, hear) != 0) {
            handle_ = 0;
        } else if (dxi_Net_LWM2M_Create_Object_Instance_new(handle_, &data) != 0) {
            end();  // the other one still has it
        }
    }
    void end() { dxi_Net_LWM2M_DeRegister_App(std::exchange(handle_, 0)); }
    void tell() {
        next_s_ = now_s() + 5;
        for (const auto& [id, request] : std::map(observations_)) {
            lwm2m_app_data data{};
            data.msg_type = LWM2M_APP_NOTIFICATION;
            data.obj_mask = request.obj_mask;
            data.object_id = request.object_id;
            data.code = coap::kContent;
            data.msg_id_len = request.msg_id_len;
            std::ranges::copy(request.msg_id, data.msg_id);
            dxi_Net_LWM2M_Send_Message(handle_, &data);
        }
    }

    lwm2m_handle handle_ = 0;
    bool has_ended_ = false, is_over_ = false;
    double next_s_ = 0;
    std::map<std::string, lwm2m_info> observations_;
    const testing_inet::Task task_{[this] { live(); }};
};

class Life {
  public:
    explicit Life(bool is_first) {
        Factory factory{.config = "ACK_TIMEOUT=100000;", .uri = servers_[0].uri()};
        factory.lifetime = draw(2) ? 60 : 86400;
        factory.documents = second_server(servers_[1].uri());
        if (draw(2)) factory.config += "MAX_BOOTSTRAP_WAIT_TIME=20;";
        for (Observer& server : servers_) {
            server.delay_s = draw(2) * draw(8);
            server.resets = draw(2);
        }
        provision(factory);
        is_first ? void(lwm2m_client_start()) : raise(LWM2M_FACTORY_RESET_IND);
    }
    ~Life() {
        for (User& user : users_) user.is_wanted = false;
        pass(2);
    }

    void suffer() {
        choose(draw(2));
        pass(40);
        for (int count = 1 + draw(6); count != 0; --count) {
            mishap();
            pass(std::exp(draw(50) / 10.));
        }
        for (Observer& server : servers_) server.mood = Observer::kServes;
        if (!std::exchange(has_network_, true)) script("net home");
        for (User& user : users_) user.has_room = true;
        choose(draw(2));
    }

    // One that holds nothing, and has not heard of the client since, cannot reach it.
    bool recovers() {
        constexpr double kQuietSeconds = 12;  // in which each observation has its value
        const double begin_s = now_s();
        bool held[2];
        std::ranges::transform(servers_, held, &Observer::holds);
        const auto is_served = [&](int i) {
            const Observer& it = servers_[i];
            if (!held[i] && it.heard_s < begin_s) return true;
            return it.holds && it.value_s > begin_s && it.unknown_s < now_s() - kQuietSeconds;
        };
        while (now_s() < begin_s + 2000) {
            pass(1);
            if (now_s() > begin_s + 30 && is_served(0) && is_served(1)) return true;
        }
        return false;
    }

  private:
    void pass(double seconds) {
        for (const double end_s = now_s() + seconds; now_s() < end_s;) {
            for (Observer& server : servers_) server.turn();
            testing_kernel::sleep_ms(250);
        }
    }
    void choose(int owner) {
        users_[owner].is_wanted = true;
        users_[1 - owner].is_wanted = false;
    }
    void mishap() {
        Observer& server = servers_[draw(2)];
        switch (draw(9)) {
            case 0:
            case 1:
                server.mood = Observer::Mood(draw(3));
                break;
            case 2:
                server.forget();
                break;
            case 3:
                has_network_ = !has_network_;
                script(has_network_ ? "net home" : "net none");
                break;
            case 4:
                if (has_network_) script("call drop 0 36");
                break;
            case 5:
                if (is_ready()) raise(LWM2M_RESTART_IND);
                break;
            case 6:
                for (User& user : users_) user.is_wanted = false;
                break;
            case 7:
                choose(draw(2));
                break;
            case 8:
                for (User& user : users_) user.has_room = !user.has_room;
                break;
        }
    }

    bool has_network_ = true;
    Observer servers_[2];
    User users_[2];
};

TEST(Observers, HaveTheirValuesSoonAfterTheLastMishap) {
    lwm2m_service_connect();
    testing_client::run([] {
        const std::uint32_t first = from_environment("SEED", 1);
        const std::uint32_t end = first + from_environment("LIVES", 8);
        for (std::uint32_t seed = first; seed != end; ++seed) {
            source.seed(seed);
            Life life(seed == first);
            life.suffer();
            EXPECT_TRUE(life.recovers()) << "SEED=" << seed;
            log().clear();
        }
    });
}

}  // namespace
