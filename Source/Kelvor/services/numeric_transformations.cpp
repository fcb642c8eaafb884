/*
 * Makes, joins and takes apart affine transformations of the plane that are stored in documents. A
 * matrix has three columns: where the x axis goes, where the y axis goes, and the offset. Methods
 * that make one return it from a body to MakeTransformation, which wraps it in a new document;
 * those that take one apart get its columns from ReadTransformation. Compose and Decompose are
 * counterparts, as are Stack and Split. FetchVector stands apart and reads a single vector from an
 * array in any document.
 */
#include "Source/Kelvor/services/numeric.hpp"
#include "numeric/geometry/matrix.hpp"
#include "runtime/model/data/document.hpp"

#include <cmath>
#include <limits>
#include <numbers>

using orvan::Array;
using orvan::TagTree;
using orvan::kelvor::Context;
using orvan::kelvor::Try;
using orvan::numeric::Matrix23;
using orvan::numeric::Matrix33;

namespace
{

// Rotations are counted in turns: 0.25 is a quarter turn, or about 1.571 radians. Shearing is an
// angle in radians and isn't multiplied by this.
constexpr float kTurn = 2 * std::numbers::pi_v<float>;

/// Makes a document of the matrix that the body returns.
template <typename Body>
UKelvorDocument* MakeTransformation(const UKelvorNumericService& service, Body body,
                                    const Context& context = std::source_location::current())
{
    // The default context is evaluated where this helper is called, so a report names the calling
    // method. If the body raises, the caller gets a null document.
    return Try(
        &service,
        [&]
        {
            TagTree tree;
            // Stored as an array of one matrix.
            Assign(tree, Array<Matrix23>{body()});
            return orvan::kelvor::MakeDocument(service.GetTarsk(), std::move(tree));
        },
        nullptr, context);
}

// The reference points into the document and is good for no longer than that lives.
const Matrix23& FetchMatrix(const UKelvorDocumentReference* transformation)
{
    return Fetch<const Matrix23&>(std::as_const(UKelvorDocumentReference::Dereference(transformation)));
}

/// Hands the matrix of a document to the body. False, and a report, for a document without one.
template <typename Body>
bool ReadTransformation(const UKelvorNumericService& service, const UKelvorDocumentReference* transformation,
                        Body body, const Context& context = std::source_location::current())
{
    return Try(
        &service,
        [&]
        {
            // Fetched before the body runs, so the caller's outputs keep their values when the
            // document has no matrix.
            const auto& [x, y, offset] = FetchMatrix(transformation).columns;
            body(x, y, offset);
            return true;
        },
        false, context);
}

} // namespace

// Shears, scales, turns and then moves. A scaling of (2, 3) with a quarter turn and no shearing
// gives the columns (0, 2) and (-3, 0), up to rounding.
UKelvorDocument* UKelvorNumericService::Compose(float shearing, FVector2D scaling, float rotation,
                                                FVector2D translation) const
{
    return MakeTransformation(*this,
                              [&]
                              {
                                  const auto [scaleX, scaleY] = Convert<float>(scaling);
                                  const float sine = std::sin(rotation * kTurn);
                                  const float cosine = std::cos(rotation * kTurn);
                                  // Scaled by x as well, so that Decompose gets the tangent back
                                  // as a plain ratio of the columns.
                                  const float shear = scaleX * std::tan(shearing);
                                  const Matrix33 linear = {
                                      {{scaleX * cosine, scaleX * sine, 0},
                                       {shear * cosine - scaleY * sine, scaleY * cosine + shear * sine, 0},
                                       {0, 0, 1}}};
                                  // The translation stands on the left and is applied last, so it
                                  // is neither scaled nor turned.
                                  return Matrix23{{{1, 0}, {0, 1}, Convert<float>(translation)}} * linear;
                              });
}

// The offset is the origin minus the turned origin, which keeps the origin in place. A quarter
// turn about (1, 0) has the offset (1, -1): the point turns to (0, 1) and is moved back to (1, 0).
UKelvorDocument* UKelvorNumericService::ComposeRotation(float rotation, FVector2D origin) const
{
    return MakeTransformation(*this,
                              [&]
                              {
                                  const auto [x, y] = Convert<float>(origin);
                                  const float sine = std::sin(rotation * kTurn);
                                  const float cosine = std::cos(rotation * kTurn);
                                  return Matrix23{{{cosine, sine},
                                                   {-sine, cosine},
                                                   {x - cosine * x + sine * y, y - sine * x - cosine * y}}};
                              });
}

