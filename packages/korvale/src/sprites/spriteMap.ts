import type { ShaderContext } from "../draw/surface/shaderContext.ts";
import { ShaderMaterial } from "../materials/shaderMaterial.ts";
import type { Vector2 } from "../maths/vector2.ts";
import type { Vector3 } from "../maths/vector3.ts";
import { MeshBuilder } from "../meshes/builders/meshBuilder.ts";
import type { Mesh } from "../meshes/mesh.ts";
import type { Scene } from "../scene/index.ts";
import { RawTexture } from "../textures/rawTexture.ts";
import type { Texture } from "../textures/texture.ts";
import type { SheetCell } from "./spriteManager.ts";

/** An atlas with its frames in a list: cells name them by their index in it. */
export interface SpriteMapAtlas {
	frames: { filename: string; frame: SheetCell }[];
	meta?: { image?: string };
}

export interface SpriteMapOptions {
	/** From 1 to 8. Later layers lie over earlier ones. */
	layerCount: number;
	/** Cells across and up. */
	stageSize: Vector2;
	/** Size of the plane in the scene. */
	outputSize: Vector2;
	colorMultiply: Vector3;
	/** Columns are counted from the left, else from the right. */
	flipU?: boolean;
}

/** What the cells of one layer show, as a texture that the shader reads: the number of a frame plus one in two bytes. */
export class TileBuffer extends RawTexture {
	readonly cells: Uint8Array;

	constructor(stage: Vector2, data: Uint8Array | null, scene: Scene) {
		const cells = data ?? new Uint8Array(stage.x * stage.y * 4);
		// The scene doesn't list it: it is no texture of the user's.
		super(cells, stage.x, stage.y, scene.getEngine());
		this.cells = cells;
	}

	/** Rows are counted from the bottom. What lies outside is ignored. */
	set(column: number, row: number, frame: number): void {
		const { width, height } = this.getSize();
		if (column >= 0 && column < width && row >= 0 && row < height) {
			this.cells.set([(frame + 1) & 255, (frame + 1) >> 8], (row * width + column) * 4);
			this.internalTexture!.version++; // there until the end
		}
	}
}

/** Frames that stand beside each other in the table of the shader; each takes two texels. */
const framesInRow = 512;

const twoBytes = (number: number) => [number & 255, (number >> 8) & 255];

function createFrameTable({ frames }: SpriteMapAtlas, scene: Scene): RawTexture {
	const height = Math.max(1, Math.ceil(frames.length / framesInRow));
	const table = new Uint8Array(framesInRow * height * 8);
	for (const [index, { frame }] of frames.entries()) {
		table.set([frame.x, frame.y, frame.w, frame.h].flatMap(twoBytes), index * 8);
	}
	return new RawTexture(table, framesInRow * 2, height, scene.getEngine());
}

