/*
 * Tests the fields that the inspector offers for the keys of a cinematic, along with the scale and
 * zoom of the curves view. The largest test walks through the fields of every key in a record that
 * covers the kinds of values and events. It compares the whole cinematic as JSON before an edit,
 * after it, after undo and after redo. The undo history is shared by the module, so it is cleared
 * before each test.
 */
import { Animation, Color3, Color4, type Mesh, type PlainRecord, Vector2, Vector3 } from "korvale";
import { type CinematicTrack, isCinematicKeyCut } from "korvale-editor-tools";
import { beforeEach, expect, test, vi } from "vitest";
import { buildEveryKind } from "../../../../tests/support/every-kind.ts";
import { editField, listShownFields, type ShownField } from "../../../../tests/support/fields.ts";
import { createSelectingEditor } from "../../../../tests/support/selecting-editor.ts";
import { clearUndoRedo, hasUnsavedEdits, redo, undo } from "../../../tools/undoredo.ts";
import type { EditorWindow } from "../../editor-window.ts";
import type { Row } from "../../fields/row-kinds.ts";
import { getFieldOptions } from "../../fields/rows.tsx";
import type { Editor } from "../../main.tsx";
import type { TrackKey } from "../animation/animation.tsx";
import { getKeyRows } from "../animation/key-inspector.tsx";
import { CurvesView, computeYScale } from "./curves/curves.tsx";
import { getKeySection } from "./inspector.tsx";
import { getTimelineKeys } from "./keys.ts";
import { CinematicSession } from "./session.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));
beforeEach(() => clearUndoRedo());

/**
 * One side of a cut, or the base of a plain key. Both sides of a cut must have the same frame,
 * here 60, while the plain key overrides it with 10.
 */
const half = (value: unknown) => ({ frame: 60, value, inTangent: value, outTangent: value });
const onKeys = (node: string, propertyPath: string, value: unknown) => ({
	node,
	propertyPath,
	keyFrameAnimations: [
		{ type: "key", ...half(value), frame: 10 },
		{ type: "cut", key1: half(value), key2: half(value) },
	],
});
const event = (frame: number, data?: object) => ({ type: "event", frame, data });

/** Each kind of key, with each kind of value and event. */
const record = {
	name: "Film",
	framesPerSecond: 60,
	outputFramesPerSecond: 60,
	tracks: [
		onKeys("torch", "intensity", 1),
		onKeys("sphere", "position", [1, 2, 3]),
		onKeys("sphere", "metadata.offset", [1, 2]),
		onKeys("sphere", "material.diffuseColor", [0.1, 0.2, 0.3]),
		onKeys("sphere", "metadata.tint", [0.1, 0.2, 0.3, 0.4]),
		{ sound: "wind", sounds: [{ type: "sound", frame: 5, speed: 1, startFrame: 10, endFrame: 90 }] },
		{ animationGroup: "Walk/run", animationGroups: [{ type: "group", frame: 5, speed: 1, startFrame: 10, endFrame: 50 }] },
		{
			keyFrameEvents: [
				event(1),
				event(2, { type: "event", eventName: "my-event" }),
				event(3, { type: "set-enabled", value: true, node: "lamp" }),
				event(4, { type: "apply-impulse", radius: 1, force: [1, 2, 3], contactPoint: [0, 0, 0] }),
			],
		},
	],
};

/** Another value, as the user may choose it in this field. */
function choose({ row, object }: ShownField, value: unknown, editor: EditorWindow): unknown {
	// Limits may depend on the object, as the largest start frame is the end frame, so they are
	// worked out for this very field.
	const { max, items } = getFieldOptions(row, object, editor) as { max?: number; items?: { value: unknown }[] };
	switch (row.kind) {
		case "number": {
			const number = (value as number | undefined) ?? 0;
			// Goes down by 1 at the upper limit, where a step up might be cut off and change
			// nothing. A missing number counts as 0, so an unset repeat count becomes 1.
			return number + (max === undefined || number < max ? 1 : -1);
		}
		case "switch":
			return !value;
		case "text":
			return `${value}!`;
		case "list":
			return items!.find((item) => item.value !== value)!.value;
		case "entity":
			return editor.layout.preview.scene!.getNodeById("ground");
		default: {
			// 1 - number keeps colours between 0 and 1, as 0.1 becomes 0.9. A component of 0.5
			// would stay as it is, so the record has none.
			const numbers = (value as Vector3).asArray().map((number) => 1 - number);
			return [Vector2, Vector3, Color3, Color4].find((type) => value instanceof type)!.FromArray(numbers);
		}
	}
}

