// What the text of the machine's disks says: how they are written down, and how an empty disk becomes one of
// them. Everything that was saved is data here: a label or a mount point is never part of a command.
#pragma once

#include <string_view>

namespace zar {

// For each disk its table (sda.partitions), its file systems (sda.volumes) and its loader's bytes; what was
// mounted where; what the root lay on.
//
//     sda.volumes   size 8589934592 512
//                   sda2 2 vfat 1234-5678 FAT16 EFI         device, number or /dev/mapper/..., type, id,
//                   version, label
//     mounted       sda3 / /home                            device, part of the file system, where
inline constexpr std::string_view disksText = R"text(writer    ASR Writer
usage     system
component Disks/Layout
copy      mkdir "$TO" && cd "$TO" && lsblk -J -b -O >disks.json && cp /proc/self/mountinfo mounts || exit
          exec 2>/dev/null
          # The list of mounts has "disk 2" as "disk\0402", which would be read as three digits.
          path_of() { printf %b "$(printf %s "$1" | sed 's/\\/\\0/g')"; }
          # From the disk itself: what udev has noted may be old, and lacks labels that are not English.
          fact() { blkid -p -o value -s "$1" "/dev/$2" | { read -r value; printf '%s\n' "${value:--}"; } }
          while read -r _ _ number root at rest; do
              rest=${rest#*- } type=${rest%% *} source=${rest#* }
              source=${source%% *}
              # A folder of btrfs that is seen elsewhere is no subvolume; those begin with this number.
              [ "$root" = / ] || { [ "$type" = btrfs ] && [ "$(stat -c %i "$(path_of "$at")")" = 256 ]; } || continue
              if [ -e "/sys/dev/block/$number" ]; then source=$(readlink -f "/sys/dev/block/$number")
              else source=$(readlink -f "$source"); fi
              [ -b "/dev/${source##*/}" ] || continue
              printf '%s %s %s\n' "${source##*/}" "$root" "$at"
              [ "$type" != btrfs ] || btrfs subvolume get-default "$(path_of "$at")" | sed -n 's/.* path //p' >"${source##*/}.default"
          done <mounts | awk '!seen[$1, $2]++' >mounted
          on=$(awk '$3 == "/" { name = $1 } END { print name }' mounted)
          if [ -n "$on" ]; then lsblk -nrso KNAME,TYPE "/dev/$on" | sort -u >root
          else awk '$5 == "/" { sub(/.* - /, ""); type = $1 } END { print "-", type }' mounts >root; fi
          for disk in $(lsblk -dnro KNAME,TYPE | sed -n 's/ disk$//p'); do
              sfdisk --dump "/dev/$disk" >"$disk.partitions" || rm "$disk.partitions"
              {
                  echo "size $(($(cat "/sys/block/$disk/size") * 512)) $(cat "/sys/block/$disk/queue/logical_block_size")"
                  lsblk -nro KNAME,TYPE "/dev/$disk" | awk '!seen[$1]++' | while read -r name type; do
                      case $type in
                          disk) place=disk ;;
                          part) place=$(cat "/sys/class/block/$name/partition") ;;
                          lvm) place=/dev/mapper/$(cat "/sys/class/block/$name/dm/name") ;;
                          *) place=$type ;;
                      esac
                      kind=$(fact TYPE "$name") id=$(fact UUID "$name")
                      printf '%s\n' "$name $place $kind $id $(fact VERSION "$name" | tr ' ' _) $(fact LABEL "$name")"
                      case $kind in
                          ext[234]) dumpe2fs -h "/dev/$name" >said
                              sed -n 's/^Filesystem features: *//p' said >"$name.features"
                              # Bytes for each file that has room. Some are made for many small ones.
                              awk -F ': *' '{ is[$1] = $2 }
                                  END { printf "%.0f\n", int(is["Block count"] * is["Block size"] / is["Inode count"]) }' said >"$name.ratio"
                              rm said ;;
                          xfs) xfs_info "/dev/$name" | tr ' ,' '\n\n' | grep = >"$name.features" ;;
                          btrfs) ls "/sys/fs/btrfs/$id/features" >"$name.features"
                              ls "/sys/fs/btrfs/$id/devices" >"$name.devices" ;;
                      esac
                      [ "$(fact PART_ENTRY_TYPE "$name")" != 21686148-6449-6e6f-744e-656564454649 ] || cat "/dev/$name" >"$name.loader"
                  done
              } >"$disk.volumes"
              head -c 440 "/dev/$disk" >"$disk.loader"
              ! grep -q '^label: dos' "$disk.partitions" || dd "if=/dev/$disk" "of=$disk.gap" bs=512 skip=1 count=$(
                  awk 'BEGIN { sector = 512 } /^sector-size:/ { sector = $2 }
                       { gsub(/,/, " ") } match($0, /start= *[0-9]+/) {
                           start = substr($0, RSTART + 6, RLENGTH - 6) * sector / 512
                           if (!first || start < first) first = start
                       } END { print (first > 8192 ? 8191 : first - 1) }' "$disk.partitions")
          done
          ! command -v vgcfgbackup >/dev/null || vgcfgbackup -f "$PWD/%s.lvm" >/dev/null
          ! command -v efibootmgr >/dev/null || efibootmgr -v >firmware
          find . -type f -size 0 -delete
          ! grep -q ' part$' root || for disk in $(sed -n 's/ disk$//p' root); do
              [ -e "$disk.partitions" ] ||
                  { echo "sfdisk does not tell the partitions of $disk. Without them no empty disk can become this one."; exit 1; }
          done
caption   partition tables and file systems, as text
)text";

