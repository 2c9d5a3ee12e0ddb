// The one shader that all surfaces are drawn with, put together by the surface's `ShaderVariant`.

import { MeshPhysicalNodeMaterial, type Node, type NodeBuilder, type PhysicalLightingModel, type Texture } from "three/webgpu";
import { bindPreviousTransforms, writeGBuffer, writesGBuffer } from "../gbuffer/gbuffer.ts";
import { writeVelocity } from "../gbuffer/velocity.ts";
import { SurfaceLights } from "../lights/surfaceLights.ts";
import type { DrawList } from "../scene/drawList.ts";
import type { TransformTable } from "../scene/meshCopy.ts";
import { asNode, asValue, tsl, type Value } from "../tsl.ts";
import { bindList, meshRows } from "../valueTable.ts";
import { setBlending } from "./blending.ts";
import type { CustomShader, LitLayer } from "./customShader.ts";
import { bindDeformation, type DeformationData, deform } from "./deformation.ts";
import { sampleReflection, sampleSkybox, setEnvironment } from "./environmentLight.ts";
import { discardClipped, discardOtherSide, finishColor, toLogarithmicDepth } from "./finishColor.ts";
import { transformInstance } from "./instanceTransform.ts";
import { clearcoatNormal, mappedNormal } from "./normalMap.ts";
import { PhysicalModel } from "./physicalModel.ts";
import { assignPhysicalSurface } from "./physicalSurface.ts";
import { flipZ, ShaderContext } from "./shaderContext.ts";
import { ShaderVariant } from "./shaderVariant.ts";
import { setSlotTextures } from "./slotTextures.ts";
import { StandardModel } from "./standardModel.ts";
import { brightness, surfaceColor } from "./surfaceColor.ts";
import type { SurfaceState } from "./surfaceState.ts";
import { SurfaceTextures } from "./surfaceTextures.ts";

const { vec3 } = tsl;

/** What the drawn object brings along for the shader. */
export interface GroupData {
	list: DrawList;
	transforms: TransformTable;
	deformation?: DeformationData;
}

/** Several shaders may be built at the same time, so what belongs to one of them is kept by its builder. */
const readers = new WeakMap<NodeBuilder, SurfaceTextures>();

/**
 * three.js builds a shader for each set of materials that agree in all fields but those that begin with "_": what tells apart
 * surfaces of equal variant must not stand in any other.
 */
export class SurfaceMaterial extends MeshPhysicalNodeMaterial {
	readonly variant = new ShaderVariant();
	private readonly _textures: readonly (Texture | null)[];
	private readonly _environment: Texture | null;
	private readonly _customShader: CustomShader | null;
	private readonly _shader: string;

	constructor(state: SurfaceState) {
		super();
		const { variant } = state;
		this.variant.copyFrom(variant);
		this._customShader = state.customShader;
		this._shader = state.shader;
		this._textures = state.textures.slice();
		this._environment = state.environment;
		this.fog = false;
		this.flatShading = variant.has("flat");
		this.lights = variant.has("lit");
		this.lightsNode = new SurfaceLights(this.variant);
		this.side = state.side;
		// Surfaces that draw their back faces first have both passes in their list.
		this.forceSinglePass = true;
		this.wireframe = state.isWireframe;
		this.depthWrite = state.writesDepth;
		this.polygonOffset = state.depthSlope !== 0 || state.depthShift !== 0;
		this.polygonOffsetFactor = state.depthSlope;
		this.polygonOffsetUnits = state.depthShift;
		setBlending(this, variant.has("blended"), state.alphaMode);
		// three.js would add an emissive term of its own, which costs uniforms with every drawn object.
		(this as { emissive: unknown }).emissive = null;
	}

	/** What stands behind it shows in it. */
	get isTransmissive(): boolean {
		return this.variant.has("refraction") || this._customShader?.usesTransmission === true;
	}

	/** Parts of it aren't drawn. */
	get hasHoles(): boolean {
		return this.variant.has("alphaTest") || this.variant.has("blended") || this._customShader?.discards === true;
	}

	/** Its silhouette isn't that of its mesh. */
	get hasCustomSilhouette(): boolean {
		return this._customShader !== null && (this.hasHoles || this._customShader.position !== undefined);
	}

	/** It draws nothing outside the bounds of its mesh. */
	get staysInside(): boolean {
		return !this.variant.has("points") && !this._customShader?.position;
	}

	override customProgramCacheKey(): string {
		return this._shader;
	}

	/** Binds the textures of this surface and the tables of the group that is drawn next. */
	bind({ list, transforms, deformation }: GroupData): void {
		bindList(list.entries);
		transforms.bind();
		bindDeformation(deformation);
		bindPreviousTransforms();
		setSlotTextures(this._textures);
		setEnvironment(this._environment);
	}

