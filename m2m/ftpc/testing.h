// For tests of what uses FTP: a server for virtual time. It lives in the module's own stack, behind
// a network that is a mirror, and so is reached as "10.0.2.2:2121" once context 1 is up. One for
// IPv6 has passive transfers only.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "dataservices/netservice/inet/testing.h"
#include "dataservices/netservice/start/testing_mirror.h"

namespace testing_ftp {

using testing_inet::Socket;

class Server {
  public:
    explicit Server(sock::Family family = sock::kInet) : family_(family) {
        mirror_.on_packet = [this](const testing_net::Bytes& packet) {
            const bool is_elsewhere = packet[0] >> 4 == 4 && packet[16] == 192;  // behind its NAT
            if (!has_outage && !is_elsewhere) mirror_.send(testing_net::reflected(packet));
        };
    }
    ~Server() { listener_.close(); }

    std::map<std::string, std::string> files;
    // By command, in place of the usual reply and deed. An empty one is silence.
    std::map<std::string, std::string> replies;
    std::size_t cut_after = SIZE_MAX;  // bytes of each download
    bool stalls = false;               // there, instead of closing
    std::string final_reply = "226 Done";
    std::uint32_t greeting_ms = 0;  // until it greets
    bool is_slow = false;           // 20 KB a second, so that the client's window stays open
    bool has_outage = false;        // no packet arrives
    int used_port = 0;              // of the client, that this one cannot reach again
    std::vector<std::string> heard;

  private:
    void serve() {
        for (int s; (s = dxi_accept(listener_, nullptr, nullptr)) != -1;) {
            const Socket control(s);
            testing_kernel::sleep_ms(greeting_ms);
            control.send("220-Hello\r\n220x\r\n220 Ready\r\n");
            for (std::string line; (line = control.receive()).ends_with("\r\n");) {
                line.resize(line.size() - 2);
                heard.push_back(line);
                const std::string verb = line.substr(0, line.find(' '));
                const std::string argument = line.substr(std::min(verb.size() + 1, line.size()));
                const std::string reply =
                    replies.contains(verb) ? replies[verb] : answer(control, verb, argument);
                if (verb == "REST" && replies.contains(verb)) data_listener_.accept();  // unused
                if (!reply.empty()) control.send(reply + "\r\n");
            }
        }
    }

    std::string answer(const Socket& control, const std::string& verb,
                       const std::string& argument) {
        if (verb == "USER") return "331 Password";
        if (verb == "PASV" || verb == "EPSV") {
            is_passive_ = true;
            return verb == "PASV" ? "227 At (10,0,2,2,195,80)" : "229 At (|||50000|)";
        }
        if (verb == "PORT" || verb == "EPRT") is_passive_ = false;
        if (verb == "PORT") port_ = 195 * 256 + std::stoi(argument.substr(argument.rfind(',') + 1));
        if (verb == "REST") offset_ = std::stoul(argument);
        if (verb == "RNFR") renamed_ = argument;
        if (verb == "REST" || verb == "RNFR") return "350 Go on";
        if (verb == "RNTO") files[argument] = files.extract(renamed_).mapped();
        if ((verb == "SIZE" || verb == "RETR") && !files.contains(argument)) {
            if (verb == "RETR" && is_passive_) data_listener_.accept();
            return "550 No such file";
        }
        if (verb == "SIZE") return "213 " + std::to_string(files[argument].size());
        const bool uploads = verb == "STOR" || verb == "APPE";
        if (!uploads && verb != "RETR" && verb != "LIST" && verb != "NLST") return "200 Fine";

        control.send("150 Here it comes\r\n");
        if (!is_passive_ && port_ == used_port) return "425 Address in use";
        const Socket data =
            is_passive_ ? data_listener_.accept() : Socket(sock::kInet, sock::kStream);
        const Socket stranger(sock::kInet, sock::kStream);
        if (!is_passive_) {
            stranger.connect(testing_inet::loopback(sock::kInet, port_));
            stranger.send("not yours");
            data.connect(testing_inet::at(testing_net::kGateway, port_));
        }
        if (uploads) {
            files[argument] = (verb == "APPE" ? files[argument] : "") + data.receive_all();
        } else if (verb == "RETR") {
            const std::string rest = files[argument].substr(std::exchange(offset_, 0), cut_after);
            const std::size_t piece = is_slow ? 4000 : SIZE_MAX;
            for (std::size_t at = 0; at < rest.size(); at += std::min(piece, rest.size())) {
                if (data.send(rest.substr(at, piece)) != 0) break;
                if (is_slow) testing_kernel::sleep_ms(200);
            }
            if (stalls) data.receive();
        } else {
            for (const auto& file : files) data.send(file.first + "\r\n");
        }
        return final_reply;
    }

    const sock::Family family_;
    testing_net::Tap mirror_;
    Socket listener_ = testing_inet::listening(2121, family_);
    const Socket data_listener_ = testing_inet::listening(50000, family_);
    bool is_passive_ = true;
    std::uint16_t port_ = 50099;
    std::size_t offset_ = 0;
    std::string renamed_;
    const testing_inet::Task task_{[this] { serve(); }};
};

}  // namespace testing_ftp
