/*
 * Checks that a point can be tied to a mesh surface and found again after the mesh has moved. Snap
 * stores the frame's digest, the component, the triangle, barycentric weights and a height, and
 * Resnap turns these back into a position and rotation on the frame with that digest. The frames
 * have two unit squares, body and sleeve, far enough apart that the nearest one is plain. Points
 * are given in the editor's axes, where Y and Z are swapped against the documents.
 */
#include "numeric/geometry/schema.hpp"
#include "tests/kelvor/services/numeric_test.hpp"
#include "tests/numeric/near.hpp"

namespace orvan
{

namespace
{

namespace geo = numeric::geometry;
using numeric::Near;
using numeric::Vector3;

/// A square of two triangles with a texture, as a component of a frame. The texture is mirrored, as on most
/// garments.
void AddSquare(TagTree& frame, const char* name, const Vector3& corner, const Vector3& right,
               const Vector3& up)
{
    TagTree& mesh = Merge(Merge(Merge(frame, geo::kComponents), name), geo::kUnwelded);
    // Both triangles share the diagonal from corner 0 to corner 2. Triangle 1 is the half next to
    // the up edge, which decides the primitive that a point snaps to.
    MergeAssign(mesh, geo::kIndices, {0, 1, 2, 0, 2, 3});
    MergeAssign(mesh, geo::kPositions, {corner, corner + right, corner + right + up, corner + up});
    const auto fill = [&](const auto& path, const Vector3& vector) {
        MergeAssign(mesh, path, {vector, vector, vector, vector});
    };
    fill(geo::kNormals, Cross(right, up));
    fill(geo::kTangents, right);
    fill(geo::kBitangents, up * -1);
}

TagTree MakeFrame()
{
    TagTree frame;
    // The digest identifies the frame: Snap stores it as the text "7", and Resnap looks for it
    // among the frames it gets.
    MergeAssign(frame, geo::kDigest, 7);
    AddSquare(frame, "body", {0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    AddSquare(frame, "sleeve", {4, 0, 0}, {1, 0, 0}, {0, 1, 0});
    return frame;
}

class SnappingTest : public testing::NumericTest
{
protected:
    UKelvorDocumentReference* MakeReference(const TagTree& frame)
    {
        return kelvor::MakeDocument(*project.tarsk, frame);
    }

    void Snap(const FVector& point, const TArray<UKelvorDocumentReference*>& frames)
    {
        CallFunction(service, "Snap", result, snapping, point, frames);
    }

    void Resnap(const TArray<UKelvorDocumentReference*>& frames)
    {
        CallFunction(service, "Resnap", result, position, rotation, snapping, frames);
    }

    void ExpectRotation(const numeric::sda::Quaternion& expected)
    {
        const auto [w, x, y, z] = rotation;
        // The engine's quaternion has double elements, while the expected one has floats, and
        // braces allow no implicit narrowing.
        const auto narrow = [](double element) { return static_cast<float>(element); };
        EXPECT_THAT((numeric::sda::Quaternion{narrow(w), narrow(x), narrow(y), narrow(z)}), Near(expected));
    }

    FKelvorSnapping snapping;
    FVector position{};
    FQuat rotation{};
};

TEST_F(SnappingTest, FollowsTheSurface)
{
    const FVector point = {4.25, 0.5, 0.75}; // half a unit over the sleeve, in the editor's axes
    Snap(point, {MakeReference(MakeFrame())});
    EXPECT_EQ(result, EKelvorResult::then);
    EXPECT_EQ(snapping.Frame, "7");
    EXPECT_EQ(snapping.Component, "sleeve");
    // In the documents' axes the point is 4.25, 0.75, 0.5, thus 0.25 along right and 0.75 along up
    // of the sleeve. That is beyond the diagonal, in triangle 0, 2, 3.
    EXPECT_EQ(snapping.Primitive, 1);
    EXPECT_EQ(snapping.Height, 0.5f);
    // Corner 0 has the weight 0.25, corner 3 has 0.5 and corner 2 has 0.25. Along up this gives
    // 0.5 + 0.25 = 0.75, as it should.
    EXPECT_EQ(snapping.Barycentric, (FVector{0.25, 0.5, 0.25})) << "of the first, the third and the second";

    Resnap({MakeReference(MakeFrame())});
    EXPECT_EQ(result, EKelvorResult::then);
    EXPECT_EQ(position, point);
    ExpectRotation({1, 0, 0, 0});

    // The sleeve is raised and has turned by a quarter about the documents' Z axis.
    TagTree other = MakeFrame(), turned;
    MergeAssign(other, geo::kDigest, 8);
    MergeAssign(turned, geo::kDigest, 7);
    AddSquare(turned, "sleeve", {0, 0, 10}, {0, 1, 0}, {-1, 0, 0});
    // The first frame has the digest 8 and is passed over, although its sleeve lies where the
    // point was snapped. The match goes by digest, not by place in the array.
    Resnap({MakeReference(other), MakeReference(turned)});
    // In the documents' axes: the corner 0, 0, 10, plus 0.25 of right, 0.75 of up and 0.5 of the
    // normal, is -0.75, 0.25, 10.5. Swapping Y and Z gives the expected position.
    EXPECT_EQ(position, (FVector{-0.75, 10.5, 0.25}));
    // Cosine and sine of 45 degrees, half the angle of the quarter turn.
    const float half = std::sqrt(0.5f);
    ExpectRotation({half, 0, 0, half});
}

TEST_F(SnappingTest, NeverSnapsToATriangleWithoutAnArea)
{
    TagTree frame = MakeFrame();
    TagTree& mesh = Resolve(Resolve(frame, geo::kComponents), Tag("body") / "Components" / "Unwelded");
    // Two lines, of which only rounding makes a triangle of the second one.
    MergeAssign(mesh, geo::kPositions, {{4, 0, 0.5f}, {5, 0, 0.5f}, {6, 0, 0.5f}, {5, 0, 0.5f}});
    // The lines pass at a distance of 0.1, while the sleeve is 0.5 away. The lines would win if
    // triangles without an area took part, but they have no normal to measure a height along.
    Snap({4.3, 0.5, 0.1}, {MakeReference(frame)});
    EXPECT_EQ(snapping.Component, "sleeve");
    MergeAssign(mesh, geo::kPositions,
                {{4.1f, 0.1f, 0.4f}, {4.2f, 0.2f, 0.5f}, {4.4f, 0.4f, 0.7f}, {4.3f, 0.3f, 0.6f}});
    // This is the second corner of the slanted line itself, at distance 0. Its coordinates have no
    // exact float form, so an area compared with exactly zero might let the triangle through.
    Snap({4.2, 0.5, 0.2}, {MakeReference(frame)});
    EXPECT_EQ(snapping.Component, "sleeve");
}

TEST_F(SnappingTest, ReportsFramesThatItCantUse)
{
    Snap({0, 0, 0}, {});
    EXPECT_EQ(result, EKelvorResult::then);
    EXPECT_EQ(snapping.Frame, "");

    TagTree bare = MakeFrame();
    Erase(Resolve(Resolve(bare, geo::kComponents), Tag("sleeve") / "Components" / "Unwelded"),
          geo::kTangents);
    // Tangents are read only for a triangle that becomes the nearest so far, so the missing ones
    // of the sleeve do no harm here.
    Snap({0, 0, 0}, {MakeReference(bare)});
    EXPECT_EQ(result, EKelvorResult::then) << "the sleeve is never the nearest";
    // The body is found first, then the sleeve is nearer but has no tangents. The call fails and
    // keeps the last complete result.
    Snap({4, 0, 0}, {MakeReference(bare)});
    EXPECT_EQ(result, EKelvorResult::failed);
    EXPECT_EQ(snapping.Component, "body") << "the best until then";
    Snap({0, 0, 0}, {MakeReference(TagTree()), nullptr});
    Snap({0, 0, 0}, {nullptr});
    // One report for each failed call. The empty frame ends its call, so the null after it adds
    // nothing.
    EXPECT_EQ(project.TakeMessages(), "Error occurred: path resolution failed. (Streams.Vertices.Tangents)|"
                                      "Error occurred: path resolution failed. (Components)|"
                                      "Error occurred: document reference is invalid.|");

    position = {1, 2, 3};
    snapping.Frame = "9";
    // No frame has the digest 9. The position must keep its old value, so that a caller who
    // ignores the result moves nothing.
    Resnap({MakeReference(MakeFrame())});
    EXPECT_EQ(result, EKelvorResult::failed) << "without a report";
    EXPECT_EQ(position, (FVector{1, 2, 3}));

    snapping.Frame = "7";
    // The square has triangles 0 and 1, so these are the nearest wrong numbers on both sides.
    for (const int wrong : {2, -1})
    {
        snapping.Primitive = wrong;
        Resnap({MakeReference(MakeFrame())});
        EXPECT_EQ(project.TakeMessages(), "Error occurred: index is out of range.|");
    }
}

} // namespace

} // namespace orvan
