// Shaders that materials bring along. A painting lists the values that it reads; they travel in the same table as those of
// all other surfaces, so that a change of one is a write into an array.

import type { NodeBuilder } from "three/webgpu";
import type { PaintedMaterial } from "../../materials/index.ts";
import { Color3 } from "../../maths/color.ts";
import { Matrix } from "../../maths/matrix.ts";
import type { BaseTexture } from "../../textures/index.ts";
import { lookBehind } from "../glass/glassShader.ts";
import { tsl, type Value } from "../shaderWords.ts";
import { bumpFrame, smoothNormal } from "./bumpFrame.ts";
import { inFog } from "./finishColor.ts";
import { readPlace } from "./placement.ts";
import { readProcessing } from "./readCommon.ts";
import { type Slot, slots } from "./slots.ts";
import { slotTexture } from "./slotTextures.ts";
import { SurfacePictures } from "./surfacePictures.ts";
import { type SurfaceReader, toLight } from "./surfaceReader.ts";
import { type SurfaceRow, surfaceRows } from "./surfaceRows.ts";
import type { SurfaceShape } from "./surfaceShape.ts";
import { lookAround } from "./surroundingsLight.ts";

/** How many numbers a value has. A colour is one that screens show; the shader gets it as an amount of light. */
const sizes = { number: 1, vector2: 2, vector3: 3, vector4: 4, color: 3, color4: 4 } as const;

type PlainKind = keyof typeof sizes;
export type PaintValueKind = PlainKind | "matrix";

/** What a picture holds: colours, other numbers, or bumps, which are flat where there is no picture. */
export type PaintTextureKind = "color" | "numbers" | "bumps";

export interface Painting {
	/** By the names of the material's properties; see `PaintedMaterial.getPaintValue`. */
	readonly values: Readonly<Record<string, PaintValueKind>>;
	readonly textures: Readonly<Record<string, PaintTextureKind>>;
	/** Gives the colour and alpha of a pixel, before any lamp shines on it. */
	paint(brush: Brush): Value;
	/** Gives the direction into which the surface looks, in the world. */
	bend?(brush: Brush): Value;
	/** Gives the place of a corner in the world. */
	move?(brush: Brush): Value;
	/** Gets the light that comes from the surface, and gives what is seen of it. */
	finish?(light: Value, brush: Brush): Value;
	/** Makes it a surface after physics. */
	substance?(brush: Brush): { metallic: Value; roughness: Value };
	/** It puts the scene's fog over its colours itself. */
	readonly bringsFog?: boolean;
	/** It reads `Brush.lookAround`. */
	readonly seesSurroundings?: boolean;
	/** It reads `Brush.lookBehind`; see `PaintedMaterial.isGlass`. */
	readonly seesBehind?: boolean;
}

/** Where a value, or a column of a matrix, stands in the table. */
interface PlacedValue {
	row: SurfaceRow;
	at: number;
	kind: PlainKind;
	property: string;
	/** The first of the property's numbers. */
	from: number;
}

/** Where the values of a painting stand in the table of surfaces. */
interface Plan {
	readonly id: number;
	readonly values: Map<string, PlacedValue>;
	readonly rows: SurfaceRow[];
	readonly slots: Map<string, Slot>;
}

const plans = new WeakMap<Painting, Plan>();
let nextId = 1;

/** Those that lamps, fog and surroundings read on every surface. */
const taken = new Set<SurfaceRow>([
	"color",
	"emissive",
	"ambient",
	"surface",
	"specular",
	"reflection",
	"turn",
	"lighting",
	"processing",
	"edges",
]);

const nameOfColumn = (matrix: string, column: number) => `${matrix}, column ${column}`;

/** What has to be placed: a matrix is too large for a row. */
const listValues = ({ values }: Painting): [name: string, Pick<PlacedValue, "kind" | "property" | "from">][] =>
	Object.entries(values).flatMap(([property, kind]) =>
		kind === "matrix"
			? [0, 1, 2, 3].map((column) => [nameOfColumn(property, column), { kind: "vector4", property, from: column * 4 }])
			: [[property, { kind, property, from: 0 }]],
	);

function planOf(painting: Painting): Plan {
	let plan = plans.get(painting);
	if (!plan) {
		plan = makePlan(painting);
		plans.set(painting, plan);
	}
	return plan;
}

