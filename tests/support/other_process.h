// Runs a function in a forked child process.
//
//   OtherProcess other([&](int step) { ... });   // fork before opening anything that both will use
//   EXPECT_EQ(other.ask(1), S_OK);               // calls the function in the child; returns its result
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <exception>
#include <functional>

namespace vorn {

class OtherProcess {
 public:
  explicit OtherProcess(const std::function<int64_t(int)>& act) {
    int questions[2], answers[2];
    if (pipe(questions) || pipe(answers)) throw std::bad_alloc();
    id_ = fork();
    if (id_ == 0) {
      close(questions[1]);
      close(answers[0]);
      for (int step = 0; ::read(questions[0], &step, sizeof step) == sizeof step;) {
        const int64_t result = resultOf(act, step);
        const Answer answer{result, testing::Test::HasFailure()};
        if (::write(answers[1], &answer, sizeof answer) != sizeof answer) break;
      }
      _exit(0);
    }
    close(questions[0]);
    close(answers[1]);
    questions_ = questions[1];
    answers_ = answers[0];
  }
  ~OtherProcess() {
    close(questions_);
    close(answers_);
    waitpid(id_, nullptr, 0);
  }
  OtherProcess(const OtherProcess&) = delete;
  OtherProcess& operator=(const OtherProcess&) = delete;

  void start(int step) const { EXPECT_EQ(::write(questions_, &step, sizeof step), sizeof step); }
  int64_t finish() const {
    Answer answer{-1, true};
    EXPECT_EQ(::read(answers_, &answer, sizeof answer), sizeof answer);
    EXPECT_FALSE(answer.hasFailure) << "in the other process";
    return answer.result;
  }
  int64_t ask(int step) const {
    start(step);
    return finish();
  }
  // Kills the child immediately, without cleanup.
  void kill() const { EXPECT_EQ(::kill(id_, SIGKILL), 0); }

 private:
  struct Answer {
    int64_t result;
    bool hasFailure;
  };
  // An exception must not leave the constructor in the child, which would then run the parent's test too.
  static int64_t resultOf(const std::function<int64_t(int)>& act, int step) {
    try {
      return act(step);
    } catch (const std::exception& error) {
      ADD_FAILURE() << error.what();
      return -1;
    }
  }
  pid_t id_ = -1;
  int questions_ = -1, answers_ = -1;
};

}  // namespace vorn
