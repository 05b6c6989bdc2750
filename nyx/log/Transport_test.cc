// Logs over sockets and pipes: slow ones, and peers that end.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "hw/Torvane.h"
#include "nyx/AttrLog.h"
#include "nyx/Testing.h"
#include "nyx/log/TreeTesting.h"

using namespace Hardware::Diradu;
using Nyx::Ptr, Nyx::AttrLog, Nyx::Dir;

namespace {

// Lets a test act while the log writes.
struct Log : AttrLog {
  using AttrLog::AttrLog;
  // The log asks this within a pass, once it has written a record and still has room (see
  // Turns::mayGoOn()). So the hook runs in the middle of pump().
  bool continueFlowOut() override {
    if (meanwhile) meanwhile();
    return AttrLog::continueFlowOut();
  }
  std::function<void()> meanwhile;
};

struct End {
  bool pump() { return log->pump(in, out); }
  void close() {
    ::close(in);
    // A socket has one descriptor for both ways, which must not be closed twice. The -1 lets
    // ~Transport() close an end again without hitting another file.
    if (out != in) ::close(out);
    in = out = -1;
  }
  // The groups make many small elements, the text one large value. The name adds to textSize:
  // join("b", 100'000) gives a fruName of 100'001 characters.
  Ptr<Config> join(std::string const& name, std::size_t textSize) {
    Ptr<Config> config = configFactory(Nyx::Name(name));
    for (int group = 0; group < 500; ++group)
      config->dedoduvPortGroupDefaultIs("group" + std::to_string(group), name);
    config->fruNameIs(std::string(textSize, 'x') + name);
    log->join(config);
    joined.push_back(config);
    return config;
  }

  int in = -1, out = -1;
  Ptr<Dir> arrivals = new Dir;
  Ptr<Log> log = new Log(arrivals);
  std::vector<Ptr<Config>> joined;
};

enum class Kind { socket, pipes };

struct Transport : testing::TestWithParam<Kind> {
  Transport() { connect(); }
  ~Transport() override {
    a.close();
    b.close();
  }
  void connect() {
    int ends[2], back[2];
    if (GetParam() == Kind::socket) {
      EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
      a.in = a.out = ends[0];
      b.in = b.out = ends[1];
    } else {
      // A pipe goes one way, so two are laid crosswise. The | runs both calls, and a -1 from
      // either makes the result differ from 0.
      EXPECT_EQ(pipe2(ends, O_NONBLOCK) | pipe2(back, O_NONBLOCK), 0);
      a.in = ends[0], b.out = ends[1];
      b.in = back[0], a.out = back[1];
    }
  }
  // How many bytes may be on their way.
  void bufferIs(int size) {
    for (int out : {a.out, b.out})
      if (GetParam() == Kind::socket)
        EXPECT_EQ(setsockopt(out, SOL_SOCKET, SO_SNDBUF, &size, sizeof size), 0);
      else
        EXPECT_GE(fcntl(out, F_SETPIPE_SZ, size), size);
  }
  // The end b says as much as fits on the way.
  Ptr<Config> speakAndClose() {
    // Nobody reads while b speaks, so all must fit into the buffers: 700'000 characters and the
    // groups into a pipe of 1 MiB, fewer into a socket of default size. That no output is left
    // shows that it did.
    if (GetParam() == Kind::pipes) bufferIs(1 << 20);
    Ptr<Config> const said = b.join("b", GetParam() == Kind::pipes ? 700'000 : 100'000);
    for (int pumps = 0; pumps < 5; ++pumps) EXPECT_TRUE(b.pump());
    EXPECT_FALSE(b.log->hasOutput());
    b.close();
    return said;
  }
  void expectAllOf(Ptr<Config> const& said) {
    std::string heard;  // before it is over, so that it can be handed on
    // A pump that returns true may be the last one, so the text is taken after each. The limit
    // stops a log that never notices that b has closed.
    for (int pumps = 0; a.pump(); ++pumps) {
      ASSERT_LT(pumps, 10);
      heard = mirroredText(a.arrivals->entity<Config>("b"));
    }
    EXPECT_EQ(heard, mirroredText(said));
    a.close();
    connect();
    EXPECT_FALSE(a.pump()) << "a new connection takes a new log";
  }
  // The descriptors of the end a are other files' after that.
  void hangUp() {
    if (!a.log) return;
    a.log = nullptr;
    // The order matters: new descriptors get the lowest free numbers, so the pair takes over what
    // a has just closed. A log that still used the old numbers would read or write there.
    a.close();
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, others), 0);
  }
  void expectNothingInOthers() {
    // With nothing to read this gives -1, while 0 would mean that the opposite end is closed. So
    // both are read before either is closed.
    for (int const other : others) {
      char byte;
      EXPECT_LT(read(other, &byte, 1), 0);
    }
    for (int const other : others) close(other);
  }
  int serveProcess(std::string const& expected, int mostPumps);

  End a, b;
  int others[2] = {-1, -1};
};
INSTANTIATE_TEST_SUITE_P(Over, Transport, testing::Values(Kind::socket, Kind::pipes),
                         [](auto const& info) { return info.param == Kind::socket ? "Socket" : "Pipes"; });