/** Reads single texels: smoothing would let the neighbours of a frame bleed in at its edges. */
function paint({ tsl, uniform, texture, count, uv, hasTexture }: ShaderContext) {
	const { vec2, vec3, vec4, ivec2, int, max, min } = tsl;
	const stage = uniform("stageSize", "vec2");
	const across = tsl.mix(uv.x.oneMinus(), uv.x, uniform("flipU", "float"));
	const at = vec2(across, uv.y).mul(stage).toVar();
	const cell = min(max(at.floor(), vec2(0, 0)), stage.sub(1)).toVar();
	const inside = at.sub(cell).toVar();
	const byte = (value: typeof at) => value.mul(255).add(0.5).floor();
	const number = (low: typeof at, high: typeof at) => byte(low).add(byte(high).mul(256));
	let color = vec3(0, 0, 0);
	let alpha = tsl.float(0);
	for (let layer = 0; layer < count("tileMaps"); layer++) {
		const tile = texture("tileMaps", layer).load(ivec2(cell)).toVar();
		const entry = number(tile.r, tile.g).toVar();
		const offset = max(entry.sub(1), 0).toVar();
		const line = offset.div(framesInRow).floor().toVar();
		const column = offset.sub(line.mul(framesInRow)).mul(2).toVar();
		const corner = texture("frames")
			.load(ivec2(int(column), int(line)))
			.toVar();
		const size = texture("frames")
			.load(ivec2(int(column.add(1)), int(line)))
			.toVar();
		const [width, height] = [number(size.r, size.g), number(size.b, size.a)];
		const x = number(corner.r, corner.g).add(min(inside.x.mul(width).floor(), width.sub(1)));
		const y = number(corner.b, corner.a).add(min(inside.y.oneMinus().mul(height).floor(), height.sub(1)));
		const texel = texture("spriteSheet")
			.load(ivec2(int(x), int(y)))
			.toVar();
		const share = texel.a.mul(min(entry, 1)).mul(hasTexture("spriteSheet")).toVar();
		const both = share.add(alpha.mul(share.oneMinus())).toVar();
		color = texel.rgb.mul(share).add(color.mul(alpha).mul(share.oneMinus())).div(max(both, 1e-4)).toVar();
		alpha = both;
	}
	return vec4(color.mul(uniform("colorMul", "vec3")), alpha);
}

/** A plane of equal cells, each of which shows a frame of an atlas in every layer. */
export class SpriteMap {
	name: string;
	readonly atlasJSON: SpriteMapAtlas;
	readonly spriteSheet: Texture;
	readonly options: SpriteMapOptions;
	/** One unit wide and high, and scaled to `outputSize`. */
	readonly outputPlane: Mesh;
	/** Its values "stageSize", "colorMul" and "tileMaps" are live. */
	readonly material: ShaderMaterial;
	/** One for each layer. */
	tileMaps: TileBuffer[];
	private readonly _frames: RawTexture;

	constructor(name: string, atlasJSON: SpriteMapAtlas, spriteSheet: Texture, options: SpriteMapOptions, scene: Scene) {
		this.name = name;
		this.atlasJSON = atlasJSON;
		this.spriteSheet = spriteSheet;
		this.options = options;
		this._frames = createFrameTable(atlasJSON, scene);
		this.material = new ShaderMaterial(`${name}:material`, scene, { paint }, { needAlphaBlending: true });
		this.material.backFaceCulling = false;
		this.outputPlane = MeshBuilder.CreatePlane(`${name}:output`, { size: 1 }, scene);
		this.outputPlane.material = this.material;
		this.outputPlane.scaling.set(options.outputSize.x, options.outputSize.y, 1);
		this.tileMaps = Array.from({ length: options.layerCount }, (_, layer) => this.createTileBuffer(null, layer));
		this.material
			.setTexture("spriteSheet", spriteSheet)
			.setTexture("frames", this._frames)
			.setFloat("flipU", options.flipU ? 1 : 0)
			.setVector2("stageSize", options.stageSize)
			.setVector2("outputSize", options.outputSize)
			.setVector3("colorMul", options.colorMultiply)
			.setTextureArray("tileMaps", this.tileMaps);
	}

	/** Without data it shows nothing yet. It counts once it stands in `tileMaps`. */
	createTileBuffer(data: Uint8Array | null, layer = 0): TileBuffer {
		const buffer = new TileBuffer(this.options.stageSize, data, this.outputPlane.getScene());
		buffer.name = `${this.name}:layer ${layer}`;
		return buffer;
	}

	/** Shows a frame in a cell. Rows are counted from the bottom; cells outside the stage are ignored. */
	changeTile(layer: number, column: number, row: number, frame: number): void {
		this.tileMaps[layer]?.set(column, row, frame);
	}

	dispose(): void {
		this.outputPlane.dispose();
		this.material.dispose();
		for (const texture of [...this.tileMaps, this._frames, this.spriteSheet]) {
			texture.dispose();
		}
	}
}
