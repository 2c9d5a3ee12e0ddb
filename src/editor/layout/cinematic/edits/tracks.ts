import type { CinematicTrack, CinematicValueKey } from "korvale-editor-tools";
import { runEdit } from "../../../edits/edit.ts";
import { removeFrom, takeOutOf } from "../../../edits/list-order.ts";
import { copyValue, isTurnedByQuaternion, readAnimatedValue, rotateByEulerAngles } from "../../../timeline/animated-value.ts";
import { isTrackInFilter } from "../filter.ts";
import type { CinematicSession } from "../session.ts";
import { findTarget } from "../target.ts";
import { type CinematicEdit, editCinematic, makeSteps } from "./edit.ts";

export function addTrack(session: CinematicSession, track: CinematicTrack): void {
	const { tracks } = session.cinematic;
	editCinematic(session, { redo: () => tracks.push(track), undo: () => removeFrom(tracks, [track]) });
	// Otherwise, adding would seem to do nothing: a new track has no name yet.
	if (!isTrackInFilter(track, session.view.tracksFilter)) {
		session.setView({ tracksFilter: "" });
	}
}

export function removeTrack(session: CinematicSession, track: CinematicTrack): void {
	let putBack = () => {};
	editCinematic(session, {
		redo: () => {
			putBack = takeOutOf(session.cinematic.tracks, new Set([track]));
		},
		undo: () => putBack(),
	});
}

/** One second during which the property keeps its present value. */
const makeFirstKeys = (value: unknown): CinematicValueKey[] => [0, 60].map((frame) => ({ type: "key", frame, value: copyValue(value) }));

export interface PropertyTrackOptions {
	defaultRenderingPipeline?: boolean;
	volumetricLightScattering?: boolean;
	propertyPath?: string;
}

/** Does nothing for properties of a disabled effect. */
export function addPropertyTrack(session: CinematicSession, options: PropertyTrackOptions = {}): void {
	const node = findTarget(options);
	const track: CinematicTrack = { node, keyFrameAnimations: [], ...options };
	if (options.propertyPath) {
		if (!node) {
			return;
		}
		const value = readAnimatedValue(node, options.propertyPath);
		track.keyFrameAnimations = value === undefined ? [] : makeFirstKeys(value);
	}
	addTrack(session, track);
}

/**
 * Wraps an edit that makes a track animate a property. Euler angles are ignored while the node has a quaternion, so the edit
 * replaces that by angles, and its undo restores it. This also changes the scene.
 */
function editTarget(session: CinematicSession, object: object, path: string | undefined, edit: CinematicEdit): void {
	if (!path || !isTurnedByQuaternion(object, path)) {
		editCinematic(session, edit);
		return;
	}
	let undoRotation = () => {};
	const steps = makeSteps(session, {
		redo() {
			undoRotation = rotateByEulerAngles(object, path);
			edit.redo();
		},
		undo() {
			edit.undo();
			undoRotation();
		},
	});
	runEdit({ objects: [object], ...steps });
}

/** If the new target has the same property, the keys stay. */
export function setTrackTarget(session: CinematicSession, track: CinematicTrack, node: object): void {
	const { node: oldNode, propertyPath, keyFrameAnimations } = track;
	if (node === oldNode) {
		return;
	}
	const keeps = propertyPath === undefined || readAnimatedValue(node, propertyPath) !== undefined;
	const edit = {
		redo: () => Object.assign(track, { node }, !keeps && { propertyPath: undefined, keyFrameAnimations: [] }),
		undo: () => Object.assign(track, { node: oldNode, propertyPath, keyFrameAnimations }),
	};
	editTarget(session, node, keeps ? propertyPath : undefined, edit);
}

export function setTrackProperty(session: CinematicSession, track: CinematicTrack, object: object, path: string): void {
	const { propertyPath, keyFrameAnimations } = track;
	const undoRotation = rotateByEulerAngles(object, path);
	const keys = makeFirstKeys(readAnimatedValue(object, path));
	undoRotation();
	const edit = {
		redo: () => Object.assign(track, { propertyPath: path, keyFrameAnimations: keys }),
		undo: () => Object.assign(track, { propertyPath, keyFrameAnimations }),
	};
	editTarget(session, object, path, edit);
}
