/*
 * Builds the panel in which the selected key of a cinematic is edited. The component takes the key
 * and its track from the session's view, and getKeySection chooses the rows by the kind of key.
 * The row builders share one bundle of session, track and two callbacks: follow brings the session
 * and the scene up to date, and settle sorts the keys before it does the same. Two weak maps
 * remember things about keys and event data between renders, without keeping them alive.
 */
import { type Node, Vector3 } from "korvale";
import {
	type AnyCinematicKey,
	type CinematicGroup,
	type CinematicKeyCut,
	type CinematicKeyEvent,
	type CinematicSound,
	type CinematicTrack,
	type CinematicValue,
	isCinematicGroup,
	isCinematicKeyCut,
	isCinematicKeyEvent,
	isCinematicSound,
} from "korvale-editor-tools";
import { X } from "lucide-react";
import { useLayoutEffect, useRef } from "react";
import type { SoundNode } from "../../../kinds/sound/sound-node.ts";
import { isColor3, isColor4, isVector2, isVector3 } from "../../../tools/guards/math.ts";
import { hasForm, measureBelow } from "../../../tools/node/models.ts";
import { Button } from "../../../ui/button.tsx";
import { cn } from "../../../ui/class-names.ts";
import { getObjectKey } from "../../../ui/object-key.ts";
import { aside, type FieldRow, on, type Row } from "../../fields/row-kinds.ts";
import { Rows } from "../../fields/rows.tsx";
import { isAngle } from "../../timeline/animated-value.ts";
import { getTangentRows } from "../../timeline/tangent-rows.ts";
import { takeCurrentValue } from "./edits/keys.ts";
import { settleOffer, sortKeys } from "./keys.ts";
import type { CinematicSession, EditedKey } from "./session.ts";

/** What the fields of a key do to the cinematic. */
interface Edited {
	session: CinematicSession;
	track: CinematicTrack;
	/** Updates the scene after a change of the key. */
	follow(): void;
	/** The frame of the key has changed: sorts the lists again. */
	settle(): void;
}

const getFrameRow = ({ follow, settle }: Edited): FieldRow<{ frame: number }> => ({
	kind: "number",
	label: "Frame",
	property: "frame",
	min: 0,
	step: 1,
	follow,
	settle,
});

/** Distances reach as far as the camera sees. */
function getStep({ session, track }: Edited): number {
	// With a far plane at 10000, the focus distance moves by 10 for each step; without a camera
	// the step is 0. Other values move by 0.01.
	return track.propertyPath === "depthOfField.focusDistance" ? (session.scene?.activeCamera?.maxZ ?? 0) / 1000 : 0.01;
}

/**
 * All three value rows edit the same property, and the type of the present value decides which one
 * is shown. It works for a plain key as well as for either side of a cut, since both have a value
 * of their own.
 */
function getValueRows(edited: Edited, label: string): Row<CinematicValue>[] {
	const { session, track, follow } = edited;
	const asDegrees = isAngle(track.propertyPath);
	return [
		{ kind: "number", label, property: "value", step: getStep(edited), asDegrees, when: ({ value }) => typeof value === "number", follow },
		{ kind: "vector", label, property: "value", asDegrees, when: ({ value }) => isVector2(value) || isVector3(value), follow },
		{ kind: "color", label, property: "value", when: ({ value }) => isColor3(value) || isColor4(value), follow },
		{ kind: "buttons", buttons: [{ text: "Set current value", run: (half) => takeCurrentValue(session, track, half) }] },
	];
}

/** The switch and the field of one side. */
const getTangentRowsOf = (side: "inTangent" | "outTangent", { track, follow }: Edited) =>
	getTangentRows(follow, isAngle(track.propertyPath)).filter(({ property }) => property === side);

const getKeyRows = (edited: Edited): Row<CinematicValue>[] => [
	getFrameRow(edited) as Row<CinematicValue>,
	...getValueRows(edited, "Value"),
	...getTangentRows(edited.follow, isAngle(edited.track.propertyPath)),
];

/**
 * A cut has two values at one frame: key1 ends the curve before it and key2 begins the one after
 * it. So only the in tangent of key1 and the out tangent of key2 are offered.
 */
const getCutRows = (edited: Edited): Row<CinematicKeyCut>[] => [
	{
		kind: "number",
		label: "Frame",
		property: "key1.frame",
		min: 0,
		step: 1,
		// The field writes key1 only. The frame is copied before the scene is updated, since a cut
		// moved from 60 to 75 would otherwise have its sides at two different frames.
		follow: ({ key1, key2 }) => {
			key2.frame = key1.frame;
			edited.follow();
		},
		settle: edited.settle,
	},
	on(({ key1 }) => key1, getValueRows(edited, "End")),
	on(({ key2 }) => key2, getValueRows(edited, "New")),
	on(({ key1 }) => key1, getTangentRowsOf("inTangent", edited)),
	on(({ key2 }) => key2, getTangentRowsOf("outTangent", edited)),
];

