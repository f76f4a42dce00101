#include "pipeline/parallel_engine.h"

#include <algorithm>

#include "pipeline/concealment.h"
#include "platform/assert.h"

namespace hevc::decoder::pipeline {

constexpr uint64_t kMaxCtbs = (32768 / 16) * (32768 / 16);

struct mtp::pipeline_job_t {
  explicit pipeline_job_t(const CExtAllacator& allocator);

  picture_c* picture = nullptr;
  ext_vector<decode_unit_t> units;
  ext_vector<DecodingTask> tasks;  // one a unit
  std::atomic<uint32_t> tasks_left{0};
  uint64_t order = 0;  // of its first task
  bool complete = false;
};

// Decodes and filters a unit.
class mtp::DecodingTask final : public SwitchingTask {
 public:
  DecodingTask(mtp& engine, pipeline_job_t& job, const decode_unit_t& unit)
      : engine_(engine), job_(job), unit_(unit) {
    awaited = start_condition(*job.picture, unit);
    order = job.order + unit.first;
    // With one picture at a time, workers have too little other work to let a task wait for longer.
    if (engine.max_pictures() > 1) lead = kCtbLead;
    queue = &engine.pool_.task_queue();
  }

  void prepare() override {
    core_ = &engine_.cores_.take(engine_.allocator_);
    core_->prepare(*job_.picture->sps);
  }
  void run() override { decode_unit(*core_, *job_.picture, unit_, this); }
  void finished(bool has_run) override {
    if (core_) engine_.cores_.give_back(*std::exchange(core_, nullptr));
    if (!has_run) {
      // Whoever waits for a wavefront row relies on all rows above it being at least as far.
      const progress_event_t above = row_above_finished(*job_.picture, unit_);
      if (!above.has_happened()) {
        awaited = above;
        return proceed();
      }
      job_.picture->is_dropped() ? drop_unit(*job_.picture, unit_)
                                 : conceal_unit(*job_.picture, unit_);
    }
    if (job_.tasks_left.fetch_sub(1, std::memory_order_acq_rel) == 1) engine_.complete(job_);
  }

