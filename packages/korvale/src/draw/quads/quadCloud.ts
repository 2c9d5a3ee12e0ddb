import {
	BufferAttribute,
	DoubleSide,
	DynamicDrawUsage,
	InstancedBufferGeometry,
	InstancedInterleavedBuffer,
	InterleavedBufferAttribute,
	Mesh,
	NodeMaterial,
	type Texture,
} from "three/webgpu";
import { noteChange } from "../changes.ts";
import { asNode, tsl, type Value } from "../shaderWords.ts";
import { setBlending } from "../surface/blending.ts";
import { evenDepth, fogged } from "../surface/finishColor.ts";
import { pictureNode } from "../textures/pictureNode.ts";

/** Numbers of one square: place and turn; width, height and the way it goes, as two angles; part of the picture; colour. */
const numbersPerQuad = 16;

/**
 * Where squares face. "camera": the viewer. "upright": the viewer, but standing on the ground. "along": the viewer, drawn
 * along their way. "across": their way.
 */
export type Facing = "camera" | "upright" | "along" | "across";
const attributeNames = ["quadPlace", "quadSize", "quadPart", "quadColor"] as const;

export interface QuadLook {
	/** Null: plain squares. */
	picture: Texture | null;
	alphaMode: number;
	writesDepth: boolean;
	hasFog: boolean;
	facing?: Facing;
	/** The less there is of a colour, the whiter it is: for colours that are multiplied. */
	fadesToWhite?: boolean;
	/** Depth is counted as the surfaces of the scene count it. */
	hasEvenDepth?: boolean;
}

const isSameLook = (a: QuadLook, b: QuadLook) =>
	(a.picture === null) === (b.picture === null) &&
	a.alphaMode === b.alphaMode &&
	a.writesDepth === b.writesDepth &&
	a.hasFog === b.hasFog &&
	a.facing === b.facing &&
	a.fadesToWhite === b.fadesToWhite &&
	a.hasEvenDepth === b.hasEvenDepth;

/** Thousands of small pictures that face the camera, drawn with one call. */
export class QuadCloud {
	readonly drawn: Mesh;
	/** Fill it, then call `write`. */
	readonly next = new Float32Array(numbersPerQuad);
	private numbers = new Float32Array(0);
	private hasChanged = false;
	private buffer: InstancedInterleavedBuffer | null = null;
	private geometry = new InstancedBufferGeometry();
	private look: QuadLook | null = null;
	private picture: Value | null = null;

	constructor() {
		this.drawn = new Mesh(this.geometry, new NodeMaterial());
		this.drawn.frustumCulled = false;
		this.drawn.matrixAutoUpdate = false;
		this.drawn.visible = false;
	}

	/** Makes room for so many squares. */
	reserve(count: number): void {
		if (this.numbers.length >= count * numbersPerQuad) {
			return;
		}
		this.geometry.dispose();
		this.numbers = new Float32Array(Math.max(64, 2 ** Math.ceil(Math.log2(count))) * numbersPerQuad);
		this.buffer = new InstancedInterleavedBuffer(this.numbers, numbersPerQuad);
		this.buffer.setUsage(DynamicDrawUsage);
		this.geometry = new InstancedBufferGeometry();
		this.geometry.setAttribute(
			"position",
			new BufferAttribute(new Float32Array([-0.5, -0.5, 0, 0.5, -0.5, 0, 0.5, 0.5, 0, -0.5, 0.5, 0]), 3),
		);
		this.geometry.setIndex([0, 1, 2, 0, 2, 3]);
		for (const [index, name] of attributeNames.entries()) {
			this.geometry.setAttribute(name, new InterleavedBufferAttribute(this.buffer, 4, index * 4));
		}
		this.drawn.geometry = this.geometry;
	}

	/** Takes over one square. Numbers are compared with those shown last: while nothing moves, no new picture is needed. */
	write(index: number): void {
		const { next, numbers } = this;
		const at = index * numbersPerQuad;
		for (let number = 0; number < numbersPerQuad; number++) {
			if (numbers[at + number] !== next[number]) {
				numbers[at + number] = next[number]!;
				this.hasChanged = true;
			}
		}
	}

