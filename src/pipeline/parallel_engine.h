#pragma once

#include <chrono>

#include "pipeline/decode_unit.h"
#include "pipeline/queue.h"
#include "pipeline/work_planes.h"
#include "tasks/shared_thread_pool.h"
#include "tasks/stock.h"

namespace hevc::decoder::pipeline {

// Decodes the units of one or several pictures on a pool of threads.
class mtp final : public queue {
 public:
  mtp(const CExtAllacator& allocator, picture_sink& sink, unsigned thread_count,
      unsigned max_pictures, const processor_set& processors);
  ~mtp() override;

  bool has_workers() const { return pool_.thread_count() > 0; }

  bool take_work_planes(picture_c& picture, size_t room) override;
  void submit_picture(picture_c& picture) override;
  void drop_pictures() override;
  void wait_idle() override;
  bool wait_picture() override;
  bool free_unused() override { return work_planes_.free_unused() || cores_.free_unused(); }
  SharedThreadPool* get_thread_pool() override { return &pool_; }

 private:
  struct pipeline_job_t;
  class DecodingTask;
  using Clock = std::chrono::steady_clock;

  mtp(const CExtAllacator& allocator, picture_sink& sink, unsigned thread_count,
      const processor_set& processors);
  size_t max_pictures() const { return jobs_.size() - 1; }
  pipeline_job_t& job_at(unsigned i) const { return *jobs_[(first_ + i) % jobs_.size()]; }
  bool has_room() const;
  std::unique_lock<std::mutex> wait_for_room();
  bool has_readers(const picture_c& picture) const;
  pipeline_job_t& take_job(picture_c& picture);
  bool stays_in_one_piece(const picture_c& picture) const;
  void make_tasks(pipeline_job_t& job);
  void start(pipeline_job_t& job);
  void complete(pipeline_job_t& job, bool on_worker);

  CExtAllacator allocator_;
  picture_sink& sink_;
  stock<core> cores_;  // for the tasks that are under way
  work_planes work_planes_;
  uint64_t picture_count_ = 0;
  uint64_t first_after_drop_ = 0;  // by that count

  std::mutex lock_;  // guards everything below but the pool
  std::condition_variable changed_;
  // The pictures in hand, a ring in decoding order. It has room for one more than may be decoded at
  // once: whoever finishes a picture starts that one, and no worker has to wait for the host's
  // thread to wake up.
  ext_vector<pipeline_job_t*> jobs_;
  bool next_waits_ = false;
  unsigned first_ = 0;
  unsigned in_flight_ = 0;
  Clock::time_point idle_since_;
  Clock::time_point busy_since_;  // without a pause worth the name
  bool finalising_ = false;       // a worker is handing pictures to the sink
  uint64_t finished_ = 0;
  uint64_t finished_seen_ = 0;  // what wait_picture, on the host's thread, has seen of it

  SharedThreadPool pool_;  // destroyed first, so that its threads end before the rest goes
};

}  // namespace hevc::decoder::pipeline
