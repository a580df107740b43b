#include "journal/operations.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/text/format.h"
#include "journal/journal_step.h"
#include "journal/service.h"
#include "object/file_names.h"
#include "platform/test_machine.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

TEST(JournalOperations, areAnsweredByTheService) {
    const TestMachine machine;
    clientOptions values;
    values.journalPipe = formatText(u"\\\\.\\pipe\\jnltest%d", static_cast<int>(getpid()));
    OptionSet options(values);
    const Present<OptionSet> present(options);
    ChangeWatch watch;
    ChangeJournal journal(watch);
    JournalService service(journal, values.journalPipe);
    ASSERT_TRUE(service.start().ok());
    const std::unique_ptr<JnlConnection> session = JnlConnection::jnlSignon();
    ASSERT_TRUE(session);
    EXPECT_TRUE(JnlLock(*session, 600, u"C:").ok());
    std::vector<std::u16string> folders;
    EXPECT_TRUE(jnlQueryExpireDirs(*session, {u"SERVER", u"NODE"}, u"C:", folders).ok());
    EXPECT_TRUE(folders.empty());
    EXPECT_TRUE(JnlUnlock(*session, u"C:").ok());
    session->jnlShortPing();
    EXPECT_TRUE(session->jnlPing()) << "it goes on";

    JnlEventCode state{};
    ASSERT_TRUE(jnlContact(*session, {u"SERVER", u"NODE"}, u"C:", true, state).ok());
    EXPECT_EQ(WatchedFileSystems().watches(fmNewFileSpec("C:", "", ""), u"SERVER", u"NODE"),
              state != JnlEventCode::FSNotJournaled);
}

}  // namespace
}  // namespace zar
