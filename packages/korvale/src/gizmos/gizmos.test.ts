import { beforeEach, describe, expect, test } from "vitest";
import { ArcRotateCamera } from "../cameras/arcRotateCamera.ts";
import { Camera } from "../cameras/camera.ts";
import { FreeCamera } from "../cameras/freeCamera.ts";
import { NullEngine } from "../engine/nullEngine.ts";
import { DirectionalLight, PointLight, SpotLight } from "../lights/index.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import { type Mesh, MeshBuilder } from "../meshes/index.ts";
import type { Node } from "../scene/node.ts";
import { Scene } from "../scene/scene.ts";
import { TransformNode } from "../scene/transformNode.ts";
import { type Gizmo, GizmoCoordinatesMode, PositionGizmo, RotationGizmo, ScaleGizmo, UtilityLayer } from "./index.ts";

const [width, height] = [800, 400];

/** What the page's events have that the gizmos read. */
class StandInEvent extends Event {
	/**
	 * The same id throughout, since moves and releases of another pointer than the pressing one
	 * are ignored.
	 */
	readonly pointerId = 1;
	/**
	 * With another button, or with Alt held, a press never reaches the handles.
	 */
	readonly button = 0;
	readonly altKey = false;
	constructor(
		type: string,
		readonly clientX = 0,
		readonly clientY = 0,
		readonly buttons = 1,
		readonly key = "",
	) {
		super(type, { bubbles: true, cancelable: true });
	}
}

/**
 * Unset while the tables of `test.each` are built, so those hold functions that make nodes, not
 * the nodes themselves.
 */
let scene: Scene;
let camera: FreeCamera;
let layer: UtilityLayer;
let element: EventTarget;
beforeEach(() => {
	const engine = new NullEngine({ renderWidth: width, renderHeight: height });
	// Without an `ownerDocument` the layer listens on this object itself instead of a window. Its
	// corner is at 0, 0, so client positions are also positions on the canvas.
	element = Object.assign(new EventTarget(), { getBoundingClientRect: () => ({ left: 0, top: 0, width, height }) });
	// Set before the layer is made, whose pointer looks for the element at once.
	engine.inputElement = element as HTMLElement;
	scene = new Scene(engine);
	camera = new FreeCamera("camera", new Vector3(60, 80, -200), scene);
	camera.setTarget(Vector3.Zero());
	layer = new UtilityLayer(scene);
});

/**
 * Clip space runs from -1 to 1 with y upwards, pixels run downwards: a point at clip (0, 0) lands
 * on pixel (400, 200). Without a point the event is also sent there.
 */
function send(type: string, point: Vector3 | null, key = ""): StandInEvent {
	const clip = point ? Vector3.TransformPoint(point, camera.getTransformationMatrix()) : Vector3.Zero();
	const event = new StandInEvent(type, ((clip.x + 1) / 2) * width, ((1 - clip.y) / 2) * height, 1, key);
	element.dispatchEvent(event);
	return event;
}

/** Presses at one point of the world as it is seen, moves to others and releases. */
function drag(...points: Vector3[]): void {
	// The press alone starts no drag. The first move that isn't still begins the gesture from the
	// ray of the press, and is then applied itself.
	send("pointerdown", points[0]!);
	for (const point of points.slice(1)) {
		send("pointermove", point);
	}
	send("pointerup", points.at(-1)!);
}

/** World length of the gizmo's axes, which take a fixed share of the view. */
function sizeAt(point: Vector3): number {
	const depth = Vector3.TransformPoint(point, camera.getViewMatrix()).z;
	// Must agree with `viewHeightAt`: the projection matrix holds 1 / tan(fov / 2) there, so both
	// give 2 · depth · tan(fov / 2).
	return 0.075 * 2 * depth * Math.tan(camera.fov / 2);
}

function attach<G extends Gizmo>(gizmo: G, node: Node): G {
	gizmo.attachedNode = node;
	return gizmo;
}

/**
 * Adding 0 turns -0 into 0, which `toEqual` would otherwise tell apart.
 */
const rounded = (value: { asArray(): number[] }) => value.asArray().map((number) => Math.round(number * 1e6) / 1e6 + 0);

function boxUnder(parent: TransformNode | null): Mesh {
	const box = MeshBuilder.CreateBox("box", { size: 1 }, scene);
	box.parent = parent;
	return box;
}

