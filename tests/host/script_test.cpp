/*
 * Runs command texts through the one global Script and checks the answers and the errors. The
 * fixture adds a command of its own and takes it away again, because the Script outlives each
 * test. A run answers with what its last statement gave.
 */
#include "host/record.h"
#include "host/script.h"

#include <gmock/gmock.h>

using tavo::Answer;
using tavo::Script;
using tavo::ScriptError;
using testing::ElementsAre;

/// A command that answers its arguments shows how a text is cut into words.
class ScriptTest : public testing::Test {
protected:
    ScriptTest() {
        Script::Get().AddCommand("words",
                                 [](const std::vector<std::string>& arguments) { return arguments; });
    }
    ~ScriptTest() override { Script::Get().RemoveCommand("words"); }

    static Answer Run(const std::string& text) { return Script::Get().Run(text); }
};

TEST_F(ScriptTest, CutsTextIntoWordsAndStatements) {
    // A closing quote ends a word even without a space, so "node.divisions"2 gives two words.
    // Backquoted commands and variables spread into as many words as they hold.
    const struct {
        const char* text;
        Answer answer;
    } cases[] = {
        {"words a |b|c.d[1:2] -e", {"a", "|b|c.d[1:2]", "-e"}},
        {R"(words "a b" "" "c;d`$e")", {"a b", "", "c;d`$e"}},
        {R"(words "a\"b" "\\n" "\n")", {"a\"b", "\\n", "\n"}},
        {R"(words "node.divisions"2)", {"node.divisions", "2"}},
        {"words a; words b;; \n", {"b"}},
        {"words `words a \"b `\"` c", {"a", "b `", "c"}},
        {"$list = a \"b c\"; words $list;", {"a", "b c"}},
        {"$copy=`words x`;words $copy\"y\"", {"x", "y"}},
        {"", {}},
    };
    for (const auto& [text, answer] : cases)
        EXPECT_EQ(Run(text), answer) << text;
}

TEST_F(ScriptTest, FirstFailureEndsTheRun) {
    // The variable is set before the bad statement and again after it. It still says yes
    // afterwards, so earlier statements keep their effect, later ones never run, and variables
    // last from one run to the next.
    for (const char* text : {"nonsense", "words \"a", "words `words a", "words $never_set"})
        EXPECT_THROW(Run(std::string("$reached = yes; ") + text + "; $reached = no"), ScriptError) << text;
    EXPECT_THAT(Run("words $reached"), ElementsAre("yes"));

    tavo::MakeFail("words", 1, 1);
    EXPECT_THAT(Run("words a"), ElementsAre("a"));
    EXPECT_THROW(Run("words a"), ScriptError);
    EXPECT_THAT(Run("words a"), ElementsAre("a"));
}

TEST_F(ScriptTest, HostCommandsRefuseWrongCalls) {
    for (const char* text :
         {"text -nonsense 1", "text -label", "window -ex", "exists", "checkBox -v perhaps", "setParent up",
          "percent -v 1 persp persp", "characterize -sk hips -ef a -fk b -sp c"})
        EXPECT_THROW(Run(text), ScriptError) << text;
    EXPECT_THAT(Run("exists words"), ElementsAre("1"));
    EXPECT_THAT(Run("exists nonsense"), ElementsAre("0"));
}
