// An output stream that copies everything to any number of others, or to none.
#pragma once

#include <cstddef>
#include <ostream>
#include <streambuf>
#include <vector>

namespace kt {

class teestreambuf : public std::streambuf {
 public:
  explicit teestreambuf(size_t size, std::ostream* first = nullptr) : buffer_(size) {
    if (first) streams.push_back(first);
    empty();
  }

  std::vector<std::ostream*> streams;

 protected:
  int_type overflow(int_type character) override {
    for (std::ostream* stream : streams) {
      stream->write(pbase(), pptr() - pbase());
      if (!traits_type::eq_int_type(character, traits_type::eof()))
        stream->put(traits_type::to_char_type(character));
    }
    empty();
    return traits_type::not_eof(character);
  }
  int sync() override {
    overflow(traits_type::eof());
    for (std::ostream* stream : streams) stream->flush();
    return 0;
  }

 private:
  void empty() { setp(buffer_.data(), buffer_.data() + buffer_.size()); }

  std::vector<char> buffer_;
};

class teeostream : public teestreambuf, public std::ostream {
 public:
  explicit teeostream(size_t size, std::ostream* first = nullptr)
      : teestreambuf(size, first), std::ostream(this) {}
};

}  // namespace kt