const getSoundRows = (edited: Edited): Row<CinematicSound>[] => {
	const { session, track, follow } = edited;
	const buffer = (track.sound as unknown as SoundNode).sound!.buffer!; // shown only while it is loaded
	// The length of the sound in frames: 2 seconds at 60 frames per second end at 120. A missing
	// or zero rate counts as 60.
	const last = buffer.duration * (session.cinematic.framesPerSecond || 60);
	// Start and end limit each other through the key's present values, so the fields can't put the
	// start behind the end.
	return [
		getFrameRow(edited) as Row<CinematicSound>,
		{ kind: "number", label: "Start Frame", property: "startFrame", step: 1, min: 0, max: ({ endFrame }) => endFrame, follow },
		{ kind: "number", label: "End Frame", property: "endFrame", step: 1, min: ({ startFrame }) => startFrame, max: last, follow },
	];
};

const getGroupRows = (edited: Edited): Row<CinematicGroup>[] => {
	// The range of the group itself bounds the start and end frames below.
	const { from, to } = edited.track.animationGroup!; // shown only while there is one
	const { follow } = edited;
	return [
		getFrameRow(edited) as Row<CinematicGroup>,
		on(getSpeed, [{ kind: "number", label: "Speed", property: "speed", step: 0.01, follow }]),
		{ kind: "number", label: "Start Frame", property: "startFrame", step: 1, min: from, max: ({ endFrame }) => endFrame, follow },
		{ kind: "number", label: "End Frame", property: "endFrame", step: 1, min: ({ startFrame }) => startFrame, max: to, follow },
		{ kind: "number", label: "Repeat Count", property: "repeatCount", step: 1, min: 0, max: 1000, follow },
	];
};

/** One object for each key, since a field belongs to the object that it edits. */
const speeds = new WeakMap<CinematicGroup, { speed: number }>();

/** A group with speed 0 would never end, so 0 is ignored. */
function getSpeed(key: CinematicGroup) {
	// The same wrapper is given for a key at each render. It holds no speed of its own but reads
	// the key, so it also shows changes made elsewhere.
	const speed = speeds.get(key) ?? {
		get speed() {
			return key.speed;
		},
		set speed(speed) {
			// With a speed of 1, typing 0 leaves 1. Negative speeds are taken as they are.
			key.speed = speed || key.speed;
		},
	};
	speeds.set(key, speed);
	return speed;
}

type EventData = NonNullable<CinematicKeyEvent["data"]>;

/**
 * The keys are the types as the list shows them, with "none" for an event without data. Each call
 * of make builds new data, so two events never share a vector that is edited in place.
 */
const eventTypes: Record<string, { text: string; make(): EventData | undefined }> = {
	none: { text: "None", make: () => undefined },
	event: { text: "Event", make: () => ({ type: "event", eventName: "my-event" }) },
	"set-enabled": { text: "Set Enabled", make: () => ({ type: "set-enabled", value: true, node: null }) },
	"apply-impulse": {
		text: "Apply Impulse",
		make: () => ({ type: "apply-impulse", radius: 0, mesh: null, force: Vector3.Zero(), contactPoint: Vector3.Zero() }),
	},
};

/**
 * The contact point that aimAtMiddle last set for this data. While the two are equal, the user
 * hasn't moved it.
 */
const middles = new WeakMap<EventData, Vector3>();

/** Pushed anywhere else, a mesh spins. The contact point goes to its middle, unless the user has put it somewhere. */
function aimAtMiddle(data: EventData): void {
	const node = data.type === "apply-impulse" ? (data.mesh as unknown as Node | null) : null; // the field takes nodes
	// Data without an entry compares with zero, where make puts the point. If a mesh around
	// [100,0,0] is chosen, the point goes there, and it moves on with the next mesh. Once the user
	// has typed [0,1,0], it stays.
	if (data.type === "apply-impulse" && data.contactPoint.equals(middles.get(data) ?? Vector3.Zero())) {
		const box = node && (hasForm(node) ? node.getHierarchyBoundingVectors(false) : measureBelow(node));
		// Without a mesh, or with nothing to measure, the point returns to zero.
		const middle = box ? Vector3.Lerp(box.min, box.max, 0.5) : Vector3.Zero();
		middles.set(data, middle);
		// Copied, not assigned: the fields may change the contact point in place, and the
		// remembered middle must not change with it.
		data.contactPoint.copyFrom(middle);
	}
}

/**
 * The first two rows edit the key, the others its data. Those are filtered by the type of the
 * data, and their property names are cast because each exists on some of the types only.
 */