	/** Draws the first `count` squares from now on. */
	show(count: number, look: QuadLook): void {
		this.geometry.instanceCount = count;
		this.drawn.visible = count > 0;
		if (this.hasChanged && this.buffer) {
			this.buffer.needsUpdate = true;
			this.hasChanged = false;
		}
		if (!this.look || !isSameLook(this.look, look)) {
			(this.drawn.material as NodeMaterial).dispose();
			this.drawn.material = this.makeMaterial(look);
		} else if (this.picture && look.picture && this.picture.value !== look.picture) {
			this.picture.value = look.picture;
			noteChange();
		}
		this.look = look;
	}

	private makeMaterial(look: QuadLook): NodeMaterial {
		const { vec2, vec3, vec4 } = tsl;
		const [place, size, part, color] = attributeNames.map((name) => tsl.attribute(name, "vec4")) as [Value, Value, Value, Value];
		const corner = tsl.positionGeometry;
		const material = new NodeMaterial();

		const center = tsl.cameraViewMatrix.mul(vec4(place.x, place.y, place.z.negate(), 1)).toVar();
		const [sine, cosine] = [place.w.sin(), place.w.cos()];
		const flat = vec2(corner.x.mul(size.x), corner.y.mul(size.y)).toVar();
		const turned = vec2(flat.x.mul(cosine).sub(flat.y.mul(sine)), flat.x.mul(sine).add(flat.y.mul(cosine))).toVar();
		const [right, up] = getAxes(look.facing ?? "camera", size);
		const at = center.xyz.add(right.mul(turned.x)).add(up.mul(turned.y)).toVarying("quadAt");
		material.vertexNode = asNode(tsl.cameraProjectionMatrix.mul(vec4(at, 1)));

		const uv = vec2(part.x.add(part.z.mul(corner.x.add(0.5))), part.y.add(part.w.mul(corner.y.add(0.5).oneMinus()))).toVarying("quadUV");
		this.picture = look.picture && pictureNode(look.picture);
		const tint = vec4(color).toVarying("quadTint");
		const shade = (this.picture ? this.picture.sample(uv).mul(tint) : tint).toVar();
		const clear = look.hasFog ? fogged(shade.rgb, at.z.abs()) : shade.rgb;
		const shown = vec4(look.fadesToWhite ? tsl.mix(vec3(1), clear, shade.a) : clear, shade.a);
		material.fragmentNode = asNode(
			tsl.Fn(() => {
				// Corners that show nothing must not hide what lies behind.
				shade.a.lessThan(0.004).discard();
				return shown;
			})(),
		);
		if (look.hasEvenDepth) {
			material.depthNode = asNode(evenDepth(at.z));
		}
		setBlending(material, look.alphaMode !== 0, look.alphaMode);
		material.depthWrite = look.writesDepth;
		material.side = DoubleSide;
		return material;
	}

	dispose(): void {
		this.geometry.dispose();
		(this.drawn.material as NodeMaterial).dispose();
	}
}

/** What is right and what is up for a square, as the camera sees it. */
function getAxes(facing: Facing, size: Value): [right: Value, up: Value] {
	const { vec3, vec4, cross, normalize } = tsl;
	if (facing === "camera") {
		return [vec3(1, 0, 0), vec3(0, 1, 0)];
	}
	const intoView = (x: Value | number, y: Value | number, z: Value | number) => tsl.cameraViewMatrix.mul(vec4(x, y, z, 0)).xyz;
	if (facing === "upright") {
		return [vec3(1, 0, 0), intoView(0, 1, 0)];
	}
	const [turn, rise] = [size.z, size.w];
	const way = intoView(turn.cos().mul(rise.cos()), rise.sin(), turn.sin().mul(rise.cos()).negate()).toVar();
	if (facing === "along") {
		const up = normalize(vec3(way.x, way.y, 1e-5)).toVar();
		return [vec3(up.y, up.x.negate(), 0), up];
	}
	const right = normalize(cross(way, intoView(0.01, 1, 0.02))).toVar();
	return [right, cross(right, way)];
}
