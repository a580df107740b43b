# A Debian that starts from its own disk, by BIOS and by EFI, without KVM, root or libvirt: . debian.sh BIN
# It is made of packages that are unpacked and not installed, and starts a script in place of services. That one
# mounts what /etc/fstab names and runs the function of "work" that the kernel's command line names as "work=...";
# without one it tells of itself and goes off.
#
#     debian_root FILE ID                     its root alone, as a file system
#     debian_disk FILE                        a disk with all: GPT, loader, EFI, root, swap, a second file system
#     work_disk FILE WORK                     the programs, and a script with functions, WORK
#     runs WORK ID DISK...                    runs one of these; root is the file system with this id
#     boots bios|efi DISK...                  a disk starts by itself
#
# Both wait until the machine is off, and show what it said in the file "said". On a busy host a guest takes its
# clock for broken, hence no_timer_check.
PATH=$PATH:/usr/sbin:/sbin
debian=/tmp/zar-debian-$(id -u)-$(cksum <"${BASH_SOURCE[0]}" | cut -d' ' -f1)

# What is unpacked of packages, with all that they depend on: unpack FOLDER PACKAGE...
unpack() {
    local package to=$1
    shift
    mkdir -p debs/partial
    : >status
    apt-get -qq -y -o Dir::State::status="$PWD/status" -o Dir::Cache::archives="$PWD/debs" -o Debug::NoLocking=1 \
        -o APT::Sandbox::User="$(id -un)" --download-only --no-install-recommends install "$@" || return
    mkdir -p "$to"/usr/{bin,sbin,lib,lib64}
    for package in bin sbin lib lib64; do ln -s usr/$package "$to/$package"; done
    for package in debs/*.deb; do
        case $package in *python3* | *debconf* | *initramfs* | *klibc* | *libicu* | *gettext*) continue ;; esac
        dpkg-deb --fsys-tarfile "$package" | tar -x -C "$to" --keep-directory-symlink --no-same-owner \
            --exclude='./usr/share/*/*' --exclude='*/kernel/net' --exclude='*/gconv' --exclude='*/fs/nfs*' --exclude='*/arch/x86/kvm' \
            --exclude='*/kernel/drivers/[!bmv]*' --exclude='*/kernel/fs/[!bfenx]*' || return
    done
}

# theirs FILE NAME ARGUMENT...: a program that was unpacked, by the name that it goes by; while they are made, where that happens
making=
theirs() {
    local tree=${making:-$debian}/root/usr
    (LD_LIBRARY_PATH=$tree/lib/x86_64-linux-gnu exec -a "$2" "$tree/$1" "${@:3}")
}

root_id=0b5d7e2c-52f1-4f6d-9a53-6b1b7c1c2a01 swap_id=5f0e3f7a-7a3f-4a8e-8c0b-3f5f8a6f2b02
srv_id=9d4c8f10-1c1b-4f0e-b3b5-0a9d6f1e4c03 rescue_id=1c2d3e4f-5a6b-4c7d-8e9f-a0b1c2d3e404

