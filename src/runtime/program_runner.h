// For tests that run the program as its users do.
#pragma once

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <string>
#include <vector>

#include "foundations/paths.h"

namespace scx {

struct ProgramResult {
  int status;  // the exit code, or minus the signal that ended it
  std::string output;
  std::string errors;
};

/// Runs the program from the folder of the tests, without a terminal. Whenever there is more output,
/// `onOutput` gets all output so far, and the process id, for example to send signals.
inline ProgramResult runProgram(std::vector<std::string> arguments,
                                std::function<void(const std::string& output, pid_t process)> onOutput = {}) {
  arguments.insert(arguments.begin(), (kt::programPath().parent_path() / "kalu2").string());
  std::vector<char*> words;
  for (std::string& argument : arguments) words.push_back(argument.data());
  words.push_back(nullptr);

  int pipes[2][2];
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_addopen(&actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  for (const int stream : {0, 1}) {
    if (pipe2(pipes[stream], O_CLOEXEC)) return {-1, "", "no pipe"};
    posix_spawn_file_actions_adddup2(&actions, pipes[stream][1], stream + 1);
  }
  pid_t process = 0;
  const int failure = posix_spawn(&process, words[0], &actions, nullptr, words.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  for (const auto& ends : pipes) close(ends[1]);
  if (failure) return {-1, "", "can't start " + arguments[0]};

  ProgramResult result{};
  std::string* const texts[] = {&result.output, &result.errors};
  pollfd open[] = {{pipes[0][0], POLLIN, 0}, {pipes[1][0], POLLIN, 0}};
  while ((open[0].fd >= 0 || open[1].fd >= 0) && poll(open, 2, -1) > 0) {
    for (const int stream : {0, 1}) {
      if (!open[stream].revents) continue;
      char part[4096];
      const ssize_t size = read(open[stream].fd, part, sizeof part);
      if (size <= 0) {
        close(open[stream].fd);
        open[stream].fd = -1;
      } else {
        texts[stream]->append(part, size);
        if (onOutput) onOutput(result.output, process);
      }
    }
  }
  int status = 0;
  waitpid(process, &status, 0);
  result.status = WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
  return result;
}

}  // namespace scx