// Pumps an end when its descriptors ask for it, as an event loop does. False when they have nothing to ask.
bool serve(End& end, int timeout = 0) {
  // POLLOUT is asked for only while there is output, or a writable descriptor would be ready each
  // time and the loops below would not end.
  pollfd ready[] = {{end.in, POLLIN, 0}, {end.out, short(end.log->hasOutput() ? POLLOUT : 0), 0}};
  if (poll(ready, 2, timeout) <= 0) return false;
  EXPECT_TRUE(end.pump());
  return true;
}

TEST_P(Transport, AsksToBePumpedAfterRootsHaveComeOrGone) {
  Ptr<Config> const config = a.join("a", 1);
  // The | serves both ends in each turn; || would pass over b while a is busy. Nothing else pumps
  // a, so join() itself must make hasOutput() true.
  while (serve(a) | serve(b)) {
  }
  EXPECT_TRUE(b.arrivals->entity<Config>("a"));

  a.log->leave(config);
  while (serve(a) | serve(b)) {
  }
  EXPECT_FALSE(b.arrivals->entity<Config>("a"));
}

TEST_P(Transport, CarriesMuchBothWaysThroughSmallBuffers) {
  bufferIs(4096);
  Ptr<Config> const fromA = a.join("a", 1 << 20), fromB = b.join("b", 1 << 20);
  EXPECT_TRUE(a.pump());
  EXPECT_TRUE(b.pump());
  while (serve(a) | serve(b)) {
  }
  EXPECT_EQ(mirroredText(b.arrivals->entity<Config>("a")), mirroredText(fromA));
  EXPECT_EQ(mirroredText(a.arrivals->entity<Config>("b")), mirroredText(fromB));
}

TEST_P(Transport, ReturnsToItsCallerThoughThePeerReadsAsFastAsItWrites) {
  a.join("a", 1 << 20);
  // Emptying the way whenever the log asks keeps a full buffer from stopping it. So pump() must
  // stop by itself, with output left.
  a.log->meanwhile = [&] {
    char bytes[4096];
    while (read(b.in, bytes, sizeof bytes) > 0) {
    }
  };
  EXPECT_TRUE(a.pump());
  EXPECT_TRUE(a.log->hasOutput());
}

TEST_P(Transport, AppliesWhatThePeerHasSaidBeforeItClosed) {
  Ptr<Config> const said = speakAndClose();
  a.join("a", 100);  // to nobody
  expectAllOf(said);
}

TEST_P(Transport, AppliesWhatThePeerSaysBeforeItClosesWhileThisEndWrites) {
  Ptr<Config> said;
  a.log->meanwhile = [&] {
    if (!said) said = speakAndClose();
  };
  a.join("a", 100);
  expectAllOf(said);
}

