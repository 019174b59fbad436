#pragma once

#include "kernels/form_fits.h"
#include "kernels/scale_limit.h"
#include "part_surface/exactness.h"
#include "recognition/face_recognition.h"

// What the detectors of a mesh face do with a candidate: measure it, offer it as the best one of a forced
// detection, and accept it.

inline double ScaleLimit(const FaceRecognition& state, double limit) {
  return ScaleLimit(state._Size, limit);
}
// Of a radius, and of how far corners may be off a plane.
inline double ScaleByDiagonal(const FaceRecognition& state, double limit) {
  return ScaleLimit(state._BoxDiagonal, limit);
}

// The caller's own limit holds as it is, the default is meant for a face of usual size.
inline double GetMaxRadius(const FaceRecognition& state) {
  return state._MaxRadiusIsSet ? state._MaxRadius : ScaleByDiagonal(state, state._MaxRadius);
}
// How far the vertices of a flat face may be off its plane; the same holds for this limit.
inline double GetFlatness(const FaceRecognition& state) {
  return state._AlignIsSet
             ? state._TolAlignExact
             : std::min(0.001 * state._BoxDiagonal, ScaleByDiagonal(state, state._TolAlignExact));
}

// A form that suits the face is found in some 50 iterations; others may wander off for ever.
inline constexpr int kIterationsOfFace = 500;

// Distances of points from a candidate, measured once and compared with every tolerance.
class CandidateErrors {
 public:
  template <class Candidate>
  CandidateErrors(const Candidate& candidate, std::span<const VRKMathPoint> points) {
    m_Distances.reserve(points.size());
    for (const VRKMathPoint& q : points) m_Distances.push_back(GetDistance(candidate, q));
    for (const double distance : m_Distances) m_Largest = std::max(m_Largest, distance);
  }

  double GetLargest() const { return m_Largest; }
  double GetShare(double tolerance) const {  // percentage of the points within the tolerance
    const auto within = std::count_if(m_Distances.begin(), m_Distances.end(),
                                      [&](double distance) { return distance <= tolerance; });
    return 100 * static_cast<double>(within) / static_cast<double>(m_Distances.size());
  }

 private:
  std::vector<double> m_Distances;
  double m_Largest = 0;
};

// Whether the vertices stand off a form by independent errors: the middle of a triangle then shows those of
// its corners averaged, while smooth errors, and those of another form, stay as they are.
inline bool HasIndependentErrors(const FaceRecognition& state, const CanonicForm& form) {
  constexpr double kAveraged = 0.42;  // a third, as far as some hundred triangles tell it
  const auto getVariance = [&](std::span<const VRKMathPoint> points) {
    double sum = 0, squares = 0;
    for (const VRKMathPoint& p : points) {
      const double height = GetHeight(form, p);
      sum += height;
      squares += height * height;
    }
    const auto count = static_cast<double>(points.size());
    return squares / count - sum / count * (sum / count);
  };
  return getVariance(state._FilteredCenters) < kAveraged * getVariance(state._FilteredPoints);
}

// So many vertices lie so exactly on the candidate that the triangles, which may be coarse, need only pass
// the test of the result. Every detector accepts such a candidate at once, and others within its tolerances.
inline bool AreExact(const FaceRecognition& state, const CandidateErrors& ofVertices) {
  constexpr std::size_t kManyVertices = 20;
  return state._FilteredPoints.size() >= kManyVertices &&
         ofVertices.GetLargest() < kRounded * state._BoxDiagonal;
}

inline bool Accept(FaceRecognition& state, const CanonicForm& candidate) {
  state._Form = candidate;
  return true;
}

inline double GetRadius(const CylinderValues& c) {
  return c.radius;
}
inline double GetRadius(const TruncatedCone& c) {
  return c.radius1;
}

