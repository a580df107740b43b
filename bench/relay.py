#!/usr/bin/env python3
"""A line between a client and a server on this computer, which counts what goes over it.

    bench/relay.py PORT SERVERPORT [DELAY]     until it is interrupted; DELAY in ms, each way

Prints how many MB went up and down, how often the client waited for an answer, and how many
connections there were."""
import heapq, itertools, random, selectors, signal, socket, sys, threading, time


def isOpen(port):
    with socket.socket() as probe:
        return probe.connect_ex(('127.0.0.1', port)) == 0


def freePort():
    return next(port for port in random.sample(range(20000, 32000), 1000) if not isOpen(port))


class Relay:
    def __init__(self, port, delay=0, listen=None):
        self.target, self.delay, self.port = port, delay / 1000, listen or freePort()
        self.reset()
        self.listener = socket.create_server(('127.0.0.1', self.port))
        threading.Thread(target=self.welcome, daemon=True).start()

    def reset(self):
        self.up = self.down = self.turns = self.connections = 0
        self.last = None

    def welcome(self):
        while True:
            client = self.listener.accept()[0]
            server = socket.create_connection(('127.0.0.1', self.target))
            self.connections += 1
            threading.Thread(target=self.carry, args=(client, server), daemon=True).start()

    def carry(self, client, server):
        """Until both have ended. What was read is sent when its delay is over."""
        other, order, due = {client: server, server: client}, itertools.count(), []
        readers = selectors.DefaultSelector()
        for end in other:
            end.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            readers.register(end, selectors.EVENT_READ)
        while due or readers.get_map():
            wait = max(0, due[0][0] - time.monotonic()) if due else None
            if not readers.get_map():
                time.sleep(wait)
            for key, _ in readers.select(wait) if readers.get_map() else ():
                end = key.fileobj
                try:
                    data = end.recv(1 << 18)
                except OSError:
                    data = b''
                if not data:
                    readers.unregister(end)
                self.count(end is client, len(data))
                heapq.heappush(due, (time.monotonic() + self.delay, next(order), other[end], data))
            while due and due[0][0] <= time.monotonic():
                _, _, to, data = heapq.heappop(due)
                try:
                    to.sendall(data) if data else to.shutdown(socket.SHUT_WR)
                except OSError:
                    pass
        client.close()
        server.close()

    def count(self, up, size):
        if size == 0:
            return
        self.up += size if up else 0
        self.down += 0 if up else size
        self.turns += up and self.last is not True
        self.last = up

    def __str__(self):
        return (f'{self.up / 1e6:.3f} MB up, {self.down / 1e6:.3f} MB down, '
                f'{self.turns} questions, {self.connections} connections')


if __name__ == '__main__':
    relay = Relay(int(sys.argv[2]), float(sys.argv[3]) if len(sys.argv) > 3 else 0, int(sys.argv[1]))
    for number in (signal.SIGINT, signal.SIGTERM):
        signal.signal(number, lambda *_: sys.exit(print(relay)))
    while True:
        signal.pause()
