#include "RemoteTest.h"
#include "app/kinds/social/comments/CommentStore.h"

using namespace vela;
using namespace vela::testing;

using CommentApi = RemoteTest;

TEST_F(CommentApi, ACommentReachesItsShowOnce) {
    const auto other = blank();
    const QString body = R"({"comment": "Hello", "user-name": "Ada", "date": "2026-01-31T19:00:00+01:00",
                             "service": "Mail", "user-image-url": "file:///etc/passwd"})";
    const Reply first = ask("POST", D + "/comments", body), again = ask("POST", D + "/comments", body);
    EXPECT_EQ(first.status, 201);
    EXPECT_EQ(jsonText(first["data/attributes"]),
              R"({"comment":"Hello","date":"2026-01-31T18:00:00.000Z","is-favorite":false,"is-live":false,)"
              R"("service":"Mail","user-image-url":null,"user-name":"Ada"})");
    EXPECT_EQ(again.status, 200);
    EXPECT_EQ(again.self(), first.self());
    EXPECT_EQ(ask("POST", D + "/comments", R"({"comment": "Nameless"})").status, 400);
    const QString printing = R"({"comment": "Hi", "user-name": "Eve", "user-image-url": "http://localhost:631/print"})";
    EXPECT_EQ(ask("POST", D + "/comments", printing).attribute("user-image-url"), "null");

    EXPECT_EQ(ask("PATCH", first.self(), R"({"is-favorite": true})").attribute("is-favorite"), "true");
    EXPECT_TRUE(other->attachment<CommentStore>()->comments().isEmpty());
}
