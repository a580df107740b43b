/*
 * Opens the list given with -filelist and, once it has been read, tells what was wrong or
 * surprising in it. openFileList makes the FileList and gives it the function that turns its lines
 * into paths; checkListed later judges it by what it has noted meanwhile. Complaints and warnings
 * leave the result as it is: only a list of nothing but comments is refused.
 */
#include "programs/file_lists.h"

#include <algorithm>

#include "base/messages/messages.h"
#include "filedata/codes.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"

namespace zar {
namespace {

std::u16string listedPath(std::u16string_view typed) {
    return enginePath(toUtf8(typed));
}

std::u16string listedChangedPath(std::u16string_view typed) {
    return changedPath(toUtf8(typed));
}

}  // namespace

Rc openFileList(Console& console, const CommandLine& line, std::shared_ptr<FileList>& list, ListedFor use) {
    // No option is a success that leaves list untouched, so the caller must look at the pointer,
    // too.
    if (!line.options.has(u"FILELIST")) return {};
    const std::string name = line.options.value(u"FILELIST");
    if (name.empty())
        return console.refuse(rc::nameInvalid,
                              "Which list? -filelist=FILE, or -filelist=- for what comes on standard input.");
    const std::u16string path = enginePath(name == "-" ? "/dev/stdin" : name);
    // list is set before it is opened, so it is not null after a failure either: the Rc tells.
    list = std::make_shared<FileList>(use == ListedFor::changing ? listedChangedPath : listedPath);
    const Rc rc = list->open(path);
    if (rc.failed())
        console.fail(nlMsgText(2102, typedPathOf(path), rc.number(),
                               rc == rc::notFound       ? "it is not there"
                               : rc == rc::accessDenied ? "you may not read it"
                               : rc == rc::directoryExpected
                                   ? "a link that somebody else has made leads there"
                                   : "it can't be read"));
    return rc;
}

// Without isStored the names are taken as things to store, and whole folders are complained of;
// with it, comment lines are also compared with what is stored.
Rc checkListed(Console& console, const std::shared_ptr<FileList>& list,
               const std::function<bool(const std::u16string& path)>& isStored) {
    if (list && list->hasPatterns())
        console.complain(
            "A line of a list names one file or folder, and no pattern. With -wildcardsareliteral * and ? "
            "are "
            "letters of its name; a pattern is typed behind the command, in quotes.");
    if (list && !isStored && list->hasWholeFolders())  // which only the backups have as a whole
        console.complain(
            "A folder in a list of what is to be stored has no / at its end: it is itself there, and 'find "
            "FOLDER' lists what is in it.");
    // What the list itself reports goes first. Otherwise the first comment is told that isStored
    // knows as a path, such as a file whose name begins with #.
    std::string leftOut = list ? toUtf8(list->leftOut()) : "";
    if (list && leftOut.empty() && isStored)
        if (const auto found = std::ranges::find_if(list->comments(), isStored);
            found != list->comments().end())
            leftOut = typedPathOf(*found);
    if (!leftOut.empty())
        console.warn("Lines that begin with # or * are comments, so " + leftOut +
                     " was left out. -wildcardsareliteral takes all lines as they are.");
    // An empty list is only remarked on and still succeeds.
    if (list && list->count() == 0 && !list->hasOnlyComments()) console.inform("The list is empty.");
    if (!list || !list->hasOnlyComments()) return {};
    return console.refuseMissing(
        "The list names no files. Lines that begin with # or * are comments; a file of such a name is typed "
        "./#NAME there.");
}

}  // namespace zar
