/*
 * Describes the inspector's section for grounds: their size, their subdivisions and, once a height
 * map is set, how its image becomes hills. The rows edit the shape behind the mesh's metadata, and
 * a write there rebuilds the ground. The colour filter takes a detour, since the shape stores it
 * as an array: a Color3 is edited instead and written back after each change.
 */
import { Color3, type Mesh, type PlainRecord } from "korvale";
import type { EditorWindow } from "../../../../editor-window.ts";
import { on, type Row } from "../../../../fields/row-kinds.ts";
import { correctSubdivisions, rebuildGround } from "./ground.ts";
import { HeightMapSlot } from "./height-map.tsx";
import { getShape } from "./shapes.ts";

const getGround = (mesh: Mesh, editor: EditorWindow) => getShape(mesh, "Ground", (ground) => rebuildGround(editor, ground));

const hillRow = (label: string, property: string, min?: number, max?: number): Row<PlainRecord> => ({
	kind: "number",
	label,
	property,
	min,
	max,
	step: 1,
});

/** The weights of the image's channels, as a colour. */
class ColorFilter {
	readonly color: Color3;

	constructor(private readonly _shape: PlainRecord) {
		this.color = Color3.FromArray(_shape["colorFilter"] ?? [1, 1, 1]);
	}

	/**
	 * Assigns a whole array, since it is the write to the shape that rebuilds the ground; changing
	 * the Color3 alone doesn't.
	 */
	apply(): void {
		this._shape["colorFilter"] = this.color.asArray();
	}
}

/** One object for each ground, so that an edit of the colour continues when the panel is redrawn. */
const filters = new WeakMap<Mesh, ColorFilter>();

function getColorFilter(mesh: Mesh, editor: EditorWindow): ColorFilter {
	const known = filters.get(mesh);
	const stored: number[] = mesh.metadata?.["colorFilter"] ?? [1, 1, 1];
	// After red goes to 0.5, apply() has stored [0.5, 1, 1] and both sides join to "0.5,1,1", so
	// the same object goes on. If something else has changed the stored array, they differ and a
	// new filter starts from it.
	if (known && known.color.asArray().join() === stored.join()) {
		return known;
	}
	const filter = new ColorFilter(getGround(mesh, editor)!); // asked for grounds only
	filters.set(mesh, filter);
	return filter;
}

const hasHills = (shape: PlainRecord) => Boolean(shape["heightMapTexturePath"]);
const withHills = (mesh: Mesh, editor: EditorWindow) => {
	const shape = getGround(mesh, editor);
	return shape && hasHills(shape) ? shape : null;
};

export const groundSection: Row<Mesh> = {
	kind: "section",
	title: "Ground",
	when: (mesh) => mesh.metadata?.["type"] === "Ground",
	rows: [
		on(getGround, [
			{ kind: "number", label: "Width", property: "width", step: 0.1 },
			{ kind: "number", label: "Height", property: "height", step: 0.1 },
		]),
		on(
			(mesh, editor) => ({ mesh, shape: getGround(mesh, editor)! }), // asked for grounds only
			[
				{
					kind: "number",
					label: "Subdivisions",
					property: "shape.subdivisions",
					step: 1,
					min: 1,
					// A minimum of 1 suits a flat ground, but with a height map a settled 1
					// becomes 32.
					settle: ({ mesh }, editor) => correctSubdivisions(editor, mesh),
				},
			],
		),
		{ kind: "component", component: HeightMapSlot },
		on(withHills, [hillRow("Min Height", "minHeight"), hillRow("Max Height", "maxHeight")]),
		on(
			(mesh, editor) => (withHills(mesh, editor) ? getColorFilter(mesh, editor) : null),
			[{ kind: "color", label: "Filter", property: "color", follow: (filter) => filter.apply() }],
		),
		on(withHills, [hillRow("Alpha Filter", "alphaFilter", 0, 255), hillRow("Smooth Factor", "smoothFactor", 0, 32)]),
	],
};
