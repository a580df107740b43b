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
inline constexpr Rc tlsRequired{-371};         // the options ask for TLS, the connection has none
inline constexpr Rc certificateRefused{-370};
inline constexpr Rc certificateNamesOther{-369};  // it belongs to another server
inline constexpr Rc certificateUntrusted{-368};   // nobody in the key database signed it
inline constexpr Rc certificateExpired{-367};     // or is not valid yet
inline constexpr Rc tlsUnavailable{-366};
inline constexpr Rc certificateUnknown{-365};     // it signs itself and is not in the key database
inline constexpr Rc keyDatabaseUnreadable{-364};
inline constexpr Rc keyDatabaseMissing{-363};
inline constexpr Rc tlsFailed{-362};              // the handshake, for any other reason
inline constexpr Rc commEnded{-72};           // the other end inside this process is gone
inline constexpr Rc commNotOpen{-71};
inline constexpr Rc commAborted{-58};         // by another thread
inline constexpr Rc socketsNotStarted{-57};
inline constexpr Rc serverNotResolved{-53};   // no address for the server's name
inline constexpr Rc nobodyConnected{-51};     // within the time to wait for it
inline constexpr Rc connectionClosed{-50};    // the peer closed the connection, or it failed
inline constexpr Rc refused{-1};              // a name or list that cannot be taken; a platform call that failed
inline constexpr Rc success{0};
inline constexpr Rc serverAborted{1};          // a transaction, and gave no reason
inline constexpr Rc dbIoError{5};             // a local database: its file can't be read or written
inline constexpr Rc passwordAgainstRules{6};  // of the server: a new one
inline constexpr Rc dbNoMemory{12};
inline constexpr Rc dbUnusable{13};           // not open, or open for reading only
inline constexpr Rc dbBadCall{22};            // an empty key, a record of another size
inline constexpr Rc dbDiskFull{28};
inline constexpr Rc objectHeld{49};           // an archive: nobody may delete it
inline constexpr Rc passwordExpired{52};
inline constexpr Rc nodeUnknown{53};          // to the server
inline constexpr Rc serverTooOld{58};         // for what was asked
inline constexpr Rc userIdFailure{61};
inline constexpr Rc reconnectOrdered{69};     // by the server
inline constexpr Rc userIdRejected{71};
inline constexpr Rc userIdLocked{80};
inline constexpr Rc abortedByUser{101};       // a callback asked to stop
inline constexpr Rc noMemory{102};
inline constexpr Rc notFound{104};
inline constexpr Rc pathNotFound{105};
inline constexpr Rc accessDenied{106};
inline constexpr Rc alreadyExists{108};
inline constexpr Rc invalidParameter{109};
inline constexpr Rc invalidHandle{110};
inline constexpr Rc directoryUnreadable{110};
inline constexpr Rc diskFull{111};
inline constexpr Rc nameTooLong{119};
inline constexpr Rc finished{121};            // no more entries, end of data
inline constexpr Rc unmappedError{114};       // a Win32 error beyond the map
inline constexpr Rc attributesUnreadable{122};  // a damaged attribute block, or one of an unknown version
inline constexpr Rc lengthRefused{113};       // a name or password that is empty or too long
inline constexpr Rc verbUnexpected{113};      // another verb came than a CRC verb had announced
inline constexpr Rc actionWithoutDate{113};     // an update of a file space
inline constexpr Rc invalidFileSystem{124};
inline constexpr Rc pathTooLong{128};         // the whole name, not one component
inline constexpr Rc notCompressed{129};       // data that does not begin as a compressed stream
inline constexpr Rc compressedTooWide{130};   // its codes are wider than the expander takes
inline constexpr Rc systemError{131};
inline constexpr Rc notDirectory{126};        // another object has its name
inline constexpr Rc fileSpaceExists{19};         // the server has one of this name
inline constexpr Rc unknownFileSpace{133};     // the server has none of this name
inline constexpr Rc patternDrive{135};        // a pattern with a drive of more than one character
inline constexpr Rc outOfSequence{136};       // a verb that does not belong here, or a malformed one
inline constexpr Rc linkHandled{144};         // another name of the same file
inline constexpr Rc authenticationFailure{137};
inline constexpr Rc proceed{140};             // a callback's "go on"
inline constexpr Rc patternTooLong{146};      // compiled it takes more room than there is
inline constexpr Rc patternUnclosed{147};     // it ends within a class or behind "..."
inline constexpr Rc patternDirsOpen{148};     // no delimiter behind "..."
inline constexpr Rc patternDelimiter{149};    // a colon that no backslash follows, a "..." that follows none
inline constexpr Rc streamUnknown{150};      // a backup data stream with a version or block that nobody knows
inline constexpr Rc readFailed{152};
inline constexpr Rc fileChanging{153};       // by somebody else, while it was read
inline constexpr Rc unknownCommMethod{156};
inline constexpr Rc notConfirmed{157};        // the server says that not all is safe so far
inline constexpr Rc readOnlyFileSystem{158};
inline constexpr Rc fileSystemUnusable{162};  // excluded, hidden, or without an answer
inline constexpr Rc unknownVolume{163};
inline constexpr Rc ioFailure{164};
inline constexpr Rc writeFailed{165};
inline constexpr Rc fileTooLarge{166};
inline constexpr Rc directoryNotMade{167};    // nobody may make one there
inline constexpr Rc noPassword{168};
inline constexpr Rc driveAlias{170};          // the drive is another name of a device
inline constexpr Rc compressedDamaged{176};
inline constexpr Rc dbDownlevel{224};         // the file has another format
inline constexpr Rc unmatchedQuote{177};      // a quote without its partner, or in the middle of a word
inline constexpr Rc twoBackupGroups{181};     // in one management class
inline constexpr Rc twoArchiveGroups{182};
inline constexpr Rc noDefaultClass{183};      // the policy set has none
inline constexpr Rc classUnknown{187};        // ARCHMC or BACKMC names no management class
inline constexpr Rc noPolicySet{188};         // the server has none for the node
inline constexpr Rc dirClassUnknown{189};     // DIRMC names no management class
inline constexpr Rc dirClassWithoutGroup{190};  // DIRMC names one without a backup copy group
inline constexpr Rc objectExcluded{196};      // by a statement
inline constexpr Rc streamDamaged{197};      // named streams whose lengths do not fit
inline constexpr Rc directoryExpected{286};   // another kind of object stands on the way
inline constexpr Rc attributesUndecodable{287};  // of an unknown version, or cut short
inline constexpr Rc otherNodeWanted{307};     // by a server that calls for a schedule
inline constexpr Rc callerUnproven{309};      // a server called that asks for no password
inline constexpr Rc callerWantsPassword{310}; // a server called that asks for the password itself
inline constexpr Rc tocNotLoaded{244};        // the server gave up loading a table of contents
inline constexpr Rc quotaExceeded{431};
inline constexpr Rc snapshotGone{447};
inline constexpr Rc messageEmpty{616};
inline constexpr Rc eventTooLong{623};        // for the server; a shorter one went out
inline constexpr Rc formatUnknown{922};       // attributes of another operating system
inline constexpr Rc nameInvalid{935};
inline constexpr Rc signOnCancelled{940};
inline constexpr Rc replacedAtRestart{956};  // a file in use is replaced when the engine starts next
inline constexpr Rc agentAnswered{961};       // a storage agent in place of the server
inline constexpr Rc caseConflict{993};        // an object has the name in another spelling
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
inline constexpr Rc patternUnusable{411};     // of a statement: too long
inline constexpr Rc patternOpen{412};         // of a statement: a class or wildcard is not closed
inline constexpr Rc recallDaemons{413};       // the least number is above the greatest
inline constexpr Rc serverOptionRefused{417};  // the server may not set it
inline constexpr Rc localValueWins{418};      // over the server's
inline constexpr Rc inclExclFileMissing{420};
inline constexpr Rc nodeNameIsHost{421};      // a cluster node takes a name of its own
inline constexpr Rc errorLogConflict{424};    // a log wraps or is pruned, not both
inline constexpr Rc schedLogConflict{425};
inline constexpr Rc crcMismatch{236};         // a verb was damaged on its way
inline constexpr Rc securityUnreadable{267};
inline constexpr Rc privilegeNotHeld{268};
inline constexpr Rc notDiskFile{280};        // a device, pipe or socket
inline constexpr Rc streamNotCreated{288};   // a named stream
inline constexpr Rc traceNotOpened{426};
inline constexpr Rc optionSource{429};        // the option may not come from here
inline constexpr Rc hsmLogConflict{441};
inline constexpr Rc passwordExpires{443};     // soon; the sign-on has succeeded
inline constexpr Rc userIdLockedByDirectory{444};
inline constexpr Rc nodeLockedByDirectory{445};
inline constexpr Rc passwordStoreMissing{450};
inline constexpr Rc passwordStoreLocked{453};
inline constexpr Rc noRestart{500};           // of a lost communication: none wished, or none in time
inline constexpr Rc repositoryMissing{610};
inline constexpr Rc repositoryUnreadable{611};
inline constexpr Rc repositoryInvalid{612};
inline constexpr Rc logWriteFailed{621};
inline constexpr Rc snapshotFailed{653};
inline constexpr Rc providerMissing{665};     // of snapshots, the one that was asked for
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
inline constexpr Rc notStarted{901};          // a program
inline constexpr Rc notOffered{906};          // not on this platform
inline constexpr Rc sizesUnreadable{919};     // a file system that is there
inline constexpr Rc descriptionPattern{924};   // an archive's description with wildcards
inline constexpr Rc limitReached{931};
inline constexpr Rc busy{932};
inline constexpr Rc fileInUse{933};
inline constexpr Rc tokenTooLong{937};
inline constexpr Rc dbCannotOpen{942};
inline constexpr Rc timedOut{964};
inline constexpr Rc volumeLocked{981};
inline constexpr Rc groupMember{982};          // the object belongs to the group that was asked for
inline constexpr Rc serverLacksFunction{3030};
inline constexpr Rc pluginsUnusable{4004};
inline constexpr Rc notLocalVolume{4158};     // no whole fixed volume of this computer
inline constexpr Rc kindNotSupported{4312};   // objects of this kind, on this node or in this operation
inline constexpr Rc storedKindUnknown{4321};  // of passwords
inline constexpr Rc noStagingDirectory{4322};
inline constexpr Rc deltaNotWorthIt{4501};     // and all to 4551: subfile backup. The last one was too large
inline constexpr Rc subfileCacheOther{4502};   // of another version
inline constexpr Rc subfileOff{4503};
inline constexpr Rc deltaExists{4504};         // a file of its name
inline constexpr Rc baseUncommitted{4505};
inline constexpr Rc deltaHeaderBad{4508};
inline constexpr Rc subfileCacheInUse{4509};   // by another process
inline constexpr Rc subfileCacheUnreadable{4511};
inline constexpr Rc baseUnreadable{4515};
inline constexpr Rc deltaCutShort{4517};
inline constexpr Rc cacheFileStays{4518};
inline constexpr Rc cacheSlotsTaken{4521};
inline constexpr Rc metaFileShort{4523};
inline constexpr Rc baseNotEvicted{4528};      // all that might go is in use
inline constexpr Rc deltaCopyBad{4531};        // beyond its base
inline constexpr Rc subfileCacheMissing{4535};
inline constexpr Rc subfileTooSmall{4538};
inline constexpr Rc subfileTooLarge{4539};
inline constexpr Rc baseInconsistent{4542};    // with what is known of it
inline constexpr Rc metaFileOther{4546};
inline constexpr Rc baseFromThisRun{4549};
inline constexpr Rc cacheDirectoryNotMade{4551};
inline constexpr Rc encryptionKeyWrong{4580};
inline constexpr Rc encryptionKeyUnproven{4583};  // the data is nonsense, and too short to prove its key
inline constexpr Rc cipherUnknown{4584};  // the object is enciphered in a way that this client lacks
inline constexpr Rc clusterNoProxy{5748};     // a cluster node acts for nobody
inline constexpr Rc notForProxy{5749};        // system objects, for another node
inline constexpr Rc encryptionKeyMissing{4581};
inline constexpr Rc cryptoFailed{5801};       // the cryptographic library, outside the next four
inline constexpr Rc cryptoMissing{5802};
inline constexpr Rc encryptFailed{5803};
inline constexpr Rc decryptFailed{5804};      // mostly a wrong key
inline constexpr Rc digestFailed{5805};
inline constexpr Rc noServerSpace{11};          // the server's answer to an object
inline constexpr Rc restorePending{38};         // a restore of the file space can still be continued
inline constexpr Rc noMountPoint{41};           // the server has no drive left for another session
inline constexpr Rc subfileTokenInvalid{44};
inline constexpr Rc runEnded{125};              // before the transaction's turn came
inline constexpr Rc grewCompressed{155};        // the object, which is to be sent uncompressed
inline constexpr Rc skippedByUser{159};
inline constexpr Rc noBackupGroup{184};         // the object's management class has none
inline constexpr Rc excludedFromBackup{185};    // by a statement
inline constexpr Rc noArchiveGroup{186};
inline constexpr Rc migrationExcluded{191};     // by the management class
inline constexpr Rc migratedAlready{192};
inline constexpr Rc dedupRefused{254};          // and the two after next: by the server
inline constexpr Rc dedupInconsistent{255};
inline constexpr Rc dedupOff{257};
inline constexpr Rc noKeyStore{454};
inline constexpr Rc noSnapshotWanted{652};
inline constexpr Rc excludedBySpaceManagement{821};
inline constexpr Rc triesSpent{863};            // an object that the server never took
inline constexpr Rc newSessionWanted{972};      // and the next: for the transaction to be sent again
inline constexpr Rc newSessionWithoutDedup{973};
inline constexpr Rc sendUncompressed{976};
inline constexpr Rc inGroupAlready{982};
inline constexpr Rc serverKeysMissing{996};     // the server can't keep encryption keys
inline constexpr Rc savedKeyNeedsGenerate{4585};  // ENCRYPTKEY SAVE goes with PASSWORDACCESS GENERATE
inline constexpr Rc unicodeDisabled{57};       // a test flag forbids it
inline constexpr Rc duplicateLabel{600};        // another removable volume has the same one
inline constexpr Rc noVolumeLabel{601};         // a removable volume without one
inline constexpr Rc fileSystemUnreadable{3007};  // and the next: not to be backed up
inline constexpr Rc otherDrive{3008};           // the drive is another name of one
inline constexpr Rc notClusterDrive{3018};      // while only disks of the cluster are backed up
inline constexpr Rc notClusterVolume{3019};
inline constexpr Rc clusterDrive{3020};         // which goes by the cluster's name
inline constexpr Rc clusterVolume{3021};
inline constexpr Rc remoteInCluster{3024};
inline constexpr Rc witnessDisk{3025};
inline constexpr Rc digestMismatch{6300};  // the data is not what was sent
inline constexpr Rc fileSpaceReadOnly{6700};    // on the server that took over
inline constexpr Rc fileSpaceWaits{6702};       // until the server that took over accepts data
inline constexpr Rc listInUse{113};             // a restore works through it
inline constexpr Rc waitForVolume{907};         // ask the server again, which then waits until it is mounted
inline constexpr Rc nothingTried{980};          // not one object of a restore
inline constexpr Rc nobodyChooses{4321};        // among objects, though a person was to
inline constexpr Rc guidMissing{231628950};   // the machine has none yet
inline constexpr Rc guidNotWritten{231628951};
inline constexpr Rc guidUnreadable{231628952};
}  // namespace rc
// clang-format on

}  // namespace zar
