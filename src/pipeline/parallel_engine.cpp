#include "pipeline/parallel_engine.h"

namespace dec_hevc_core {

// Decodes and filters a unit.
class parallel_engine::DecodingTask final : public SwitchingTask {
 public:
  DecodingTask(parallel_engine& engine, picture_job& job, const decode_unit_t& unit)
      : engine_(engine), job_(job), unit_(unit) {}
  void run(core& core) override;
  void finished() override;

 private:
  parallel_engine& engine_;
  picture_job& job_;
  decode_unit_t unit_;
  bool decoded_ = false;
  bool good_ = false;
};

// Filters across the borders of a unit, once both sides are decoded.
class parallel_engine::PostprocessingTask final : public SwitchingTask {
 public:
  PostprocessingTask(parallel_engine& engine, picture_job& job, const decode_unit_t& unit)
      : engine_(engine), job_(job), unit_(unit) {}
  void run(core& core) override;
  void finished() override;

 private:
  parallel_engine& engine_;
  picture_job& job_;
  decode_unit_t unit_;
  bool filtered_ = false;
};

struct parallel_engine::picture_job {
  explicit picture_job(const CExtAllacator& allocator)
      : units(StlAllocatorT<decode_unit_t>(allocator)),
        decoding(StlAllocatorT<DecodingTask>(allocator)),
        postprocessing(StlAllocatorT<PostprocessingTask>(allocator)) {}

  picture_c* picture = nullptr;
  ext_vector<decode_unit_t> units;
  ext_vector<DecodingTask> decoding;
  ext_vector<PostprocessingTask> postprocessing;
  std::atomic<uint32_t> tasks_left{0};
  bool complete = false;
};

void parallel_engine::DecodingTask::run(core& core) {
  try {
    core.prepare(*job_.picture->sps);
  } catch (const std::bad_alloc&) {
    return;
  }
  good_ = decode_unit(core, *job_.picture, unit_, this);
  decoded_ = true;
}

void parallel_engine::DecodingTask::finished() {
  if (!decoded_) {
    // There was no memory: nobody may wait for what never comes.
    release_unit(*job_.picture, unit_);
    job_.picture->set_state(PICTURE_ERROR);
  }
  if (!good_) engine_.sink_.picture_damaged(*job_.picture);
  engine_.task_finished(job_);
}

void parallel_engine::PostprocessingTask::run(core& core) {
  try {
    core.prepare(*job_.picture->sps);
  } catch (const std::bad_alloc&) {
    return;
  }
  filter_unit_borders(core, *job_.picture, unit_, *this);
  filtered_ = true;
}

void parallel_engine::PostprocessingTask::finished() {
  if (!filtered_) {
    release_unit(*job_.picture, unit_);
    job_.picture->set_state(PICTURE_ERROR);
  }
  engine_.task_finished(job_);
}

parallel_engine::parallel_engine(const CExtAllacator& allocator, picture_sink& sink,
                                 unsigned thread_count, unsigned max_pictures)
    : allocator_(allocator),
      sink_(sink),
      work_planes_(allocator),
      jobs_(StlAllocatorT<picture_job*>(allocator)),
      pool_(allocator, thread_count) {
  jobs_.reserve(max_pictures);
  while (jobs_.size() < max_pictures) jobs_.push_back(allocator_.create<picture_job>(allocator_));
}

parallel_engine::~parallel_engine() {
  wait_idle();
  for (picture_job* job : jobs_) allocator_.destroy(job);
}

void parallel_engine::submit_picture(picture_c& picture) {
  std::unique_lock guard(lock_);
  changed_.wait(guard, [&] { return in_flight_ < jobs_.size(); });
  picture_job& job = *jobs_[(first_ + in_flight_) % jobs_.size()];
  job.picture = &picture;
  job.complete = false;
  ++in_flight_;
  guard.unlock();

  bool decodes = !picture.has_state(PICTURE_NOT_DECODED);
  if (decodes) {
    try {
      job.units.clear();
      job.decoding.clear();
      job.postprocessing.clear();
      work_planes_.take(picture, false);
      list_units(picture, job.units);
      const bool has_borders =
          job.units.size() > 1 && partitioning_of(*picture.pps) != partition_wavefronts;
      job.decoding.reserve(job.units.size());
      job.postprocessing.reserve(has_borders ? job.units.size() : 0);
      for (const decode_unit_t& unit : job.units) {
        job.decoding.emplace_back(*this, job, unit);
        if (has_borders) job.postprocessing.emplace_back(*this, job, unit);
      }
    } catch (const std::bad_alloc&) {
      decodes = false;
      picture.set_state(PICTURE_ERROR);
      sink_.picture_damaged(picture);
    }
  }
  if (!decodes) return complete(job);

  SwitchingTask* first = nullptr;
  SwitchingTask* last = nullptr;
  const auto link = [&](SwitchingTask& task) {
    task.next = nullptr;
    (last ? last->next : first) = &task;
    last = &task;
  };
  for (DecodingTask& task : job.decoding) link(task);
  for (PostprocessingTask& task : job.postprocessing) link(task);
  job.tasks_left.store(static_cast<uint32_t>(job.decoding.size() + job.postprocessing.size()));
  pool_.tasks().push(first, last);
}

void parallel_engine::task_finished(picture_job& job) {
  if (job.tasks_left.fetch_sub(1, std::memory_order_acq_rel) == 1) complete(job);
}

// Hands over the pictures that are complete, in decoding order. One thread does so at a time; what
// completes meanwhile is seen by it when it looks again.
void parallel_engine::complete(picture_job& done) {
  done.picture->progress.finish();
  work_planes_.give_back(*done.picture);
  std::unique_lock guard(lock_);
  done.complete = true;
  if (finalising_) return;
  finalising_ = true;
  while (in_flight_ > 0 && jobs_[first_]->complete) {
    picture_c& picture = *jobs_[first_]->picture;
    guard.unlock();
    sink_.picture_finished(picture);
    guard.lock();
    first_ = (first_ + 1) % jobs_.size();
    --in_flight_;
    ++finished_;
    changed_.notify_all();
  }
  finalising_ = false;
  changed_.notify_all();
}

void parallel_engine::wait_idle() {
  std::unique_lock guard(lock_);
  changed_.wait(guard, [&] { return in_flight_ == 0 && !finalising_; });
}

bool parallel_engine::wait_picture() {
  std::unique_lock guard(lock_);
  if (in_flight_ == 0 && finished_ == finished_seen_) return false;
  changed_.wait(guard, [&] { return finished_ != finished_seen_; });
  finished_seen_ = finished_;
  return true;
}

}  // namespace dec_hevc_core
