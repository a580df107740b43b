// The commands there are, with their help.
#include <algorithm>

#include "base/messages/global_rc.h"
#include "options/table/special_commands.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/rebuilt_place.h"

namespace zar {
namespace {

namespace in = optionIn;

// Each row gives the words of a command, its operands, the optionIn values joined with |, the help
// text and the function that carryOut calls. Longer commands stand before the single word that
// they begin with: 'restore vm' before 'restore', 'check vm' before 'check', 'grant vm' before
// 'grant'. Keep new rows in that order, so that a search from the top meets the longer one first.
// Some names begin with the letters of another, as 'backup groupware' does with 'backup group', so
// names have to be compared by whole words. The rows 'help' and 'version' have no function.
constexpr Command table[] = {
    {"incremental", "[PATH...]", in::incremental,
     "Backs up what changed since the last backup, with all subfolders;\n"
     "-subdir=no leaves them out. 'zarc backup PATH' means the same.\n"
     "Without a path: the file systems of the option DOMAIN.\n"
     "The backups lie in ~/.zar/storage, on the same disk as your home, until zar.opt has a line\n"
     "'STORAGE /mnt/disk/backups' for another one, or 'TCPSERVERADDRESS HOST' for a server.\n"
     "Older versions stay for 60 days, the last one of a deleted file for a year, unless 'server.opt'\n"
     "beside the backups says otherwise (MANUAL.md).\n"
     "Lines in zar.opt leave out folders (EXCLUDE.DIR node_modules) and files (EXCLUDE *.tmp), and turn\n"
     "encryption on (INCLUDE.ENCRYPT /.../*). For a schedule, 'crontab -e' takes a line such as\n"
     "  0 3 * * *  /usr/local/bin/zarc incremental /home/anna -quiet\n"
     "  -filelist=FILE         only what the file names, one a line; - is standard input\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n"
     "  -absolute              what did not change, too\n"
     "  -nojournal             looks at everything, also where zarjournal knows what changed\n"
     "  -reportunchanged       also names what is not sent, as the server has it\n"
     "  -snapdiff              lets btrfs tell what has changed, which takes a moment however\n"
     "                         many files there are; it keeps a snapshot until the next one\n"
     "  -diffsnapshot=latest   with -snapdiff: sends the last version that this machine keeps ('zarc\n"
     "                         help backup local') in place of a new snapshot; or which one:\n"
     "                         -diffsnapshotname=NUMBER. For the first such backup the same is\n"
     "                         -useexistingbase and -basesnapshotname=NUMBER\n"
     "  -createnewbase=yes     with -snapdiff: looks at everything once more and begins anew\n"
     "  -backupdestination=both   a version stays on this machine, too: 'zarc help backup local'\n"
     "  -snapshotroot=FOLDER   reads a snapshot of PATH that you have made yourself, and that lies\n"
     "                         in FOLDER; the backups are those of PATH\n"
     "  -offloadnodename=HOST  the agent of another machine does the work: it reads the folder from a\n"
     "                         snapshot, on a disk that both can reach\n"
     "  -incrbydate            files newer than the last backup of the whole file system,\n"
     "                         without a look at what the server has: fast, and blind to\n"
     "                         deletions and to files that only came from elsewhere\n"
     "  zarc incremental /home/anna\n",
     backUp},
    {"selective", "PATH...", in::selective,
     "Backs up the named objects whether they changed or not.\n"
     "  -filelist=FILE         those that the file names, one a line; - is standard input\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n"
     "  -backupdestination=both   a version stays on this machine, too: 'zarc help backup local'\n"
     "  zarc selective \"/home/anna/letters/*.txt\"\n",
     backUpSelected},
    {"backup image", "[VOLUME...]", in::backupImage,
     "Saves a whole volume as one object: a device, the folder where it is mounted, or a file\n"
     "that holds what a device would. Only used blocks are read (ext4, xfs, btrfs). One that is\n"
     "mounted is read from a snapshot, where LVM can take one. Without a name: those that DOMAIN.IMAGE\n"
     "names in zar.opt.\n"
     "  -dynamicimage          reads a mounted volume as it is, while it changes\n"
     "  -local=NUMBER          as a version on this machine has it, which LVM keeps\n"
     "  -mode=incremental      only the files that have changed since its last image\n"
     "  zarc backup image /dev/sdb1\n",
     backUpImage},
    {"backup vm", "[MACHINE...]", in::backupVm,
     "Backs up virtual machines while they run. The first time all of a disk is sent, from then on\n"
     "only what has changed; each backup comes back without any other.\n"
     "MACHINE is a name, which may have wildcards, or words as DOMAIN.VMFULL takes them; without any,\n"
     "those that VMLIST names in zar.opt, or else DOMAIN.VMFULL.\n"
     "  -backuptype=full       everything once more\n"
     "  -backuptype=periodicfull, =periodicincremental   the older way: a whole one now and then\n"
     "  -vmmaxparallel=4       four at a time\n"
     "  -vmbackupupdateguid=yes   goes on with the backups of another machine that had the name\n"
     "  zarc backup vm web \"db*\"\n"
     "  zarc backup vm \"web:-vmdk=Hard Disk 2\"   # without it: 'query vm -detail'\n",
     backUpMachines},
    {"backup vapp", "[GROUP...]", in::backupVapp,
     "Backs up several virtual machines as one. A text in machine/outside of the home names them:\n"
     "    vapp      Shop\n"
     "    machine   web\n"
     "    machine   db\n"
     "    hold      shopctl pause; echo still; cat; shopctl go\n"
     "'hold' may be missing: it keeps all of them still until the backup has ended. Without a name the\n"
     "groups that DOMAIN.VCD names in zar.opt.\n"
     "  zarc backup vapp Shop\n",
     backUpGroups},
    {"backup group", "PATH... -groupname=NAME", in::fileGroups | in::backupGroup,
     "Backs up files that belong together, wherever they lie: they are kept, expire and come back as\n"
     "one. When one of them can't be read, the last whole group stays. EXCLUDE leaves nothing out of it.\n"
     "  -filelist=FILE         those that the file names, one a line\n"
     "  -mode=differential     sends only what has changed since the last group; it is whole all the same\n"
     "  -virtualfsname=NAME    the file space that the server has for such groups; else GROUPS\n"
     "  zarc backup group /srv/shop /etc/shop -groupname=shop\n",
     backUpFileGroup},
    {"backup nas", "[VOLUME...]", in::fileServers,
     "Lets a file server save its own file systems as images, by the plug-in that comes with it.\n"
     "NASNODENAME in zar.opt names it at the server. Without a name: those of the line DOMAIN.NAS.\n"
     "  zarc backup nas /vol/vol0\n",
     backUpFileServer},
    {"backup groupware", "DATABASE...", in::groupware,
     "Backs up databases of a groupware server.\n"
     "It needs the plug-in that comes with that.\n"
     "  zarc backup groupware mail/anna.nsf mail/ben.nsf\n",
     backUpGroupware},
    {"backup local", "[FOLDER...]", in::backupLocal,
     "Keeps folders on this machine as they are at this moment, as a version: nothing is copied\n"
     "and nothing sent. It needs root, and btrfs, LVM or a file system that can share data.\n"
     "As many versions stay as the management class says, or 3 when it names no number.\n"
     "  zarc backup local /srv\n",
     backUpLocally},
    {"backup writer", "WRITER [COMPONENT]", in::backupWriter,
     "Backs up a database that runs, or what else a writer keeps, as a whole and in order:\n"
     "'zarc query writers' lists what there is.\n"
     "  -backuptype=incremental   sends only what changed since the last backup; each backup comes\n"
     "                         back without any other\n"
     "  -backuptype=differential  what changed since the last full one\n"
     "  -backuptype=copy          all of it, for yourself: no later backup builds on it\n"
     "  -backupdestination=both   it stays on this machine, too, and comes back from there at once;\n"
     "                         =local: it does not go to the server ('zarc help backup local')\n"
     "  -offloadnodename=HOST  the agent of another machine reads the files, or the drive, from a\n"
     "                         snapshot, on a disk that both can reach, and sends them\n"
     "  zarc backup writer postgresql\n"
     "  zarc backup writer drives /srv     a whole drive: the image of its volume\n",
     backUpWriter},
    {"backup systemstate", "[OBJECT...]", in::backupSystemState,
     "Backs up what a machine is besides its files: accounts, packages, services, configuration,\n"
     "event logs, the registry. Only what has changed is sent. 'zarc query systemstate' shows it.\n"
     "'zarc incremental' keeps /etc and the like as well: there single files come back from.\n"
     "With names of objects only those are read; the others stay as they were backed up last.\n"
     "Beside backups on a disk it puts a folder 'rescue', from which any rescue system brings this\n"
     "machine back with nothing installed.\n"
     "  zarc backup systemstate accounts\n",
     backUpSystemState},
    {"archive", "PATH...", in::archive,
     "Keeps files as they are now, under a description, until their own last day:\n"
     "later backups and deletions don't touch them. That is a year, unless their class says otherwise\n"
     "('ARCHIVE CLASS NOLIMIT' in 'server.opt' beside the backups keeps them for good).\n"
     "  -description=TEXT      to find them by\n"
     "  -exclude.archive=PATTERN   leaves files out; EXCLUDE is for backups, and an archive has them all\n"
     "  -deletefiles           removes the files here once they are safe; one that changed\n"
     "                         meanwhile, or that a program has open, stays. At a terminal it asks\n"
     "                         before; -noprompt does not\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n"
     "  -archmc=CLASS          the management class, which says how long\n"
     "  zarc archive /home/anna/accounts -description=\"accounts 2026\"\n",
     archiveFiles},
    {"restore image", "VOLUME [DESTINATION]", in::restoreImage,
     "Brings the image of a volume back: onto itself, another device, or into a new file.\n"
     "A device that is in use, or too small, stays as it is.\n"
     "  -pitdate=DATE -pittime=TIME   as the volume was then\n"
     "  -incremental           then the files that were backed up since the image\n"
     "  -deletefiles           with it: what was deleted since goes, as far as backups know of it\n"
     "  -replace=all           without asking about what the device holds now\n"
     "  -backupsetname=FILE    out of a backup set that was made of it\n"
     "  -fromnode=NAME         another machine's, which it lets this one read\n"
     "  zarc restore image /dev/sdb1 /dev/sdc1\n",
     restoreImage, true},
    {"make backupset", "FILE [FOLDER...]", in::makeBackupset,
     "Writes what is in the backups now into one plain file, to be kept elsewhere: it needs no\n"
     "server, no catalogue and no password to be read, so keep it where nobody else reads it.\n"
     "Without a folder: everything that this machine has backed up. A pattern brings the folders that fit "
     "it\n"
     "with all that is in them.\n"
     "  -replace=all           in place of an older set, without asking\n"
     "  -wildcardsareliteral   * and ? are letters of a name\n"
     "  -size=4G               in several files of this size, for disks that take no larger ones\n"
     "  zarc make backupset /mnt/disk/may.set\n"
     "  zarc restore backupset /mnt/disk/may.set          # on any machine\n",
     makeBackupSet},
    {"restore backupset", "FILE|NAME [SOURCE...] [DESTINATION]", in::restoreBackupset,
     "Brings back what is in a backup set, all or only files and folders that are named, to the\n"
     "old places or below DESTINATION. The last name is that when it ends in /, or is a folder here that is\n"
     "not in the set. A NAME is that of a set which the server keeps.\n"
     "  -wildcardsareliteral   * and ? are letters of a name\n"
     "  zarc restore backupset /mnt/disk/may.set /tmp/all/\n"
     "  zarc restore backupset /mnt/disk/may.set /home/anna/letters /tmp/old/\n",
     restoreBackupSet, true},
    {"restore vm", "MACHINE... | MACHINE FILE... [DESTINATION]", in::restoreVm,
     "Brings a virtual machine back from its backup, as a new one: nothing else is touched, and a\n"
     "restore that fails leaves nothing. Or brings a file or folder of a backup that 'zarc expose vm' shows\n"
     "back into the machine while it runs, to its old place or another: nothing there is overwritten.\n"
     "  zarc restore vm web \"db*\"   several, one after the other\n"
     "  -pitdate=DATE -pittime=TIME   as it was then\n"
     "  -vmname=NAME           under another name, beside the one that is there\n"
     "  -fromnode=NAME         another computer's machine, which it lets this one read\n"
     "  -replace=all           over the one that is there, without asking; it must be off\n"
     "  -datastore=NAME        its disks go there\n"
     "  -vmautostartvm=yes     starts it\n"
     "  -targetpath=FOLDER     a machine that lay in a folder comes back below this one\n"
     "  -cfgonly               only the configuration of such a machine\n"
     "  -vmrestoretype=instantrestore   it runs at once, straight from its backup, and its disks move to\n"
     "                         their place meanwhile\n"
     "  -vmrestoretype=instantaccess    the same to look at: nothing moves\n"
     "  -vmrestoretype=vmfullcleanup    ends that; the machine and all that it has written go\n"
     "  -vmrestoretype=vmcleanup        goes on with a move that was interrupted; ends what was only looked "
     "at\n"
     "  -vmrestoretype=mount            like 'zarc expose vm'; mountcleanup and mountcleanupall end that\n"
     "  -vmrestoretype=mountsearchfile  only lists what lies there, \"/mnt/then/srv/*.db\" by name\n"
     "  -node=NAME             a file or folder that another machine shows; it copies over the network, by "
     "SSH\n"
     "  zarc restore vm web -pitdate=2026-12-20 -vmname=web-then\n"
     "  zarc restore vm \"web:-vmdk=Hard Disk 2\"     # without that disk\n"
     "  zarc restore vm web /mnt/then/srv/shop       # back into the running machine\n"
     "  zarc restore vm web /mnt/then/srv/shop /srv/look/\n",
     restoreMachine, true},
    {"restore vapp", "GROUP", in::restoreVapp,
     "Brings back virtual machines that were backed up as one. Those whose names are taken here get\n"
     "others, which are told.\n"
     "  -vappname=NAME         as another group, beside the one that is there\n"
     "  -pitdate=DATE -pittime=TIME   as it was then\n"
     "  -verifyvapp            only tells whether all machines are in the backup\n"
     "  -verifyvappext         ... and whether the server has all of their disks\n"
     "  zarc restore vapp Shop -vappname=Shop-then\n",
     restoreGroup, true},
    {"restore group", "[FOLDER] -groupname=NAME", in::restartRestore | in::fileGroups | in::restoreSpecial,
     "Brings back the files of a group.\n"
     "They go to where they were, or into a folder. 'zarc help backup group' tells what groups are.\n"
     "  -pitdate=DATE -pittime=TIME   as it was then\n"
     "  -replace=all           without asking about what is there now\n"
     "  zarc restore group -groupname=shop\n",
     restoreFileGroup, true},
    {"restore nas", "VOLUME [VOLUME]", in::fileServers | in::restoreSpecial,
     "Lets a file server take an image of a file system back, or put it into another one.\n"
     "  -pitdate=DATE -pittime=TIME   as it was then\n"
     "  zarc restore nas /vol/vol0\n",
     restoreFileServer},
    {"restore groupware", "DATABASE...", in::groupware | in::restoreSpecial,
     "Brings back databases that 'backup groupware' has saved.\n"
     "  -pitdate=DATE -pittime=TIME   as they were then\n"
     "  zarc restore groupware mail/anna.nsf\n",
     restoreGroupware},
    {"restore writer", "WRITER [COMPONENT] [FOLDER/]", in::restoreWriter,
     "Brings back what 'backup writer' has saved. A database that runs is stopped for it, and goes on\n"
     "with the old state; when the restore fails, everything is as it was before.\n"
     "  -pitdate=DATE -pittime=TIME   as it was then\n"
     "  -replace=all           without asking about what is there now\n"
     "  -backupdestination=server   not what was kept on this machine\n"
     "  FOLDER/                below another folder, beside the one that runs; a database in a virtual\n"
     "                         machine needs one, and comes out of the machine's backup\n"
     "  -rmslist='1^/srv/db/.../*^/mnt/new/=2'   to a folder for each pattern that files fit; with =2\n"
     "                         the last two names of their own path go along\n"
     "  zarc restore writer postgresql -pitdate=2026-12-24\n"
     "  zarc restore writer postgresql 15/main /srv/look/\n"
     "  zarc restore writer drives /srv /dev/sdc1\n",
     restoreWriter, true},
    {"restore systemstate", "[OBJECT...] [FOLDER/]", in::restoreSystemState,
     "Makes this machine what it was: accounts, packages, services and configuration. All comes\n"
     "first, and only then anything changes; what is replaced is kept. With a folder, which is\n"
     "typed with a / at its end, the files go there and the machine stays as it is.\n"
     "  -pitdate=DATE -pittime=TIME   as it was then\n"
     "  -noprompt              without asking\n"
     "  zarc restore systemstate /tmp/then/\n"
     "  zarc restore systemstate accounts packages\n"
     "  zarc restore systemstate registry/SYSTEM      # one of its hives\n"
     "On a rescue system an empty disk becomes this machine's again: it gets the partitions, file\n"
     "systems and loader of the one that held /, and is mounted below the folder. What brings the\n"
     "files then is shown.\n"
     "  asr DEVICE FOLDER/ -asrmode=yes       asr/sdb for another disk of the machine, or both at once:\n"
     "                         asr DEVICE sdb DEVICE FOLDER/\n"
     "  -replace=all           takes a disk that is not empty, without asking\n"
     "  -backupsetname=FILE    out of a backup set of the whole machine\n"
     "  zarc restore systemstate asr /dev/sda /mnt/new/ -asrmode=yes \\\n"
     "      -storage=/mnt/disk/backups\n",
     restoreSystemState, true},
    {"restore adobjects", "OBJECT...", in::restoreAdObjects,
     "Brings deleted or changed objects of the domain back, on its domain controller\n"
     "(Samba): with their groups and all attributes from the last backup of the system state, or\n"
     "without one with what the directory itself has kept of them.\n"
     "  zarc restore adobjects \"CN=Anna,OU=Sales,DC=example,DC=org\"\n",
     restoreDirectoryObjects, true},
    {"restore", "[SOURCE... [DESTINATION]]", in::restore,
     "Brings a file or a whole folder back, to its old place or below DESTINATION.\n"
     "The last of several names is the DESTINATION when it ends in /, or is a folder here that was never\n"
     "backed up. Behind a single file it may be a new name for that. A pattern brings the folders that\n"
     "fit it with all that is in them.\n"
     "  -latest                deleted files too\n"
     "  -pitdate=DATE -pittime=TIME   as everything was then\n"
     "  -replace=yes|no|all    without asking about files that exist\n"
     "  -ifnewer               replaces only older files\n"
     "  -pick                  lists what was found, and asks which of it is to come back\n"
     "  -subdir=yes            looks for a pattern in all subfolders, too\n"
     "  -subdir=no             of a folder only the files that lie directly in it\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n"
     "  -followsymbolic=yes    to their old places also where links of other users lead now\n"
     "  -local=NUMBER          from a version that this machine keeps: 'zarc query local'; names mean the\n"
     "                         same there\n"
     "  -instantrestore        with it: a btrfs subvolume, or a storage system's disk, becomes at once\n"
     "                         what the version was, and loses all that came since\n"
     "  -fromnode=NAME         another machine's files, which it lets this one read\n"
     "  -storage=FOLDER        from the backups in this folder, of whatever machine;\n"
     "                         MACHINE:/PATH says which when there are several\n"
     "Without a source it lists what there is.\n"
     "  zarc restore /home/anna/letters /tmp/old/\n"
     "  zarc restore \"/home/anna/*.txt\" -subdir=yes -latest\n",
     restore, true},
    {"restart restore", "[NUMBER...]", in::restartRestore,
     "Goes on with interrupted restores, where they were.\n"
     "Without a number: with all that 'zarc query restore' shows. What comes back is what was in the\n"
     "backups when the restore began, whatever backups there have been since. Files that somebody has\n"
     "written or moved there in the meantime stay, and are named.\n",
     restartRestore, true},
    {"cancel restore", "[NUMBER...]", in::others,
     "Gives interrupted restores up, all or those with these numbers. What has come back stays.\n",
     cancelRestore},
    {"retrieve", "[SOURCE...] [DESTINATION]", in::retrieve,
     "Brings archived files back, as restore does with backups. Of a file that was archived\n"
     "several times the newest, unless the description or the dates say which.\n"
     "A DESTINATION is told as for restore: it ends in /, or is a folder here that was never archived.\n"
     "  -pick                  lists what was found, and asks which of it is to come back\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n"
     "  zarc retrieve -description=\"accounts 2026\"\n"
     "  zarc retrieve /tmp/old/ -description=\"accounts 2026\"   # all of it, elsewhere\n"
     "  zarc retrieve /home/anna/accounts /tmp/old/ -description=\"accounts 2026\"\n",
     retrieve, true},
    {"query backup", "[PATH...]", in::queryBackup,
     "Lists what was backed up. Without a path: which folders.\n"
     "All of 'zarc query' end with 8 when something that you named is missing, and with 0 when there is\n"
     "just nothing to list.\n"
     "  -inactive              older versions and deleted files too\n"
     "  -subdir=yes            with all subfolders\n"
     "  -fromnode=NAME         another machine's, which it lets this one read\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n"
     "Beside a space manager (m) stands before files whose data it had moved away, (r) before others.\n"
     "  zarc query backup /home/anna/letters -inactive\n",
     queryBackup, true},
    {"query backupset", "[FILE|NAME [PATH...]]", in::others,
     "Lists what is in a backup set, and whose it is; without one, the sets that the server keeps.\n"
     "With a path: what a restore of it would bring.\n"
     "  zarc query backupset papers.set /home/anna/letters\n",
     queryBackupSet, true},
    {"query image", "[VOLUME...]", in::queryImage,
     "Lists images of volumes.\n"
     "  -inactive              older ones, too\n"
     "  -fromnode=NAME         another machine's, which it lets this one read\n",
     queryImage, true},
    {"query archive", "[PATH...]", in::queryArchive,
     "Lists archived files, how long they are kept, and whether they are held.\n"
     "Without a path and a description: the descriptions that there are.\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n"
     "  zarc query archive -description=\"accounts*\"\n",
     queryArchive, true},
    {"query capacity", "", in::others,
     "Tells how much data the versions on this machine protect, and the size of all volumes that the\n"
     "server knows to have versions, here and on other machines of the same name.\n"
     "  zarc -agent=anna-pc query capacity     lists those of another machine\n",
     queryCapacity},
    {"query local", "[FOLDER]", in::queryLocal,
     "Lists the versions that this machine keeps, with their numbers.\n"
     "FOLDER: only those that have something of it.\n"
     "  -pitdate=DATE          only those that were there on that day\n",
     queryLocal},
    {"query restore", "", in::others, "Lists interrupted restores that can go on.\n", queryRestores, true},
    {"query access", "", in::others,
     "Lists which other machines may read what, with the numbers for revoke.\n", queryAccess, true},
    {"query vm", "[MACHINE...]", in::queryVm,
     "Lists the virtual machines of this computer: whether they run, how large their disks are and\n"
     "where they lie. Root sees those of the system, others their own.\n"
     "MACHINE is a name, which may have wildcards, or words as DOMAIN.VMFULL takes them.\n"
     "  -detail                also their disks and network cards, and whether changes can be told\n"
     "  -vmchost=URI           those of another libvirt\n"
     "  zarc query vm \"web*\" -detail\n"
     "  zarc query vm \"vmdatastore=ssd;-vm=scratch\"\n"
     "  zarc -agent=berta query vm     those of another computer, by their whole names\n",
     queryMachines},
    {"query cluster", "", in::queryCluster,
     "Shows the cluster that this machine is a node of, with its groups and disks.\n"
     "  -detail                also how the options see it, and its drives\n",
     queryCluster},
    {"query plugins", "", in::queryPlugins,
     "Shows which libraries extend this program.\n"
     "  -detail                also where others are looked for, and what they need of a server\n",
     queryPlugins},
    {"query running", "", in::others,
     "Shows your backups and restores that run now, with the numbers that 'zarc trace' takes.\n",
     queryRunning},
    {"query cache", "[FILE]", in::queryCache,
     "Shows what backups remember here of the server, so that less has to travel: its chunks, for\n"
     "deduplication, and versions of files, for subfile backups. FILE gets a list of all chunks.\n",
     queryCache},
    {"query filespace", "", in::queryFileSpace,
     "Lists what was backed up, and when.\n"
     "  -fromnode=NAME         another machine's, which it lets this one read\n",
     queryFileSpaces, true},
    {"query session", "", in::others,
     "Shows which server answers, how it is reached, and what this machine may do there.\n", querySession,
     true},
    {"query options", "[NAME...]", in::queryOptions,
     "Shows the options that differ from their defaults, or one with the values that it takes.\n"
     "  -detail                all options\n",
     queryOptions, true},
    {"query class", "", in::others,
     "Lists the classes that INCLUDE lines, DIRMC and ARCHMC can name, and how many versions of a file\n"
     "each keeps for how long. Whoever runs the server makes them, or 'server.opt' beside the backups.\n",
     queryClasses, true},
    {"query inclexcl", "[PATTERN...]", in::queryOptions,
     "Shows what is included and excluded, in the order that counts, or what a pattern stands for.\n"
     "Lines in zar.opt say it:\n"
     "  EXCLUDE.DIR node_modules   leaves out folders of this name, wherever they are\n"
     "  EXCLUDE *.tmp              leaves out files with this ending\n"
     "  INCLUDE ~/letters/a.tmp    behind it: this one is backed up\n",
     queryInclExcl, true},
    {"query writers", "[WRITER]", in::others,
     "Shows what is backed up in order as a whole, and its files:\n"
     "databases that run, the system's own state, the drives. Others join by a text of a\n"
     "few lines; see MANUAL.md.\n",
     queryWriters},
    {"query adobjects", "[OBJECT]", in::queryAdObjects,
     "Lists the objects that were deleted from the domain, on its domain controller.\n"
     "  -detail                those that it has now, with all that is in them, and all their attributes\n"
     "  -pitdate=DATE -pittime=TIME   what the last backup before that has of the domain\n"
     "  zarc query adobjects \"cn=anna*\"\n",
     queryDirectoryObjects, true},
    {"query systemstate", "", in::querySystemState,
     "Shows the backups of the system state, and what it consists of on this machine.\n"
     "  -inactive              older backups, too\n",
     querySystemState, true},
    {"query vmbackup", "[MACHINE...]", in::queryVmBackup,
     "Lists the virtual machines that were backed up, with the last backup of each.\n"
     "  -inactive              all backups: when, full or incremental, what travelled\n"
     "  -pitdate=DATE -pittime=TIME   the last one before that\n"
     "  -fromnode=NAME         another machine's, which it lets this one read\n"
     "  zarc query vmbackup web -inactive\n",
     queryVmBackup, true},
    {"scan vm", "[MACHINE...]", in::scanVm,
     "Finds databases in virtual machines with Windows, and tells the server.\n"
     "It takes a login in the machine (zarc set password -type=guest MACHINE USER), and the programs\n"
     "for guests in the folders vmkrvvss and vmscan beside zarc.\n"
     "  zarc scan vm web \"db*\"\n",
     scanMachines},
    {"query group", "[-groupname=NAME]", in::fileGroups | in::queryGroup,
     "Lists groups of files that were backed up as one ('zarc help backup group').\n"
     "  -showmembers           with the files in them\n"
     "  -inactive              older backups, too\n",
     queryFileGroups, true},
    {"query nas", "", in::fileServers,
     "Lists the file systems that a file server can save by itself, and what it does now.\n",
     queryFileServer},
    {"query vapp", "[GROUP...]", in::queryVapp,
     "Lists groups of machines that are backed up as one, and their backups.\n"
     "  -inactive              older backups, too\n",
     queryGroups, true},
    {"query writerbackup", "[WRITER [COMPONENT]]", in::queryWriterBackup,
     "Lists what 'backup writer' has saved, and databases in the backups of virtual machines whose\n"
     "guests have written down where they lie.\n"
     "  -inactive              superseded backups, too\n",
     queryWriterBackup, true},
    {"check vm", "[MACHINE...]", in::checkVm,
     "Tells whether the last backup of a machine is whole: whether the server has all that\n"
     "it needs, without reading its data. What is missing is named. 'zarc check' reads all data.\n"
     "  -pitdate=DATE -pittime=TIME   the last one before that\n"
     "  zarc check vm web\n",
     checkMachines, true},
    {"check", "[FOLDER]", in::check,
     "Reads all backups and names what is damaged; the next backup sends it again.\n"
     "FOLDER: that of a zarserver on this machine.\n"
     "  -quick                 only whether everything is there\n"
     "  -repair                first makes a catalogue anew that is damaged or missing\n",
     check, true},
    {"confirm", "SERVER|FOLDER", in::others,
     "Ends the warning that encrypted backups are in an earlier state than this machine left them in:\n"
     "their server was restored from its own backup, say. The warning shows this line, which then is\n"
     "the same on every machine.\n",
     confirmBackups},
    {"delete archive", "[PATH...]", in::deleteArchive,
     "Removes archives from the server before their last day.\n"
     "  -pick                  lists what was found, and asks which of it is meant\n"
     "  -noprompt              without asking\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n"
     "  zarc delete archive -description=\"accounts 2016\"\n",
     deleteArchive},
    {"delete backup", "PATH...", in::deleteBackup,
     "Removes backups from the server: all versions of the files that are named.\n"
     "  -subdir=yes            a pattern means folders, too, here and in all below\n"
     "  -todate=2025-12-31     older versions from until then; what is here today stays\n"
     "  -deltype=inactive      only older versions and deleted files\n"
     "  -deltype=active        only the newest version\n"
     "  -pick                  lists what was found, and asks which of it is meant\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n"
     "  -noprompt              without asking\n"
     "  zarc delete backup /home/anna/secret.txt\n",
     deleteBackup},
    {"delete filespace", "NAME", in::deleteFileSpace,
     "Removes everything of a file space from the server: backups, archives and images. 'zarc query\n"
     "filespace' lists them.\n"
     "  -noprompt              without asking\n",
     deleteFileSpace},
    {"delete group", "-groupname=NAME", in::fileGroups | in::deleteGroup,
     "Removes all backups of a group of files from the server.\n"
     "  -noprompt              without asking\n",
     deleteFileGroup},
    {"delete image", "VOLUME...", in::deleteImage,
     "Removes images from the server: all of the volume.\n"
     "  -todate=2025-12-31     older ones until then; the newest stays\n"
     "  -deltype=inactive      only older ones\n"
     "  zarc delete image /dev/sdb1\n",
     deleteImage},
    {"delete local", "NUMBER|FOLDER...", in::deleteLocal,
     "Removes versions that this machine keeps: one by its number, or all of a folder.\n"
     "  -noprompt              without asking\n"
     "  zarc delete local 2\n",
     deleteLocal},
    {"delete vm", "MACHINE...", in::deleteVm,
     "Removes all backups of virtual machines from the server, by name or pattern. The machines themselves\n"
     "stay.\n"
     "  -noprompt              without asking\n",
     deleteVm},
    {"delete writerbackup", "WRITER [COMPONENT]", in::deleteWriterBackup,
     "Removes what 'backup writer' has saved, from the server and from this machine.\n"
     "  -deltype=inactive      only superseded backups\n"
     "  -deltype=active        only the newest of each type\n"
     "  -pitdate=DATE -pittime=TIME   superseded ones that had begun by then\n"
     "  -backupdestination=local      only what is kept on this machine\n"
     "  -noprompt              without asking\n"
     "  zarc delete writerbackup postgresql 15/main\n",
     deleteWriterBackup},
    {"expire", "PATH...", in::expire,
     "Lets the server treat files as if they were deleted here: their backups are kept\n"
     "as long as those of deleted files.\n"
     "  -pick                  lists what was found, and asks which of it is meant\n"
     "  -noprompt              without asking\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n",
     expire},
    {"hold archive", "[PATH...]", in::holdArchive,
     "Nobody can delete these archives, and no last day ends them, until they are released.\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n"
     "  zarc hold archive -description=\"case 17\"\n",
     holdArchive},
    {"release archive", "[PATH...]", in::holdArchive,
     "Ends a hold.\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n",
     releaseArchive},
    {"activate archive", "[PATH...]", in::holdArchive,
     "Tells that what the archives waited for has happened: their days begin to count. They wait when\n"
     "their class has a line 'ARCHIVE CLASS days EVENT least' in server.opt (MANUAL.md).\n"
     "  -wildcardsareliteral   * and ? are letters of a name, and lines of a list are taken as they are\n",
     activateArchive},
    {"expose local", "NUMBER DIRECTORY", in::exposeLocal,
     "Shows a version in a new or empty directory, until unexpose or the next start of the machine.\n"
     "Only root can enter it, and nobody can change it.\n"
     "  -node=NAME             another machine, which reads this one's disk, is to show it: the\n"
     "                         directory gets two files that say what. The version stays until unexpose\n"
     "  zarc expose local 2 /mnt/then\n"
     "  zarc expose local 2 /net/share -node=BERTA\n"
     "  zarc expose /net/share/BERTA_KRV_Backup /mnt/then     # there\n",
     exposeLocal},
    {"expose vm", "MACHINE [DIRECTORY]", in::exposeVm,
     "Shows the files in a virtual machine's last backup, in a new or empty directory, within a\n"
     "second or two: nothing is restored for that. Nobody can change them, and no other user can\n"
     "read them. Root can show every file system that this computer reads, others those of ext4.\n"
     "  -pitdate=DATE -pittime=TIME   the last backup before that\n"
     "  -fromnode=NAME         another machine's, which it lets this one read\n"
     "  -mountpoint=DIRECTORY  each backup gets a new directory below this one, else below /krvmount, or\n"
     "                         krvmount in the folder .zar of who is not root; -mounttag=NAME keeps some\n"
     "                         together\n"
     "  -exportfs=yes -exportparameter=USER   this user reads the directory over the network, too\n"
     "  -node=NAME             another machine shows them, from the same server: its zaragent has opened "
     "the\n"
     "                         directory, and the server's PROXY line lets it\n"
     "  zarc expose vm web /mnt/then\n"
     "  cp /mnt/then/home/anna/letter.txt .\n"
     "  zarc unexpose /mnt/then\n",
     exposeMachine, true},
    {"expose", "FILE DIRECTORY", in::others, "Shows the version of another machine that the file says.\n",
     exposeForeign},
    {"unexpose", "[DIRECTORY]", in::unexpose,
     "Ends that; the directory goes, too.\n"
     "  -vmmountage=24         that of all virtual machines which have been seen for 24 hours\n"
     "  -node=NAME             that of versions which another machine shows; with the directory, that of a\n"
     "                         virtual machine\n",
     unexpose},
    {"agents", "", in::others,
     "Lists the other machines that this one has given work to, and what they do now.\n", showAgents},
    {"kill", "", in::others,
     "Ends the backup that runs on another machine, whoever has started it.\n"
     "  zarc -agent=anna-pc kill\n",
     asksForAgent},
    {"list", "FOLDER", in::others,
     "Lists a folder of another machine, where its owner has said 'zaragent open /srv/exchange'.\n"
     "  zarc -agent=anna-pc list /srv/exchange\n"
     "  zarc -agent=berta list '\\\\web\\C$\\Users'    # inside a Windows machine whose backup is seen "
     "there\n",
     asksForAgent},
    {"get", "FILE [DESTINATION]", in::others,
     "Fetches a file from such a folder. One that is here already is replaced once the new one\n"
     "has come whole.\n"
     "  zarc -agent=anna-pc get /srv/exchange/report.pdf\n",
     asksForAgent},
    {"put", "FILE DESTINATION", in::others,
     "Sends a file into such a folder.\n"
     "  zarc -agent=anna-pc put report.pdf /srv/exchange/\n",
     asksForAgent},
    {"grant vm", "MACHINE", in::grantVm,
     "Lets another machine read a virtual machine's backups.\n"
     "  -node=NAME             the machine, as the server knows it; \"*\" is every one\n"
     "  zarc grant vm web -node=BERTA\n"
     "  zarc expose vm web /mnt/then -fromnode=ANNA       # there\n",
     grantMachine, true},
    {"grant", "PATH...", in::grant,
     "Lets another machine read backups and archives of yours.\n"
     "  -node=NAME             the machine, as the server knows it; \"*\" is every one\n"
     "  zarc grant /home/anna/shared -node=BERTA\n"
     "  zarc restore /home/anna/shared /tmp/ -fromnode=ANNA     # there\n",
     grantAccess},
    {"revoke", "NUMBER...", in::others, "Ends such a right; 'zarc query access' shows the numbers.\n",
     revokeAccess},
    {"set password", "[SERVER USER [PASSWORD]]", in::setPassword,
     "Gives this machine another password at the backup server. Or stores that of a user at a system that\n"
     "backups ask; it is asked for and kept enciphered.\n"
     "  -type=key              the key of encrypted backups: another one for new ones\n"
     "  -type=quenby           a Quenby server; \"DOMAIN:USER\" where users belong to domains\n"
     "  -type=filer            a file server that compares snapshots\n"
     "  -type=svm              a storage virtual machine, by its file server and its name; its own login\n"
     "                         is stored with -type=filer\n"
     "  -type=guest            a virtual machine: a login in it, for what backups do there; ALLVM is all\n"
     "  -type=domain           an administrator of Windows machines, who lets others bring their files back\n"
     "  -type=vm               the manager of virtual machines that VMCHOST names\n"
     "  zarc set password -type=guest web anna\n",
     setPassword},
    {"delete password", "SYSTEM", in::setPassword,
     "Forgets the login that 'set password' has stored for a system, with the same -type.\n"
     "  zarc delete password -type=guest web\n",
     deletePassword},
    {"trace", "PID [enable [FILE [CLASS...]] | disable]", in::others,
     "Asks a zarc that runs, or is stuck, what it does; 'pgrep zarc' tells its number.\n"
     "  zarc trace 4711 enable               from now on it writes down each step\n"
     "  zarc trace 4711 enable /tmp/steps SESSION TXN   there, and only these\n"
     "  zarc trace 4711 disable              it stops that\n"
     "  zarc trace 4711                      what it writes down, and where\n",
     traceProcess},
    {"help", "[COMMAND|SUBJECT...]", in::others,
     "Tells what can be typed. Every option of the options file can follow a command as -name=value.\n"
     "Those that back up, archive, bring back, list, delete, expire or hold files also take a list of\n"
     "them, one a line: -filelist=FILE, or - for the standard input. With -agent=HOST\n"
     "another machine does it: 'zaragent -help'.\n",
     nullptr},
    {"version", "", in::others, "Tells the version.\n", nullptr},
};

}  // namespace

// The table has internal linkage, so other sources reach the commands through this view. Its order
// is that of the rows, which matters to whoever searches it from the front, or lists the commands
// as they come.
std::span<const Command> allCommands() {
    // The array turns into a span that carries its own length, so a new row needs no count to be
    // changed anywhere. The table is constexpr at namespace scope and lives as long as the
    // program: the span, and pointers to single rows, stay valid after the return, and nobody has
    // to free or copy them.
    return table;
}

// The process return code, which every message has raised. A failure of the whole command, or of
// something that was named, is more than a warning; one without a message is an error.
int carryOut(Client& client, Console& console, const CommandLine& line) {
    // An empty agent means that this process does the work itself. The answer is kept because it
    // is needed twice: to choose who carries the command out, and to decide whether the client has
    // something to tell afterwards. The rows 'kill', 'list', 'get' and 'put' share one function,
    // asksForAgent, and because of this test carryOut gets to it just when no agent was named;
    // with one, the command goes to carryOutThere and the function in its row is not called.
    const bool isHere = line.agent.empty();
    // This has to come before the command runs, since concludeWith tells a failure with a message
    // from one without by whether get() is above 0. Take a warning from before the command, and
    // then a command that fails without a word: if the old code still stood there, the failure
    // would count as one that was explained and give 8, where 12 is due. Clearing later, after the
    // run, would lose the codes of the command's own messages. globalRC() may give null, and then
    // there is nothing to clear.
    if (GlobalRC* const told = globalRC()) told->clearRC();  // a warning before it makes no failure smaller
    // Here the function of the row is called without a test for null, so a line that is to run on
    // this machine must not carry 'help' or 'version', whose rows hold nullptr: the caller has to
    // deal with these two before. line.command itself must point to a row as well. For another
    // machine the function is not touched, and the client is not passed on; carryOutThere gets the
    // console and the whole line. Both ways end in one Rc, so that what follows need not know
    // where the work was done.
    const Rc rc = isHere ? line.command->run(client, console, line) : carryOutThere(console, line);
    // It is called after a failed command as well as after a good one, because rc is not looked at
    // before. It stands ahead of concludeWith on purpose of order: a message that raises the
    // global code here still counts in the status, while after that call it would come too late.
    // When another machine did the work, this client took no part in it and is left out.
    if (isHere) client.tellAtEnd();
    // From here on the number counts, not rc: a command may return a good Rc and still end with a
    // status above 0, because a message has raised the code. The hint below goes by this number. A
    // good 'restore' with a path and status 0 gives no hint; the same with status 4 does, and so
    // does a command without operands even at 0. Where the program is typed as plain zarc the hint
    // is left out in each of these cases.
    const int status = concludeWith(console, rc);
    // What was said may name commands: that something is wrong, or, without a name, what can follow.
    if ((status != 0 || line.operands.empty()) && typedProgram() != "zarc")
        console.say("Here zarc is typed as: " + typedProgram());
    // The status was settled before the hint, so a message code that would be raised by saying it
    // no longer changes what the process returns.
    return status;
}

// Tells the outcome on the console and makes one number of two sources: rc, which is what the
// command returned, and the global code, which messages have raised. A good rc leaves the number
// to the messages alone. A failed one lifts it to at least 8, or to at least 12 when no message
// code stands beside it, and never lowers what is there. With a highest code of 4, a good rc gives
// 4 and a failed one 8; with no code at all they give 0 and 12.
int concludeWith(Console& console, Rc rc) {
    // This has to stay the first step. The global code is read only below, so if the console
    // raises it while it tells about rc, that is part of the result; read earlier, the number
    // could be smaller than what was just said, and a failure explained here could pass for one
    // without a message.
    console.conclude(rc);
    // The pointer is fetched anew and not handed over by carryOut, so this function can also be
    // called by itself. Such a caller should know that nothing is cleared here: a code left from
    // something earlier counts as a message of this command, and turns a 12 into an 8. The object
    // is only read, hence const, and the pointer may be null.
    const GlobalRC* global = globalRC();
    // getMax() and get() are two different readings: this one is the floor of the result, while
    // the other, further down, merely tells whether a failure came with a message. Without a
    // global object the floor is 0, which makes a good command end with 0 and a failed one with
    // 12.
    const int highest = global ? global->getMax() : 0;
    // Success of the command does not force a 0. If a warning has raised the highest code to 4
    // while the rest went well, the result is 4, and a script that called the program can see it.
    if (rc.ok()) return highest;
    // The condition reads as (global and get() above 0), then 8, else 12; a missing global object
    // therefore counts like a failure that nobody explained. std::max keeps a worse code from a
    // message: with a highest of 12 and get() at 12 the second value is 8, and the result stays
    // 12. With a highest of 4 and get() at 4 it becomes 8, so a command that failed cannot end
    // like one that only warned. When get() is 0 the result is at least 12, whatever the highest
    // says.
    return std::max(highest, global && global->get() > 0 ? 8 : 12);
}

}  // namespace zar