 private:
  mtp& engine_;
  pipeline_job_t& job_;
  decode_unit_t unit_;
  core* core_ = nullptr;
};

mtp::pipeline_job_t::pipeline_job_t(const CExtAllacator& allocator)
    : units(StlAllocatorT<decode_unit_t>(allocator)),
      tasks(StlAllocatorT<DecodingTask>(allocator)) {}

// Once the other constructor is done, the destructor runs even if this one throws, and gives back
// the jobs.
mtp::mtp(const CExtAllacator& allocator, picture_sink& sink, unsigned thread_count,
         unsigned max_pictures, const processor_set& processors)
    : mtp(allocator, sink, thread_count, processors) {
  jobs_.reserve(max_pictures + 1);
  while (jobs_.size() <= max_pictures)
    jobs_.push_back(allocator_.create<pipeline_job_t>(allocator_));
}

mtp::mtp(const CExtAllacator& allocator, picture_sink& sink, unsigned thread_count,
         const processor_set& processors)
    : allocator_(allocator),
      sink_(sink),
      cores_(allocator),
      work_planes_(allocator),
      jobs_(StlAllocatorT<pipeline_job_t*>(allocator)),
      pool_(allocator, thread_count, processors) {}

mtp::~mtp() {
  wait_idle();
  for (pipeline_job_t* job : jobs_) allocator_.destroy(job);
}

void mtp::submit_picture(picture_c& picture) {
  pipeline_job_t& job = take_job(picture);
  if (!picture.has_state(kPictureNotDecoded)) make_tasks(job);
  {
    const std::lock_guard guard(lock_);
    next_waits_ = in_flight_ > max_pictures();
    if (next_waits_) return;
  }
  start(job);
}

// The latest goes first: whoever reads samples or motion of a dropped picture has been dropped
// before it, and takes what it finds there nowhere.
void mtp::drop_pictures() {
  const std::lock_guard guard(lock_);
  for (unsigned i = in_flight_; i-- > 0;) {
    if (job_at(i).complete) continue;
    KQ_ASSERT(!has_readers(*job_at(i).picture));
    job_at(i).picture->drop();
  }
}

// Whether a picture in hand that isn't dropped may still wait for this one.
bool mtp::has_readers(const picture_c& picture) const {
  for (unsigned i = 0; i < in_flight_; ++i) {
    const picture_c& reader = *job_at(i).picture;
    if (job_at(i).complete || reader.is_dropped()) continue;
    const auto end = reader.held + reader.held_count;
    if (std::find(reader.held, end, &picture) != end) return true;
  }
  return false;
}

// Starts the tasks of a job. Once the last one has been let go, the job may be complete and belong
// to another picture.
void mtp::start(pipeline_job_t& job) {
  if (job.tasks.empty()) return complete(job);
  job.tasks_left.store(static_cast<uint32_t>(job.tasks.size()), std::memory_order_relaxed);
  for (DecodingTask& task : job.tasks) task.proceed();
}

// A few pictures in many units keep the workers as busy as many pictures in one piece; more would
// only take memory and crowd the caches.
bool mtp::has_room() const {
  constexpr size_t kTasksOfWorker = 10;
  size_t tasks = 0;
  for (unsigned i = 0; i < in_flight_; ++i) tasks += job_at(i).tasks.size();
  return in_flight_ < 2 ||
         (in_flight_ < jobs_.size() && tasks < kTasksOfWorker * pool_.thread_count());
}

mtp::pipeline_job_t& mtp::take_job(picture_c& picture) {
  std::unique_lock guard(lock_);
  changed_.wait(guard, [&] { return has_room(); });
  pipeline_job_t& job = job_at(in_flight_++);
  // Workers are worth keeping awake only while pictures come as fast as they are decoded: a host
  // that feeds at the pace of playback gains nothing from it, and pays with processor time. So they
  // do only after kHurry of work without a gap of kPause: a buffer of the host's may hold two or
  // three pictures, and that is no hurry yet.
  constexpr std::chrono::milliseconds kPause(1), kHurry(20);
  const Clock::time_point now = Clock::now();
  if (in_flight_ == 1 && now - idle_since_ >= kPause) busy_since_ = now;
  pool_.task_queue().set_work_is_near(now - busy_since_ >= kHurry);
  job.picture = &picture;
  job.complete = false;
  job.tasks.clear();
  return job;
}

void mtp::make_tasks(pipeline_job_t& job) {
  picture_c& picture = *job.picture;
  try {
    job.units.clear();
    list_units(picture, job.units);
    work_planes_.take(picture, picture.progress.ordered());
    // No task waits for a picture that is no reference: it fills the gaps that the next ones leave,
    // and so goes behind as many of them as keep all workers busy. That is worth a tenth of the
    // speed; behind twice as many, nothing more.
    // The lowest order goes first. A picture has two ranges of kMaxCtbs: one for a reference, and
    // one behind it for a picture that was put back to this place.
    const unsigned delay = picture.info.non_reference ? 2 * pool_.thread_count() : 0;
    job.order = (2 * (picture_count_++ + delay) + (delay > 0)) * kMaxCtbs;
    job.tasks.reserve(job.units.size());
    for (const decode_unit_t& unit : job.units) job.tasks.emplace_back(*this, job, unit);
  } catch (const std::bad_alloc&) {
    // There is no task yet, so start() completes the job at once.
    conceal_unit(picture, {0, picture.sps->PicSizeInCtbsY});
  }
}

// The one way out for every picture. Hands over those that are complete, in decoding order. One
// thread does so at a time; what completes meanwhile is seen by it when it looks again.
void mtp::complete(pipeline_job_t& done) {
  if (!done.picture->is_dropped()) done.picture->progress.finish();
  work_planes_.give_back(*done.picture);
  std::unique_lock guard(lock_);
  done.complete = true;
  if (finalising_) return;
  finalising_ = true;
  while (in_flight_ > 0 && job_at(0).complete) {
    picture_c& picture = *job_at(0).picture;
    guard.unlock();
    sink_.picture_finished(picture);
    guard.lock();
    first_ = (first_ + 1) % jobs_.size();
    --in_flight_;
    ++finished_;
    if (std::exchange(next_waits_, false)) {
      pipeline_job_t& next = job_at(in_flight_ - 1);
      guard.unlock();
      start(next);
      guard.lock();
    }
    changed_.notify_all();
  }
  if (in_flight_ == 0) {
    pool_.task_queue().set_work_is_near(false);
    idle_since_ = Clock::now();
  }
  finalising_ = false;
  changed_.notify_all();
}

void mtp::wait_idle() {
  std::unique_lock guard(lock_);
  changed_.wait(guard, [&] { return in_flight_ == 0 && !finalising_; });
}

bool mtp::wait_picture() {
  std::unique_lock guard(lock_);
  if (in_flight_ == 0 && finished_ == finished_seen_) return false;
  changed_.wait(guard, [&] { return finished_ != finished_seen_; });
  finished_seen_ = finished_;
  return true;
}

}  // namespace hevc::decoder::pipeline
