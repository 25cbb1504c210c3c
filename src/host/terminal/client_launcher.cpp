#include "host/terminal/client_launcher.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <cstdlib>
#include <string_view>

#include "foundations/text.h"

namespace {

bool replaceFirst(std::vector<std::string>& words, std::string_view keyword, const std::string& value) {
  for (std::string& word : words) {
    if (const size_t place = word.find(keyword); place != word.npos) {
      word.replace(place, keyword.size(), value);
      return true;
    }
  }
  return false;
}

void reap(pid_t process, kt::SocketLoop& loop) {
  if (waitpid(process, nullptr, WNOHANG) != 0) return;
  loop.after(std::chrono::seconds(1), [process, &loop] { reap(process, loop); });
}

}  // namespace

std::vector<std::string> terminalCommand(const std::string& command, uint16_t port,
                                         const std::string& title) {
  const std::string portText = std::to_string(port);
  std::vector<std::string> words;
  for (const std::string_view word : kt::splitQuoted(command, ' ')) {
    if (!word.empty()) words.emplace_back(word);
  }
  if (replaceFirst(words, "%port", portText)) {
    replaceFirst(words, "%title", title);
    return words;
  }
  if (!std::getenv("DISPLAY")) return {};
  // If telnet isn't installed, xterm would open a shell of the host instead. With env, it doesn't.
  return {"xterm", "-T", title, "-e", "env", "telnet", "localhost", portText};
}

void launchClient(const std::vector<std::string>& words, kt::SocketLoop& loop) {
  if (words.empty()) return;
  std::vector<char*> arguments;
  for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
  arguments.push_back(nullptr);

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
  posix_spawn_file_actions_adddup2(&files, STDOUT_FILENO, STDERR_FILENO);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK);
  sigset_t none;
  sigemptyset(&none);
  posix_spawnattr_setsigmask(&attributes, &none);

  pid_t process;
  if (posix_spawnp(&process, arguments[0], &files, &attributes, arguments.data(), environ) == 0) {
    reap(process, loop);
  }
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
}