make_debian() {
    local kernel module version
    kernel=$(apt-cache depends linux-image-cloud-amd64 | sed -n 's/.*Depends: \(linux-image-[0-9]\)/\1/p' | head -1)
    unpack root "$kernel" bash dash coreutils util-linux mount fdisk e2fsprogs udev dosfstools lvm2 xfsprogs btrfs-progs \
        efibootmgr kmod grep sed mawk findutils diffutils busybox-static libc-bin grub-pc-bin grub-efi-amd64-bin mtools || return
    mv root/usr/lib/grub grub
    mkdir -p root/{dev,proc,sys,run,mnt,zar,srv,home,var/lib/dpkg,boot/efi,boot/grub}
    mv root/boot/vmlinuz-* root/boot/vmlinuz
    rm -rf root/boot/{System.map,config}-* root/usr/lib/udev/hwdb.d
    version=$(ls root/usr/lib/modules)
    theirs bin/kmod depmod -b root "$version" || return
    printf 'root:x:0:0:root:/:/bin/sh\n' >root/etc/passwd
    printf 'root:x:0:\ndisk:x:6:\ntty:x:5:\n' >root/etc/group
    cat >root/sbin/init <<'INIT'
#!/bin/sh
export PATH=/usr/sbin:/usr/bin TERM=dumb
mount -t proc proc /proc
mount -t sysfs sys /sys
mountpoint -q /dev || mount -t devtmpfs dev /dev
mount -t tmpfs run /run
exec </dev/null >/dev/ttyS0 2>&1
hostname "$(cat /etc/hostname)"
[ ! -d /sys/firmware/efi ] || mount -t efivarfs efivars /sys/firmware/efi/efivars
/lib/systemd/systemd-udevd --daemon
udevadm trigger --action=add
udevadm settle
mount -o remount,rw "$(findmnt -no SOURCE /)" /
mount -a
swapon -a
work=$(sed -n 's/.*work=\([a-z_]*\).*/\1/p' /proc/cmdline)
if [ -n "$work" ]; then
    # In memory, which no backup takes along.
    mount -o ro LABEL=zar /zar && cp -r /zar /run/zar && umount /zar
    echo /run/zar/lib >/etc/ld.so.conf && ldconfig
    . /run/zar/work
    $work
else
    echo "name $(hostname)"
    findmnt -rno TARGET,SOURCE --real
    echo "swap $(awk 'NR > 1 { print $1 }' /proc/swaps)"
    lsblk -no NAME,UUID
    cat /srv/file /home/file
    [ -d /sys/firmware/efi ] && echo "by EFI" || echo "by BIOS"
fi
echo "this is the end"
sync
umount -a 2>/dev/null
mount -o remount,ro "$(findmnt -no SOURCE /)" /
poweroff -f
INIT
    chmod +x root/sbin/init
    ln -sf mawk root/usr/bin/awk
    ln -sf ../bin/busybox root/usr/sbin/poweroff
    ln -sf ../bin/busybox root/usr/bin/hostname

    mkdir root/etc 2>/dev/null
    echo green-hill >root/etc/hostname
    cat >root/etc/fstab <<FSTAB
UUID=$root_id / ext4 defaults 0 1
UUID=1234-5678 /boot/efi vfat nofail 0 1
UUID=$swap_id none swap nofail 0 0
UUID=$srv_id /srv ext4 nofail 0 2
FSTAB
    cat >root/boot/grub/grub.cfg <<LOADER
linux /boot/vmlinuz root=UUID=$root_id console=ttyS0 quiet no_timer_check
initrd /boot/initrd
boot
LOADER

    # The first steps: its disk's drivers, its root.
    mkdir -p first/{bin,dev,proc,sys,root,modules}
    cp root/usr/bin/busybox first/bin/
    for module in virtio_pci virtio_blk ext4; do
        theirs bin/kmod modprobe -d root -S "$version" --show-depends $module || return
    done | sed -n 's/^insmod //p' | awk '!seen[$1]++ { print $1 }' >modules
    xargs cp -t first/modules <modules || return
    sed 's|.*/||' modules >first/modules/order
    cat >first/init <<'INIT'
#!/bin/busybox sh
/bin/busybox --install -s /bin
mount -t proc proc /proc
mount -t sysfs sys /sys
mount -t devtmpfs dev /dev
while read -r module; do insmod "/modules/$module"; done </modules/order
root=$(sed 's/.*root=UUID=\([^ ]*\).*/\1/' /proc/cmdline)
until device=$(findfs "UUID=$root" 2>/dev/null); do usleep 20000; done
mount -o ro "$device" /root
mount --move /dev /root/dev
umount /proc /sys
exec switch_root /root /sbin/init
INIT
    chmod +x first/init
    (cd first && find . | ./bin/busybox cpio -o -H newc 2>/dev/null | gzip -1) >root/boot/initrd
    cp root/boot/{vmlinuz,initrd} .
}

# The loader's bytes, as its own installer would write them: sector 0 names the first sector of the rest.
make_loaders() {
    local modules="normal linux ext2 part_gpt part_msdos lvm xfs btrfs search search_fs_uuid configfile"
    echo "search --fs-uuid --set=root $root_id
configfile /boot/grub/grub.cfg" >loader.cfg
    theirs bin/grub-mkimage grub-mkimage -d grub/i386-pc -O i386-pc -c loader.cfg -p /boot/grub -o loader biosdisk $modules &&
        theirs bin/grub-mkimage grub-mkimage -d grub/x86_64-efi -O x86_64-efi -c loader.cfg -p /boot/grub -o loader.efi $modules || return
    head -c 440 grub/i386-pc/boot.img >sector
    printf '\0\10\0\0\0\0\0\0' | dd of=sector bs=1 seek=$((0x5c)) conv=notrunc status=none  # 2048
    printf '\220\220' | dd of=sector bs=1 seek=$((0x66)) conv=notrunc status=none
    printf '\1\10\0\0\0\0\0\0' | dd of=loader bs=1 seek=$((0x1f4)) conv=notrunc status=none  # 2049
}