	override setupPosition(builder: NodeBuilder): Node {
		tsl.OnObjectUpdate(({ object, material }) => {
			const surface = material as SurfaceMaterial; // this shader draws no other kind
			surface.bind((object as { userData: GroupData }).userData);
		});
		deform(this.variant, builder);
		transformInstance(builder);
		if (writesGBuffer(builder) && !this.variant.has("behindAll")) {
			writeVelocity(this.variant);
		}
		this.moveVertices(builder);
		return asNode(tsl.positionLocal);
	}

	/** What a custom shader does to the positions in the world. */
	moveVertices(builder: NodeBuilder): void {
		const moved = this._customShader?.position?.(new ShaderContext(this._customShader, builder, this.variant, true));
		if (moved) {
			tsl.positionLocal.assign(flipZ(moved));
		}
	}

	/** What is behind everything is projected onto the far plane: neither its own distance nor that plane cut anything off. */
	override setupModelViewProjection(): Node {
		const clip = super.setupModelViewProjection();
		if (!this.variant.has("behindAll")) {
			return clip;
		}
		const position = tsl.vec4(asValue(clip)).toVar();
		return asNode(tsl.vec4(position.xy, position.w, position.w));
	}

	override setupDepth(builder: NodeBuilder): void {
		if (this.variant.has("behindAll")) {
			// Depth interpolated between the vertices is a little less at times, and hides what is far away.
			tsl.depth.assign(tsl.float(1)).toStack();
			return;
		}
		if (!this.variant.has("logarithmicDepth")) {
			super.setupDepth(builder);
			return;
		}
		// The GPU ignores the polygon offset where a shader writes the depth.
		const depth = toLogarithmicDepth(tsl.positionView.z).toVar();
		// Vertices are rounded to parts of a pixel. Whole ones would let a decal show through what stands before it, seen from afar.
		const slope = tsl.max(depth.dFdx().abs(), depth.dFdy().abs()).mul(0.1);
		const shift = tsl.materialReference("polygonOffsetUnits", "float").mul(1e-5);
		tsl.depth.assign(depth.add(shift).add(tsl.materialReference("polygonOffsetFactor", "float").mul(slope))).toStack();
	}

	override setupDiffuseColor(builder: NodeBuilder): void {
		const { variant } = this;
		if (variant.has("clipped")) {
			discardClipped();
		}
		if (variant.has("twofold")) {
			discardOtherSide();
		}
		const textures = new SurfaceTextures(variant, builder, true);
		readers.set(builder, textures);
		tsl.diffuseColor.assign(this.readColor(textures, builder));
	}

	/** Colour and transparency, before any light. What is cut out is discarded. */
	readColor(textures: SurfaceTextures, builder: NodeBuilder): Value {
		return this._customShader ? this.customColor(this._customShader, textures, builder) : surfaceColor(this.variant, textures);
	}

	/** The light that it gives off by itself. `color` is its own, as `readColor` gives it. */
	readGlow(textures: SurfaceTextures, color: Value): Value {
		if (this._customShader) {
			return color.rgb;
		}
		const texture = textures.read("emissive");
		const glow = textures.row("emissive").rgb;
		return texture ? glow.mul(texture.rgb).mul(textures.level("emissive")) : glow;
	}

	private shaderContext(builder: NodeBuilder): ShaderContext {
		return new ShaderContext(this._customShader!, builder, this.variant); // only asked for with a custom shader
	}

	private customColor(customShader: CustomShader, textures: SurfaceTextures, builder: NodeBuilder): Value {
		const color = tsl.vec4(customShader.color(this.shaderContext(builder))).toVar();
		if (this.variant.has("alphaTest")) {
			color.a.lessThan(textures.row("emissive").w).discard();
		}
		return tsl.vec4(color.rgb, this.variant.has("blended") ? color.a.mul(textures.row("color").w).mul(meshRows.row("look").x) : 1);
	}

	override setupNormal(builder?: NodeBuilder): Node<"vec3"> {
		const { variant } = this;
		const bent = this._customShader?.normal?.(this.shaderContext(builder!));
		if (bent) {
			return asNode(flipZ(bent).transformDirection(tsl.cameraViewMatrix));
		}
		const isPlain = variant.useOf("bump") === 0 && variant.useOf("detail") === 0 && !variant.has("forwardNormal");
		// The textures are read again: this part of the shader may stand before all others.
		return asNode(isPlain ? tsl.normalView : mappedNormal(new SurfaceTextures(variant, builder!), variant));
	}

	override setupClearcoatNormal(builder?: NodeBuilder): Node<"vec3"> {
		return asNode(clearcoatNormal(new SurfaceTextures(this.variant, builder!), this.variant)); // three.js always gives it
	}

	override setupVariants(builder: NodeBuilder): void {
		// Those of a custom shader are set for each layer; see `lightLayers`.
		if (this.variant.has("physical") && !this._customShader) {
			assignPhysicalSurface(this.variant, readers.get(builder)!);
		}
	}

