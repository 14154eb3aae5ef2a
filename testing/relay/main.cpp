// node_relay NODE_PORT EXECUTOR_PORT
//
// Stands in front of a storage node that doesn't know the port of its executor, and passes on everything but the
// question for it. That becomes "select PORT", filled with blanks, so that the packet around it stays right.
//
// It accepts on descriptor 3 and ends with its standard input.

#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <iostream>
#include <thread>
#include <vector>

#include "testing/loopback.hpp"

namespace {

constexpr int listener = 3;
constexpr std::string_view question = "select @@vortanex_daemon_port";

/// Passes bytes on until either side is gone. A statement this short arrives in one piece.
void pass_on(int from, int to, std::string_view replacement) {
  int yes = 1;
  setsockopt(to, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
  std::vector<char> bytes(256 << 10);
  for (ssize_t count; (count = read(from, bytes.data(), bytes.size())) > 0;) {
    if (!replacement.empty() && std::string_view(bytes.data(), count).ends_with(question))
      std::memcpy(bytes.data() + count - question.size(), replacement.data(), question.size());
    if (send(to, bytes.data(), count, MSG_NOSIGNAL) != count) break;
  }
  shutdown(to, SHUT_RDWR);  // ends the other direction as well
}

void relay(int client, uint16_t node_port, const std::string& replacement) {
  int node = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address = loopback_address(node_port);
  if (connect(node, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) {
    std::jthread answers(pass_on, node, client, "");
    pass_on(client, node, replacement);
  }
  close(node);
  close(client);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) return 2;
  uint16_t node_port = std::stoi(argv[1]);
  std::string replacement = std::string("select ") + argv[2];
  replacement.resize(question.size(), ' ');

  std::thread([=] {
    for (int client; (client = accept(listener, nullptr, nullptr)) >= 0;)
      std::thread(relay, client, node_port, replacement).detach();
  }).detach();
  std::cin.get();
  _exit(0);
}