if [ ! -e "$debian/loader" ]; then
    making=$(mktemp -d "$debian.XXXXXX")
    (cd "$making" && make_debian && make_loaders) >"$making/said" 2>&1 || {
        echo "The Debian can't be made:"
        tail -5 "$making/said"
        rm -rf "$making"
        exit 1
    }
    rm -rf "$making"/root/usr/{bin,sbin}/grub* "$making"/{debs,first,grub,said,status,modules,loader.cfg}
    mv -T "$making" "$debian" 2>/dev/null || rm -rf "$making"  # another test was faster
    making=
fi
made_here "$debian"

debian_root() {
    truncate -s 400M "$1"
    mke2fs -q -t ext4 -U "$2" -L "it's / \$HOME" -d "$debian/root" "$1"
}

debian_disk() {
    local first=4096 part
    truncate -s 560M "$1"
    sfdisk -q "$1" <<PARTS
label: gpt
label-id: 6D1B4A52-9C3E-4C52-8F11-0D5A4E3B2C10
start=2048, size=2048, type=21686148-6449-6E6F-744E-656564454649
size=40M, type=U, name="EFI \$(reboot)"
size=400M, type=L, uuid=0F3A1B2C-4D5E-4F60-8A9B-ACBDCEDFE0F1
size=32M, type=S
size=32M, type=L
PARTS
    dd if="$debian/sector" of="$1" conv=notrunc status=none
    dd if="$debian/loader" of="$1" conv=notrunc status=none bs=512 seek=2048

    rm -rf srv
    mkdir srv
    echo "a file of the second file system" >srv/file
    truncate -s 40M part.2
    theirs sbin/mkfs.fat mkfs.fat -i 12345678 -n "MY EFI" part.2 >said
    theirs bin/mtools mmd -i part.2 ::EFI ::EFI/BOOT
    theirs bin/mtools mcopy -i part.2 "$debian/loader.efi" ::EFI/BOOT/BOOTX64.EFI
    debian_root part.3 "$root_id"
    truncate -s 32M part.4 part.5
    mkswap -q -U "$swap_id" part.4
    mke2fs -q -t ext4 -U "$srv_id" -d srv part.5
    for part in 2 3 4 5; do
        dd if=part.$part of="$1" bs=1M seek=$((first / 2048)) conv=notrunc,sparse status=none
        first=$((first + $(stat -c %s part.$part) / 512))
        rm part.$part
    done
}

work_disk() {
    local library
    rm -rf zar
    mkdir -p zar/lib
    strip -o zar/zarc "$bin/zarc" && cp "$bin/qveenu.txt" "$2" zar/
    for library in $(ldd "$bin/zarc" | grep -o '/[^ ]*[.]so[^ ]*'); do
        [ -e "$debian/root/usr/lib/x86_64-linux-gnu/${library##*/}" ] || cp -L "$library" zar/lib/
    done
    truncate -s 200M "$1"
    mke2fs -q -t ext4 -L zar -d zar "$1"
}

# machine_of ARGUMENT...: until it is off. One that hangs ends after an hour: the host may be busy.
machine_of() {
    local disk disks=()
    while [ "$1" != -- ]; do disks+=(-drive "file=$1,format=raw,if=virtio,cache=unsafe"); shift; done
    timeout 3600 qemu-system-x86_64 -machine q35,accel=tcg -cpu max -m 768 -display none -vga none -net none -no-reboot \
        -monitor none -serial file:said "${disks[@]}" "${@:2}" >>errors 2>&1
    grep -q "this is the end" said
}
runs() {
    machine_of "${@:3}" -- -kernel "$debian/vmlinuz" -initrd "$debian/initrd" -append "console=ttyS0 quiet no_timer_check root=UUID=$2 work=$1"
}
boots() {
    local firmware=()
    if [ "$1" = efi ]; then
        cp /usr/share/OVMF/OVMF_VARS_4M.fd variables
        firmware=(-drive if=pflash,format=raw,readonly=on,file=/usr/share/OVMF/OVMF_CODE_4M.fd
            -drive if=pflash,format=raw,file=variables)
    fi
    machine_of "${@:2}" -- "${firmware[@]}"
}