/**
 * The quarter turn lays the parent's z along the world's x, and the scaling divides distances by
 * 10: 7 units along the world's x are 0.7 along the parent's z.
 */
function turnedParent(): TransformNode {
	const parent = new TransformNode("parent", scene);
	parent.position.set(5, 0, 10);
	parent.rotation.y = Math.PI / 2;
	parent.scaling.set(10, 10, 10);
	return parent;
}

/**
 * One negative factor mirrors the space below, which reverses the sense of rotations about y
 * there.
 */
function mirroredParent(): TransformNode {
	const parent = new TransformNode("parent", scene);
	parent.scaling.set(100, 100, -100);
	return parent;
}

describe("moving", () => {
	const world = GizmoCoordinatesMode.World;
	const local = GizmoCoordinatesMode.Local;
	// Pulled 7.3 units along the gizmo's x axis. Turned by 90° about y, local x lies along -z of the parent.
	test.each([
		{ mode: world, snap: 0, parent: null, turn: 0, expected: [7.3, 0, 0] },
		{ mode: world, snap: 1, parent: null, turn: 0, expected: [7, 0, 0] },
		{ mode: world, snap: 1, parent: null, turn: Math.PI / 2, expected: [7, 0, 0] },
		{ mode: local, snap: 1, parent: null, turn: Math.PI / 2, expected: [0, 0, -7] },
		{ mode: world, snap: 1, parent: turnedParent, turn: 0, expected: [0, 0, 0.7] },
		{ mode: local, snap: 2, parent: turnedParent, turn: 0, expected: [0.8, 0, 0] },
		{ mode: world, snap: 1, parent: mirroredParent, turn: 0, expected: [0.07, 0, 0] },
	])("in mode $mode with steps of $snap, turned by $turn, ends at $expected", ({ mode, snap, parent, turn, expected }) => {
		const box = boxUnder(parent?.() ?? null);
		box.rotation.y = turn;
		const gizmo = attach(new PositionGizmo(layer), box);
		gizmo.coordinatesMode = mode;
		gizmo.snapDistance = snap;
		const center = box.getAbsolutePosition();
		const axis = mode === world ? new Vector3(1, 0, 0) : box.right;
		// 0.6 of the axis length is well inside the arrow's grip, which reaches from 0.15 to 1.08.
		const grabbed = center.add(axis.scale(sizeAt(center) * 0.6));
		// Steps are counted in world units, before the parent's scaling: 7.3 becomes 7 in steps of
		// 1, and 8 in steps of 2, which is 0.8 under a parent scaled by 10.
		drag(grabbed, grabbed.add(axis.scale(3)), grabbed.add(axis.scale(7.3)));
		// With steps the numbers are exact, not merely near.
		expect(snap ? box.position.asArray() : rounded(box.position)).toEqual(expected);
	});

	// An arrow hides within 15° of the line of sight, that is above a cosine of 0.966. From above,
	// the y axis has 200 / 200.3 = 0.998; from the side 80 / 223.6 = 0.36.
	test.each([
		{ seen: "from above", eye: new Vector3(5, 200, -10), moves: false },
		{ seen: "from the side", eye: new Vector3(60, 80, -200), moves: true },
	])("lifts nothing by an arrow that is seen from its tip: $seen", ({ eye, moves }) => {
		// Moving the camera after the layer was made is enough, as the press itself decides anew
		// which arrows are hidden.
		camera.position.copyFrom(eye);
		camera.setTarget(Vector3.Zero());
		const box = boxUnder(null);
		attach(new PositionGizmo(layer), box);
		const tip = new Vector3(0, sizeAt(Vector3.Zero()) * 0.6, 0);
		drag(tip, tip.add(new Vector3(5, 3, 0)));
		expect(box.position.y !== 0).toBe(moves);
	});

	test("follows the pointer below an uneven scaling, which makes the node's axes lean", () => {
		const parent = new TransformNode("parent", scene);
		// After the turn by 45°, this makes the box's x axis (0.71, 0, -2.12) and its z axis
		// (0.71, 0, 2.12), which are no longer at right angles.
		parent.scaling.set(1, 1, 3);
		const box = boxUnder(parent);
		box.rotation.y = Math.PI / 4;
		attach(new PositionGizmo(layer), box);
		// The gizmo's arrow follows the rotation taken from the world matrix, not the leaning
		// axis, so the expected path does too.
		const axis = Vector3.TransformDirection(new Vector3(1, 0, 0), box.getAbsoluteRotation().toRotationMatrix());
		drag(axis.scale(sizeAt(Vector3.Zero()) * 0.6), axis.scale(sizeAt(Vector3.Zero()) * 0.6 + 7));
		expect(Vector3.Distance(box.getAbsolutePosition(), axis.scale(7))).toBeLessThan(1e-6);
		// Only with a length of 1 do the 7 above stand for 7 world units.
		expect(axis.length()).toBeCloseTo(1);
	});

	test("over a plane changes two axes, each in steps", () => {
		const box = boxUnder(null);
		const gizmo = attach(new PositionGizmo(layer), box);
		const size = sizeAt(Vector3.Zero());
		// The middle of the quad between x and z, at 0.4 of both axes and clear of the arrows'
		// grips.
		const grabbed = new Vector3(size * 0.4, 0, size * 0.4);
		// Nothing is there to grab until the planes are switched on, so this drag must leave the
		// box alone.
		drag(grabbed, grabbed.add(new Vector3(9, 0, 4)));
		expect(box.position.y).toBe(0);
		expect(box.position.x).toBe(0);
		gizmo.planarGizmoEnabled = true;
		gizmo.snapDistance = 5;
		drag(grabbed, grabbed.add(new Vector3(9, 0, 4)));
		// Both axes are rounded on their own: 9 / 5 = 1.8 gives two steps, 4 / 5 = 0.8 gives one.
		expect(box.position.asArray()).toEqual([10, 0, 5]);
	});

	test("tells of each step after the node has moved, and keeps what others add meanwhile", () => {
		const box = boxUnder(null);
		const gizmo = attach(new PositionGizmo(layer), box);
		gizmo.snapDistance = 1;
		const heard: string[] = [];
		gizmo.onDragStartObservable.add(() => heard.push(`start ${box.position.x}`));
		gizmo.onDragObservable.add(() => heard.push(`drag ${box.position.x}`));
		gizmo.onDragEndObservable.add(() => heard.push(`end ${box.position.x}`));
		// Added after the listener that writes the log, so the first entry still reads 2, and the
		// box is at 2.5 afterwards. The second move adds 2 more to that; setting the position from
		// the start of the drag would give 4 and lose the 0.5.
		gizmo.onDragObservable.addOnce(() => {
			box.position.x += 0.5;
		});
		const grabbed = new Vector3(sizeAt(Vector3.Zero()) * 0.6, 0, 0);
		drag(grabbed, grabbed.add(new Vector3(2, 0, 0)), grabbed.add(new Vector3(4, 0, 0)));
		expect(heard).toEqual(["start 0", "drag 2", "drag 4.5", "end 4.5"]);
	});

	test("ends when a dialog or another window takes the pointer away", () => {
		const box = boxUnder(null);
		const gizmo = attach(new PositionGizmo(layer), box);
		const grabbed = new Vector3(sizeAt(Vector3.Zero()) * 0.6, 0, 0);
		send("pointerdown", grabbed);
		send("pointermove", grabbed.add(new Vector3(5, 0, 0)));
		// Sent at the middle of the view, about 17 pixels from the press. Were it taken for a
		// click, the drag would be cancelled and the box would be back at 0.
		send("lostpointercapture", null);
		// The press is over by now, so this can't carry the box on to 9.
		send("pointermove", grabbed.add(new Vector3(9, 0, 0)));
		expect([rounded(box.position), gizmo.isDragging]).toEqual([[5, 0, 0], false]);
	});

	test("is taken back by Escape, and a mere click moves nothing", () => {
		const box = boxUnder(null);
		const gizmo = attach(new PositionGizmo(layer), box);
		let ends = 0;
		gizmo.onDragEndObservable.add(() => ends++);
		const grabbed = new Vector3(sizeAt(Vector3.Zero()) * 0.6, 0, 0);
		// A single point means press and release without a move: no gesture begins, so there is no
		// end to tell of either.
		drag(grabbed);
		expect(ends).toBe(0);
		send("pointerdown", grabbed);
		send("pointermove", new Vector3(50, 0, 0));
		expect(box.position.x).not.toBe(0);
		expect(gizmo.isDragging).toBe(true);
		send("keydown", null, "Escape");
		expect(box.position.x).toBe(0);
		send("pointermove", new Vector3(70, 0, 0));
		expect(box.position.x).toBe(0);
		// Cancelling tells of the end once, and neither the later move nor anything else repeats
		// it.
		expect(ends).toBe(1);
	});

	test("a quick click that slips by some pixels moves nothing", () => {
		const box = boxUnder(null);
		const gizmo = attach(new PositionGizmo(layer), box);
		const grabbed = new Vector3(sizeAt(Vector3.Zero()) * 0.6, 0, 0);
		const slipped = grabbed.add(new Vector3(2, 0, 0));
		send("pointerdown", grabbed);
		send("pointermove", slipped);
		// The slip is enough to begin a drag. Only the release shows that it was a click, and the
		// gesture is then cancelled, which restores the position.
		expect(gizmo.isDragging).toBe(true);
		send("pointerup", slipped);
		expect(box.position.x).toBe(0);
	});
});

