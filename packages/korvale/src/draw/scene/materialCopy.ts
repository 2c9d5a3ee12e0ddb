import { DoubleSide, FrontSide } from "three/webgpu";
import { type Material, PaintedMaterial, type PBRMaterial, type StandardMaterial } from "../../materials/index.ts";
import { SeenValues } from "../seenValues.ts";
import type { ShaderBudget } from "../shaderBudget.ts";
import { getFogShade, isPremultiplied } from "../surface/blending.ts";
import { readPainted } from "../surface/readPainted.ts";
import { readPbr } from "../surface/readPbr.ts";
import { readStandard } from "../surface/readStandard.ts";
import { SurfaceForm } from "../surface/surfaceForm.ts";
import type { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import type { SurfaceReader } from "../surface/surfaceReader.ts";
import type { Surfaces } from "../surface/surfaces.ts";
import { setTraits } from "./meshTraits.ts";

/**
 * Steps of depth for each `zOffset`. Alone it acts by the slope, so a decal on a wall seen straight on would lie in the wall. Two
 * are more than rounding makes of one plane, and too few to shine through what stands before it.
 */
const flatShift = 2;

/** How a material is drawn on meshes of certain traits. */
interface Variant {
	readonly traits: number;
	readonly form: SurfaceForm;
	/** Another one when the material has changed in more than numbers. */
	surface: SurfaceMaterial;
}

/** A material of the scene as the graphics card knows it. */
export class MaterialCopy {
	readonly material: Material;
	/** Of its numbers in the table. */
	readonly entry: number;
	/** Meshes and parts of meshes that have it. */
	users = 0;
	/** The picture for which it was used last. */
	lastUsed = 0;
	/** Counts up when its meshes need other groups. */
	version = 0;
	/** It is see-through: what is farthest away is drawn first. */
	isBlended = false;
	/** It shows the triangles of its meshes. */
	hasEdges = false;
	/** It keeps a former shader until there is time to build the one for its present values. */
	isWaiting = false;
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
			const form = new SurfaceForm();
			form.copyFrom(this.reader.form);
			variant = { traits, form, surface: this.surfaces.take(form) };
			this.variants.set(traits, variant);
		}
		return variant.surface;
	}

	/** Takes over the material's present values. */
	update(): void {
		const { lookVersion } = this.reader;
		if (this.seenLook === lookVersion && this.seen.areSame()) {
			return;
		}
		this.seenLook = -1;
		const { form, table } = this.reader;
		table.remember(this.entry);
		try {
			this.read();
			this.isWaiting = this.mustWait();
			if (this.isWaiting) {
				// The former shader would show the new numbers in its own way, such as a picture's white without the picture.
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
			if (variant.form.equals(form)) {
				continue;
			}
			variant.form.copyFrom(form);
			const former = variant.surface;
			variant.surface = this.surfaces.take(variant.form);
			this.surfaces.giveBack(former);
			this.version++;
		}
		if (!(this.material instanceof PaintedMaterial)) {
			this.seenLook = lookVersion;
			this.seen.forget();
			this.seen.seeAll(this.material);
		}
	}

	/** Whether a new shader has to wait for the next frame. The variants share their numbers, so they change together. */
	private mustWait(): boolean {
		const { form } = this.reader;
		let isPutOff = false;
		for (const variant of this.variants.values()) {
			this.addTraits(variant.traits);
			if (variant.form.equals(form)) {
				continue;
			}
			if (!variant.form.canStayBefore(form)) {
				return false;
			}
			isPutOff ||= !this.budget.admitChange(form.shader);
		}
		return isPutOff;
	}

	/** One broken material must not stop the picture: it keeps its last look. */
	private report(error: unknown): void {
		if (!this.hasFailed) {
			this.hasFailed = true;
			console.error(`The material "${this.material.name}" has a value that can't be drawn; it keeps its last look.`, error);
		}
	}

	private read(): void {
		const { material, reader } = this;
		const { form, shape, look } = reader;
		reader.begin(this.entry);
		if (material instanceof PaintedMaterial) {
			readPainted(material, reader);
			reader.write("color", 1, 1, 1, material.alpha);
		} else if (material.getClassName() === "PBRMaterial") {
			readPbr(material as PBRMaterial, reader); // told by its class name
		} else {
			readStandard(material as StandardMaterial, reader);
		}
		shape.set("fog", look.hasFog && material.fogEnabled);
		shape.set("clipped", look.isClipped);
		shape.set("evenDepth", look.hasEvenDepth);
		shape.set("points", material.pointsCloud);
		this.isLit = shape.has("lit");
		if (this.isLit) {
			shape.set("lightMask", look.hasLightMasks);
			shape.addFlags(look.lightFlags);
			shape.addFlags(look.shadowFlags);
		}
		form.side = material.backFaceCulling ? FrontSide : DoubleSide;
		form.isWireframe = material.wireframe || look.isWireframe;
		form.alphaMode = material.alphaMode;
		form.depthSlope = material.zOffset;
		form.depthShift = material.zOffsetUnits + material.zOffset * flatShift;
	}

	private addTraits(traits: number): void {
		const { form, shape } = this.reader;
		setTraits(shape, traits);
		shape.set("lit", this.isLit && !shape.has("lines"));
		const isBlended = shape.has("blended");
		shape.set("twofold", isBlended && this.material.separateCullingPass && !this.material.backFaceCulling);
		shape.set("premultiplied", isBlended && isPremultiplied(this.material.alphaMode));
		const fogShade = isBlended && shape.has("fog") ? getFogShade(this.material.alphaMode) : null;
		shape.set("fogIsBlack", fogShade === 0);
		shape.set("fogIsWhite", fogShade === 1);
		form.writesDepth = !isBlended && !this.material.disableDepthWrite;
	}

	dispose(): void {
		for (const { surface } of this.variants.values()) {
			this.surfaces.giveBack(surface);
		}
		this.variants.clear();
		this.reader.table.giveBack(this.entry);
	}
}
