// The engine's return codes: one type for every result, and a name for each
// number that code compares with. Numbers are a contract with callers, stored
// reports and peers; they are never renumbered.
#pragma once

#include <cstdint>

namespace zar {

// 0 is success. There is no conversion to bool: write ok() or failed().
class [[nodiscard]] Rc {
public:
    constexpr Rc() = default;
    constexpr Rc(std::int32_t number) : number_(number) {}

    constexpr std::int32_t number() const { return number_; }
    constexpr bool ok() const { return number_ == 0; }
    constexpr bool failed() const { return number_ != 0; }

    friend constexpr bool operator==(Rc, Rc) = default;

private:
    std::int32_t number_ = 0;
};

// Keeps the first failure of several steps: that is the one to report.
class FirstFailure {
public:
    void note(Rc rc) {
        if (first_.ok()) first_ = rc;
    }
    Rc result() const { return first_; }

private:
    Rc first_;
};

// clang-format off
namespace rc {
inline constexpr Rc functionMissing{-304};    // a run-time library lacks a function
inline constexpr Rc libraryMissing{-303};     // a run-time library could not be loaded
inline constexpr Rc spelledOtherwise{-250};   // a name that the file system knows in another form
inline constexpr Rc connectionClosed{-50};    // the peer closed the connection
inline constexpr Rc refused{-1};              // a name or list that cannot be taken; a platform call that failed
inline constexpr Rc success{0};
inline constexpr Rc dbIoError{5};             // a local database: its file can't be read or written
inline constexpr Rc dbNoMemory{12};
inline constexpr Rc dbUnusable{13};           // not open, or open for reading only
inline constexpr Rc dbBadCall{22};            // an empty key, a record of another size
inline constexpr Rc dbDiskFull{28};
inline constexpr Rc abortedByUser{101};       // a callback asked to stop
inline constexpr Rc noMemory{102};
inline constexpr Rc notFound{104};
inline constexpr Rc pathNotFound{105};
inline constexpr Rc accessDenied{106};
inline constexpr Rc alreadyExists{108};
inline constexpr Rc invalidParameter{109};
inline constexpr Rc diskFull{111};
inline constexpr Rc nameTooLong{119};
inline constexpr Rc finished{121};            // no more entries, end of data
inline constexpr Rc unmappedError{114};       // a Win32 error beyond the map
inline constexpr Rc attributesUnreadable{122};  // a damaged attribute block, or one of an unknown version
inline constexpr Rc invalidFileSystem{124};
inline constexpr Rc pathTooLong{128};         // the whole name, not one component
inline constexpr Rc systemError{131};
inline constexpr Rc patternDrive{135};        // a pattern with a drive of more than one character
inline constexpr Rc outOfSequence{136};       // a verb that does not belong here, or a malformed one
inline constexpr Rc authenticationFailure{137};
inline constexpr Rc proceed{140};             // a callback's "go on"
inline constexpr Rc patternDelimiter{149};    // a pattern with a colon that no backslash follows
inline constexpr Rc readFailed{152};
inline constexpr Rc readOnlyFileSystem{158};
inline constexpr Rc fileSystemUnusable{162};  // excluded, hidden, or without an answer
inline constexpr Rc unknownVolume{163};
inline constexpr Rc ioFailure{164};
inline constexpr Rc writeFailed{165};
inline constexpr Rc noPassword{168};
inline constexpr Rc driveAlias{170};          // the drive is another name of a device
inline constexpr Rc dbDownlevel{224};         // the file has another format
inline constexpr Rc unmatchedQuote{177};      // a quote without its partner, or in the middle of a word
inline constexpr Rc dbContentsDiscarded{224}; // the file had another format; it was put aside
inline constexpr Rc dbRecordDownlevel{225};
inline constexpr Rc dbBadMagic{227};          // not a database
inline constexpr Rc dbCorrupt{228};
inline constexpr Rc dbNotClosed{229};         // the process that had it open ended without closing it
inline constexpr Rc dbLocked{231};
inline constexpr Rc dbLockFileFailed{232};
inline constexpr Rc optionInvalid{400};       // unknown option, or a value that it does not take
inline constexpr Rc optionQuote{402};         // unmatched quote in an option
inline constexpr Rc optionUnsupported{403};
inline constexpr Rc optionsFileMissing{406};
inline constexpr Rc nodeNameInvalid{407};     // characters that a node name cannot have
inline constexpr Rc nodeNameConflict{408};    // another node name is in force
inline constexpr Rc stanzaMissing{409};       // the system options file knows no such server
inline constexpr Rc stanzaExpected{410};      // only global options stand before the first server
inline constexpr Rc recallDaemons{413};       // the least number is above the greatest
inline constexpr Rc nodeNameIsHost{421};      // a cluster node takes a name of its own
inline constexpr Rc errorLogConflict{424};    // a log wraps or is pruned, not both
inline constexpr Rc schedLogConflict{425};
inline constexpr Rc privilegeNotHeld{268};
inline constexpr Rc traceNotOpened{426};
inline constexpr Rc optionSource{429};        // the option may not come from here
inline constexpr Rc hsmLogConflict{441};
inline constexpr Rc repositoryMissing{610};
inline constexpr Rc repositoryUnreadable{611};
inline constexpr Rc repositoryInvalid{612};
inline constexpr Rc logWriteFailed{621};
inline constexpr Rc snapshotFailed{653};
inline constexpr Rc snapLogCorrupt{691};      // the change log of a volume must begin anew
inline constexpr Rc snapLogMissing{692};
inline constexpr Rc snapLogDownlevel{693};
inline constexpr Rc snapLogUnreadable{694};
inline constexpr Rc snapLogNotOpened{695};
inline constexpr Rc snapLogInUse{696};
inline constexpr Rc snapLogReset{697};        // it was marked to begin anew
inline constexpr Rc cacheDiskFull{700};
inline constexpr Rc cacheFailed{701};
inline constexpr Rc cacheKeyTooLong{702};
inline constexpr Rc notOffered{906};          // not on this platform
inline constexpr Rc sizesUnreadable{919};     // a file system that is there
inline constexpr Rc limitReached{931};
inline constexpr Rc busy{932};
inline constexpr Rc fileInUse{933};
inline constexpr Rc tokenTooLong{937};
inline constexpr Rc dbCannotOpen{942};
inline constexpr Rc timedOut{964};
inline constexpr Rc volumeLocked{981};
inline constexpr Rc notLocalVolume{4158};     // no whole fixed volume of this computer
inline constexpr Rc noStagingDirectory{4322};
inline constexpr Rc guidMissing{231628950};   // the machine has none yet
inline constexpr Rc guidNotWritten{231628951};
inline constexpr Rc guidUnreadable{231628952};
}  // namespace rc
// clang-format on

}  // namespace zar