function makePlan(painting: Painting): Plan {
	const textures = Object.keys(painting.textures);
	if (textures.length > slots.length) {
		throw new Error(`A surface can't have more than ${slots.length} pictures; this one wants ${textures.length}.`);
	}
	const slotOf = new Map(textures.map((name, index) => [name, slots[index]!]));
	const placed = new Set<SurfaceRow>([...slotOf.values()].flatMap((slot) => [`${slot}U`, `${slot}V`] as const));
	const free = surfaceRows.names.filter((row) => !taken.has(row) && !placed.has(row));
	const values: Plan["values"] = new Map();
	const rows: { row: SurfaceRow; used: number }[] = [];
	// The largest first, so that small ones fill the gaps.
	for (const [name, value] of listValues(painting).sort(([, a], [, b]) => sizes[b.kind] - sizes[a.kind])) {
		const size = sizes[value.kind];
		let place = rows.find(({ used }) => used + size <= 4);
		if (!place) {
			const row = free[rows.length];
			if (!row) {
				throw new Error("A surface can't have so many values.");
			}
			place = { row, used: 0 };
			rows.push(place);
		}
		values.set(name, { ...value, row: place.row, at: place.used });
		place.used += size;
	}
	return { id: nextId++, values, rows: rows.map(({ row }) => row), slots: slotOf };
}

/** Equal for materials that can share a compiled shader. */
export const paintingKey = (painting: Painting): string => `painted ${planOf(painting).id}`;

const numbers: number[] = [];

/** Writes a value as its numbers. */
function spread(value: unknown, { kind, at, from }: PlacedValue): void {
	if (typeof value === "number" || typeof value === "boolean") {
		numbers[at] = Number(value);
		return;
	}
	const list = Array.isArray(value) ? value : value instanceof Matrix ? value.m : null;
	const { x, y, z, w, r, g, b, a } = (value ?? {}) as Record<string, number | undefined>; // vectors and colours, told by their parts
	const parts = list ?? (r === undefined ? [x, y, z, w] : [r, g, b, a ?? 1]);
	for (let index = 0; index < sizes[kind]; index++) {
		const part = parts[from + index] ?? 0;
		numbers[at + index] = (kind === "color" || kind === "color4") && index < 3 ? toLight(part) : part;
	}
}

const black = new Color3(0, 0, 0);
const white = new Color3(1, 1, 1);

/** Takes over the present values of a material with a painting. */
export function readPainted(material: PaintedMaterial, reader: SurfaceReader): void {
	const { painting, isLit } = material;
	const plan = planOf(painting);
	const { shape, form } = reader;
	form.painting = painting;
	if (material.imageProcessingConfiguration) {
		readProcessing(material.imageProcessingConfiguration, reader);
	}
	shape.set("lit", isLit);
	shape.set("physical", isLit && painting.substance !== undefined);
	shape.set("physicalFalloff", painting.substance !== undefined);
	shape.set("alphaTest", material.transparencyMode === 1 || material.transparencyMode === 3);
	reader.writeGlow(black, 0, 0.4, false);
	if (isLit) {
		reader.writeColor("specular", painting.substance ? white : material.highlights, 1, 1, true);
		reader.write("surface", 0, 1, 1, 64);
		reader.write("lighting", 1, 1, 1, 0);
		reader.writeColor("ambient", black, 1, 1, false);
	}
	if (painting.seesSurroundings || (isLit && painting.substance)) {
		reader.reflection(reader.look.environment, white, reader.look.environmentStrength, false);
	}
	for (const row of plan.rows) {
		numbers.length = 0;
		numbers.push(0, 0, 0, 0);
		for (const value of plan.values.values()) {
			if (value.row === row) {
				spread(material.getPaintValue(value.property), value);
			}
		}
		reader.write(row, numbers[0]!, numbers[1]!, numbers[2]!, numbers[3]!);
	}
	for (const [name, slot] of plan.slots) {
		reader.ownPicture(slot, (material.getPaintValue(name) ?? null) as BaseTexture | null, painting.textures[name]!); // listed as a picture
	}
}

/** Words for places and directions as the library keeps them: mirrored along z. The brush has those of our world. */
type MirroredWord = Exclude<Extract<keyof typeof tsl, `${"position" | "normal" | "tangent" | "camera" | "model"}${string}`>, "normalize">;

/** The library's world is ours, mirrored along z. Gives a place or direction of the one in the other. */
export const flipZ = (value: Value): Value => tsl.vec3(value).mul(tsl.vec3(1, 1, -1));

/** A direction of the view's space. */
const toWorld = (direction: Value): Value => flipZ(direction.transformDirection(tsl.cameraWorldMatrix));

/** A matrix that makes things so many times as deep. */
const stretched = (z: number): Value => {
	const { mat4, vec4 } = tsl;
	return mat4(vec4(1, 0, 0, 0), vec4(0, 1, 0, 0), vec4(0, 0, z, 0), vec4(0, 0, 0, 1));
};

/**
 * What a painting works with. Its operations can be taken out of it: `paint: ({ value, uv }) => ...`. Places and directions
 * are those of the scene, as scripts know them.
 */
