/*
 * Starts real servers and checks that they can be used at once, and that a missing one ends the
 * process with its name.
 */
#include "platform/testing/server.h"

#include <gtest/gtest.h>

namespace testing_host {
namespace {

TEST(Server, AnswersAsSoonAsItIsMade) {
    const Server web(nginx());
    web.put("www/a", "hello");
    const std::string answer =
        shell(R"(printf 'GET /a HTTP/1.0\r\n\r\n' | socat -t 30 - TCP:127.0.0.1:)" +
              std::to_string(web.port()));
    EXPECT_TRUE(answer.ends_with("\r\n\r\nhello")) << answer;

    // Nothing here sends a query: the one in the log is the constructor's own probe.
    const Server names(dnsmasq("--host-record=web.test,10.0.2.2"));
    EXPECT_TRUE(eventually([&] { return names.log().find("query[A]") != std::string::npos; }));
}

TEST(Server, ThatIsMissingFailsTheTest) {
    EXPECT_DEATH(Server({"no-such-server"}), "no answer from no-such-server");
}

}  // namespace
}  // namespace testing_host
