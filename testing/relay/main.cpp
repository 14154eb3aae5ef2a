// node_relay NODE_PORT EXECUTOR_PORT
//
// Stands in front of a storage node that doesn't know the port of its executor, and passes on everything but the
// question for it. That becomes "select PORT", filled with blanks, so that the packet around it stays right.
//
// It accepts on descriptor 3 and ends with its standard input.

#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <iostream>
#include <thread>

#include "testing/loopback.hpp"

namespace {

constexpr int listener = 3;
constexpr std::string_view question = "select @@vortanex_daemon_port";

/// Until either side is gone. The protocol lets them speak in turn, so one thread can pass on both ways.
void pass_on(int client, int node, const std::string& replacement) {
  char bytes[256 << 10];
  pollfd sides[] = {{client, POLLIN, 0}, {node, POLLIN, 0}};
  while (poll(sides, 2, -1) > 0)
    for (const pollfd& from : sides) {
      if (from.revents == 0) continue;
      ssize_t count = read(from.fd, bytes, sizeof bytes);
      if (count <= 0) return;
      // A statement this short arrives in one piece.
      if (from.fd == client && std::string_view(bytes, count).ends_with(question))
        std::memcpy(bytes + count - question.size(), replacement.data(), question.size());
      if (send(from.fd == client ? node : client, bytes, count, MSG_NOSIGNAL) != count) return;
    }
}

void relay_next(uint16_t node_port, const std::string& replacement) {
  int client = accept(listener, nullptr, nullptr);
  if (client < 0) return;
  std::thread(relay_next, node_port, replacement).detach();  // now, so that the next client needn't wait for it
  int node = socket(AF_INET, SOCK_STREAM, 0), yes = 1;
  for (int side : {client, node}) setsockopt(side, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
  sockaddr_in address = loopback_address(node_port);
  if (connect(node, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) pass_on(client, node, replacement);
  close(node);
  close(client);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) return 2;
  uint16_t node_port = std::stoi(argv[1]);
  std::string replacement = std::string("select ") + argv[2];
  replacement.resize(question.size(), ' ');

  std::thread(relay_next, node_port, replacement).detach();
  std::cin.get();
  _exit(0);
}
