#pragma once

// What cloth is tuned with, and what breaks without it where that is known. Lengths are in cm, times in s,
// masses in g. What only guards a computation, limits a search or divides work stands where it is used.
//
// Runs are chaotic: whoever changes one of these should look at all cases of `bench/cloth_solver.cpp`.

namespace orvan::physics::solver::tuning
{

// Time

/// The longest time for which contacts with bodies are planes, and in which a vertex looks for them once.
inline constexpr float kStep = 0.01f;
/// The longest sub-step. At 0.0017, a walking skirt crumples.
inline constexpr float kSubstep = 0.00125f;

// Rest

/// What stays within this range, in cm, for this time only stirs. Swings and slides that are slower end, and
/// with less patience, cloth stops before it has taken apart where it crosses.
inline constexpr float kStirringRange = 3;
inline constexpr float kPatience = 2;
/// It is slowed down to this speed at once, in cm/s, by e in each time of this length, and stops below the
/// last.
inline constexpr float kStirring = 5;
inline constexpr float kSlowing = 0.3f;
inline constexpr float kRest = 0.01f;

// Fabric

/// Of usual cloth, in g/cm^2.
inline constexpr float kSurfaceDensity = 0.018f;
/// The pull of an edge with a stiffness of 1 and of 0 that is twice as long as at rest, in a square grid.
/// More makes a blouse tremble, and less lets a metre of cloth hang down by more than a centimetre.
inline constexpr float kStiffest = 1e5f;
inline constexpr float kSoftest = 1e2f;
/// How much of this resists being pressed. Real cloth gives way in folds finer than the mesh; with 1, sleeves
/// get sharp creases.
inline constexpr float kPressed = 0.1f;
/// The stiffness of a bend with a stiffness of 1, felt, against one with 0, silk.
inline constexpr float kStiffestBend = 400;
/// What holds fastened vertices together, in g/s^2, and the longest way that counts: something far away is
/// drawn near, not shot. A hand's pull on a button then opens it by less than 0.1.
inline constexpr float kFastened = 1e7f;
inline constexpr float kFastenedWay = 0.05f;
/// How far a pleat turns in a sub-step at most, in radians.
inline constexpr float kMostFold = 0.1f;
/// How fast a hand draws what it holds, in cm/s.
inline constexpr float kGripSpeed = 500;

// Air

/// How fast cloth takes on the air's speed across its surface, as a share in a second. Without it, a skirt
/// would swing for ever.
inline constexpr float kDragAcross = 6;
/// What holds back even the slowest motion, as threads do, in cm/s^2. Without it, folds creep for 15 s. A
/// hundredth of the weight would already keep them in wrong places.
inline constexpr float kDryDrag = 6;

// Contacts of cloth with bodies

/// How far the middle of a cloth without thickness stays away from bodies.
inline constexpr float kBodyDistance = 0.25f;
/// What a snapped cloth leaves free on a body, besides the room for all layers under it.
inline constexpr float kLayerRoom = 0.05f;
/// How far it stays away from sharp edges, in edges of the cloth, but within these limits: threads are
/// straight, and would cut into the body between their ends.
inline constexpr float kEdgeDistance = 0.6f;
inline constexpr float kLeastEdgeDistance = 0.375f;
inline constexpr float kMostEdgeDistance = 1.8f;
/// The cosine between two triangles of a body, 60 degrees, beyond which their edge is sharp.
inline constexpr float kSharpEdge = 0.5f;
/// A flat face of a body is a table if it is larger than this, in cm^2, and cloth slides over its edges. On a
/// figure with creases, it would tremble and cross.
inline constexpr float kLeastTable = 100;
/// How much of the friction counts at these edges. Cloth bends there at one or two vertices, which are harder
/// to pull along than a smooth bend: with all of it, a sheet hangs on by its last tenth.
inline constexpr float kRimFriction = 0.35f;
/// How deep a vertex near them is pressed into the body in a sub-step at most, as far as friction counts: by
/// 30 times its weight. With more, a sheet that slides off hangs on by the vertex at its last corner.
inline constexpr float kMostPressed = 0.05f;
/// How deep in an open part of a body cloth is pushed out. Behind a sheet, there is no inside to come out of.
inline constexpr float kDeepestInSheet = 20;
/// The cosine between two sides of a body that squeeze cloth in. It then stays in the middle.
inline constexpr float kSqueezing = -0.9f;
/// A body jumps when it goes farther than this in a step, and faster, in cm/s, beyond what the speed that it
/// had explains. What it wears is then taken along, or would be torn: with 2500, by a quarter turn in a
/// frame.
inline constexpr float kJump = 3;
inline constexpr float kJumpSpeed = 1500;
/// Cloth is worn if a tenth of its vertices are this near the body, and half of them within the second
/// distance.
inline constexpr float kWornTouch = 1;
inline constexpr float kWornReach = 30;

// Contacts of cloth with cloth

/// How far the middle of a cloth without thickness stays away from cloth.
inline constexpr float kClothDistance = 0.15f;
/// How far apart edges are that may meet.
inline constexpr float kEdgeReach = 0.8f;
/// A single cloth is flat, and isn't looked at, while the cosines of all its normals to their mean are above
/// this.
inline constexpr float kFlat = 0.75f;
/// How much of the motion that is left between two sides a lasting force takes on in each sub-step. Without
/// one, the fabric presses layers together again, and they cross, while folds creep over each other and whole
/// piles over the floor. With 0.1 five times as much of a walking blouse crosses, and 0.5 makes it tremble.
inline constexpr float kForceShare = 0.3f;
/// How much of a gap is taken from the force, and the greatest gap that counts, or sides would stick.
inline constexpr float kReleased = 0.02f;
inline constexpr float kMostGap = 0.1f;
/// How much of an overlap the lasting force is to undo in a sub-step, and how fast at most, in cm/s. Less
/// lets cloth cross.
inline constexpr float kUndone = 0.3f;
inline constexpr float kUndo = 20;
/// Up to which force, in g cm/s^2, an overlap adds to it: for cloth at rest, for cloth that is at least this
/// fast, in cm/s, and where cloth has crossed. The first would press an edge together by 2 per cent. More at
/// rest makes folds tremble, twice as much in motion drives a scarf through what it slides on, less lets
/// sleeves cross, and more where cloth has crossed keeps it there.
inline constexpr float kRestingPush = 230;
inline constexpr float kHastyPush = 2500;
inline constexpr float kHasty = 15;
inline constexpr float kCrossedPush = 90;
/// How fast edges leave what they pierce, in cm/s. With a quarter of it, twice as much of a hem stays
/// crossed.
inline constexpr float kUncross = 20;
/// They are slower where the line of crossing bends less than this at them, as it hardly tells where to go.
inline constexpr float kBentCrossing = 0.3f;
/// Cloth is free to come as near to itself as it is within this many edges, along the cloth. 1.5 makes flat
/// sheets push themselves and spin; with 2.1, more of it crosses.
inline constexpr float kFreeEdges = 1.8f;
/// ... but at least as if edges were this long.
inline constexpr float kShortestFreeEdge = 0.5f;
/// The least distance of cloth from itself, in edges. With less, cloth that has crossed stays so for ever.
inline constexpr float kOwnDistance = 0.5f;
/// How upright on cloth the way to a part of itself must be, or it is beside it and not on it. With 0.3 heaps
/// creep, and with more sleeves cross at the elbow. What has been pushed stays there at any angle, or it
/// would fall back, and be pushed again.
inline constexpr float kUpright = 0.5f;
/// The same for edges of another cloth, which only meet face to face.
inline constexpr float kUprightEdges = 0.8f;
/// Layers of different cloths meet with edges, too, where these are longer than this many distances. Finer
/// ones are smooth enough without, which saves time.
inline constexpr float kLongEdges = 5;
/// How far contacts may slide until they are sought again: they are planes, and end where the cloth does.
inline constexpr float kSlide = 0.5f;

} // namespace orvan::physics::solver::tuning