// On a noisy face fits from several circles may agree while none convinces alone. When nearly all of so many
// voters have one radius, the candidate that most triangles follow speaks for them; else null.
template <class Candidate>
const Candidate* FindSpokesman(const FaceRecognition& state, const std::vector<Candidate>& candidates,
                               std::size_t nbVoters, double tolerance) {
  const double sameRadius = ScaleLimit(state, 0.1);
  if (candidates.size() < 2) return nullptr;
  std::ptrdiff_t mostAlike = 0;
  for (const Candidate& c : candidates)
    mostAlike = std::max(mostAlike, std::count_if(candidates.begin(), candidates.end(), [&](const auto& d) {
                           return std::abs(GetRadius(c) - GetRadius(d)) < sameRadius;
                         }));
  if (static_cast<double>(mostAlike) <= 0.9 * static_cast<double>(nbVoters)) return nullptr;
  const Candidate* spokesman = nullptr;
  double largestShare = 0;
  for (const Candidate& c : candidates) {
    const double share = CandidateErrors(c, state._FilteredCenters).GetShare(tolerance);
    if (share <= largestShare) continue;
    largestShare = share;
    spokesman = &c;
  }
  return spokesman;
}

inline constexpr double kNoAxis = 1e-9;  // length of _QuadricAxis below which there is none

// The noise that any face may have.
inline double GetNoise(const FaceRecognition& state, double radius) {
  return std::min(radius / 100, ScaleLimit(state, 0.1));
}

// Of fits from several starts that all pass, the one nearest to the vertices. The search goes on until one is
// exact, and for a few more starts at most: on a short piece of a wide ring others lie within the noise, too.
class NearestFit {
 public:
  explicit NearestFit(FaceRecognition& state) : m_State(state) {}

  bool IsDone() const { return m_NbTrialsLeft == 0 || m_Error < kRounded * m_State._BoxDiagonal; }
  void CountTrial() {
    if (!IsNothing(m_Form)) --m_NbTrialsLeft;
  }
  void Offer(const CanonicForm& fit) {
    const double error = MeasureForm(fit, m_State._FilteredPoints, 0).largest;
    if (error >= m_Error) return;
    m_Form = fit;
    m_Error = error;
  }
  bool Accept() const { return !IsNothing(m_Form) && ::Accept(m_State, m_Form); }

 private:
  FaceRecognition& m_State;
  CanonicForm m_Form;
  double m_Error = VRKMathInfinite;
  int m_NbTrialsLeft = 5;  // after the first fit that passes
};

// Triangles may lie farther off than any vertex should, unless a tolerance on vertices is imposed.
inline double GetLargestVertexTolerance(const FaceRecognition& state) {
  const double largest = ScaleLimit(state, 0.1);
  return state._TolOnVerticesIsSet ? std::max(largest, state._TolOnVertices) : largest;
}

// Of the middles of triangles, beside a tolerance of the vertices. One that the caller sets does not say how
// far a coarse mesh stands off its surface.
inline double GetCentreTolerance(const FaceRecognition& state, double ofVertices) {
  return state._TolOnVerticesIsSet || state._SagIsSet ? ofVertices + state._MeshSag : ofVertices;
}

// Above a radius of 200 the sag of the triangles is no measure of the vertices.
inline double GetVertexTolerance(const FaceRecognition& state, double radius) {
  const double tolerance = radius > ScaleByDiagonal(state, 200)
                               ? std::min(state._TolCheck, GetLargestVertexTolerance(state))
                               : state._TolCheck;
  return std::max(tolerance, GetNoise(state, radius));
}

// The circles to start fits from: all, or with an imposed tolerance those that differ in their radius.
std::vector<InitialCircle> GetDistinctCircles(const FaceRecognition& state);

// Whether a form found by the sections of a face has their radius. Within the tolerances a round that runs
// past corners also lies on tori and cylinders of many metres.
inline bool HasRadiusOfSections(const FaceRecognition& state, double radius) {
  constexpr double kAlike = 0.1;
  return !state._FilletFound || std::abs(radius - state._FilletRadius) <= kAlike * state._FilletRadius;
}

// None for a sphere, which is a torus without major radius.
std::optional<TorusValues> FitTorusOfFace(FaceRecognition& state, const TorusValues& start);
// The tolerance is that of the vertices.
bool IsTorusOfFace(const FaceRecognition& state, const TorusValues& torus, double tolerance);