test.each([
	["sphere", "rotation", [1, 2, 3], true],
	["sphere", "rotation.y", 1, true],
	["sphere", "position", [1, 2, 3], false],
	["sphere", "material.alpha", 1, false],
])("keys and tangents of %s.%s are typed as the inspector shows the value", async (node, path, value, asDegrees) => {
	const { editor, scene } = createSelectingEditor();
	await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
	const session = new CinematicSession(editor as unknown as Editor);
	session.take({ tracks: [onKeys(node, path, value)] });
	const [track] = session.cinematic.tracks as [CinematicTrack];
	// The inspector of ordinary animations has to agree with this one, so its rows are built for
	// the same key and path.
	const animated = { track: new Animation("", path, 60, 0), key: track.keyFrameAnimations![0] } as unknown as TrackKey;
	const rowsOfKeys: [Row<never>[], object][] = [
		...track.keyFrameAnimations!.map((key): [Row<never>[], object] => [getKeySection(key, track, session)!.rows, key]),
		[getKeyRows(animated, () => {}) as Row<never>[], animated.key],
	];
	for (const [rows, key] of rowsOfKeys) {
		const shown = listShownFields(rows, key, editor).map(({ row }) => row);
		// Frame is a number too but never an angle, and the switches of the tangents have no unit.
		const numbers = shown.filter(({ kind, label }) => (kind === "number" || kind === "vector") && label !== "Frame");
		expect(numbers.map((row) => (row as { asDegrees?: boolean }).asDegrees)).toEqual(numbers.map(() => asDegrees));
		// A value and two tangents at least. Without this, an empty list would pass the comparison
		// above.
		expect(numbers.length).toBeGreaterThanOrEqual(3);
	}
	session.close();
});

test("a new rotation's curves have room for half a turn, others for their largest value", () => {
	const view = new CurvesView();
	const track = (propertyPath: string, value: number) => ({
		propertyPath,
		keyFrameAnimations: [0, 60].map((frame) => ({ type: "key" as const, frame, value })),
	});
	const scales = [track("rotation.y", 0), track("position.x", 0), track("rotation.y", 1)].map((track) => {
		computeYScale(view, track, 400);
		return view.yScale;
	});
	// At a height of 400, half a turn gets 200, so the scale is 200 / π. A largest value of 1 gets
	// 100, and a position that is 0 throughout falls back to a scale of 1.
	expect(scales).toEqual([200 / Math.PI, 1, 100]);
});

test("many small steps of a trackpad zoom the curves as far as one of a wheel, and what is below the pointer stays", () => {
	const [wheel, trackpad] = [new CurvesView(), new CurvesView()];
	const pointer = { x: 200, y: 50 };
	wheel.zoomBy(-100, pointer);
	// 50 steps of -2 add up to the -100 of the wheel, so the factors of the steps have to multiply
	// to the same zoom. A step of 0 must leave it alone.
	for (let step = 0; step < 50; step++) {
		trackpad.zoomBy(-2, pointer);
		trackpad.zoomBy(0, pointer); // sideways
	}
	expect(wheel.zoom).toBeGreaterThan(1);
	expect([trackpad.zoom, trackpad.x, trackpad.y]).toEqual([wheel.zoom, wheel.x, wheel.y].map((value) => expect.closeTo(value, 6)));
	// Before the zoom, the point below the pointer is at 200. Taking off the shift and dividing by
	// the zoom has to give 200 again.
	expect((pointer.x - wheel.x) / wheel.zoom).toBeCloseTo(pointer.x, 6);
});

