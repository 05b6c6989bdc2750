// How the bytes of attribute logs get from one end to the other.
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>

#include "nyx/log/AttrLog.h"

namespace Nyx {

void AttrLog::connect(ValidPtr<AttrLog> const& a, ValidPtr<AttrLog> const& b) {
  a->peer_ = b.get();
  b->peer_ = a.get();
}

void AttrLog::received(std::string_view bytes) {
  if (bytes.empty() || isBroken_) return;
  in_.makeRoom(bytes.size());
  std::copy(bytes.begin(), bytes.end(), in_.end());
  in_.add(bytes.size());
}

namespace {

// What a call has moved, and whether there may be more later.
struct Moved {
  std::size_t bytes = 0;
  bool isOpen = true;
};

template <class Call>
Moved moved(Call call) {
  ssize_t bytes;
  do bytes = call();
  while (bytes < 0 && errno == EINTR);
  if (bytes < 0) return {0, errno == EAGAIN || errno == EWOULDBLOCK};
  return {std::size_t(bytes), bytes > 0};
}

// A pipe that nobody reads would end the process with a signal. It is kept from this thread, and how the
// process treats it stays its own affair.
ssize_t writeToPipe(int descriptor, std::string_view bytes) {
  sigset_t broken, pending, before;
  sigemptyset(&broken);
  sigaddset(&broken, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &broken, &before);
  sigpending(&pending);
  ssize_t const put = ::write(descriptor, bytes.data(), bytes.size());
  int const error = errno;
  timespec const now{};
  if (put < 0 && error == EPIPE && !sigismember(&pending, SIGPIPE)) sigtimedwait(&broken, nullptr, &now);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  errno = error;
  return put;
}

Moved write(int descriptor, std::string_view bytes) {
  return moved([&] {
    ssize_t const put = ::send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    return put < 0 && errno == ENOTSOCK ? writeToPipe(descriptor, bytes) : put;
  });
}

}  // namespace

bool AttrLog::pump(int in, int out) {
  if (isRunning_) return flush(out), true;      // a reactor calls, and there may be more to apply
  Ptr<NboAttrLog::Out const> const end = out_;  // tells whether a reactor has hung up, which ends this log
  auto const isOver = [&] { return !end->log() || isBroken_; };
  auto const receive = [&] {
    constexpr std::size_t kChunk = 256 * 1024;
    in_.makeRoom(kChunk);
    Moved const got = moved([&] { return ::read(in, in_.end(), kChunk); });
    in_.add(got.bytes);
    run();
    return got;
  };
  Moved const got = receive();
  if (isOver()) return false;
  bool const isHeard = flush(out);
  if (isOver() || !got.isOpen) return false;
  // A peer that has closed may have said something before.
  return isHeard || (receive().bytes && !isOver());
}

// False when nobody reads any more.
bool AttrLog::flush(int descriptor) {
  Ptr<NboAttrLog::Out const> const end = out_;
  while (end->log() && hasOutput()) {
    Moved const put = write(descriptor, output());
    if (!put.isOpen) return false;
    if (!put.bytes) break;
    sent(put.bytes);
    run();
  }
  return true;
}

}  // namespace Nyx