// A line for each partition and file system of them, and for each place where one is mounted, without the
// names that change when another disk is missing. Discs and files that serve as disks come and go. Nothing
// where the root lies on no disk of this system's own, as in a container. Fails where their partitions can't
// be told.
inline constexpr std::string_view disksNowText =
    R"text(for one in lsblk findmnt; do command -v $one || exit 0; done >/dev/null
[ -b "$(findmnt -nvro SOURCE / 2>/dev/null | tail -n 1)" ] || exit 0
command -v sfdisk >/dev/null || {
    echo "How the disks are laid out is not backed up, so no empty disk can become this machine: sfdisk is missing. On Debian it comes with 'sudo apt install fdisk'."
    exit 1
}
{ lsblk -nrb -e 7,11 -o UUID,PARTUUID,FSTYPE,SIZE,LABEL | grep -v '^  '
findmnt -nro SOURCE,UUID,FSROOT,TARGET | sed -n '/^.dev.loop/d; s/^[/]dev[^ ]* //p'; } 2>/dev/null | sort -u)text";

// `rebuild` runs three times. With STEP=list it says what each disk of the backup was:
//
//     sda 8.6GB lost loader / /boot/efi swap     "here" is still connected; "-" does not start by itself
//
// With STEP=check it writes nothing, says what stands in the way, or what is on the
// disk that will be lost. With STEP=make it lays out the disk, and the list of what is mounted comes into
// being. DISK is a disk of the backup, empty for the one with the root; DEVICE the new one; PLACE where it is
// mounted; AFTER not empty when the root's disk is laid out before it; NEXT the line that brings the files.
inline constexpr std::string_view diskObjectText = R"text(object    ASR
title     disks and partitions, as text
writer    ASR Writer
rebuild   no() { echo "$*"; exit 1; }
          # Rescue systems may have little more than busybox. Its own programs of these names do less, and its
          # shell would take them first.
          path_to() (
              IFS=:
              for dir in $PATH; do
                  case $(readlink -f "$dir/$1") in */busybox) continue ;; esac
                  [ ! -x "$dir/$1" ] || { echo "$dir/$1"; exit; }
              done
              exit 1
          )
          is_there() { path_to "$1" >/dev/null; }
          for one in blkid flock mke2fs mkswap mountpoint; do eval "$one() { \"\$(path_to $one)\" \"\$@\"; }"; done
          lacks=
          for one in blkid flock lsblk mountpoint wipefs; do is_there $one || lacks="$lacks $one"; done
          [ -z "$lacks" ] || no "This system lacks$lacks: install the package util-linux."
          size_of() {
              echo "$1" | awk '{ unit = split("B KB MB GB TB PB", units); n = $1
                                 for (i = 1; n >= 1000 && i < unit; i++) n /= 1000
                                 tenths = int(n * 10); if (tenths < n * 10) tenths++
                                 printf "%.1f%s\n", tenths / 10, units[i] }'
          }
          # What came from the store as a link or a device would be written through, and names of volume groups
          # become arguments.
          find "$SAID" "${MAP%/*/*}" ! -type f ! -type d -exec rm -f {} + 2>/dev/null
          LC_ALL=C find "$SAID/Layout" -type f \( -name '-*' -o -name '*[!A-Za-z0-9_+.!-]*' \) -exec rm -f {} + 2>/dev/null
          cd "$SAID/Layout" && [ -e root ] || no "This backup is older than the rebuilding of disks. 'zarc restore" \
              "systemstate asr FOLDER/' brings its partition tables as files: lay out the disk by them, by hand."
          # The programs that a killed run has started go on.
          export LVM_SUPPRESS_FD_WARNINGS=1
          [ -e /run/udev/control ] || export DM_DISABLE_UDEV=1  # LVM leaves /dev/mapper to it, whether it runs or not
          exec 8<"$MACHINE" && flock -n 8 || no "An earlier run was killed and its programs still work on a disk. Wait for them."
          if [ "$STEP" = list ]; then
              # From the disks themselves: without udev lsblk knows none.
              lsblk -nrpo KNAME | while read -r one; do blkid -p -o value -s UUID "$one"; done >"$SAID/here" 2>/dev/null
              for disk in $(ls | sed -n 's/^\([A-Za-z0-9][A-Za-z0-9_-]*\)[.]volumes$/\1/p'); do
                  size=$(size_of "$(sed -n '1s/^size \([0-9]*\) .*/\1/p' "$disk.volumes")") state=lost starts=-
                  sed 1d "$disk.volumes" | cut -d ' ' -f 4 | grep -vx -e - >"$SAID/ids"
                  ! grep -qxFf "$SAID/ids" "$SAID/here" || state=here
                  [ "$(tr -d '\000' <"$disk.loader" | head -c 1 | wc -c)" = 0 ] || starts=loader
                  printf '%s ' "$disk" "${size:--}" $state $starts
                  awk 'NR == FNR { on[$1]; if ($3 == "swap") swap = "swap"; next }
                      $1 in on { printf "%s ", $3 } END { print swap }' "$disk.volumes" mounted
              done 2>/dev/null
              exit 0
          fi
          typed=$DISK
          if [ -z "$DISK" ]; then
              others=$(sed 's/^[^ ]* //' root | grep -vxE 'disk|part|lvm' | sort -u | tr '\n' ' ')
              [ -z "$others" ] || no "The root lay on ${others% }, which has to be laid out by hand."
              DISK=$(sed -n 's/ disk$//p' root)
              [ "$(echo "$DISK" | wc -l)" = 1 ] || no "The root lay on several disks:" $DISK"." \
                  "They have to be laid out by hand."
          fi
          [ -e "$DISK.volumes" ] || no "The backup has no disk $DISK. It has:" $(ls | sed -n 's/[.]volumes$//p')
          # Names become parts of patterns and of file names.
          if { echo "$DISK disk" && sed 1d "$DISK.volumes"; } |
              grep -qvaE '^[A-Za-z0-9][A-Za-z0-9_-]* ([a-z0-9]*|/dev/mapper/[A-Za-z0-9_+][A-Za-z0-9_+.-]*)( |$)' ||
              ! sed -n 1p "$DISK.volumes" | grep -qxE 'size [0-9]+ [0-9]+'; then
              no "What the backup says of the disk $DISK is damaged. Take an earlier one with -pitdate."
          fi
          device=$(readlink -f "$DEVICE")
          own=$(lsblk -nrpo KNAME "$device" 2>/dev/null)
          [ "$(lsblk -dnro TYPE "$device" 2>/dev/null)" = disk ] || no "$DEVICE is not a whole disk. 'lsblk -d' shows those that are here."
          read -r _ size sector <"$DISK.volumes"
          maker_of() {
              case $1 in ext[234]) echo mke2fs ;; xfs) echo mkfs.xfs ;; btrfs) echo mkfs.btrfs ;; vfat) echo mkfs.fat ;;
                  swap) echo mkswap ;; LVM2_member) echo vgcfgrestore ;; *) return 1 ;; esac
          }
          group_of() { grep -lF "id = \"$1\"" ./*.lvm 2>/dev/null; }
          # why_not NAME PLACE TYPE ID: what keeps a file system from being made here
          why_not() {
              case $2 in disk | [0-9]* | /dev/mapper/*) ;; *) echo "it lay on $2"; return ;; esac
              maker=$(maker_of "$3") || { echo "$3 can't be made here"; return; }
              is_there "$maker" || { echo "$maker is missing here"; return; }
              [ ! -e "$1.devices" ] || [ "$(wc -l <"$1.devices")" = 1 ] || echo "it lay on several disks"
              if [ "$3" = LVM2_member ]; then
                  group=$(group_of "$4") || { echo "its volume group was not saved"; return; }
                  [ "$(grep -c '^[[:space:]]*device = ' "$group")" = 1 ] || echo "its volume group lay on several disks"
                  ! grep -qE 'type = "(thin|cache|vdo|raid)' "$group" || echo "it has volumes of a special kind"
              fi
          }
          made_of() {  # what is on this disk and has a file system: all that can be made, or the rest
              sed 1d "$DISK.volumes" | while read -r name place type id version label; do
                  [ "$type" != - ] || continue
                  case $place in /dev/mapper/*)
                      above=$(sed -n '/ LVM2_member /p' "$DISK.volumes" | while read -r n p t i _; do why_not "$n" "$p" "$t" "$i"; done)
                      ;; *) above= ;; esac
                  why=$(why_not "$name" "$place" "$type" "$id")$above
                  case $1 in
                      yes) [ -n "$why" ] || printf '%s\n' "$name $place $type $id $version $label" ;;
                      no) [ -z "$why" ] || printf '%s\n' "$name $why" ;;
                  esac
              done
          }
          made_of yes >"$SAID/made" && made_of no >"$SAID/left"
          # Where its file systems belong, the outer ones first. A blank is "\040" there, which a digit may follow.
          while read -r name root at; do
              ! grep -q "^$name " "$SAID/made" || printf '%s\n' "$name $root $at"
          done <mounted | sed 's/\\/\\0/g' | LC_ALL=C sort -k 3 >"$SAID/places"
          PLACE=${PLACE%/}
          if [ "$STEP" = check ]; then
              lost=$(while read -r name why; do grep -q "^$name .* /$" mounted && echo "$why"; done <"$SAID/left")
              # Without its loader's files the disk would not start, and a program can be had.
              missing=$(while read -r name why; do grep -qE "^$name .* /(boot|efi)(/|$)" mounted && echo "$why"; done <"$SAID/left" |
                  grep -m 1 ' is missing here')
              [ ! -e "$DISK.partitions" ] || is_there sfdisk || no "sfdisk is missing here: install it in the rescue system."
              [ -z "$lost" ] || no "The root can't be laid out: $lost."
              [ -z "$missing" ] || no "The disk would not start, for $missing: install it in the rescue system."
              # A GPT has a copy at its end: a sector, and 128 bytes for each of its lines.
              end=$(awk -v sector="$sector" '{ gsub(/,/, " ") } match($0, /start= *[0-9]+/) {
                            end = substr($0, RSTART + 6, RLENGTH - 6)
                            match($0, /size= *[0-9]+/)
                            end += substr($0, RSTART + 5, RLENGTH - 5)
                            if (end > last) last = end
                        } /^label: gpt/ { lines = 128 } /^table-length:/ { lines = $2 }
                        END { printf "%.0f", last + (lines ? 1 + int((lines * 128 + sector - 1) / sector) : 0) }' "$DISK.partitions" 2>/dev/null)
              [ -z "$end" ] || size=$((end * sector))
              now=$(blockdev --getsize64 "$device") && now_sector=$(blockdev --getss "$device") || exit
              [ "$now_sector" = "$sector" ] ||
                  no "$DEVICE has sectors of $now_sector bytes, and the disk of the backup had some of $sector. Take one with the same."
              while read -r name place type id rest; do
                  lsblk -nrpo KNAME | while read -r other; do
                      [ "$(blkid -p -o value -s UUID "$other" 2>/dev/null)" != "$id" ] || echo "$own" | grep -qxF "$other" ||
                          echo "$name $type $other $(lsblk -dnro MAJ:MIN "$other")"
                  done
              done <"$SAID/made" >"$SAID/twins"
              # Mounted where the backup has it: the disk is not lost.
              [ ! -e mounted ] || awk -v device="$DEVICE" 'FILENAME == "mounted" { was[$1, $3]; next }
                  FILENAME == "/proc/self/mountinfo" { at[$3] = at[$3] " " $5; next }
                  { count = split(at[$4], all, " ")
                    for (i = 1; i <= count; i++) if (($1, all[i]) in was) {
                        print "This machine runs with " $3 " at " all[i] ", and " device " would get the same id: the next" \
                            " start could take either. To exchange the disk, unplug it and start a rescue system."
                        exit 1
                    } }' mounted /proc/self/mountinfo "$SAID/twins" || exit
              has=$(size_of "$now") needs=$(size_of "$size")
              [ "$has" != "$needs" ] || has="$now bytes" needs=$size
              [ "$now" -ge "$size" ] || no "$DEVICE has $has, and what was on the disk needs $needs. Take a larger one." \
                  "Where its files would fit, make partitions and file systems by hand, and mount them below ${PLACE:-/}." \
                  "This brings the files then, but no loader:
 $NEXT"
              while read -r name type other rest; do
                  case $type in btrfs | LVM2_member)
                      echo "$other is of the old disk, and its $type would be taken for the new one. Unplug it first." ;;
                  esac
              done <"$SAID/twins" | sort -u | grep . && exit 1
              # This disk is not in use, so they are of another one.
              sed 1d "$DISK.volumes" | while read -r name place rest; do
                  case $place in /*) ;; *) continue ;; esac
                  # Without udev some have no file there, and others keep theirs when they have gone.
                  ! cat /sys/block/dm-*/dm/name 2>/dev/null | grep -qxF "${place##*/}" ||
                      { echo "$place is in use here, and the new disk needs the name:" \
                      "end that with 'vgchange -an $(lvs --noheadings -o vg_name "$place" 2>/dev/null | tr -d ' ')'," \
                      "or unplug its disk."; exit 1; }
              done || exit
              [ -s "$SAID/made" ] || [ -s "$SAID/left" ] || [ -e "$DISK.partitions" ] ||
                  no "The disk $DISK was empty when this backup was made. An earlier one with -pitdate may know it."
              [ -n "$typed" ] || grep -q ' /$' "$SAID/places" ||
                  no "The backup does not say what the root was, so it can't be laid out. Take an earlier one with -pitdate."
              grep -q ' /$' "$SAID/places" || [ -n "$AFTER" ] || mountpoint -q "${PLACE:-/}" ||
                  no "Nothing is mounted at ${PLACE:-/}: the disk with the root comes first."
              leads_inside() {  # from PLACE, without a link on its way
                  case $1/ in *//* | */./* | */../*) return 1 ;; esac
                  way=$1
                  while [ -n "$way" ]; do
                      [ ! -L "$PLACE$way" ] || return 1
                      way=${way%/*}
                  done
              }
              while read -r name root at; do
                  at=$(printf %b "$at")
                  case $at in /*) ;; *) no "The backup names a mount point that is none: $at." ;; esac
                  case /$(printf %b "$root")/ in */../*) no "The backup names a part of a file system that is none: $root." ;; esac
                  leads_inside "${at%/}" || no "The mount point $at would lie outside of $PLACE."
                  at=$PLACE$at
                  [ -z "$(ls -A "$at" 2>/dev/null)" ] || no "There are files in $at: unmount what is there, or name an empty folder."
              done <"$SAID/places"
              found=$(lsblk -nro KNAME,FSTYPE "$device" | sed 1d | tr '\n' ',' | sed 's/ *,$//; s/ *,/, /g')
              if [ -z "$found" ]; then
                  found=$(wipefs -n --noheadings -O TYPE "$device") || no "$DEVICE can't be read, or wipefs is missing here."
                  found=$(echo "$found" | tr '\n' ' ') found=${found% }
              fi
              # Some hold data without a sign of it.
              [ -n "$found" ] || [ "$(head -c 1048576 "$device" | tr -d '\000' | head -c 1 | wc -c)" = 0 ] ||
                  found="data of an unknown kind"
              [ -z "$found" ] || echo "$DEVICE ($(size_of "$now")) is not empty: it holds ${found% }. All of that will be lost."
              sed -n 's/ is missing here.*//p' "$SAID/left" | while read -r name program; do
                  at=$(sed -n "s/^$name [^ ]* //p" mounted | sed '2,$d; s/\\/\\0/g')
                  [ -z "$at" ] || echo "There will be no $(printf %b "$at"), for $program is missing here."
              done
              exit 0
          fi
          # Between any two steps: they end when the run that asked for them was killed.
          settle() { kill -0 "$PPID" || exit; ! command -v udevadm >/dev/null || udevadm settle; }
          # By its number on this disk: the old one may have partitions with the same ids.
          node_of() {
              case $1 in disk) echo "$device" ;; /*) echo "$1" ;; *)
                  for part in "/sys/class/block/${device##*/}"/*/partition; do
                      [ "$(cat "$part")" != "$1" ] || { part=${part%/partition}; echo "/dev/${part##*/}"; }
                  done ;;
              esac
          }
          # Another disk may have a volume group of the same name.
          only="devices { use_devicesfile=0 global_filter=[ \"a|^$device(p?[0-9]+)?\$|\", \"r|.*|\" ] }"
          undo() {
              # Not read from a file, for the next run may have removed it.
              printf %s "$mounted" | while IFS= read -r at; do umount "$at"; done
              for group in $groups; do vgchange -qq --config "$only" -an "$group"; done
              [ -b "$device" ] || echo "$DEVICE has gone. See to its cable, and whether it has another name now."
              echo "$DEVICE was not laid out, and nothing is mounted there. Restore nothing before this works."
          }
          groups= mounted=
          trap undo EXIT
          trap 'exit 1' HUP INT TERM PIPE
          wipefs -qa "$device" >/dev/null || exit
          if [ -e "$DISK.partitions" ]; then
              # A larger disk is used up to its end.
              # Only what a table consists of: there are also commands, and "quit" would end it half-way.
              grep -aE '^((label|label-id|unit|first-lba|table-length|sector-size|grain): |/dev/[^ ]+ : )' "$DISK.partitions" |
                  sfdisk -q --wipe always --wipe-partitions always "$device" >"$SAID/log" 2>&1 || { cat "$SAID/log"; exit 1; }
              settle
              [ ! -e "$DISK.loader" ] || dd "if=$DISK.loader" "of=$device" bs=440 count=1 conv=notrunc,fsync status=none || exit
              [ ! -e "$DISK.gap" ] || dd "if=$DISK.gap" "of=$device" seek=1 conv=notrunc,fsync status=none || exit
              settle
              sed 1d "$DISK.volumes" | while read -r name place rest; do
                  case $place in [0-9]*) ;; *) continue ;; esac
                  [ -e "$name.loader" ] || continue
                  node=$(node_of "$place")
                  [ -b "$node" ] || { echo "There is no partition $place on $DEVICE."; exit 1; }
                  dd "if=$name.loader" "of=$node" conv=notrunc,fsync status=none || exit
              done || exit
              settle
          fi
          # make NODE NAME TYPE ID VERSION LABEL
          make() {
              node=$1 name=$2 type=$3 id=$4 version=$5 label=$6
              [ "$label" != - ] || label=
              # What was here before may have the same id, and would be taken for another one.
              wipefs -qa "$node" || return
              has() { grep -qx "$1" "$name.features" 2>/dev/null; }
              set --
              case $type in
                  ext[234])
                      # Newer programs make what older loaders can't read, and older ones lack what is newest.
                      features=
                      for one in $(cat "$name.features"); do
                          # These say how it was left.
                          case $one in needs_recovery | orphan_present) continue ;; esac
                          ! mke2fs -q -n -F -O "none,^$one" "$node" >/dev/null 2>&1 || features=$features,$one
                      done
                      [ -z "$features" ] || set -- -O "none$features"
                      ratio=$(cat "$name.ratio" 2>/dev/null)
                      ! mke2fs -q -n -F -i "${ratio:--}" "$node" >/dev/null 2>&1 || set -- "$@" -i "$ratio"
                      mke2fs -q -F -t "$type" "$@" -U "$id" -L "$label" "$node" ;;
                  xfs)
                      for one in m:crc m:finobt m:rmapbt m:reflink m:bigtime m:inobtcount i:sparse i:nrext64 i:exchange \
                          n:parent; do
                          [ -s "$name.features" ] || break
                          word=${one#*:}
                          mkfs.xfs 2>&1 | grep -q "$word=" || continue
                          if has "$word=1"; then set -- "$@" "-${one%%:*}" "$word=1"
                          else set -- "$@" "-${one%%:*}" "$word=0"; fi
                      done
                      mkfs.xfs -q -f -m "uuid=$id" "$@" -L "$label" "$node" ;;
                  btrfs)
                      for one in no_holes free_space_tree block_group_tree; do
                          word=$(echo $one | tr _ -)
                          mkfs.btrfs -O list-all 2>&1 | grep -q "^$word " || continue
                          if has $one; then set -- "$@" -O "$word"; else set -- "$@" -O "^$word"; fi
                      done
                      mkfs.btrfs -q -f -U "$id" "$@" -L "$label" "$node" && make_subvolumes ;;
                  vfat)
                      set -- -i "$(echo "$id" | tr -d -)"
                      [ -z "$label" ] || set -- "$@" -n "$label"
                      mkfs.fat -F "${version#FAT}" "$@" "$node" >/dev/null ;;
                  swap) mkswap -q -f -U "$id" -L "$label" "$node" ;;
                  LVM2_member)
                      file=$(group_of "$id")
                      group=${file##*/} group=${group%.lvm}
                      pvcreate -qq --config "$only" -ff -y --uuid "$id" --restorefile "$file" "$node" &&
                          vgcfgrestore -qq --config "$only" -f "$file" "$group" && vgchange -qq --config "$only" -ay "$group" ;;
              esac
          }
          make_subvolumes() {
              # Not below SAID, which the next run empties while this one may have been killed.
              top=$(mktemp -d) && mount -t btrfs -o subvolid=5 "$node" "$top" || return
              sed -n "s/^$name //p" "$SAID/places" | LC_ALL=C sort | while read -r root at; do
                  root=$top$(printf %b "$root")
                  [ -e "$root" ] || { mkdir -p "${root%/*}" && btrfs subvolume create "$root" >/dev/null; } || exit
              done
              result=$?
              # Some systems start from the one that is mounted when none is named.
              default=$(cat "$name.default" 2>/dev/null)
              case /$default/ in // | */../*) ;; *) [ ! -d "$top/$default" ] ||
                  btrfs subvolume set-default "$top/$default" || result=1 ;; esac
              umount "$top" && rmdir "$top" && return $result
          }
          while read -r name place type id version label; do
              [ "$type" != LVM2_member ] || { group=$(group_of "$id") group=${group##*/}; groups="$groups ${group%.lvm}"; }
              node=$(node_of "$place")
              [ -b "$node" ] || { echo "There is no partition $place on $DEVICE."; exit 1; }
              lsblk -nrpo KNAME "$device" | grep -qxF "$(lsblk -dnrpo KNAME "$node")" ||
                  { echo "$node is not on $DEVICE, so it was not touched."; exit 1; }
              make "$node" "$name" "$type" "$id" "$version" "$label" >"$SAID/log" 2>&1 </dev/null ||
                  { echo "The $type of $node could not be made:"; cat "$SAID/log"; exit 1; }
              settle
          done <"$SAID/made"
          mkdir -p "$(dirname "$MAP")" && : >"$MAP" || exit
          while read -r name root at; do
              made=$(grep "^$name " "$SAID/made") place=${made#* }
              node=$(node_of "${place%% *}") at=$(printf %b "$at") root=$(printf %b "$root")
              settle
              mkdir -p "$PLACE$at" || exit
              type=${place#* } type=${type%% *}  # which not every "mount" finds out
              if [ "$type" = btrfs ]; then mount -t btrfs -o "subvol=$root" "$node" "$PLACE$at"
              else mount -t "$type" "$node" "$PLACE$at"; fi || exit
              at=$PLACE$at at=${at%/}
              mounted=$(printf '%s\n%s.' "$at" "$mounted") mounted=${mounted%.}  # a line each, the last one first
              printf '%s|%s|1\n' "$(printf %s "$at" | tr '|' _)" "$node" >>"$MAP"
          done <"$SAID/places"
          settle
          trap - EXIT HUP INT TERM PIPE
          read -r _ size _ <"$DISK.volumes"
          more=$(($(blockdev --getsize64 "$device") - size))
          [ ! -e "$DISK.partitions" ] || [ $more -lt 1000000000 ] ||
              echo "$DEVICE is larger than the disk was: $(size_of $more) at its end are free for another partition."
          while read -r name why; do echo "Not made: what was on $name, for $why."; done <"$SAID/left"
)text";

// The firmware's list of what it can start. FILE has what `efibootmgr -v` said of another day.
inline constexpr std::string_view firmwareSave = R"text(efibootmgr -v >"$FILE")text";
// Takes the saved entry that BootCurrent names: 0003 selects the line of Boot0003, whose text up
// to the tab becomes the label. Its GPT partition id is looked for among the partitions present
// now, so the disk may have another name than before. An entry is created only if none has both
// this id and this loader, so a second run adds no duplicate. It ends with 0 where there is
// nothing to restore or the entry exists, and with 1 after printing the command to type. Single
// quotes are taken out there, as they would end the quoted arguments.
inline constexpr std::string_view firmwareRestore = R"text(tab=$(printf '\t')
current=$(sed -n 's/^BootCurrent: \([0-9A-Fa-f]*\)$/\1/p' "$FILE" | head -n 1)  # becomes a part of a command
line=$(sed -n "s/^Boot$current[* ] *//p" "$FILE")
disk=$(echo "$line" | sed -n 's/.*HD([0-9]*,GPT,\([0-9A-Fa-f-]*\),.*/\1/p')
loader=$(echo "$line" | sed -n 's/.*)\/\(File(\)\{0,1\}\(\\.*[.][eE][fF][iI]\).*/\2/p')
if [ -z "$disk" ] || [ -z "$loader" ]; then
    [ -z "$current" ] || echo "The lost machine had no entry of its own in the firmware. Where the disk is not started by itself," \
        "choose it in the firmware's menu."
    exit 0
fi
part=$(lsblk -nrpo KNAME | while read -r one; do echo "$one $(blkid -p -o value -s PART_ENTRY_UUID "$one" 2>/dev/null)"; done |
    awk -v id="$disk" 'tolower($2) == tolower(id) && !found { print $1; found = 1 }')
[ -n "$part" ] || exit 0  # the loader's disk is another one
number=$(cat "/sys/class/block/${part##*/}/partition")
whole=/dev/$(basename "$(readlink -f "/sys/class/block/${part##*/}/..")")
set -- -c -d "$whole" -p "$number" -L "${line%%$tab*}" -l "$loader"
is_there() { efibootmgr -v | grep -iF "GPT,$disk," | grep -qiF -e "$loader"; }  # by the restore of another disk
[ -d /sys/firmware/efi/efivars ] && command -v efibootmgr >/dev/null && { is_there || efibootmgr -q "$@"; } && exit
echo "The firmware has no entry for this disk. Where it does not find the disk by itself, start a rescue system by EFI and type:"
printf "efibootmgr -c -d %s -p %s -L '%s' -l '%s'\n" "$whole" "$number" "$(echo "${line%%$tab*}" | tr -d "'")" "$(printf %s "$loader" | tr -d "'")"
exit 1
)text";

}  // namespace zar
