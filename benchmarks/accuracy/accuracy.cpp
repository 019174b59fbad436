// How many faces of parts with a known truth come back right: accuracy [PARTS [FIRST]] [--lost N]
//
// Takes so many random parts of each family, from the given seed on, in seven variants, and asks three
// operators: the segmentation divides the whole part, a click in the middle of each face names its form, and
// recognition is given each face alone. A face is right when its form is, and when nine tenths of its area
// and of the patch are the same; recognised alone, when its radii are right to a hundredth. Prints
// percentages, and names the first N faces that were not.
#include <VRKPolyCanonicDetectOper.h>
#include <VRKPolyCanonicRecognizePolyFace.h>
#include <VRKPolyDetectPatch.h>

#include <algorithm>
#include <iomanip>
#include <iostream>

#include "known_parts.h"
#include "mesh/mesh_copy.h"
#include "support/form_families.h"
#include "support/program.h"
#include "system/output.h"
#include "system/parallel_collect.h"

namespace {

using Form = VRKPolyGeometricForm;
using support::Shape;

// A hundredth of a short edge: only one in ten is shorter.
double GetNoise(const Shape& shape) {
  // The edges of every triangle go in, so an edge that two triangles share counts twice. The shape
  // needs at least one triangle, as an element is read below.
  std::vector<double> edges;
  for (const auto& [a, b, c] : shape.triangles)
    for (const auto& [i, j] : {std::pair{a, b}, {b, c}, {c, a}})
      edges.push_back(shape.points[i - 1].DistanceTo(shape.points[j - 1]));
  const auto place = edges.begin() + static_cast<std::ptrdiff_t>(edges.size() / 10);
  // Puts at place the length that full sorting would put there: of 300 lengths the one with index
  // 30, so that at most 30 are shorter.
  std::nth_element(edges.begin(), place, edges.end());
  return 0.01 * *place;
}

// One way to alter a part before the operators see it. The two numbers tell Change what has to
// follow the new shape: the labels of the triangles and the known radii.
struct Variant {
  std::string name;
  Shape (*change)(const Shape& shape);
  int trianglesOfOne = 1;  // that one triangle becomes
  double scale = 1;
};
// A change has to keep the order of the triangles, as Change carries the labels over by position.
// "of inches" keeps a scale of 1, so its known radii stay; under "inches" a radius of 25.4 becomes
// 1.
const std::vector<Variant> kVariants{
    {"exact", [](const Shape& s) { return s; }},
    {"noisy", [](const Shape& s) { return support::WithNoise(s, GetNoise(s), 1); }},
    {"6 digits", [](const Shape& s) { return support::Rounded(s, 6); }},
    {"single", [](const Shape& s) { return support::Stored(s, 1); }},  // six digits, too
    {"of inches", [](const Shape& s) { return support::Stored(s, 25.4); }},
    {"refined", [](const Shape& s) { return support::Refined(s); }, 4},
    {"inches", [](const Shape& s) { return support::Scaled(s, 1 / 25.4); }, 1, 1 / 25.4}};

KnownPart Change(const KnownPart& part, const Variant& variant) {
  KnownPart changed{variant.change(part.shape), part.faces, {}};
  // Expects the triangles made from one to follow each other: labels {0, 1} become {0, 0, 0, 0, 1,
  // 1, 1, 1} when refined.
  for (const int face : part.faceOf)
    changed.faceOf.insert(changed.faceOf.end(), variant.trianglesOfOne, face);
  for (KnownFace& face : changed.faces) {
    face.radius *= variant.scale;
    face.ringRadius *= variant.scale;
  }
  return changed;
}

// A part as the three operators are asked about it.
class Question {
 public:
  // Keeps a reference to the part, which must therefore outlive the question. The mesh, areas and
  // centres are made once and serve the three operators.
  explicit Question(const KnownPart& part) : m_Part(part), m_Mesh(support::MakeMesh(part.shape)) {
    // A filler for index 0: triangles count from 1, so m_Areas[t] needs no shift. m_Centres has no
    // filler and is read at t - 1.
    m_Areas.push_back(0);
    for (int t = 1; t <= m_Mesh->GetNbTriangles(); ++t) {
      const auto [a, b, c] = m_Mesh->GetTrianglePositions(t);
      m_Areas.push_back(Cross(b - a, c - a).Norm() / 2);
      // A third of the way from the middle of an edge to the opposite corner lies the centroid, (a
      // + b + c) / 3.
      m_Centres.push_back(Lerp(Lerp(a, b, 0.5), c, 1. / 3));
    }
  }

  // Compares each patch with the faces it touches. A face no patch matches stays false, and one
  // patch cannot match two faces, as each would need nine tenths of the same area.
  std::vector<bool> Segment() const {
    VRKPolyCanonicDetectOper segmentation;
    support::SwitchOnFamilies(segmentation);
    segmentation.SetFilletDetection(1);
    VRKPolyIntegerSetPartition patches;
    VRKPolySegmentLayer forms;
    segmentation.Run(*m_Mesh, m_Mesh->GetTriangleIterator(), patches, &forms, true);
    std::vector<bool> isRight(m_Part.faces.size());
    for (const int patch : patches.GetSubSets())
      for (const int face : GetFacesOf(patches.GetSubSetElements(patch)))
        if (IsSame(patches.GetSubSetElements(patch), forms.GetGeometricForm(patch), face))
          isRight[face] = true;
    return isRight;
  }

