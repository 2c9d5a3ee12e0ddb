// What effects must know of each pixel besides its colour: which way the surface faces, how far it has moved, how much it
// mirrors. The one drawing of the scene writes it into textures of their own, while an effect asks for it.

import { context, mrt } from "three/tsl";
import {
	BlendMode,
	DepthTexture,
	type Camera as DrawnCamera,
	FloatType,
	HalfFloatType,
	MaterialBlending,
	NearestFilter,
	type Node,
	type NodeBuilder,
	NodeMaterial,
	RenderTarget,
	type Texture,
	UnsignedByteType,
	type WebGPURenderer,
} from "three/webgpu";
import { asNode, asValue, tsl, type Value } from "../shaderWords.ts";
import type { SurfaceShape } from "../surface/surfaceShape.ts";
import { CameraMemory } from "./cameraMemory.ts";
import { ownMovement } from "./movement.ts";

const { vec2, vec4 } = tsl;

/** Own movement, and the normal in the view's space; see `readNormal`. */
const way = tsl.property("vec4", "factWay", vec4(0, 0, 0, 0));
/** How much of each colour is mirrored, and roughness. */
const gloss = tsl.property("vec4", "factGloss", vec4(0, 0, 0, 0));

/** Things that tell nothing leave zeros, and so does the background. */
const outputs = mrt({ output: asNode(tsl.output), way: asNode(way), gloss: asNode(gloss) });
for (const name of ["way", "gloss"]) {
	outputs.setClearColor(name, 0, 0);
	// As colours blend: so the zeros of see-through things leave the facts of what is behind them.
	outputs.setBlendMode(name, new BlendMode(MaterialBlending));
}
/** Shaders are kept by this: with facts they are others. */
const factContext = context({});

/** A target for one camera's pictures of the scene. Its first texture gets the colours. */
export class FactTarget extends RenderTarget {
	readonly memory = new CameraMemory();

	constructor(width: number, height: number) {
		super(width, height, { count: 3, type: HalfFloatType, depthTexture: new DepthTexture(width, height, FloatType) });
		this.texture.name = "output";
		this.way.name = "way";
		this.gloss.name = "gloss";
		this.gloss.type = UnsignedByteType;
		for (const texture of [this.way, this.gloss]) {
			texture.minFilter = texture.magFilter = NearestFilter;
		}
	}

	get way(): Texture {
		return this.textures[1]!;
	}

	get gloss(): Texture {
		return this.textures[2]!;
	}

	override dispose(): void {
		super.dispose();
		this.memory.forget();
	}
}

let memory: CameraMemory | null = null;

/** Draws what lies before the effects. Where the renderer's present target wants facts, they are written too. */
export function drawWithFacts(renderer: WebGPURenderer, camera: DrawnCamera, run: () => void): void {
	const target = renderer.getRenderTarget();
	if (!(target instanceof FactTarget)) {
		run();
		return;
	}
	const { contextNode } = renderer;
	renderer.contextNode = factContext;
	renderer.setMRT(outputs);
	memory = target.memory;
	memory.begin(camera);
	try {
		run();
	} finally {
		memory = null;
		renderer.setMRT(null);
		renderer.contextNode = contextNode;
	}
}

/** Lets the next drawn object read how it stood in the last picture. */
export function showFormerState(): void {
	memory?.show();
}

/** Tells whether the shader that is being built writes facts. */
export const writesFacts = ({ renderer }: NodeBuilder): boolean => renderer.getMRT() === outputs;

/** Comes last in the shader of a surface. See-through ones leave the facts of what is behind them. */
export function tellFacts(shape: SurfaceShape): void {
	if (shape.has("blended")) {
		return;
	}
	if (shape.has("behindAll")) {
		way.assign(vec4(0, 0, skyMark, 0));
		return;
	}
	const hasNormal = !shape.has("lines") && !shape.has("points");
	const normal = hasNormal ? packNormal(tsl.normalView) : vec2(0, 0);
	way.assign(vec4(ownMovement(), normal));
	if (shape.has("physical")) {
		gloss.assign(vec4(tsl.specularColorBlended.clamp(0, 1), tsl.roughness));
	}
}

/** Added to the normals of skies: without it they reach from -1 to 1. */
const skyMark = 3;

/** Tells from a packed normal whether it belongs to a sky: its walls are no walls of the scene. */
export const isSky = (packed: Value): Value => packed.x.greaterThan(1.5);

/** Only directions that the camera can see: those that face away a little, as bumps may, come close enough. */
function packNormal(normal: Value): Value {
	const [sum, flat] = [normal.x.abs().add(normal.y.abs(), normal.z.abs()), normal.xy];
	return flat.div(sum.max(1e-6));
}

/** Gives the normal in the view's space. */
export function readNormal(packed: Value): Value {
	const flat = packed.sub(vec2(isSky(packed).select(skyMark, 0), 0)).toVar();
	return tsl.vec3(flat, flat.x.abs().add(flat.y.abs()).oneMinus().max(0)).normalize();
}

/** A material whose whole shader is its own, for things that take no part in light: nothing shades them, and they mirror nothing. */
export class PlainMaterial extends NodeMaterial {
	override setupOutput(builder: NodeBuilder, color: Node): Node {
		if (!writesFacts(builder)) {
			return color;
		}
		tsl.output.assign(asValue(color));
		if (this.depthWrite) {
			// Blended or not, this takes the place of what they hide.
			way.assign(vec4(0, 0, skyMark, 1));
			gloss.assign(vec4(0, 0, 0, 1));
		}
		return outputs as unknown as Node;
	}
}
