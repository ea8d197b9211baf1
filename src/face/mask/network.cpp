// The network that segments faces.
#include <algorithm>
#include <initializer_list>

#include "face/mask/layers.h"
#include "face/mask/segment.h"
#include "platform/memory.h"

namespace {

constexpr int kMaxPool = 0;  // in place of a number of channels

// A pooling, or a convolution that is normalised and keeps what is positive.
struct Layer {
  // With kMaxPool, Run pools instead: the layer takes no weights and the number of channels stays.
  int channels;
  int kernel;
  int stride;
  int pad;
};

// Runs layers one after the other. Each takes its weights from where the last one ended.
class Network {
 public:
  Network(TaskExecutor* executor, const float* weights)
      : executor_(executor), weights_(weights), blobs_(3 * kLargestBlob) {}

  explicit operator bool() const { return static_cast<bool>(blobs_); }

  void SetInput(const uint8_t* pixels, int rowBytes) {
    Seg_InputFromBGR(pixels, kFaceSegSize, kFaceSegSize, rowBytes, current_, 128);
    size_ = kFaceSegSize;
    channels_ = 3;
  }

  [[nodiscard]] int Run(std::initializer_list<Layer> layers) {
    for (const Layer& layer : layers) {
      if (layer.channels == kMaxPool) {
        Seg_MaxPool(current_, size_, size_, channels_, next_, layer.kernel, layer.kernel,
                    layer.stride, layer.stride, layer.pad, layer.pad);
        Advance(PooledSize(size_, layer.kernel, layer.stride, layer.pad), channels_);
      } else {
        QHDR_TRY(Convolve(layer, false, next_));
        const int size = ConvolvedSize(layer);
        Normalise(next_, size, layer.channels);
        Advance(size, layer.channels);
      }
    }
    return QHDR_OK;
  }

  // Runs a layer beside those that follow, up to Join.
  [[nodiscard]] int Branch(const Layer& layer) {
    // Reads current_ without replacing it, so the layers that follow start from the same blob. The
    // layer has to keep the size, as {1, 1, 1, 0} does, because size_ is used as it stands. Run
    // swaps just current_ and next_, which leaves branch_ intact until Join.
    QHDR_TRY(Convolve(layer, false, branch_));
    Normalise(branch_, size_, layer.channels);
    branchChannels_ = layer.channels;
    return QHDR_OK;
  }

  void Join() {
    // The branch's channels come first and those of current_ go behind them, from this offset on:
    // 11 * 11 * 1 = 121 in FaceSegNet_Forward.
    int offset = size_ * size_ * branchChannels_;
    Seg_Concat(current_, size_, size_, channels_, branch_, &offset);
    std::swap(current_, branch_);
    channels_ += branchChannels_;
  }

  [[nodiscard]] int ConvolveWithBias(const Layer& layer) {
    QHDR_TRY(Convolve(layer, true, next_));
    Advance(ConvolvedSize(layer), layer.channels);
    return QHDR_OK;
  }

  void KeepPositive() { Seg_ReLU(current_, current_, size_, size_, channels_); }

  // Turns each pixel into a block of one channel.
  [[nodiscard]] int Enlarge(int factor) {
    // Kernel and stride are both factor, so the blocks don't overlap. 8 channels and a factor of
    // 12 take 8 * 12 * 12 = 1152 weights, and a size of 9 becomes 108.
    const float* weights = Take(channels_ * factor * factor);
    QHDR_TRY(Seg_Deconvolution(executor_, current_, size_, size_, channels_, 1, weights, Take(1),
                               factor, factor, 0, 0, factor, factor, next_, 1));
    Advance(size_ * factor, 1);
    return QHDR_OK;
  }

  const float* output() const { return current_; }

 private:
  // Floats in each of the three blobs, set by the third convolution: 39015. The last layer needs
  // 108 * 108 * 2 = 23328. A layer with a larger output needs a larger constant.
  static constexpr int kLargestBlob = 51 * 51 * 15;

  // The order of these calls is the layout of the weights. The first convolution takes 4 * 3 * 3 *
  // 3 = 108 floats and its normalisation 4 + 4 + 1 + 4 + 4 = 17, so the second one starts at 125.
  const float* Take(int count) {
    const float* taken = weights_;
    weights_ += count;
    return taken;
  }

  int ConvolvedSize(const Layer& layer) const {
    return (size_ + 2 * layer.pad - layer.kernel) / layer.stride + 1;
  }