  std::vector<bool> Click() const {
    std::vector<bool> isRight;
    for (int face = 0; face < GetNbFaces(); ++face) {
      VRKPolyDetectPatch detection;
      VRKPolyIntegerSetPartition patches;
      VRKPolySegmentLayer forms;
      // The click asks for the known kind of the face, so this measures how well the patch is
      // found rather than how the kind is guessed.
      const int type = m_Part.faces[face].type;
      const bool isFound = detection.Run(type, GetMiddle(face), *m_Mesh, patches, forms) == S_OK;
      // When nothing was found, patch stays 0 and is not looked up, since the test below stops at
      // isFound.
      const int patch = isFound ? patches.GetSubSets()[1] : 0;
      isRight.push_back(isFound &&
                        IsSame(patches.GetSubSetElements(patch), forms.GetGeometricForm(patch), face));
    }
    return isRight;
  }

  // Extent is not judged here, because the operator is given exactly the triangles of the face.
  // What counts is the kind and, unlike with the other two, the radii.
  std::vector<bool> Recognise() const {
    std::vector<bool> isRight;
    for (int face = 0; face < GetNbFaces(); ++face) {
      const auto alone = VRKPolyMeshCopyOper().Run(*m_Mesh, m_Part.GetTriangles(face));
      VRKPolyCanonicRecognizePolyFace recogniser(*alone);
      Form form;
      // After a failed run the form keeps its initial state and is compared like that.
      if (recogniser.Run() == 0) recogniser.GetType(form);
      isRight.push_back(HasKind(form, m_Part.faces[face]) && HasRadii(form, m_Part.faces[face]));
    }
    return isRight;
  }

 private:
  int GetNbFaces() const { return static_cast<int>(m_Part.faces.size()); }

  // Gives each face once, in ascending order; unique removes neighbours only, hence the sorting
  // before it.
  std::vector<int> GetFacesOf(const VRKRawCollint& triangles) const {
    std::vector<int> faces;
    for (const int t : triangles) faces.push_back(m_Part.faceOf[t - 1]);
    std::sort(faces.begin(), faces.end());
    faces.erase(std::unique(faces.begin(), faces.end()), faces.end());
    return faces;
  }

  // A fillet is another name for a round along a straight or round edge.
  static bool HasKind(const Form& form, const KnownFace& face) {
    return form.GetType() == face.type ||
           (form.IsFillet() && (face.type == Form::Cylinder || face.type == Form::Torus));
  }

  static bool HasRadii(const Form& form, const KnownFace& face) {
    // The bound is inclusive, so that a known radius of 0 matches a found 0. A known radius of 25
    // accepts 24.75 to 25.25.
    const auto isNear = [](double found, double known) { return std::abs(found - known) <= 0.01 * known; };
    VRKMathPoint point;
    VRKMathVector axis;
    double radius = face.radius, ringRadius = face.ringRadius;  // a kind without them has none to get wrong
    form.GetCylinderParameters(point, axis, radius);
    form.GetSphereParameters(point, radius);
    form.GetTorusParameters(point, axis, radius, ringRadius);
    form.GetFilletParameters(radius);
    return isNear(radius, face.radius) && isNear(ringRadius, face.ringRadius);
  }

  // Divides the area in common by the area of the union. Of a face of 100, a patch with 95 inside
  // and 3 outside gives 95 / 103 = 0.92 and passes; with 10 outside it gives 95 / 110 = 0.86 and
  // fails.
  bool IsSame(const VRKRawCollint& triangles, const Form& form, int face) const {
    double common = 0, all = 0;
    // Area outside the face goes to the union at once; the loop below adds the whole face,
    // including the common part, which is thus counted once.
    for (const int t : triangles) (m_Part.faceOf[t - 1] == face ? common : all) += m_Areas[t];
    for (const int t : m_Part.GetTriangles(face)) all += m_Areas[t];
    return common >= 0.9 * all && HasKind(form, m_Part.faces[face]);
  }

  // The triangle farthest from all other faces.
  int GetMiddle(int face) const {
    int middle = 0;
    // Below any distance, so that the first triangle is taken even if its distance is 0.
    double farthest = -1;
    for (const int t : m_Part.GetTriangles(face)) {
      // Stays infinite when the part has no other face. Then the first triangle of the face wins,
      // as no later one is farther.
      double nearest = VRKMathInfinite;
      for (std::size_t i = 0; i < m_Centres.size(); ++i)
        if (m_Part.faceOf[i] != face) nearest = std::min(nearest, m_Centres[t - 1].DistanceTo(m_Centres[i]));
      if (nearest > farthest) {
        farthest = nearest;
        middle = t;
      }
    }
    return middle;
  }