describe("turning", () => {
	/** Pulls the ring about the gizmo's y axis round by an angle, in world terms. */
	function turn(node: Node, degrees: number, axes: { x: Vector3; z: Vector3 }) {
		const center = node.getWorldMatrix().getTranslation();
		const size = sizeAt(center);
		const at = (angle: number) => {
			// The start is 0.4 radians away from the z axis, where a ring about x would cross this
			// one.
			const radians = (angle * Math.PI) / 180 + 0.4;
			// A positive rotation about y carries z towards x.
			return center.add(axes.z.scale(Math.cos(radians) * size)).add(axes.x.scale(Math.sin(radians) * size));
		};
		// Moves of at most 30° leave no doubt about the direction, even beyond half a turn: 260°
		// is made of 9 moves of about 29°.
		const steps = Math.ceil(Math.abs(degrees) / 30);
		drag(...Array.from({ length: steps + 1 }, (_, step) => at((degrees * step) / steps)));
	}
	const worldAxes = { x: new Vector3(1, 0, 0), z: new Vector3(0, 0, 1) };

	test.each([
		{ degrees: 47, snap: 0, expected: 47 },
		{ degrees: 47, snap: 15, expected: 45 },
		{ degrees: -100, snap: 15, expected: -105 },
		{ degrees: 260, snap: 10, expected: 260 },
	])("by $degrees° in steps of $snap° gives $expected°", ({ degrees, snap, expected }) => {
		const box = boxUnder(null);
		attach(new RotationGizmo(layer), box).snapDistance = (snap * Math.PI) / 180;
		turn(box, degrees, worldAxes);
		// The angle is rounded to the nearest step, -100 / 15 = -6.7 to -7 steps or -105°, and
		// 260° stays 260° instead of becoming -100°.
		expect(rounded(box.rotation)).toEqual([0, Math.round(((expected * Math.PI) / 180) * 1e6) / 1e6, 0]);
		// A node that is turned by its angles must not be switched to a quaternion, which would
		// take their place.
		expect(box.rotationQuaternion).toBeNull();
	});

	test.each([
		["under a mirrored parent", mirroredParent, 1],
		["that is mirrored itself", () => null, -1],
	])("about its own axis turns a node as seen, %s", (_name, parent, scalingX) => {
		const box = boxUnder(parent());
		box.scaling.x = scalingX;
		// Steps of 30° make 60° of the 61° pulled, hence the third of π below.
		attach(new RotationGizmo(layer), box).snapDistance = Math.PI / 6;
		const before = box.forward;
		turn(box, 61, worldAxes);
		// The expected turn is applied in the world, so a mirror that isn't allowed for would show
		// as a turn the other way.
		const expected = Vector3.TransformDirection(before, Quaternion.RotationAxis(new Vector3(0, 1, 0), Math.PI / 3).toRotationMatrix());
		expect(Vector3.Distance(box.forward, expected)).toBeLessThan(1e-6);
	});

	test.each([
		["under a turned parent", turnedParent],
		["under a mirrored parent", mirroredParent],
	])("about a world axis turns the node as seen, %s, and keeps its quaternion", (_name, parent) => {
		const box = boxUnder(parent());
		// Tilts the box so that its own y axis differs from the world's; otherwise both modes
		// would give the same result.
		box.rotationQuaternion = Quaternion.RotationAxis(new Vector3(1, 0, 0), 0.7);
		const gizmo = attach(new RotationGizmo(layer), box);
		gizmo.coordinatesMode = GizmoCoordinatesMode.World;
		gizmo.snapDistance = Math.PI / 6;
		const before = box.forward;
		turn(box, 61, worldAxes);
		const expected = Vector3.TransformDirection(before, Quaternion.RotationAxis(new Vector3(0, 1, 0), Math.PI / 3).toRotationMatrix());
		expect(Vector3.Distance(box.forward, expected)).toBeLessThan(1e-6);
	});
});