  [[nodiscard]] int Convolve(const Layer& layer, bool hasBias, float* out) {
    const float* weights = Take(layer.channels * channels_ * layer.kernel * layer.kernel);
    const float* bias = hasBias ? Take(layer.channels) : nullptr;
    return Seg_Convolution(executor_, current_, size_, size_, channels_, 1, weights, bias,
                           layer.kernel, layer.kernel, layer.pad, layer.pad, layer.stride,
                           layer.stride, out, layer.channels);
  }

  void Normalise(float* blob, int size, int channels) {
    // In statements of their own, as C++ doesn't fix the order in which a call's arguments are
    // evaluated; two calls of Take in one list could swap their weights.
    const float* mean = Take(channels);
    const float* variance = Take(channels);
    Seg_BatchNorm(blob, size, size, channels, mean, variance, Take(1), blob);
    const float* gamma = Take(channels);
    Seg_Scale(blob, size, size, channels, gamma, Take(channels), blob);
    Seg_ReLU(blob, blob, size, size, channels);
  }

  void Advance(int size, int channels) {
    std::swap(current_, next_);
    size_ = size;
    channels_ = channels;
  }

  TaskExecutor* executor_;
  const float* weights_;
  Scratch<float> blobs_;
  // These initialisers use blobs_, so it has to be declared above them.
  float* current_ = blobs_.get();
  float* next_ = current_ + kLargestBlob;
  float* branch_ = next_ + kLargestBlob;
  int size_ = 0;
  int channels_ = 0;
  int branchChannels_ = 0;
};

}  // namespace

int FaceSegNet_Forward(TaskExecutor* executor, const uint8_t* pixels, int rowBytes, float* scores,
                       const float* weights) {
  Network net(executor, weights);
  if (!net) return QHDR_ERR_NO_MEMORY;
  net.SetInput(pixels, rowBytes);
  // From an input of 108 the sizes go to 53, 51, 51, 25, 25, 23 and 11. The layers up to Join and
  // the five after it keep 11; the next convolution makes it 9, and Enlarge 108 again.
  QHDR_TRY(net.Run({{4, 3, 2, 0},
                    {6, 3, 1, 0},
                    {15, 3, 1, 1},
                    {kMaxPool, 3, 2, 0},
                    {9, 1, 1, 0},
                    {21, 3, 1, 0},
                    {kMaxPool, 3, 2, 0}}));
  QHDR_TRY(net.Branch({1, 1, 1, 0}));
  QHDR_TRY(net.Run({{10, 1, 1, 0}, {18, 5, 1, 2}}));
  net.Join();
  QHDR_TRY(net.Run({{14, 1, 1, 0}, {21, 5, 1, 2}, {3, 1, 1, 0}, {3, 3, 1, 1}, {57, 3, 1, 1}}));
  QHDR_TRY(net.ConvolveWithBias({8, 3, 1, 0}));
  net.KeepPositive();
  QHDR_TRY(net.Enlarge(12));
  QHDR_TRY(net.ConvolveWithBias({2, 3, 1, 1}));
  std::copy_n(net.output(), kFaceSegScores, scores);
  return QHDR_OK;
}

int FaceSegNet_Run(TaskExecutor* executor, const Image* crop, Image* mask, float* scores,
                   const float* weights) {
  // Takes the scores when the caller doesn't want them, and has to live until the loop below has
  // read them.
  Scratch<float> own;
  if (!scores) {
    if (!own.Allocate(kFaceSegScores)) return QHDR_ERR_NO_MEMORY;
    scores = own.get();
  }
  QHDR_TRY(FaceSegNet_Forward(executor, crop->plane[0], crop->pitch[0], scores, weights));
  for (int y = 0; y < kFaceSegSize; ++y) {
    // The scores are two planes, background first, then face. A face score has to beat both the
    // background's and 0: 0.5 against -1 gives 255, but -0.1 against -3 gives 0.
    const float* background = scores + y * kFaceSegSize;
    const float* face = background + kFaceSegScores / 2;
    uint8_t* out = Row<uint8_t>(*mask, 0, y);
    // In this order a background that isn't a number counts as 0.
    for (int x = 0; x < kFaceSegSize; ++x)
      out[x] = face[x] > std::max(0.0f, background[x]) ? 255 : 0;
  }
  return QHDR_OK;
}