	override setupLightingModel(builder?: NodeBuilder): PhysicalLightingModel {
		const textures = readers.get(builder!)!; // three.js always gives it
		// three.js only asks for what every lighting model has.
		return this.variant.has("physical")
			? new PhysicalModel(this.variant, textures)
			: (new StandardModel(this.variant, textures, this._customShader !== null) as unknown as PhysicalLightingModel);
	}

	override setupEnvironment(): null {
		return null;
	}

	override setupAmbientOcclusion(): Node {
		return asNode(tsl.float(1));
	}

	/** Gives the lit colour of each layer. */
	private lightLayers(layers: readonly LitLayer[], builder: NodeBuilder): Value[] {
		const lightLayer = ({ color, normal, ...substance }: LitLayer): Value => {
			tsl.diffuseColor.assign(tsl.vec4(color, tsl.diffuseColor.a));
			tsl.normalView.assign(flipZ(normal).transformDirection(tsl.cameraViewMatrix));
			if (this.variant.has("physical")) {
				assignPhysicalSurface(this.variant, readers.get(builder)!, substance);
			}
			return vec3(asValue(super.setupLighting(builder))).toVar();
		};
		if (layers.length === 1) {
			return [lightLayer(layers[0]!)];
		}
		const lights = layers.map(() => vec3(0, 0, 0).toVar());
		const start = tsl.int(0);
		// The first is lit last: what else is asked about the surface, such as its roughness, is then that layer's.
		tsl.Loop({ start, end: tsl.int(layers.length), type: "int" }, ({ i }) => {
			const isCurrent = (index: number) => i.equal(tsl.int(layers.length - 1 - index));
			const present = (part: keyof LitLayer) =>
				layers.map((layer) => layer[part]).reduce((others, own, index) => isCurrent(index).select(own, others));
			const light = lightLayer({
				color: present("color"),
				normal: present("normal"),
				metallic: present("metallic"),
				roughness: present("roughness"),
				gloss: present("gloss"),
			});
			for (const [index, own] of lights.entries()) {
				own.assign(isCurrent(index).select(light, own));
			}
		});
		return lights;
	}

	override setupLighting(builder: NodeBuilder): Node {
		const { variant } = this;
		const textures = readers.get(builder)!;
		if (variant.has("skybox")) {
			return asNode(sampleSkybox(textures, textures.row("surface").y).add(textures.row("emissive").rgb));
		}
		const layers = this._customShader?.layers && this.lightLayers(this._customShader.layers(this.shaderContext(builder)), builder);
		const light = vec3(layers?.[0] ?? (variant.has("lit") ? asValue(super.setupLighting(builder)) : tsl.diffuseColor.rgb)).toVar();
		const lightmap = textures.read("lightmap");
		if (lightmap) {
			const baked = lightmap.rgb.mul(textures.level("lightmap"));
			variant.has("lightmapAsShadow") ? light.mulAssign(baked) : light.addAssign(baked.mul(tsl.diffuseColor.rgb));
		}
		const flatReflection = variant.useOf("reflection");
		if (flatReflection >= 16) {
			const reflected = sampleReflection(flatReflection - 16, textures).rgb;
			light.addAssign(reflected.mul(textures.row("reflection").rgb).mul(textures.row("reflection").w));
		}
		if (variant.has("glowing")) {
			const glowing = vec3(this.readGlow(textures, tsl.diffuseColor)).toVar();
			if (!this._customShader) {
				light.addAssign(glowing);
			}
			if (!variant.has("blended")) {
				// An alpha above 1 tells effects how much of the colour is emissive; a screen doesn't show it.
				const all = tsl.max(tsl.dot(light, brightness), 0.0001);
				tsl.diffuseColor.a.addAssign(tsl.dot(glowing, brightness).div(all).clamp(0, 1));
			}
		}
		if (this._customShader?.output) {
			light.assign(this._customShader.output(light, this.shaderContext(builder), layers ?? [light]));
		}
		if (variant.has("edges")) {
			const edges = textures.row("edges");
			const barycentric = tsl.attribute("barycentric", "vec3");
			const distance = barycentric.div(tsl.max(tsl.fwidth(barycentric), 1e-6)).toVar();
			const nearest = tsl.min(tsl.min(distance.x, distance.y), distance.z);
			light.assign(tsl.mix(edges.rgb, light, tsl.smoothstep(edges.w.mul(0.5), edges.w.mul(0.5).add(1), nearest)));
		}
		return asNode(light);
	}

	override setupOutput(builder: NodeBuilder, output: Node): Node {
		const { variant } = this;
		if (writesGBuffer(builder)) {
			writeGBuffer(variant);
		}
		return asNode(finishColor(asValue(output), variant, variant.has("fog") && !this._customShader?.appliesFog));
	}
}