describe("aiming", () => {
	test.each([
		["a spot light", () => new SpotLight("torch", new Vector3(5, 0, 10), new Vector3(0, -1, 2), 1, 1, scene), null],
		["the sun", () => new DirectionalLight("sun", new Vector3(0, -1, 2), scene), null],
		["a light under a turned parent", () => new SpotLight("torch", Vector3.Zero(), new Vector3(0, -1, 2), 1, 1, scene), turnedParent],
		["a light under a mirrored parent", () => new SpotLight("torch", Vector3.Zero(), new Vector3(0, -1, 2), 1, 1, scene), mirroredParent],
	])("turns %s as seen, in steps", (_name, make, makeParent) => {
		const light = make();
		light.parent = makeParent?.() ?? null;
		attach(new RotationGizmo(layer), light).snapDistance = Math.PI / 6;
		// The parent's scaling of 10 or 100 would stretch the direction, so only its normalized
		// form can be compared.
		const aim = () => Vector3.TransformDirection(light.direction, light.getWorldMatrix()).normalize();
		const before = aim();
		const center = light.getAbsolutePosition();
		const size = sizeAt(center);
		// Round the ring about y, from z towards x.
		const at = (angle: number) => center.add(new Vector3(Math.sin(angle) * size, 0, Math.cos(angle) * size));
		// From 0.4 to 1.48 are 1.08 radians or about 62°, which two steps of 30° round to 60°.
		drag(at(0.4), at(0.9), at(1.48));
		const expected = Vector3.TransformDirection(before, Quaternion.RotationAxis(new Vector3(0, 1, 0), Math.PI / 3).toRotationMatrix());
		expect(Vector3.Distance(aim(), expected)).toBeLessThan(1e-6);
	});

	test.each([
		["a point light", () => new PointLight("lamp", Vector3.Zero(), scene)],
		["a camera that always looks at its target", () => new ArcRotateCamera("orbit", 1, 1, 50, Vector3.Zero(), scene)],
	])("%s has nothing to turn", (_name, make) => {
		// `place` returning false both hides the gizmo and keeps its handles from being grasped,
		// so no pointer is needed here.
		expect(attach(new RotationGizmo(layer), make()).place(camera)).toBe(false);
	});
});

