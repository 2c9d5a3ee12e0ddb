import { add, cross, dot, normalize, subtract, type Triple } from "./triple.ts";

/** The directions in which a character stands and looks, in the world. */
export interface RagdollCharacterFrame {
	up: Triple;
	left: Triple;
	forward: Triple;
}

/** Shorter ones have no direction. */
const minLength = 1e-12;

const isShort = (vector: Triple) => dot(vector, vector) < minLength;
const flatten = (vector: Triple, up: Triple) => add(vector, up, -dot(vector, up));

/** `find` returns the position of the first of these bones that there is. */
export function computeCharacterFrame(pelvis: Triple, find: (...keys: string[]) => Triple | null): RagdollCharacterFrame {
	const head = find("head", "neck", "spine2", "spine1", "spine");
	const spine = head && subtract(head, pelvis);
	const up = spine && !isShort(spine) ? normalize(spine) : ([0, 1, 0] satisfies Triple);

	const [leftPoint, rightPoint] = [find("leftupleg", "leftarm", "leftshoulder"), find("rightupleg", "rightarm", "rightshoulder")];
	let lateral = flatten(leftPoint && rightPoint ? subtract(leftPoint, rightPoint) : [1, 0, 0], up);
	if (isShort(lateral)) {
		lateral = cross(up, Math.abs(up[0]) < 0.9 ? [0, 0, 1] : [0, 1, 0]);
	}
	const left = normalize(lateral);
	const forward = normalize(cross(up, left));

	const [foot, toes] = [find("leftfoot", "rightfoot"), find("lefttoebase", "righttoebase")];
	const toeDirection = foot && toes && flatten(subtract(toes, foot), up);
	const looksBack = toeDirection && !isShort(toeDirection) && dot(toeDirection, forward) < 0;
	return { up, left, forward: looksBack ? [-forward[0], -forward[1], -forward[2]] : forward };
}