// The second transformation acts first. With a move by (1, 0) as first and a doubling as second,
// the point (1, 1) goes to (2, 2) and then to (3, 2).
UKelvorDocument* UKelvorNumericService::Combine(UKelvorDocumentReference* first,
                                                UKelvorDocumentReference* second) const
{
    return MakeTransformation(*this,
                              [&]
                              {
                                  const auto& inner = FetchMatrix(second).columns;
                                  const auto& [x, y, offset] = FetchMatrix(first).columns;
                                  const auto turn = [&](const FVector2f& vector)
                                  { return x * vector.x + y * vector.y; };
                                  // Just the last column takes the offset of the first matrix; the
                                  // other two are directions, which a move doesn't change.
                                  return Matrix23{{turn(inner[0]), turn(inner[1]), turn(inner[2]) + offset}};
                              });
}

// Inverts Compose, but the x scaling comes back positive: a negative one turns into half a turn
// and a change of sign in y.
bool UKelvorNumericService::Decompose(float& shearing, FVector2D& scaling, float& rotation,
                                      FVector2D& translation, UKelvorDocumentReference* transformations) const
{
    return ReadTransformation(
        *this, transformations,
        [&](const FVector2f& x, const FVector2f& y, const FVector2f& offset)
        {
            const auto isZero = [](float element)
            { return !std::isfinite(element) || std::abs(element) <= std::numeric_limits<float>::epsilon(); };
            // Both divisions below need a length. Without a usable x axis, all four outputs get
            // neutral values, and the call still succeeds.
            if (isZero(x.x) && isZero(x.y))
            {
                shearing = rotation = 0;
                scaling = {1, 1};
                translation = {0, 0};
                return;
            }
            const float squaredLength = x.x * x.x + x.y * x.y;
            const float length = std::sqrt(squaredLength);
            // The part of y that lies along x, relative to x, is the tangent of the shearing.
            shearing = std::atan((y.x * x.x + y.y * x.y) / squaredLength);
            // The second factor is the determinant over the length, negative for a mirrored
            // matrix. Columns (0, 2) and (-3, 0) give 6 / 2 = 3.
            scaling = Convert<double>(FVector2f{length, (y.y * x.x - y.x * x.y) / length});
            // The arc cosine covers half a turn, and the sign of x.y chooses the side. Results run
            // from -0.5 to 0.5, so 0.75 turns come back as -0.25.
            rotation = std::copysign(std::acos(x.x / length), x.y) * (1 / kTurn);
            translation = Convert<double>(offset);
        });
}

// Gives the rows of the linear part: first holds the factors for the resulting x, second those for
// y.
bool UKelvorNumericService::Split(FVector2D& first, FVector2D& second, FVector2D& translation,
                                  UKelvorDocumentReference* transformations) const
{
    return ReadTransformation(*this, transformations,
                              [&](const FVector2f& x, const FVector2f& y, const FVector2f& offset)
                              {
                                  first = {x.x, y.x};
                                  second = {x.y, y.y};
                                  translation = Convert<double>(offset);
                              });
}

UKelvorDocument* UKelvorNumericService::Stack(const FVector2D& first, const FVector2D& second,
                                              const FVector2D& translation) const
{
    return MakeTransformation(*this,
                              [&]
                              {
                                  // Turns rows back into columns: first (1, 2) and second (3, 4)
                                  // become the columns (1, 3) and (2, 4).
                                  return Matrix23{{Convert<float>(FVector2D{first.x, second.x}),
                                                   Convert<float>(FVector2D{first.y, second.y}),
                                                   Convert<float>(translation)}};
                              });
}

bool UKelvorNumericService::Homogeneous(FMatrix& matrix, UKelvorDocumentReference* transformations) const
{
    return ReadTransformation(
        *this, transformations,
        [&](const FVector2f& x, const FVector2f& y, const FVector2f& offset) {
            // Each inner list yields one coordinate, with the offset as its last number; z passes
            // through unchanged.
            matrix = {{{x.x, y.x, 0, offset.x}, {x.y, y.y, 0, offset.y}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
        });
}

void UKelvorNumericService::FetchVector(FVector& value, bool& succeeded, UKelvorDocumentReference* target,
                                        FString query, std::int32_t index, FVector defaultValue,
                                        bool permissive) const
{
    // Set before anything can fail, so the value is the default whenever succeeded is false.
    value = defaultValue;
    succeeded = Try(
        this,
        [&]
        {
            // A permissive call skips this, and a missing document then yields the default without
            // a report.
            if (!permissive)
                UKelvorDocumentReference::Dereference(target); // reports what is wrong with it
            const TagTree* const node = IsLive(target) ? target->FindNode(query, permissive) : nullptr;
            const auto* const vectors = node ? TryFetch<Array<FVector3f>>(*node) : nullptr;
            // A negative index turns into a huge unsigned number, so one comparison refuses both
            // ends.
            if (!vectors || static_cast<std::size_t>(index) >= vectors->size())
                return false;
            value = Convert<double>((*vectors)[index]);
            return true;
        },
        false);
}