const getEventRows = (edited: Edited): Row<CinematicKeyEvent>[] => {
	const scene = edited.session.scene!; // the cinematic is shown in it
	const { follow } = edited;
	const hasType = (type: EventData["type"]) => (data: EventData) => data.type === type;
	return [
		getFrameRow(edited) as Row<CinematicKeyEvent>,
		{
			kind: "list",
			label: "Event Type",
			property: "data",
			items: Object.entries(eventTypes).map(([value, { text }]) => ({ text, value })),
			convert: { show: (data?: EventData) => data?.type ?? "none", store: (type: string) => eventTypes[type]!.make() },
			follow,
		},
		on(
			({ data }) => data,
			[
				{ kind: "text", label: "Event Name", property: "eventName" as never, when: hasType("event") },
				{ kind: "switch", label: "Enabled", property: "value" as never, when: hasType("set-enabled"), follow },
				{ kind: "entity", label: "Node", property: "node" as never, scene, when: hasType("set-enabled"), follow },
				{ kind: "vector", label: "Force", property: "force" as never, when: hasType("apply-impulse") },
				{ kind: "vector", label: "Contact Point", property: "contactPoint" as never, when: hasType("apply-impulse") },
				{
					kind: "number",
					label: "Radius",
					tooltip: "Put 0 to ignore the radius and apply impulse on all meshes or selected mesh",
					property: "radius" as never,
					min: 0,
					step: 0.01,
					// The radius is offered only while no mesh is chosen.
					when: (data) => data.type === "apply-impulse" && !data.mesh,
				},
				{ kind: "entity", label: "Mesh", property: "mesh" as never, scene, when: hasType("apply-impulse"), follow: aimAtMiddle },
			],
		),
	];
};

/** The rows for a key; none while the object that it plays is missing. */
export function getKeySection(
	key: AnyCinematicKey,
	track: CinematicTrack,
	session: CinematicSession,
): { title: string; rows: Row<never>[] } | null {
	const follow = () => {
		settleOffer(track, key);
		session.change();
		session.updateTracksAtCurrentTime();
	};
	// Sorts first, so that the scene is updated from lists that are in order again.
	const settle = () => {
		sortKeys(session.cinematic.tracks);
		follow();
	};
	const edited = { session, track, follow, settle };
	const { sound, animationGroup } = track;
	const section = <K,>(title: string, rows: Row<K>[]) => ({ title, rows: aside(rows, session.source) as Row<never>[] }); // drawn for this key only
	if (isCinematicKeyCut(key)) {
		return section("Key Cut", getCutRows(edited));
	}
	if (isCinematicSound(key)) {
		// getSoundRows reads the buffer without a check and relies on this one, as getGroupRows
		// relies on the check for the group below.
		return (sound as unknown as SoundNode | null)?.sound?.buffer ? section("Sound", getSoundRows(edited)) : null;
	}
	if (isCinematicGroup(key)) {
		return animationGroup ? section("Animation Group", getGroupRows(edited)) : null;
	}
	// Cuts, sounds and groups are dealt with above, so what is no event here is a plain key with a
	// value.
	return isCinematicKeyEvent(key) ? section("Event", getEventRows(edited)) : section("Key", getKeyRows(edited));
}

export function CinematicEditorInspector({ session }: { session: CinematicSession }) {
	const { editedKey } = session.view;
	// A scene is required as well, since the rows of events take it for granted.
	const isUsed = editedKey !== null && session.scene !== null;
	const panel = useRef<HTMLElement>(null);
	const key = editedKey?.key;
	// In a narrow tab, the panel appears where the key was pressed.
	useLayoutEffect(() => {
		// The timelines are looked for in the panel's parent, where the mark of a key carries the
		// same object key as the panel uses. The effect runs once the panel has taken its width,
		// and only when another key is selected, so editing a field doesn't scroll.
		const mark = key && panel.current!.parentElement!.querySelector(`[data-key][data-shown="${getObjectKey(key)}"]`);
		mark?.scrollIntoView({ block: "nearest", inline: "nearest" });
	}, [key]);
	return (
		// A narrow tab has no room for it beside the timelines while it is empty.
		<aside
			ref={panel}
			aria-label="Key"
			className={cn("relative w-56 shrink-0 flex-col overflow-y-auto border-l p-2 @4xl:flex @4xl:w-72", isUsed ? "flex" : "hidden")}
		>
			{isUsed ? (
				<>
					<KeyFields key={`${getObjectKey(editedKey.key)} ${editedKey.key.type}`} session={session} editedKey={editedKey} />
					<Button
						variant="ghost"
						size="icon-sm"
						title="Close"
						className="absolute top-2.5 right-2 @4xl:hidden"
						onClick={() => session.setView({ editedKey: null })}
					>
						<X />
					</Button>
				</>
			) : (
				<p className="m-auto text-center text-muted-foreground">Select an object to edit</p>
			)}
		</aside>
	);
}

/**
 * Its React key is made of the cinematic key and its type, so another key, or a key that changes
 * its type, gets fresh fields. It renders nothing while getKeySection has no rows to give.
 */
function KeyFields({ session, editedKey: { key, track } }: { session: CinematicSession; editedKey: EditedKey }) {
	const section = getKeySection(key, track, session);
	return section && <Rows rows={[{ kind: "section", ...section }]} object={key as never} editor={session.editor} />;
}
