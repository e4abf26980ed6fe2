#include "extension/cardencoder/CardService.h"

#include <csignal>
#include <fcntl.h>
#include <unistd.h>

// Started by the application, with the encoder's name and its device. Its input is the memory that both share, its
// output the socket on which the application asks.
int main(int argc, char** argv) {
    if (argc < 3) return 1;
    // At a logout all programs are told to end. This one ends with the application, which would take it for a failure.
    for (const int ending : {SIGTERM, SIGINT, SIGHUP}) signal(ending, SIG_IGN);
    const int socket = fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3);
    dup2(STDERR_FILENO, STDOUT_FILENO); // drivers may print
    return vela::serveCard({argv[1], argv[2]}, socket, STDIN_FILENO) ? 0 : 1;
}
