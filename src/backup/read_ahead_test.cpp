#include "backup/read_ahead.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "filedata/test_trees.h"

namespace zar {
namespace {

class ReadAheadTest : public StreamTest {
protected:
    TxnItem fileItem(const std::string& file, const std::string& content) {
        machine_.write(file, content);
        TxnItem item;
        item.kind = AddCode::backupFile;
        item.fileSpec = specOf(name(file));
        item.attrib = attribOf(name(file));
        return item;
    }

    sendMarkerState marker_;
    thrdMgr manager_;
    const Present<thrdMgr> present_{manager_};
    Crew crew_{u"file reader", 3};
};

TEST_F(ReadAheadTest, givesEachFileAsItWouldBeReadAtItsTurn) {
    marker_.markerProtocol = true;
    std::vector<TxnItem> items;
    for (std::size_t i = 0; i < 300; ++i)
        items.push_back(fileItem("f" + std::to_string(i), std::string(i * i % 70000, static_cast<char>(i))));

    std::size_t readBefore = 0;
    ReadAhead ahead(crew_, items, marker_);
    for (std::size_t i = 0; i < items.size(); i += i % 7 == 0 ? 3 : 1) {
        const std::unique_ptr<ReadyData> ready = ahead.take(items[i]);
        if (!ready) continue;
        ++readBefore;
        Stream stream;
        sendMarkerState marker = marker_;
        std::vector<std::uint8_t> room(1000);
        for (std::size_t count = 0; ready->read(room, count, marker) != rc::finished;)
            stream.insert(stream.end(), room.begin(), room.begin() + static_cast<std::ptrdiff_t>(count));
        EXPECT_TRUE(marker.dataMarker);

        Stream direct;
        fioHandlePtr file;
        marker = marker_;
        ASSERT_EQ(fioOpen(items[i].fileSpec, &items[i].attrib, OpenMode::read, file), rc::success);
        ASSERT_EQ(readStream(*file, direct, 1000, &marker), rc::success);
        EXPECT_TRUE(stream == direct) << i;
    }
    EXPECT_GT(readBefore, 200U);
}

TEST_F(ReadAheadTest, leavesWhatChangedToTheConsumer) {
    const TxnItem gone = fileItem("gone", "text"), grown = fileItem("grown", "text"),
                  same = fileItem("same", "text");
    machine_.write("grown", std::string(100000, 'x'));
    run("rm gone");
    EXPECT_EQ(ReadyData::of(gone, marker_), nullptr);
    EXPECT_EQ(ReadyData::of(grown, marker_), nullptr);
    EXPECT_NE(ReadyData::of(same, marker_), nullptr);
}

}  // namespace
}  // namespace zar
