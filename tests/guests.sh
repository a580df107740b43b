# Guests for the libvirt of a test, taken in after libvirt.sh. They are made when a test first needs them, beside
# the programs, and boot in seconds without KVM.
#
#     linux_disk web.qcow2 64M folder    a disk with a file system that holds what the folder does
#     machine web linux web.qcow2        ... and the machine that runs from it
#     machine numbers sectors            one that writes numbered sectors for ever, onto its own disk
#
# The Linux has its first disk at /data, and runs /data/work if it is there; what that says stands in the file
# "web.says". The agent calls /data/hook with "freeze" and "thaw".
guests=$(dirname "$(realpath "$0")")/../build/guests
[ -w "$(dirname "$guests")" ] || guests=${TMPDIR:-/tmp}/zar-guests-$(id -u)

# One that writes its counter into the sector that the counter's last 11 bits name.
make_sectors_guest() {
    cat >boot.s <<'END'
    .code16
    .globl _start
_start:
    xor %ax, %ax
    mov %ax, %ds
    mov %ax, %ss
    mov $0x7c00, %sp
    mov %dl, drive
next:
    incl number
    mov number, %eax
    mov %eax, 0x7e00
    and $2047, %ax
    jz next
    mov %ax, sector
    mov $0x4300, %ax
    mov drive, %dl
    mov $packet, %si
    int $0x13
    jmp next
number: .long 0
drive:  .byte 0
packet: .byte 16, 0
        .word 1, 0x7e00, 0
sector: .long 0, 0
    .org 510
    .word 0xaa55
END
    as --32 boot.s -o boot.o && ld -m elf_i386 -Ttext 0x7c00 --oformat binary boot.o -o sectors
}

make_linux_guest() {
    local kernel package library
    kernel=$(apt-cache depends linux-image-cloud-amd64 | sed -n 's/.*Depends: \(linux-image-[0-9]\)/\1/p' | head -1)
    apt-get download -qq "$kernel" busybox-static qemu-guest-agent || return
    for package in *.deb; do dpkg -x "$package" unpacked || return; done
    cp unpacked/boot/vmlinuz-* kernel || return

    mkdir -p root/{bin,dev,proc,sys,data,run,lib,lib64,modules,etc,var/run,tmp}
    cp unpacked/bin/busybox root/bin/
    cp unpacked/usr/sbin/qemu-ga root/bin/
    for library in $(ldd unpacked/usr/sbin/qemu-ga | grep -o '/[^ ]*'); do cp -L "$library" root/lib/; done
    cp -L /lib64/ld-linux-x86-64.so.2 root/lib64/
    for module in virtio_ring virtio virtio_pci_legacy_dev virtio_pci_modern_dev virtio_pci virtio_blk virtio_console; do
        find unpacked/lib/modules -name "$module.ko" -exec cp {} root/modules/ \;
    done
    cat >root/init <<'END'
#!/bin/busybox sh
/bin/busybox --install -s /bin
export PATH=/bin LD_LIBRARY_PATH=/lib
mount -t proc proc /proc
mount -t sysfs sys /sys
mount -t devtmpfs dev /dev
for module in virtio_ring virtio virtio_pci_legacy_dev virtio_pci_modern_dev virtio_pci virtio_blk virtio_console; do
    insmod /modules/$module.ko 2>/dev/null
done
until [ -b /dev/vda ]; do usleep 10000; done
mount -t ext4 /dev/vda /data || mount -t ext4 /dev/vda1 /data
echo "root:x:0:0:root:/:/bin/sh" >/etc/passwd
for port in /sys/class/virtio-ports/*; do
    [ "$(cat $port/name 2>/dev/null)" = org.qemu.guest_agent.0 ] || continue
    printf '#!/bin/sh\n[ ! -x /data/hook ] || /data/hook "$1"\n' >/hook
    chmod +x /hook
    qemu-ga -m virtio-serial -p /dev/${port##*/} -F/hook -t /run -f /run/agent.pid >/dev/null 2>&1 &
done
stty -echo </dev/ttyS0
echo up >/dev/ttyS0
[ ! -e /data/work ] || sh /data/work </dev/ttyS0 >/dev/ttyS0 2>&1 &
trap 'umount /data; poweroff -f' USR2 TERM
while :; do sleep 1 & wait $!; done
END
    chmod +x root/init
    (cd root && find . | ./bin/busybox cpio -o -H newc 2>/dev/null | gzip -1) >initrd
}

if [ ! -e "$guests/initrd" ]; then
    mkdir -p "$(dirname "$guests")"
    making=$(mktemp -d "$guests.XXXXXX")
    (cd "$making" && make_sectors_guest && make_linux_guest && rm -rf root unpacked ./*.deb boot.*) || {
        rm -rf "$making"
        echo "The guests can't be made"
        exit 1
    }
    chmod 755 "$making"
    mv -T "$making" "$guests" 2>/dev/null || rm -rf "$making"  # somebody else was faster
fi
