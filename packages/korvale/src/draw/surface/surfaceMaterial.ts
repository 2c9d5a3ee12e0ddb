// The one shader that all surfaces are drawn with, put together after the surface's shape.

import { MeshPhysicalNodeMaterial, type Node, type NodeBuilder, type PhysicalLightingModel, type Texture } from "three/webgpu";
import { noteMovement } from "../facts/movement.ts";
import { showFormerState, tellFacts, writesFacts } from "../facts/sceneFacts.ts";
import { SurfaceLights } from "../lights/surfaceLights.ts";
import { meshRows, showList } from "../parameters.ts";
import type { DrawList } from "../scene/drawList.ts";
import type { PlaceTable } from "../scene/meshCopy.ts";
import { asNode, asValue, tsl, type Value } from "../shaderWords.ts";
import { setBlending } from "./blending.ts";
import { Brush, flipZ } from "./brush.ts";
import { bumpedNormal, coatNormal } from "./bump.ts";
import { type DeformationData, deform, showDeformation } from "./deformation.ts";
import { cutAway, cutSide, evenDepth, finishColor } from "./finishColor.ts";
import type { LitLayer, Painting } from "./painting.ts";
import { PhysicalModel } from "./physicalModel.ts";
import { assignPhysicalSurface } from "./physicalSurface.ts";
import { placeInstance } from "./placement.ts";
import { showPictures, slotTexture } from "./slotTextures.ts";
import { StandardModel } from "./standardModel.ts";
import { brightness, surfaceColor } from "./surfaceColor.ts";
import type { SurfaceForm } from "./surfaceForm.ts";
import { SurfacePictures } from "./surfacePictures.ts";
import { SurfaceShape } from "./surfaceShape.ts";
import { lookThrough, reflectionCoordinates, showSurroundings } from "./surroundingsLight.ts";

const { vec3 } = tsl;

/** What the drawn object brings along for the shader. */
export interface GroupData {
	list: DrawList;
	places: PlaceTable;
	deformation?: DeformationData;
}

/** Several materials may be built at the same time, so what belongs to one building lies beside its builder. */
const readers = new WeakMap<NodeBuilder, SurfacePictures>();

/**
 * The library builds a shader for each set of materials that agree in all fields but those that begin with "_": what
 * tells apart surfaces of equal shape must not stand in any other.
 */
export class SurfaceMaterial extends MeshPhysicalNodeMaterial {
	readonly shape = new SurfaceShape();
	private readonly _pictures: readonly (Texture | null)[];
	private readonly _surroundings: Texture | null;
	private readonly _painting: Painting | null;
	private readonly _shader: string;

	constructor(form: SurfaceForm) {
		super();
		const { shape } = form;
		this.shape.copyFrom(shape);
		this._painting = form.painting;
		this._shader = form.shader;
		this._pictures = form.pictures.slice();
		this._surroundings = form.surroundings;
		this.fog = false;
		this.flatShading = shape.has("flat");
		this.lights = shape.has("lit");
		this.lightsNode = new SurfaceLights(this.shape);
		this.side = form.side;
		// What is drawn far side first has both in its list.
		this.forceSinglePass = true;
		this.wireframe = form.isWireframe;
		this.depthWrite = form.writesDepth;
		this.polygonOffset = form.depthSlope !== 0 || form.depthShift !== 0;
		this.polygonOffsetFactor = form.depthSlope;
		this.polygonOffsetUnits = form.depthShift;
		setBlending(this, shape.has("blended"), form.alphaMode);
		// The library would add a glow of its own, which costs numbers with every drawn object.
		(this as { emissive: unknown }).emissive = null;
	}

	/** What stands behind it shows in it. */
	get isGlass(): boolean {
		return this.shape.has("refraction") || this._painting?.seesBehind === true;
	}

	/** It shows nothing beyond the corners of its mesh. */
	get staysInside(): boolean {
		return !this.shape.has("points") && !this._painting?.move;
	}

	override customProgramCacheKey(): string {
		return this._shader;
	}

	/** Lets the shaders read the pictures of this surface and the tables of the group that is drawn next. */
	show({ list, places, deformation }: GroupData): void {
		showList(list.entries);
		places.show();
		showDeformation(deformation);
		showFormerState();
		showPictures(this._pictures);
		showSurroundings(this._surroundings);
	}

