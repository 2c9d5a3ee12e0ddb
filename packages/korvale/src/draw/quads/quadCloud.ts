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
import { asNode, tsl, type Value } from "../shaderWords.ts";
import { setBlending } from "../surface/blending.ts";
import { fogged } from "../surface/finishColor.ts";
import { pictureNode } from "../textures/pictureNode.ts";

/** Numbers of one square: place and turn; width, height and two free ones; part of the picture; colour. */
export const numbersPerQuad = 16;
const attributeNames = ["quadPlace", "quadSize", "quadPart", "quadColor"] as const;

export interface QuadLook {
	/** Null: plain squares. */
	picture: Texture | null;
	alphaMode: number;
	writesDepth: boolean;
	hasFog: boolean;
	/** Stands upright in the world and only turns towards the camera. */
	isUpright?: boolean;
}

const isSameLook = (a: QuadLook, b: QuadLook) =>
	(a.picture === null) === (b.picture === null) &&
	a.alphaMode === b.alphaMode &&
	a.writesDepth === b.writesDepth &&
	a.hasFog === b.hasFog &&
	a.isUpright === b.isUpright;

/** Thousands of small pictures that face the camera, drawn with one call. */
export class QuadCloud {
	readonly drawn: Mesh;
	/** Write here, then call `show`. */
	numbers = new Float32Array(0);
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

	/** Draws the first `count` squares from now on. `hasChanged`: their numbers are others than before. */
	show(count: number, look: QuadLook, hasChanged: boolean): void {
		this.geometry.instanceCount = count;
		this.drawn.visible = count > 0;
		if (hasChanged && this.buffer) {
			this.buffer.needsUpdate = true;
		}
		if (!this.look || !isSameLook(this.look, look)) {
			(this.drawn.material as NodeMaterial).dispose();
			this.drawn.material = this.makeMaterial(look);
		} else if (this.picture && look.picture && this.picture.value !== look.picture) {
			this.picture.value = look.picture;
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
		const up = look.isUpright ? tsl.cameraViewMatrix.mul(vec4(0, 1, 0, 0)).xyz : vec3(0, 1, 0);
		const at = center.xyz
			.add(vec3(turned.x, 0, 0))
			.add(up.mul(turned.y))
			.toVarying("quadAt");
		material.vertexNode = asNode(tsl.cameraProjectionMatrix.mul(vec4(at, 1)));

		const uv = vec2(part.x.add(part.z.mul(corner.x.add(0.5))), part.y.add(part.w.mul(corner.y.add(0.5).oneMinus()))).toVarying("quadUV");
		this.picture = look.picture && pictureNode(look.picture);
		const tint = vec4(color).toVarying("quadTint");
		const shade = (this.picture ? this.picture.sample(uv).mul(tint) : tint).toVar();
		const shown = look.hasFog ? vec4(fogged(shade.rgb, at.z.abs()), shade.a) : shade;
		material.fragmentNode = asNode(
			tsl.Fn(() => {
				// Corners that show nothing must not hide what lies behind.
				shade.a.lessThan(0.004).discard();
				return shown;
			})(),
		);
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