// Pulling from 0.6 to 0.9 of the axis length is a factor of 1.5.
describe("scaling", () => {
	test.each([
		{ start: 1, isIncremental: false, snap: 0, expected: 1.5 },
		{ start: 100, isIncremental: true, snap: 15, expected: 145 },
		{ start: 2, isIncremental: false, snap: 0.25, expected: 3 },
		{ start: -4, isIncremental: true, snap: 1, expected: -6 },
	])("from $start by half, in steps of $snap, gives $expected", ({ start, isIncremental, snap, expected }) => {
		const box = boxUnder(null);
		box.scaling.y = start;
		const gizmo = attach(new ScaleGizmo(layer), box);
		gizmo.snapDistance = snap;
		// The steps then count what is added to the value: 100 would grow by 50, which is 3 steps
		// of 15, so it ends at 145 and not at 150.
		gizmo.incrementalSnap = isIncremental;
		// The axis of a mirrored node points the other way.
		const [from, to] = [0.6, 0.9].map((share) => box.up.scale(share * sizeAt(Vector3.Zero())));
		drag(from!, to!);
		expect(snap ? box.scaling.asArray() : rounded(box.scaling)).toEqual([1, expected, 1]);
	});

	test("all axes at once by the block in the middle, never down to nothing", () => {
		const box = boxUnder(null);
		box.scaling.set(1, 2, 3);
		attach(new ScaleGizmo(layer), box);
		// Follows the camera's right, so the pull is level on the screen whatever the view.
		const right = camera.getDirection(new Vector3(1, 0, 0));
		drag(Vector3.Zero(), right.scale(20));
		expect(box.scaling.x).toBeGreaterThan(1.2);
		expect(box.scaling.z / box.scaling.x).toBeCloseTo(3);
		drag(Vector3.Zero(), right.scale(-100));
		// At 0 the proportions of the axes would be lost, and no factor could bring them back.
		expect(box.scaling.x).toBeGreaterThan(0);
	});
});