TEST_P(Transport, EndsWhenThePeerListensNoMore) {
  a.join("a", 100);
  EXPECT_TRUE(a.pump());
  // Only the way from a to b ends. The other stays open, so a must learn of it from a failing
  // write, not from the end of its input.
  if (b.in == b.out)
    shutdown(b.in, SHUT_RD);
  else
    close(std::exchange(b.in, -1));
  a.join("more", 100);
  EXPECT_FALSE(a.pump());
}

// The signal of a broken pipe would end this process. One that the process has pending is its own.
TEST_P(Transport, LeavesSignalsAlone) {
  // A log whose connection has ended takes no new one, hence a new log each time. b closes first,
  // so that the write fails.
  auto const writeToNobody = [&] {
    a.close();
    connect();
    b.close();
    a.log = new Log;
    a.join("a", 100);
    EXPECT_FALSE(a.pump());
  };
  writeToNobody();

  sigset_t broken, before, pending;
  sigemptyset(&broken);
  sigaddset(&broken, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &broken, &before);
  EXPECT_FALSE(sigismember(&before, SIGPIPE));
  writeToNobody();
  sigpending(&pending);
  EXPECT_FALSE(sigismember(&pending, SIGPIPE));
  raise(SIGPIPE);
  writeToNobody();
  timespec const now{};
  // Takes the pending signal without waiting, and fails if the log has swallowed it. It must be
  // gone before the old mask returns, or it would end the process.
  EXPECT_EQ(sigtimedwait(&broken, nullptr, &now), SIGPIPE);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

struct Hook : Config::Notifiee {
  explicit Hook(std::function<void()> act) : act(std::move(act)) {}
  void onCardType() override { act(); }
  std::function<void()> const act;
};

TEST_P(Transport, EndsAtOnceWhenAReactorHangsUp) {
  Ptr<Config> const config = b.join("b", 100);
  EXPECT_TRUE(b.pump());
  EXPECT_TRUE(a.pump());
  Ptr<Config> const copy = a.arrivals->entity<Config>("b");
  auto const hangingUp = Nyx::Testing::watch<Hook>(copy, [&] { hangUp(); });
  config->cardTypeIs("last");
  config->fruNameIs("unheard");
  EXPECT_TRUE(b.pump());
  // Gives a something to write, which would land in the other files if the log went on after the
  // hang-up.
  a.join("a", 100);
  EXPECT_FALSE(a.pump());
  EXPECT_EQ(copy->cardType(), "last");
  EXPECT_NE(copy->fruName(), "unheard");
  expectNothingInOthers();
}

TEST_P(Transport, EndsAtOnceWhenTheOwnerHangsUpWhileItWrites) {
  a.join("a", 1 << 20);
  bool hasWritten = false;  // the log fills, is written, and fills again
  a.log->meanwhile = [&] {
    pollfd arrived{b.in, POLLIN, 0};
    // Bytes at b show that this pump has already written, so the hang-up falls between two writes.
    // If the hook runs again, hangUp() finds no log and returns.
    if (poll(&arrived, 1, 0) > 0) hasWritten = true, hangUp();
  };
  EXPECT_FALSE(a.pump());
  EXPECT_TRUE(hasWritten);
  expectNothingInOthers();
}

// What a reactor sends goes at once, though there is more to apply, which may be the peer's last words.
TEST_P(Transport, CanBePumpedByAReactor) {
  Ptr<Config> const config = b.join("b", 100), answer = a.join("a", 100);
  while (a.pump(), b.pump(), serve(a) | serve(b)) {
  }
  Ptr<Config> const copy = a.arrivals->entity<Config>("b");
  // This runs within a.pump() and pumps a again. The answer must reach b at once. Then b closes,
  // and the inner pump still returns true, because the fruName sent along with the cardType has
  // yet to be applied.
  auto const answering = Nyx::Testing::watch<Hook>(copy, [&] {
    answer->cardTypeIs("heard");
    EXPECT_TRUE(a.pump());
    EXPECT_TRUE(b.pump());
    EXPECT_EQ(b.arrivals->entity<Config>("a")->cardType(), "heard");
    b.close();
    answer->cardTypeIs("unheard");
    EXPECT_TRUE(a.pump());
  });
  config->cardTypeIs("first");
  config->fruNameIs("last");
  EXPECT_TRUE(b.pump());
  while (a.pump()) {
  }
  EXPECT_EQ(copy->fruName(), "last");
}

// ---- Two processes

// Serves another process, which wants to have what is joined here, and is killed when that takes it too long.
// Returns how it has ended.
int Transport::serveProcess(std::string const& expected, int mostPumps) {
  bufferIs(4096);
  // Both processes now hold both ends. Each closes the one that is not its own, or a's input would
  // not end when the child does.
  pid_t const process = fork();
  if (!process) {
    a.close();
    b.join("b", 100'000);
    b.pump();
    for (int pumps = 0; serve(b, 10'000); ++pumps) {
      if (mirroredText(b.arrivals->entity<Config>("a")) == expected) _exit(0);
      if (pumps == mostPumps) raise(SIGKILL);
    }
    _exit(1);
  }
  b.close();
  while (a.pump()) {
    pollfd ready[] = {{a.in, POLLIN, 0}, {a.out, short(a.log->hasOutput() ? POLLOUT : 0), 0}};
    EXPECT_GT(poll(ready, 2, 10'000), 0);
  }
  int status = -1;
  waitpid(process, &status, 0);
  // The raw status is the signal's number for a killed process, so it compares equal to SIGKILL.
  // It is 0 after _exit(0) and 256 after _exit(1).
  return status;
}

TEST_P(Transport, ServesTheProcessThatTakesThePlaceOfAKilledOne) {
  Ptr<Config> const config = a.join("a", 1 << 20);
  EXPECT_EQ(serveProcess(mirroredText(config), 10), SIGKILL);

  a.close();
  // The new log gets the old Dir. What the killed process has left there must be replaced by what
  // the next one sends, so that one entity remains, not two.
  a.log = new Log(a.arrivals);
  a.log->join(config);
  connect();
  EXPECT_EQ(serveProcess(mirroredText(config), 1'000'000), 0);
  EXPECT_EQ(a.arrivals->entities().size(), 1u);
  EXPECT_GT(a.arrivals->entity<Config>("b")->fruName().size(), 100'000u);
}

TEST(OrdinarySocket, KeepsNobodyWaiting) {
  int ends[2];
  // There is no SOCK_NONBLOCK here, so a plain read or write could block for ever, with nobody at
  // the other end.
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  End end;
  end.in = end.out = ends[0];
  EXPECT_TRUE(end.pump()) << "there is nothing to read";
  end.join("a", 1 << 20);
  EXPECT_TRUE(end.pump()) << "nobody reads";
  EXPECT_TRUE(end.log->hasOutput());
  for (int const socket : ends) close(socket);
}

// ---- Streams that are none

TEST(BrokenStream, EndsTheConnection) {
  for (std::string const& stream :
       {std::string(8, '\0'), std::string("\0\0\0\x17", 4), std::string("GET / HTTP/1.1")}) {
    SCOPED_TRACE(testing::PrintToString(stream));
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    int refused = 0;
    Ptr<AttrLog> const log = new AttrLog(nullptr, {.onRefused = [&](auto&) { ++refused; }});
    Ptr<Config> const config = configFactory("sys");
    ASSERT_EQ(write(ends[1], stream.data(), stream.size()), ssize_t(stream.size()));
    // Gives the log something to send, which it must no longer offer once the stream has broken
    // it.
    log->join(config);
    EXPECT_FALSE(log->pump(ends[0]));
    EXPECT_TRUE(log->isBroken());
    EXPECT_EQ(refused, 1);
    EXPECT_FALSE(log->run());
    EXPECT_FALSE(log->hasOutput());
    for (int const end : ends) close(end);
  }
}

}  // namespace
