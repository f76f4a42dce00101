#pragma once
// The pipeline and the loop filters have namespaces of their own. They see the names of the core,
// and the core knows them by their last name.

namespace dec_hevc_core {}

namespace hevc::decoder {
using namespace dec_hevc_core;
namespace pipeline {}
namespace Filter {}
}  // namespace hevc::decoder

namespace dec_hevc_core {
namespace pipeline = hevc::decoder::pipeline;
namespace Filter = hevc::decoder::Filter;
}  // namespace dec_hevc_core
