// The message layer for tests: English texts from beside the test program, what
// is shown kept instead of printed, the return code to ask. Make it after the
// TestMachine.
//
//     TestMachine machine;
//     TestMessages messages;
//     ...
//     EXPECT_TRUE(messages.shows("KMQ1398E")) << messages.shown();
#pragma once

#include <gtest/gtest.h>

#include <mutex>
#include <string>
#include <string_view>

#include "base/current.h"
#include "base/messages/global_rc.h"
#include "base/messages/message_repository.h"
#include "platform/text/text.h"

namespace zar {

class TestMessages {
public:
    TestMessages() {
        for (std::uint8_t i = 0; i < severityCount; ++i)
            messages_.setOutput(static_cast<Severity>(i), [this](std::u16string_view text) {
                std::lock_guard lock(mutex_);
                appendUtf8(shown_, text);
            });
        RepositoryReport report;
        const Rc rc = messages_.open({}, report);
        EXPECT_TRUE(rc.ok()) << toUtf8(report.error);
    }

    // Everything shown so far.
    std::string shown() const {
        std::lock_guard lock(mutex_);
        return shown_;
    }
    bool shows(std::string_view text) const { return shown().find(text) != std::string::npos; }
    void forget() {
        std::lock_guard lock(mutex_);
        shown_.clear();
    }

    nlsObj& layer() { return messages_; }
    GlobalRC& rc() { return rc_; }

private:
    mutable std::mutex mutex_;
    std::string shown_;
    nlsObj messages_;
    GlobalRC rc_;
    Present<nlsObj> messagesPresent_{messages_};
    Present<GlobalRC> rcPresent_{rc_};
};

}  // namespace zar
