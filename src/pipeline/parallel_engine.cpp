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
  size_t started = 0;              // tasks that start with the picture; the others may never do
  std::atomic<uint32_t> tasks_left{0};
  uint64_t order = 0;  // of its first task
  bool complete = false;
};

// Decodes and filters a unit. The only task of a picture in one piece has all units, until other
// workers have nothing to do.
class mtp::DecodingTask final : public SwitchingTask {
 public:
  DecodingTask(mtp& engine, pipeline_job_t& job, std::span<const decode_unit_t> units)
      : engine_(engine), job_(job), units_(units) {
    awaited = start_condition(*job.picture, units.front());
    order = job.order + units.front().first;
    // With one picture at a time, workers have too little other work to let a task wait for longer.
    if (engine.max_pictures() > 1) lead = kCtbLead;
    queue = &engine.pool_.task_queue();
  }

  void prepare() override {
    core_ = &engine_.cores_.take(engine_.allocator_);
    core_->prepare(*job_.picture);
  }
  void run() override {
    for (; !units_.empty(); units_ = units_.subspan(1)) {
      if (queue->lacks_work()) share_out();
      decode_unit(*core_, *job_.picture, units_.front(), this);
    }
  }
  void finished(bool has_run) override {
    if (core_) engine_.cores_.give_back(*std::exchange(core_, nullptr));
    if (!has_run) {
      share_out();
      // Whoever waits for a wavefront row relies on all rows above it being at least as far.
      const progress_event_t above = row_above_finished(*job_.picture, units_.front());
      if (!above.has_happened()) {
        awaited = above;
        return proceed();
      }
      job_.picture->is_dropped() ? drop_unit(*job_.picture, units_.front())
                                 : conceal_unit(*job_.picture, units_.front());
    }
    if (job_.tasks_left.fetch_sub(1, std::memory_order_acq_rel) == 1) {
      engine_.complete(job_, /*on_worker=*/true);
    }
  }

 private:
  // Leaves all units but the next one to their own tasks.
  void share_out() {
    const size_t others = units_.size() - 1;
    units_ = units_.first(1);
    job_.tasks_left.fetch_add(static_cast<uint32_t>(others), std::memory_order_relaxed);
    for (DecodingTask& task : std::span(job_.tasks).last(others)) task.proceed();
  }

  mtp& engine_;
  pipeline_job_t& job_;
  std::span<const decode_unit_t> units_;  // not decoded yet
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

bool mtp::take_work_planes(picture_c& picture, size_t room) {
  wait_for_room();
  try {
    work_planes_.take(picture, picture.progress.ordered(), room);
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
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
  first_after_drop_ = picture_count_;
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
  if (job.tasks.empty()) return complete(job, /*on_worker=*/false);
  job.tasks_left.store(static_cast<uint32_t>(job.started), std::memory_order_relaxed);
  for (DecodingTask& task : std::span(job.tasks).first(job.started)) task.proceed();
}

// A few pictures in many units keep the workers as busy as many pictures in one piece; more would
// only take memory and crowd the caches. Of pictures whose units can still be shared out, two for
// each worker will do.
bool mtp::has_room() const {
  constexpr size_t kTasksOfWorker = 10;
  size_t tasks = 0;
  for (unsigned i = 0; i < in_flight_; ++i) {
    const pipeline_job_t& job = job_at(i);
    const bool in_one_piece = job.started < job.tasks.size();
    tasks += in_one_piece ? kTasksOfWorker / 2 : job.tasks.size();
  }
  return in_flight_ < 2 ||
         (in_flight_ < jobs_.size() && tasks < kTasksOfWorker * pool_.thread_count());
}

std::unique_lock<std::mutex> mtp::wait_for_room() {
  std::unique_lock guard(lock_);
  changed_.wait(guard, [&] { return has_room(); });
  return guard;
}

mtp::pipeline_job_t& mtp::take_job(picture_c& picture) {
  const std::unique_lock guard = wait_for_room();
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
  job.started = 0;
  return job;
}

// Wavefront rows pass from processor to processor, and one whose worker has lost its processor
// holds up all below. While the host feeds as fast as pictures are decoded, other pictures keep the
// other workers busy, and one decodes all rows. Not so behind a seek: the first picture is urgent.
// Nor with few rows: a picture can't begin long before its reference is done, and workers run out.
// Nor large ones, to save memory: on eight processors 3840x2160 would take 440 MB, and takes 180.
bool mtp::stays_in_one_piece(const picture_c& picture) const {
  constexpr unsigned kMostSamples = 2048 * 1152, kFewRows = 8;
  const sps_t& sps = *picture.sps;
  return max_pictures() > 1 && pool_.task_queue().work_is_near() &&
         picture_count_ > first_after_drop_ + pool_.thread_count() &&
         partitioning_of(*picture.pps) == partition_wavefronts && sps.PicHeightInCtbsY > kFewRows &&
         sps.pic_width_in_luma_samples * sps.pic_height_in_luma_samples <= kMostSamples;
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
    const std::span<const decode_unit_t> units = job.units;
    const bool in_one_piece = stays_in_one_piece(picture);
    job.tasks.reserve(units.size());
    for (size_t i = 0; i < units.size(); ++i) {
      job.tasks.emplace_back(*this, job,
                             units.subspan(i, i == 0 && in_one_piece ? units.size() : 1));
    }
    job.started = in_one_piece ? 1 : units.size();
  } catch (const std::bad_alloc&) {
    // There is no task yet, so start() completes the job at once.
    conceal_unit(picture, {0, picture.sps->PicSizeInCtbsY});
  }
}

// The one way out for every picture. Hands over those that are complete, in decoding order. One
// thread does so at a time; what completes meanwhile is seen by it when it looks again.
void mtp::complete(pipeline_job_t& done, bool on_worker) {
  if (!done.picture->is_dropped()) done.picture->progress.finish();
  work_planes_.give_back(*done.picture);
  std::unique_lock guard(lock_);
  done.complete = true;
  if (finalising_) return;
  finalising_ = true;
  while (in_flight_ > 0 && job_at(0).complete) {
    picture_c& picture = *job_at(0).picture;
    guard.unlock();
    // The host may let its callback wait: others then take the processor.
    if (on_worker) pool_.task_queue().count_worker(-1);
    sink_.picture_finished(picture);
    if (on_worker) pool_.task_queue().count_worker(1);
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