	override setupPosition(builder: NodeBuilder): Node {
		tsl.OnObjectUpdate(({ object, material }) => {
			const surface = material as SurfaceMaterial; // this shader draws no other kind
			surface.show((object as { userData: GroupData }).userData);
		});
		deform(this.shape, builder);
		placeInstance(builder);
		if (writesFacts(builder) && !this.shape.has("behindAll")) {
			noteMovement(this.shape);
		}
		const moved = this._painting?.move?.(new Brush(this._painting, builder, this.shape, true));
		if (moved) {
			tsl.positionLocal.assign(flipZ(moved));
		}
		return asNode(tsl.positionLocal);
	}

	/** What is behind everything lies on the camera's far end: neither its walls nor that end cut anything off. */
	override setupModelViewProjection(): Node {
		const clip = super.setupModelViewProjection();
		if (!this.shape.has("behindAll")) {
			return clip;
		}
		const place = tsl.vec4(asValue(clip)).toVar();
		return asNode(tsl.vec4(place.xy, place.w, place.w));
	}

	override setupDepth(builder: NodeBuilder): void {
		if (this.shape.has("behindAll")) {
			// What the graphics card finds between the corners is a little less at times, and hides what is far away.
			tsl.depth.assign(tsl.float(1)).toStack();
			return;
		}
		if (!this.shape.has("evenDepth")) {
			super.setupDepth(builder);
			return;
		}
		// The graphics card leaves out the material's own shift where a shader gives the depth.
		const depth = evenDepth(tsl.positionView.z).toVar();
		// Corners are rounded to parts of a pixel. Whole ones would let a decal shine through what stands before it, seen from afar.
		const slope = tsl.max(depth.dFdx().abs(), depth.dFdy().abs()).mul(0.1);
		const shift = tsl.materialReference("polygonOffsetUnits", "float").mul(1e-5);
		tsl.depth.assign(depth.add(shift).add(tsl.materialReference("polygonOffsetFactor", "float").mul(slope))).toStack();
	}

	override setupDiffuseColor(builder: NodeBuilder): void {
		const { shape } = this;
		if (shape.has("clipped")) {
			cutAway();
		}
		if (shape.has("twofold")) {
			cutSide();
		}
		const pictures = new SurfacePictures(shape, builder, true);
		readers.set(builder, pictures);
		tsl.diffuseColor.assign(this._painting ? this.paint(this._painting, pictures, builder) : surfaceColor(shape, pictures));
	}

	private brush(builder: NodeBuilder): Brush {
		return new Brush(this._painting!, builder, this.shape); // only asked for with a painting
	}

	private paint(painting: Painting, pictures: SurfacePictures, builder: NodeBuilder): Value {
		const color = tsl.vec4(painting.paint(this.brush(builder))).toVar();
		if (this.shape.has("alphaTest")) {
			color.a.lessThan(pictures.row("emissive").w).discard();
		}
		return tsl.vec4(color.rgb, this.shape.has("blended") ? color.a.mul(pictures.row("color").w).mul(meshRows.row("look").x) : 1);
	}

	override setupNormal(builder?: NodeBuilder): Node<"vec3"> {
		const { shape } = this;
		const bent = this._painting?.bend?.(this.brush(builder!));
		if (bent) {
			return asNode(flipZ(bent).transformDirection(tsl.cameraViewMatrix));
		}
		const isPlain = shape.useOf("bump") === 0 && shape.useOf("detail") === 0 && !shape.has("forwardNormal");
		// The pictures are read again: this part of the shader may stand before all others.
		return asNode(isPlain ? tsl.normalView : bumpedNormal(new SurfacePictures(shape, builder!), shape));
	}

	override setupClearcoatNormal(builder?: NodeBuilder): Node<"vec3"> {
		return asNode(coatNormal(new SurfacePictures(this.shape, builder!), this.shape)); // the library always gives it
	}

	override setupVariants(builder: NodeBuilder): void {
		// Those of a painting come in their turns; see `shineOnLayers`.
		if (this.shape.has("physical") && !this._painting) {
			assignPhysicalSurface(this.shape, readers.get(builder)!);
		}
	}

	override setupLightingModel(builder?: NodeBuilder): PhysicalLightingModel {
		const pictures = readers.get(builder!)!; // the library always gives it
		// The library only asks for what every lighting model has.
		return this.shape.has("physical")
			? new PhysicalModel(this.shape, pictures)
			: (new StandardModel(this.shape, pictures, this._painting !== null) as unknown as PhysicalLightingModel);
	}

	override setupEnvironment(): null {
		return null;
	}