  const KnownPart& m_Part;
  const VRKPolyPtr<VRKIPolyMesh> m_Mesh;
  std::vector<double> m_Areas;          // by triangle
  std::vector<VRKMathPoint> m_Centres;  // likewise, from 0
};

// Pointers to members let Try put the same question to the three operators in one loop; the index
// in kOperators identifies them in the answers.
struct Operator {
  std::string name;
  std::vector<bool> (Question::*ask)() const;
};
const std::vector<Operator> kOperators{{"segmentation", &Question::Segment},
                                       {"clicks", &Question::Click},
                                       {"recognition", &Question::Recognise}};

const std::vector<std::pair<int, std::string>> kForms{{Form::Plane, "plane"},
                                                      {Form::Cylinder, "cylinder"},
                                                      {Form::Cone, "cone"},
                                                      {Form::Sphere, "sphere"},
                                                      {Form::Torus, "torus"}};

struct Answer {
  std::size_t operatorIndex, variant;
  int type;
  bool isRight;
  std::string place;  // family, seed and face
};

// Gives one answer per variant, operator and face. Works on its own part and generator and changes
// nothing shared, which matters as Run calls it from a parallel loop.
std::vector<Answer> Try(const PartFamily& family, int seed) {
  std::vector<Answer> answers;
  const KnownPart part = MakePart(family, static_cast<std::uint32_t>(seed));
  for (std::size_t variant = 0; variant < kVariants.size(); ++variant) {
    // A change keeps the faces and their order, so the kinds can be read from the unchanged part
    // below.
    const KnownPart changed = Change(part, kVariants[variant]);
    const Question question(changed);
    for (std::size_t i = 0; i < kOperators.size(); ++i) {
      const std::vector<bool> isRight = (question.*kOperators[i].ask)();
      for (std::size_t face = 0; face < isRight.size(); ++face)
        answers.push_back({i, variant, part.faces[face].type, isRight[face],
                           family.name + " " + std::to_string(seed) + " face " + std::to_string(face)});
    }
  }
  return answers;
}

// Goes through all answers again for each cell, picking those of this operator, variant and form.
void PrintTable(std::span<const Answer> answers, std::size_t operatorIndex) {
  std::cout << std::left << std::setw(14) << kOperators[operatorIndex].name << std::right;
  for (const Variant& variant : kVariants) std::cout << std::setw(10) << variant.name;
  std::cout << std::setw(10) << "faces"
            << "\n";
  for (const auto& [type, name] : kForms) {
    std::cout << "  " << std::left << std::setw(12) << name << std::right;
    int all = 0;
    for (std::size_t variant = 0; variant < kVariants.size(); ++variant) {
      int right = 0;
      // Starts anew for each variant. The last count is printed as the number of faces, which
      // holds for the whole row because each variant has the same faces.
      all = 0;
      for (const Answer& answer : answers)
        if (answer.operatorIndex == operatorIndex && answer.variant == variant && answer.type == type) {
          right += answer.isRight;
          ++all;
        }
      // A form that did not occur prints 0.0 instead of dividing by zero.
      std::cout << std::setw(10) << 100.0 * right / std::max(all, 1);
    }
    std::cout << std::setw(10) << all << "\n";
  }
}

void Run(support::Arguments& arguments) {
  const int nbLost = static_cast<int>(arguments.TakeNumber("--lost", 0));
  const int count = static_cast<int>(arguments.GetNumber(0, "PARTS", 25));
  const int first = static_cast<int>(arguments.GetNumber(1, "FIRST", 1));
  VRKHVMOutput::SetTarget(nullptr);  // the operators' own reports
  const std::vector<PartFamily>& families = GetPartFamilies();
  const int nbFamilies = static_cast<int>(families.size());
  std::vector<Answer> answers;
  // Numbers the parts through all families: with four of them and FIRST at 1, i = 5 is the second
  // family with seed 2. With 25 PARTS that makes 100 calls.
  for (const std::vector<Answer>&ofPart : VRKParallelByParts(0, nbFamilies * count, 1, [&](int i, int) {
         return Try(families[i % nbFamilies], first + i / nbFamilies);
       }))
    answers.insert(answers.end(), ofPart.begin(), ofPart.end());
  std::cout << std::fixed << std::setprecision(1);
  for (std::size_t i = 0; i < kOperators.size(); ++i) PrintTable(answers, i);
  int nbNamed = 0;
  // The counter moves on for wrong answers only, as the right ones stop the condition before it.
  // With N at 0 nothing is named.
  for (const Answer& answer : answers)
    if (!answer.isRight && nbNamed++ < nbLost)
      std::cout << "lost by " << kOperators[answer.operatorIndex].name << ", "
                << kVariants[answer.variant].name << ": " << answer.place << "\n";
}

}  // namespace

int main(int argc, char** argv) {
  return support::RunProgram(argc, argv, "accuracy [PARTS [FIRST]] [--lost N]", 4, Run);
}
