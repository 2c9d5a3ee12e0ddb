import { DoubleSide, FrontSide } from "three/webgpu";
import { CustomMaterial, type Material, type PBRMaterial, type StandardMaterial } from "../../materials/index.ts";
import { TellProblem } from "../../misc/problems.ts";
import { SeenValues } from "../seenValues.ts";
import type { ShaderBudget } from "../shaderBudget.ts";
import { getFogColor, isPremultiplied } from "../surface/blending.ts";
import { readCustom } from "../surface/readCustom.ts";
import { readPbr } from "../surface/readPbr.ts";
import { readStandard } from "../surface/readStandard.ts";
import type { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import type { SurfaceReader } from "../surface/surfaceReader.ts";
import { SurfaceState } from "../surface/surfaceState.ts";
import type { Surfaces } from "../surface/surfaces.ts";
import { setTraits } from "./meshTraits.ts";

/**
 * Depth units for each `zOffset`. The offset alone depends on the slope, so a decal on a wall seen from the front would coincide
 * with it. Two units are more than the rounding errors within a plane, and too few to show through objects in front.
 */
const flatShift = 2;

/** How a material is drawn on meshes with certain traits. */
interface Variant {
	readonly traits: number;
	readonly state: SurfaceState;
	/** Replaced when more than values of the material has changed. */
	surface: SurfaceMaterial;
}

/** The render proxy of a material. */
export class MaterialCopy {
	readonly material: Material;
	/** Of its values in the table. */
	readonly entry: number;
	/** Meshes and parts of meshes that have it. */
	users = 0;
	/** The frame for which it was used last. */
	lastUsed = 0;
	/** Counts up when its meshes need other groups. */
	version = 0;
	/** It is transparent: what is farthest away is drawn first. */
	isBlended = false;
	/** It shows the triangles of its meshes. */
	hasEdges = false;
	/** It keeps its previous shader until there is time to build the one for its present state. */
	isWaiting = false;
	/** How its silhouette was drawn last. */
	private opacity: string;
	private isLit = false;
	private hasFailed = false;
	/** What the present surfaces were made of. */
	private readonly seen = new SeenValues();
	private seenLook = -1;
	private readonly variants = new Map<number, Variant>();
	private readonly reader: SurfaceReader;
	private readonly surfaces: Surfaces;
	private readonly budget: ShaderBudget;

	constructor(material: Material, reader: SurfaceReader, surfaces: Surfaces, budget: ShaderBudget) {
		this.material = material;
		this.reader = reader;
		this.surfaces = surfaces;
		this.budget = budget;
		this.opacity = this.readOpacity();
		this.entry = reader.table.take();
		this.update();
	}

	surfaceFor(traits: number): SurfaceMaterial {
		let variant = this.variants.get(traits);
		if (!variant) {
			const { table } = this.reader;
			table.remember(this.entry);
			try {
				this.read();
			} catch (error) {
				this.report(error);
			}
			if (this.isWaiting) {
				table.restore(this.entry);
			}
			this.addTraits(traits);
			const state = new SurfaceState();
			state.copyFrom(this.reader.state);
			variant = { traits, state, surface: this.surfaces.take(state) };
			this.variants.set(traits, variant);
		}
		return variant.surface;
	}

	/** Reads the material's present values. */
	update(): void {
		const { lookVersion } = this.reader;
		if (this.seenLook === lookVersion && this.seen.areSame()) {
			return;
		}
		this.seenLook = -1;
		const { state, table } = this.reader;
		table.remember(this.entry);
		try {
			this.read();
			this.isWaiting = this.mustWait();
			if (this.isWaiting) {
				// The previous shader would misread the new values, such as a texture's white without the texture.
				table.restore(this.entry);
				return;
			}
			const isBlended = this.material.needAlphaBlending();
			const hasEdges = (this.material as Partial<PBRMaterial>).debugPlugin?.mode === 1; // MeshDebugPlugin.MODE_TRIANGLES
			if (isBlended !== this.isBlended || hasEdges !== this.hasEdges) {
				this.isBlended = isBlended;
				this.hasEdges = hasEdges;
				this.version++;
			}
		} catch (error) {
			table.restore(this.entry);
			this.report(error);
			return;
		}
		this.hasFailed = false;
		for (const variant of this.variants.values()) {
			this.addTraits(variant.traits);
			if (variant.state.equals(state)) {
				continue;
			}
			variant.state.copyFrom(state);
			const previous = variant.surface;
			variant.surface = this.surfaces.take(variant.state);
			this.surfaces.giveBack(previous);
			this.version++;
		}
		if (!(this.material instanceof CustomMaterial)) {
			this.seenLook = lookVersion;
			this.seen.forget();
			this.seen.seeAll(this.material);
		}
	}

	/** Whether a new shader has to wait for the next frame. The variants share their values, so they change together. */
	private mustWait(): boolean {
		const { state } = this.reader;
		let isDeferred = false;
		for (const variant of this.variants.values()) {
			this.addTraits(variant.traits);
			if (variant.state.equals(state)) {
				continue;
			}
			if (!variant.state.canStayBefore(state)) {
				return false;
			}
			isDeferred ||= !this.budget.admitChange(state.shader);
		}
		return isDeferred;
	}

	/** One broken material must not stop the frame: it keeps its previous look. */
	private report(error: unknown): void {
		if (!this.hasFailed) {
			this.hasFailed = true;
			TellProblem("error", `The material "${this.material.name}" has an invalid value, and keeps its previous look.`, error);
		}
	}

	private readOpacity(): string {
		const { alpha, alphaCutOff } = this.material as Material & Partial<PBRMaterial>;
		return `${alpha}|${alphaCutOff}`;
	}

	/** Whether its values change what of its surfaces stops light. A texture isn't asked: it may move all the time. */
	hasNewSilhouette(): boolean {
		const { material, opacity: previous } = this;
		this.opacity = this.readOpacity();
		return this.opacity !== previous || (material instanceof CustomMaterial && material.customShader.movesShadows === true);
	}

	private read(): void {
		const { material, reader } = this;
		const { state, variant, look } = reader;
		reader.begin(this.entry);
		if (material instanceof CustomMaterial) {
			readCustom(material, reader);
			reader.write("color", 1, 1, 1, material.alpha);
		} else if (material.getClassName() === "PBRMaterial") {
			readPbr(material as PBRMaterial, reader); // told by its class name
		} else {
			readStandard(material as StandardMaterial, reader);
		}
		variant.set("fog", look.hasFog && material.fogEnabled);
		variant.set("clipped", look.isClipped);
		variant.set("logarithmicDepth", look.hasLogarithmicDepth);
		variant.set("points", material.pointsCloud);
		this.isLit = variant.has("lit");
		if (this.isLit) {
			variant.addFlags(look.lightFlags);
			variant.addFlags(look.shadowFlags);
		}
		state.side = material.backFaceCulling ? FrontSide : DoubleSide;
		state.isWireframe = material.wireframe || look.isWireframe;
		state.alphaMode = material.alphaMode;
		state.depthSlope = material.zOffset;
		state.depthShift = material.zOffsetUnits + material.zOffset * flatShift;
	}

	private addTraits(traits: number): void {
		const { state, variant } = this.reader;
		setTraits(variant, traits);
		variant.set("lit", this.isLit && !variant.has("lines"));
		const isBlended = variant.has("blended");
		variant.set("twofold", isBlended && this.material.separateCullingPass && !this.material.backFaceCulling);
		variant.set("premultiplied", isBlended && isPremultiplied(this.material.alphaMode));
		const fogColor = isBlended && variant.has("fog") ? getFogColor(this.material.alphaMode) : null;
		variant.set("fogIsBlack", fogColor === 0);
		variant.set("fogIsWhite", fogColor === 1);
		state.writesDepth = !isBlended && !this.material.disableDepthWrite;
	}

	dispose(): void {
		for (const { surface } of this.variants.values()) {
			this.surfaces.giveBack(surface);
		}
		this.variants.clear();
		this.reader.table.giveBack(this.entry);
	}
}