	override setupAmbientOcclusion(): Node {
		return asNode(tsl.float(1));
	}

	/** Gives the light that comes from each. */
	private shineOnLayers(layers: readonly LitLayer[], builder: NodeBuilder): Value[] {
		const shine = ({ color, normal, ...substance }: LitLayer): Value => {
			tsl.diffuseColor.assign(tsl.vec4(color, tsl.diffuseColor.a));
			tsl.normalView.assign(flipZ(normal).transformDirection(tsl.cameraViewMatrix));
			if (this.shape.has("physical")) {
				assignPhysicalSurface(this.shape, readers.get(builder)!, substance);
			}
			return vec3(asValue(super.setupLighting(builder))).toVar();
		};
		if (layers.length === 1) {
			return [shine(layers[0]!)];
		}
		const lights = layers.map(() => vec3(0, 0, 0).toVar());
		const start = tsl.int(0);
		// The first has the last turn: what else is asked about the surface, such as its roughness, is then told of that one.
		tsl.Loop({ start, end: tsl.int(layers.length), type: "int" }, ({ i }) => {
			const hasTurn = (index: number) => i.equal(tsl.int(layers.length - 1 - index));
			const present = (part: keyof LitLayer) =>
				layers.map((layer) => layer[part]).reduce((others, own, index) => hasTurn(index).select(own, others));
			const light = shine({
				color: present("color"),
				normal: present("normal"),
				metallic: present("metallic"),
				roughness: present("roughness"),
				gloss: present("gloss"),
			});
			for (const [index, own] of lights.entries()) {
				own.assign(hasTurn(index).select(light, own));
			}
		});
		return lights;
	}

	override setupLighting(builder: NodeBuilder): Node {
		const { shape } = this;
		const pictures = readers.get(builder)!;
		if (shape.has("skybox")) {
			return asNode(lookThrough(pictures, pictures.row("surface").y).add(pictures.row("emissive").rgb));
		}
		const layers = this._painting?.layers && this.shineOnLayers(this._painting.layers(this.brush(builder)), builder);
		const light = vec3(layers?.[0] ?? (shape.has("lit") ? asValue(super.setupLighting(builder)) : tsl.diffuseColor.rgb)).toVar();
		const lightmap = pictures.read("lightmap");
		if (lightmap) {
			const baked = lightmap.rgb.mul(pictures.level("lightmap"));
			shape.has("lightmapAsShadow") ? light.mulAssign(baked) : light.addAssign(baked.mul(tsl.diffuseColor.rgb));
		}
		const flatReflection = shape.useOf("reflection");
		if (flatReflection >= 16) {
			const mirrored = slotTexture("reflection").sample(reflectionCoordinates(flatReflection - 16, pictures)).rgb;
			light.addAssign(mirrored.mul(pictures.row("reflection").rgb).mul(pictures.row("reflection").w));
		}
		if (shape.has("glowing")) {
			const picture = pictures.read("emissive");
			const glow = pictures.row("emissive").rgb;
			const glowing = vec3(picture ? glow.mul(picture.rgb).mul(pictures.level("emissive")) : glow).toVar();
			light.addAssign(glowing);
			if (!shape.has("blended")) {
				// A part above 1 tells effects how much of the colour is a light of its own; a screen doesn't show it.
				const all = tsl.max(tsl.dot(light, brightness), 0.0001);
				tsl.diffuseColor.a.addAssign(tsl.dot(glowing, brightness).div(all).clamp(0, 1));
			}
		}
		if (this._painting?.finish) {
			light.assign(this._painting.finish(light, this.brush(builder), layers ?? [light]));
		}
		if (shape.has("edges")) {
			const edges = pictures.row("edges");
			const corner = tsl.attribute("corner", "vec3");
			const distance = corner.div(tsl.max(tsl.fwidth(corner), 1e-6)).toVar();
			const nearest = tsl.min(tsl.min(distance.x, distance.y), distance.z);
			light.assign(tsl.mix(edges.rgb, light, tsl.smoothstep(edges.w.mul(0.5), edges.w.mul(0.5).add(1), nearest)));
		}
		return asNode(light);
	}

	override setupOutput(builder: NodeBuilder, output: Node): Node {
		const { shape } = this;
		if (writesFacts(builder)) {
			tellFacts(shape);
		}
		return asNode(finishColor(asValue(output), shape, shape.has("fog") && !this._painting?.bringsFog));
	}
}