export class Brush {
	/** The words of the shader language. */
	readonly words = tsl as Omit<typeof tsl, MirroredWord>;
	private readonly plan: Plan;
	private readonly builder: NodeBuilder;
	private readonly shape: SurfaceShape;
	/** It works on the corners of triangles, before there are any pixels. */
	private readonly isAtCorner: boolean;

	constructor(painting: Painting, builder: NodeBuilder, shape: SurfaceShape, isAtCorner = false) {
		this.plan = planOf(painting);
		this.builder = builder;
		this.shape = shape;
		this.isAtCorner = isAtCorner;
	}

	private attribute(name: string, type: "vec2" | "vec3" | "vec4", missing: Value): Value {
		return this.builder.geometry!.hasAttribute(name) ? tsl.attribute(name, type) : missing;
	}

	/** Texture coordinates of the mesh. */
	get uv(): Value {
		return this.attribute("uv", "vec2", tsl.vec2(0, 0));
	}

	/** The second ones. */
	get uv2(): Value {
		return this.attribute("uv1", "vec2", tsl.vec2(0, 0));
	}

	/** Colour of the mesh's corners. */
	get vertexColor(): Value {
		return this.attribute("color", "vec4", tsl.vec4(1, 1, 1, 1));
	}

	/** Place on the mesh, before bones and the mesh's own place move it. */
	get meshPosition(): Value {
		return tsl.attribute("position", "vec3");
	}

	get meshNormal(): Value {
		return this.attribute("normal", "vec3", tsl.vec3(0, 1, 0));
	}

	/** Where it is in the world. */
	get position(): Value {
		return flipZ(this.isAtCorner ? tsl.positionLocal : tsl.positionWorld);
	}

	/** The direction of the surface in the world, without what `bend` does. */
	get normal(): Value {
		if (this.isAtCorner) {
			return this.builder.geometry!.hasAttribute("normal") ? flipZ(tsl.normalLocal) : tsl.vec3(0, 1, 0);
		}
		return toWorld(smoothNormal(this.shape.has("flat")));
	}

	/** The direction in the world in which pictures run from left to right. */
	get tangent(): Value {
		if (this.isAtCorner) {
			return this.turn(this.attribute("tangent", "vec4", tsl.vec4(1, 0, 0, 1)).xyz);
		}
		return toWorld(this.bumpFrame().along);
	}

	get cameraPosition(): Value {
		return flipZ(tsl.cameraPosition);
	}

	/** From the surface to the camera, in the world. */
	get toCamera(): Value {
		return this.cameraPosition.sub(this.position).normalize();
	}

	/** Carries places from the mesh's own space into the world; bones and shapes come before. */
	get world(): Value {
		const { x, y, z } = readPlace();
		const column = (part: "x" | "y" | "z" | "w") => tsl.vec4(x[part], y[part], z[part].negate(), part === "w" ? 1 : 0);
		return tsl.mat4(column("x"), column("y"), column("z"), column("w"));
	}

	/** From the world into the camera's space, where z says how far away something is. */
	get view(): Value {
		return stretched(-1).mul(tsl.cameraViewMatrix).mul(stretched(-1));
	}

	/** From the camera's space onto the screen. */
	get projection(): Value {
		return tsl.cameraProjectionMatrix.mul(stretched(-1));
	}

	/** Turns a direction of the mesh's own space as the mesh is turned; it keeps its length. */
	readonly turn = (direction: Value): Value => {
		const turned = this.world.mul(tsl.vec4(direction, 0)).xyz.toVar();
		return turned.mul(tsl.vec3(direction).length().div(turned.length().max(1e-6)));
	};

	/** A value that the painting lists. */
	readonly value = (name: string): Value => {
		const place = this.plan.values.get(name);
		if (!place && this.plan.values.has(nameOfColumn(name, 0))) {
			const [x, y, z, w] = [0, 1, 2, 3].map((column) => this.value(nameOfColumn(name, column)));
			return tsl.mat4(x!, y!, z!, w!);
		}
		if (!place) {
			throw new Error(`The painting reads "${name}", but doesn't list it.`);
		}
		const row = surfaceRows.row(place.row);
		const part = ["x", "y", "z", "w"].slice(place.at, place.at + sizes[place.kind]).join("");
		return (row as unknown as Record<string, Value>)[part]!; // each selection of parts is a value
	};

	/** A picture at these coordinates, which are scaled, turned and moved as the texture says. White where there is none. */
	readonly picture = (name: string, at = this.uv): Value => {
		const slot = this.slot(name);
		const place = tsl.vec3(at, 1);
		const along = surfaceRows.row(`${slot}U`);
		const across = surfaceRows.row(`${slot}V`);
		const color = slotTexture(slot).sample(tsl.vec2(tsl.dot(along.xyz, place), tsl.dot(across.xyz, place)));
		return tsl.vec4(color.rgb.mul(along.w), color.a);
	};

