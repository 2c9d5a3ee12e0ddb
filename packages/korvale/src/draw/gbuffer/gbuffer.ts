// The G-buffer: what effects must know of each pixel besides its colour, which is its normal, velocity and reflectance. The
// one pass that draws the scene writes it into textures of their own, while an effect asks for it.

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
import type { ShaderVariant } from "../surface/shaderVariant.ts";
import { asNode, asValue, tsl, type Value } from "../tsl.ts";
import { CameraHistory } from "./cameraHistory.ts";
import { objectVelocity } from "./velocity.ts";

const { vec2, vec4 } = tsl;

/** Velocity of the object itself, and its normal in view space; see `readNormal`. */
const velocityNormal = tsl.property("vec4", "gbufferVelocityNormal", vec4(0, 0, 0, 0));
/** Specular colour, and roughness. */
const specularRoughness = tsl.property("vec4", "gbufferSpecularRoughness", vec4(0, 0, 0, 0));

/** Objects that write nothing leave zeros, and so does the background. */
const outputs = mrt({ output: asNode(tsl.output), velocityNormal: asNode(velocityNormal), specularRoughness: asNode(specularRoughness) });
for (const name of ["velocityNormal", "specularRoughness"]) {
	outputs.setClearColor(name, 0, 0);
	// As colours blend: so the zeros of transparent objects leave the values of what is behind them.
	outputs.setBlendMode(name, new BlendMode(MaterialBlending));
}
/** three.js caches shaders by this: with a G-buffer they are others. */
const gbufferContext = context({});

/** The G-buffer of one camera. Its first texture gets the colours. */
export class GBuffer extends RenderTarget {
	readonly history = new CameraHistory();

	constructor(width: number, height: number) {
		super(width, height, { count: 3, type: HalfFloatType, depthTexture: new DepthTexture(width, height, FloatType) });
		this.texture.name = "output";
		this.velocityNormal.name = "velocityNormal";
		this.specularRoughness.name = "specularRoughness";
		this.specularRoughness.type = UnsignedByteType;
		for (const texture of [this.velocityNormal, this.specularRoughness]) {
			texture.minFilter = texture.magFilter = NearestFilter;
		}
	}

	get velocityNormal(): Texture {
		return this.textures[1]!;
	}

	get specularRoughness(): Texture {
		return this.textures[2]!;
	}

	override dispose(): void {
		super.dispose();
		this.history.forget();
	}
}

let currentHistory: CameraHistory | null = null;

/** Draws what lies before the effects. Where the renderer's present target is a G-buffer, all of it is written. */
export function drawWithGBuffer(renderer: WebGPURenderer, camera: DrawnCamera, run: () => void): void {
	const target = renderer.getRenderTarget();
	if (!(target instanceof GBuffer)) {
		run();
		return;
	}
	const { contextNode } = renderer;
	renderer.contextNode = gbufferContext;
	renderer.setMRT(outputs);
	currentHistory = target.history;
	currentHistory.begin(camera);
	try {
		run();
	} finally {
		currentHistory = null;
		renderer.setMRT(null);
		renderer.contextNode = contextNode;
	}
}

/** Binds the previous transforms and pose of the next drawn object. */
export function bindPreviousTransforms(): void {
	currentHistory?.bind();
}

/** Tells whether the shader that is being built writes the G-buffer. */
export const writesGBuffer = ({ renderer }: NodeBuilder): boolean => renderer.getMRT() === outputs;

/** Comes last in the shader of a surface. Transparent ones leave the values of what is behind them. */
export function writeGBuffer(variant: ShaderVariant): void {
	if (variant.has("blended")) {
		return;
	}
	if (variant.has("behindAll")) {
		velocityNormal.assign(vec4(0, 0, unlitMark, 0));
		return;
	}
	const hasNormal = !variant.has("lines") && !variant.has("points");
	const normal = hasNormal ? packNormal(tsl.normalView) : vec2(0, 0);
	velocityNormal.assign(vec4(objectVelocity(), normal));
	if (variant.has("physical")) {
		specularRoughness.assign(vec4(tsl.specularColorBlended.clamp(0, 1), tsl.roughness));
	}
}

/** Stands in place of the normal of skies and unlit objects: real ones reach from -1 to 1. */
const unlitMark = 3;

/** Tells from a packed normal whether it belongs to a sky or an unlit object. */
export const isUnlit = (packed: Value): Value => packed.x.greaterThan(1.5);

/** Only directions that the camera can see: those that face away a little, as normal maps may tilt them, come close enough. */
function packNormal(normal: Value): Value {
	const [sum, flat] = [normal.x.abs().add(normal.y.abs(), normal.z.abs()), normal.xy];
	return flat.div(sum.max(1e-6));
}

/** Gives the normal in view space. */
export function readNormal(packed: Value): Value {
	const flat = packed.sub(vec2(isUnlit(packed).select(unlitMark, 0), 0)).toVar();
	return tsl.vec3(flat, flat.x.abs().add(flat.y.abs()).oneMinus().max(0)).normalize();
}

/** A material whose whole shader is its own, for unlit objects: they get no ambient occlusion, and reflect nothing. */
export class PlainMaterial extends NodeMaterial {
	override setupOutput(builder: NodeBuilder, color: Node): Node {
		if (!writesGBuffer(builder)) {
			return color;
		}
		tsl.output.assign(asValue(color));
		if (this.depthWrite) {
			// Blended or not, this takes the place of what they hide.
			velocityNormal.assign(vec4(0, 0, unlitMark, 1));
			specularRoughness.assign(vec4(0, 0, 0, 1));
		}
		return outputs as unknown as Node;
	}
}
