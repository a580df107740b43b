// The folder in which a program keeps what is its own: options, logs, backups.
#pragma once

#include <string>

namespace zar {

// ZAR_HOME, else ".zar" where the user is at home, else one of the whole machine.
std::string homeDirectory();

// What "~" means; empty for who is at home nowhere.
std::string homeOfUser();

// Whether files can be made there, also when the folder itself must be made first.
bool canKeepFiles(const std::string& directory);
// Whether the disk itself still gives this file, and not only the memory of it. One that was
// taken out does not.
bool diskAnswers(const std::string& file);

// Who owns the file or folder, else the one above it; empty when that can't be told.
std::string ownerOf(const std::string& path);

// Whether the file or folder is there and belongs to whom this process works for.
bool isOwn(const std::string& path);

// What root has written into somebody's folder becomes that person's.
void leaveToOwner(const std::string& directory);

// A home on a disk that takes no files, for those who only read: a copy of its options, keys and
// facts of the machine, which lives as long as this object. The backups stay where they are.
class BorrowedHome {
public:
    explicit BorrowedHome(const std::string& original);
    ~BorrowedHome();
    BorrowedHome(const BorrowedHome&) = delete;
    BorrowedHome& operator=(const BorrowedHome&) = delete;

    const std::string& directory() const { return directory_; }  // empty: there is no room for one

private:
    std::string directory_;
};

}  // namespace zar