	/**
	 * What the material's mirror shows at this place: an amount of light, and whether anything stands there. `shift` moves it,
	 * as a share of the view.
	 */
	readonly mirrored = (shift: Value): Value => {
		const clip = tsl.cameraProjectionMatrix.mul(tsl.vec4(tsl.positionView, 1)).toVar();
		const place = clip.xy.div(clip.w).mul(0.5).add(0.5).add(shift).clamp(0.001, 0.999).toVar();
		const isFlipped = (this.builder as unknown as { isFlipY(): boolean }).isFlipY();
		const seen = this.picture("mirror", tsl.vec2(place.x.oneMinus(), isFlipped ? place.y : place.y.oneMinus())).toVar();
		return tsl.vec4(seen.rgb.max(0).pow(tsl.vec3(2.2)), seen.a.mul(this.hasPicture("mirror")));
	};

	/** 1 with a picture, 0 without one. */
	readonly hasPicture = (name: string): Value => surfaceRows.row(`${this.slot(name)}V`).w;

	/** A picture as it is. */
	readonly texture = (name: string, index = 0): Value => slotTexture(this.slot(this.plan.slots.has(name) ? name : `${name}[${index}]`));

	/** How many pictures a list of them has. */
	readonly count = (list: string): number => [...this.plan.slots.keys()].filter((name) => name.startsWith(`${list}[`)).length;

	/** A value of a shader material, with the type that the shader wants. */
	readonly uniform = (name: string, type: string): Value => {
		if (type === "mat4") {
			return this.plan.values.has(nameOfColumn(name, 0)) ? this.value(name) : stretched(1);
		}
		const size = type === "float" ? 1 : Number(type.at(-1));
		if (!this.plan.values.has(name)) {
			return [tsl.float(0), tsl.vec2(0, 0), tsl.vec3(0, 0, 0), tsl.vec4(0, 0, 0, 0)][size - 1]!;
		}
		const value = this.value(name);
		return size === 1 ? value.x : size === 2 ? value.xy : size === 3 ? value.xyz : value;
	};

	/** Soft irregular values from 0 to 1, one for each place in space. */
	noise(at: Value): Value {
		const { vec3, mix, dot } = tsl;
		const cell = at.floor().toVar();
		const inside = at.fract().toVar();
		const share = inside
			.mul(inside)
			.mul(vec3(3).sub(inside.mul(2)))
			.toVar();
		const corner = (x: number, y: number, z: number) =>
			dot(cell.add(vec3(x, y, z)), vec3(12.9, 78.2, 37.7))
				.sin()
				.mul(43758.55)
				.fract();
		const edge = (y: number, z: number) => mix(corner(0, y, z), corner(1, y, z), share.x);
		const side = (z: number) => mix(edge(0, z), edge(1, z), share.y);
		return mix(side(0), side(1), share.z).toVar();
	}

	/** The direction of the surface in the world with the bumps of a normal map. */
	bump(color: Value, strength: Value): Value {
		return this.lean(tsl.vec3(color).xy.mul(2).sub(1).mul(strength).toVar());
	}

	/** The direction of the surface in the world, tilted to the right and up as pictures lie on it. */
	lean(slope: Value): Value {
		if (this.isAtCorner) {
			return this.normal;
		}
		const { along, across, up } = this.bumpFrame();
		return toWorld(along.mul(slope.x).add(across.mul(slope.y), up));
	}

	private bumpFrame(): ReturnType<typeof bumpFrame> {
		return bumpFrame(this.uv, smoothNormal(this.shape.has("flat")));
	}

	/** What the scene's surroundings show in a direction; `blur` from 0 to 1, as roughness. Black without any. */
	lookAround(direction: Value, blur: Value): Value {
		return this.shape.has("surroundings")
			? lookAround(new SurfacePictures(this.shape, this.builder), flipZ(direction), blur)
			: tsl.vec3(0, 0, 0);
	}

	/** What stands behind the surface, seen in a direction of the world: an amount of light, and whether it hides the surroundings. */
	lookBehind(direction: Value, blur: Value): Value {
		const seen = lookBehind(flipZ(direction).transformDirection(tsl.cameraViewMatrix), blur, this.builder);
		return this.shape.has("surroundings") ? seen : tsl.vec4(seen.rgb, 1);
	}

	/** An amount of light with the scene's fog over it. */
	fog(light: Value): Value {
		return this.shape.has("fog") ? inFog(light) : light;
	}

	private slot(name: string): Slot {
		const slot = this.plan.slots.get(name);
		if (!slot) {
			throw new Error(`The painting reads the picture "${name}", but doesn't list it.`);
		}
		return slot;
	}
}
