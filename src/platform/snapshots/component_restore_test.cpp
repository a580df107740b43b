#include "platform/snapshots/component_restore.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/test_machine.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

class ComponentRestores : public testing::Test {
protected:
    ComponentRestores() {
        put("db/one", "old");
        put("db/deep/two", "old");
        put("log", "old");
    }

    std::string at(const std::string& name) const { return machine_.linuxPath(name); }
    void put(const std::string& name, std::string_view text) { machine_.write(name, text); }
    // Every file with what is in it.
    std::string all() const {
        std::map<std::string, std::string> files;
        for (const auto& entry : fs::recursive_directory_iterator(at("")))
            if (entry.is_regular_file()) {
                const std::string name = entry.path().lexically_relative(at("")).string();
                files[name] = machine_.read(name);
            }
        std::string text;
        for (const auto& [name, content] : files) text += name + "=" + content + " ";
        return text;
    }
    ComponentRestore restore() {
        return {nullptr, {{at("db"), at("db"), true}, {at("log"), at("log"), false}}};
    }

    static constexpr char before[] = "db/deep/two=old db/one=old log=old ";
    TestMachine machine_;
};

TEST_F(ComponentRestores, replaceAllOrNothing) {
    for (const bool succeeds : {false, true}) {
        ComponentRestore work = restore();
        ASSERT_EQ(work.begin(), 0u);
        EXPECT_FALSE(fs::exists(at("db/one")) || fs::exists(at("log")));
        put("db/one", "new");
        put("log", "new");
        EXPECT_EQ(work.end(succeeds), 0u);
        EXPECT_EQ(all(), succeeds ? "db/one=new log=new " : before);
    }
}

// What a killed one leaves is half old and half new, or half moved.
TEST_F(ComponentRestores, knowWhatAKilledOneLeft) {
    const auto fail = [&] {
        ComponentRestore work = restore();
        ASSERT_EQ(work.begin(), 0u);
        put("db/one", "newer");
    };
    fs::create_directory(at("db/.zar-before-restore.part"));
    fs::rename(at("db/deep"), at("db/.zar-before-restore.part/deep"));
    fail();
    EXPECT_EQ(all(), before) << "killed while files went aside";

    fs::create_directory(at("db/.zar-before-restore"));
    for (const char* name : {"deep", "one"})
        fs::rename(at("db/") + name, at("db/.zar-before-restore/") + name);
    put("db/three", "half");
    fs::rename(at("log"), at("log.zar-before-restore"));
    fail();
    EXPECT_EQ(all(), before) << "killed while files came";

    put("db/.zar-before-restore.old/one", "older");
    fail();
    EXPECT_EQ(all(), before) << "killed when all was done";
}

TEST_F(ComponentRestores, loseNothingThatCantBeMoved) {
    put("db/.zar-before-restore.part/deep/in the way", "?");
    EXPECT_NE(restore().begin(), 0u);
    EXPECT_EQ(machine_.read("db/one"), "old");
    EXPECT_EQ(machine_.read("db/deep/two"), "old");
    EXPECT_EQ(machine_.read("log"), "old");
}

}  // namespace
}  // namespace zar
