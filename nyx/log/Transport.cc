// How the bytes of attribute logs get from one end to the other.
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>

#include "nyx/log/AttrLog.h"

namespace Nyx {

void AttrLog::connect(ValidPtr<AttrLog> const& a, ValidPtr<AttrLog> const& b) {
  for (AttrLog const* const log : {a.get(), b.get()})
    if (log->peer_ || log->isBroken_) throwRangeException("an attribute log that has had a peer already");
  a->peer_ = b->out_;
  b->peer_ = a->out_;
}

void AttrLog::received(std::string_view bytes) {
  if (bytes.empty() || isBroken_) return;
  in_.makeRoom(bytes.size());
  std::copy(bytes.begin(), bytes.end(), in_.end());
  in_.add(bytes.size());
}

void AttrLog::sent(std::size_t bytes) {
  if (bytes > output().size())
    throwRangeException("an attribute log has not so many bytes to send: " + std::to_string(bytes));
  out_->records().take(bytes);
}

namespace {

// What a call has moved, and whether there may be more later.
struct Moved {
  std::size_t bytes = 0;
  bool isOpen = true;
};

Moved moved(ssize_t bytes) {
  if (bytes < 0) return {0, errno == EAGAIN || errno == EINTR};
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

// Neither waits on a socket, whatever its mode.
ssize_t read(int descriptor, char* to, std::size_t size) {
  ssize_t const got = ::recv(descriptor, to, size, MSG_DONTWAIT);
  return got < 0 && errno == ENOTSOCK ? ::read(descriptor, to, size) : got;
}
ssize_t write(int descriptor, std::string_view bytes) {
  ssize_t const put = ::send(descriptor, bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
  return put < 0 && errno == ENOTSOCK ? writeToPipe(descriptor, bytes) : put;
}

}  // namespace

bool AttrLog::pump(int in, int out) {
  if (isBroken_) return false;
  Ptr<AttrLog> const kept(this);            // a reactor may hang up
  if (isRunning_) return flush(out), true;  // a reactor calls, and there may be more to apply
  auto const receive = [&] {
    constexpr std::size_t kChunk = 256 * 1024;
    in_.makeRoom(kChunk);
    Moved const got = moved(read(in, in_.end(), kChunk));
    in_.add(got.bytes);
    advance();
    return got;
  };
  Moved const got = receive();
  bool const isHeard = flush(out);
  // What a peer has said before it closed is for the caller first, who may have to hand it on.
  if (!got.isOpen || !(isHeard || got.bytes || receive().bytes)) isBroken_ = true;
  return !isOver();
}

// False when nobody reads any more. A peer that reads as fast as this end writes does not hold it for longer
// than a full log takes.
bool AttrLog::flush(int descriptor) {
  for (std::size_t written = 0; written <= options_.capacity && !isOver() && output().size();) {
    Moved const put = moved(write(descriptor, output()));
    if (!put.isOpen) return false;
    if (!put.bytes) break;
    sent(put.bytes);
    written += put.bytes;
    advance();
  }
  return true;
}

}  // namespace Nyx
