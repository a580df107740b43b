// Into a machine by its own programs: it works in every one with Linux that has a shell, tar, find and xargs,
// and follows no link that somebody else puts there meanwhile. In machines of this computer their agent
// starts the programs, and neither a network nor a share is needed.
#pragma once

#include <memory>

#include "vm/files_back/guest_way.h"
#include "vm/guest/guest_operations.h"

namespace zar {

class AgentWay : public GuestWay {
public:
    explicit AgentWay(GuestScripts& guest);
    ~AgentWay() override;

    Rc begin(std::span<const std::string> folders, std::size_t& found) override;
    Rc findTaken(std::span<const std::string> names, std::vector<std::string>& taken) override;
    Rc add(archive_entry* entry, archive* source) override;
    Rc settle(std::vector<UnsettledFile>& unsettled) override;
    Rc settleAs(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) override;
    void end() override;
    bool knowsAttributes() const override { return knowsMore_; }

private:
    class Parcel;

    Rc send();
    Rc sendLarge(archive_entry* entry, archive* source);
    std::string parcelPlace() const;  // in the machine
    Rc carry(const std::u16string& file);
    Rc runWith(std::span<const std::string> words, std::string_view script, std::int32_t& exitCode);
    Rc fetchUnsettled(std::vector<UnsettledFile>& unsettled, std::size_t most);

    GuestScripts& guest_;
    std::string folder_;      // of our own, in the machine
    bool knowsMore_ = false;  // its tar keeps extended attributes
    std::unique_ptr<Parcel> parcel_;
    std::size_t added_ = 0;                                                          // files and folders
    std::vector<std::unique_ptr<archive_entry, void (*)(archive_entry*)>> folders_;  // for their last word
};

}  // namespace zar