test("every field of every key is edited, undone, redone and written, and the scene counts as saved", async () => {
	const { editor, scene } = createSelectingEditor();
	await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
	// The ground is what choose picks for entity fields. Away from the origin, its middle gives a
	// contact point of [100,0,0], which tells a choice of mesh from every other edit.
	(scene.getNodeById("ground") as Mesh).position.set(100, 0, 0);
	// Gives the two metadata paths of the record a Vector2 and a Color4 to animate.
	scene.getNodeById("sphere")!.metadata = { offset: new Vector2(0, 0), tint: new Color4(0, 0, 0, 0) };
	// Sound keys have rows only while a buffer is there. Its 2 seconds at 60 frames per second
	// allow end frames up to 120, so 90 can still grow.
	Object.defineProperty(scene.getNodeById("wind"), "sound", { value: { buffer: { duration: 2 }, play() {}, stop() {} } });
	const session = new CinematicSession(editor as unknown as Editor);
	session.open();
	session.take(structuredClone(record));
	const read = () => JSON.stringify(session.collect());
	// Keys are remembered by their position and looked up afresh by find, so no step relies on an
	// object or on rows from before an undo.
	const keyPaths = session.cinematic.tracks.flatMap((track, index) => getTimelineKeys(track).map((_, key) => [index, key] as const));
	const labels = new Map<string, string[]>();
	for (const [trackIndex, keyIndex] of keyPaths) {
		const find = () => {
			const track = session.cinematic.tracks[trackIndex]!;
			const key = getTimelineKeys(track)[keyIndex]!;
			const { title, rows } = getKeySection(key, track, session)!;
			return { key, title, fields: listShownFields(rows, key, editor) };
		};
		const { title, fields } = find();
		const shown = fields.map(({ row }) => String(row.label ?? row.property));
		// Keys with the same title add to one list without duplicates, in the order of first
		// sight; the four events together show all the fields of "Event".
		labels.set(title, [...new Set([...(labels.get(title) ?? []), ...shown])]);
		for (const [index, label] of shown.entries()) {
			const [before, field] = [read(), find().fields[index]!];
			// A converted field shows something else than it stores: the event type shows "none"
			// or a type, but stores the whole data. The choice has to start from what is shown.
			const { convert } = getFieldOptions(field.row, field.object, editor) as { convert?: { show(stored: unknown): unknown } };
			// A property may be a path, such as "key1.frame" of a cut.
			const stored = (field.row.property as string).split(".").reduce((object: PlainRecord, name) => object[name], field.object);
			editField(field, choose(field, convert ? convert.show(stored) : stored, editor), editor);
			const after = read();
			expect(after, `${title}: ${label}`).not.toBe(before);
			// A crate that is pushed beside its middle spins.
			expect(after.includes('"contactPoint":[100,0,0]')).toBe(label === "Mesh");
			undo();
			expect(read(), `undo of ${title}: ${label}`).toBe(before);
			redo();
			expect(read(), `redo of ${title}: ${label}`).toBe(after);
			// Leaves the record as it was for the next field.
			undo();
		}
	}
	expect(Object.fromEntries(labels)).toEqual({
		Key: ["Frame", "Value", "In Tangents", "inTangent", "Out Tangents", "outTangent"],
		"Key Cut": ["Frame", "End", "New", "In Tangents", "inTangent", "Out Tangents", "outTangent"],
		Sound: ["Frame", "Start Frame", "End Frame"],
		"Animation Group": ["Frame", "Speed", "Start Frame", "End Frame", "Repeat Count"],
		Event: ["Frame", "Event Type", "Event Name", "Enabled", "Node", "Force", "Contact Point", "Radius", "Mesh"],
	});
	expect(hasUnsavedEdits()).toBe(false);
	const cut = getTimelineKeys(session.cinematic.tracks[0]!).find((key) => key.type === "cut")!;
	// The frame field writes key1 only, and its follow step copies the frame to key2. Undo has to
	// run that step too, or key1 would be back at 60 with key2 still at 61.
	expect(isCinematicKeyCut(cut) && cut.key1.frame === cut.key2.frame).toBe(true);
	session.close();
});
