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

// While it lives, this thread gets no SIGPIPE, which would end the process.
class WithoutBrokenPipes {
 public:
  WithoutBrokenPipes() {
    sigemptyset(&pipe_);
    sigaddset(&pipe_, SIGPIPE);
    sigset_t pending;
    sigpending(&pending);
    wasPending_ = sigismember(&pending, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
  }
  ~WithoutBrokenPipes() {
    int const error = errno;
    timespec const now{};
    if (!wasPending_) sigtimedwait(&pipe_, nullptr, &now);
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    errno = error;
  }
  WithoutBrokenPipes(WithoutBrokenPipes const&) = delete;

 private:
  sigset_t pipe_, before_;
  bool wasPending_;
};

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

ssize_t write(int descriptor, std::string_view bytes) {
  ssize_t const put = ::send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL);
  if (put >= 0 || errno != ENOTSOCK) return put;
  WithoutBrokenPipes const without;
  return ::write(descriptor, bytes.data(), bytes.size());
}

}  // namespace

bool AttrLog::pump(int in, int out) {
  constexpr std::size_t kChunk = 64 * 1024;
  Ptr<AttrLog> const kept(this);  // a reactor may hang up
  for (int chunks = 0; chunks < 16; ++chunks) {
    in_.makeRoom(kChunk);
    Moved const got = moved([&] { return ::read(in, in_.end(), kChunk); });
    in_.add(got.bytes);
    run();
    while (isHeard_ && hasOutput()) {
      Moved const put = moved([&] { return write(out, output()); });
      isHeard_ = put.isOpen;
      if (!put.bytes) break;
      sent(put.bytes);
      run();
    }
    if (!got.isOpen || isBroken_) return false;
    // A peer that hears nothing any more may have said something before.
    if (got.bytes < kChunk && (isHeard_ || !got.bytes)) return isHeard_;
  }
  return true;
}

}  // namespace Nyx