test("what lies behind a handle learns nothing of the press, and gets all other presses", () => {
	const box = boxUnder(null);
	attach(new PositionGizmo(layer), box);
	const grabbed = new Vector3(sizeAt(Vector3.Zero()) * 0.6, 0, 0);
	// `cancelBubble` reads true once `stopPropagation` was called.
	const isStopped = (event: Event) => event.cancelBubble;
	expect(isStopped(send("pointerdown", grabbed))).toBe(true);
	expect(isStopped(send("pointerup", grabbed))).toBe(true);
	expect(isStopped(send("click", grabbed))).toBe(true);
	// Also ends the claim on clicks that the press on the handle made.
	expect(isStopped(send("pointerdown", new Vector3(-50, 0, 0)))).toBe(false);
	layer.pickingEnabled = false;
	expect(isStopped(send("pointerdown", grabbed))).toBe(false);
});

// A double click belongs to the handles only if the presses of both its clicks met one. The first
// press here finds no attached node, the second is on a handle, so the double click passes; after
// the third, two in a row were on a handle.
test("a double click whose first press brings the handles is for the object, one on the handles isn't", () => {
	const press = (place: Vector3) => ["pointerdown", "pointerup", "click"].forEach((type) => void send(type, place));
	const grabbed = new Vector3(sizeAt(Vector3.Zero()) * 0.6, 0, 0);
	const gizmo = new PositionGizmo(layer);
	press(grabbed);
	attach(gizmo, boxUnder(null));
	press(grabbed);
	expect(send("dblclick", grabbed).cancelBubble).toBe(false);
	press(grabbed);
	expect(send("dblclick", grabbed).cancelBubble).toBe(true);
});

test("nodes that lack the value have no handles", () => {
	const grabbed = new Vector3(sizeAt(Vector3.Zero()) * 0.6, 0, 0);
	const other = new Camera("other", Vector3.Zero(), scene);
	const gizmos = [attach(new ScaleGizmo(layer), other), attach(new RotationGizmo(layer), other)];
	let starts = 0;
	for (const gizmo of gizmos) {
		gizmo.onDragStartObservable.add(() => starts++);
	}
	drag(grabbed, new Vector3(90, 0, 0));
	expect(starts).toBe(0);
	// Writing to the missing property would have created it on the camera.
	expect("scaling" in other).toBe(false);
});

test("a gizmo is as large in the view from near and far, and for an orthographic camera", () => {
	const box = boxUnder(null);
	const gizmo = attach(new PositionGizmo(layer), box);
	const { utilityLayerScene } = layer;
	const heightInView = () => {
		scene.render();
		// The root is protected in the gizmo, so it is looked up by its name in the layer's scene.
		const root = utilityLayerScene.rootNodes.find((node) => node.isEnabled() && node.name === "gizmo") as TransformNode;
		const up = camera.getDirection(new Vector3(0, 1, 0)).scale(root.scaling.x);
		const [low, high] = [Vector3.Zero(), up].map((point) => Vector3.TransformPoint(point, camera.getTransformationMatrix()).y);
		// Clip space is 2 high, so half the difference is the share of the view's height.
		return Math.round(((high! - low!) / 2) * 1000) / 1000;
	};
	expect(heightInView()).toBe(0.075);
	// 30 times as far along the same line, so the origin stays in the middle of the view.
	camera.position.scaleInPlace(30);
	expect(heightInView()).toBe(0.075);
	gizmo.scaleRatio = 2;
	camera.mode = Camera.ORTHOGRAPHIC_CAMERA;
	expect(heightInView()).toBe(0.15);
	Object.assign(camera, { orthoLeft: -2, orthoRight: 2, orthoTop: 1, orthoBottom: -1 });
	// The view is now 2 units high, so the axis is 2 · 0.075 · 2 = 0.3 units long, which is again
	// 0.15 of it.
	expect(heightInView()).toBe(0.15);
});

test("the layer ends with its scene and leaves the user's scene the newest", () => {
	// A mesh made without a scene goes to the newest one, and the layer has created its own scene
	// since.
	expect(MeshBuilder.CreateBox("box").getScene()).toBe(scene);
	const gizmo = new PositionGizmo(layer);
	// The scene goes first on purpose: disposing of the gizmo and the layer afterwards must still
	// work.
	scene.dispose();
	expect(layer.utilityLayerScene.isDisposed).toBe(true);
	expect(() => {
		gizmo.dispose();
		layer.dispose();
	}).not.toThrow();
});
