import type { Camera } from "../cameras/index.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { ParseFields, SerializeFields } from "../misc/fieldSerializer.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { takeOut } from "../misc/takeOut.ts";
import { Tools } from "../misc/tools.ts";
import type { Scene } from "../scene/scene.ts";
import { RenderTargetTexture } from "../textures/renderTargetTexture.ts";
import { type Light, shadowGenerators } from "./light.ts";

/** How the edges of shadows are filtered. */
export type ShadowFilter =
	| "none"
	| "poisson"
	| "exponential"
	| "blurExponential"
	| "closeExponential"
	| "blurCloseExponential"
	| "percentageCloser"
	| "contactHardening";

const links = Symbol("links");

interface GeneratorLinks {
	light: Light;
	camera: Camera | null;
	map: RenderTargetTexture | null;
}

export class ShadowGenerator {
	static readonly QUALITY_HIGH = 0;
	static readonly QUALITY_MEDIUM = 1;
	static readonly QUALITY_LOW = 2;

	static serializedFields: Record<string, "value"> = {
		id: "value",
		bias: "value",
		normalBias: "value",
		darkness: "value",
		transparencyShadow: "value",
		enableSoftTransparentShadow: "value",
		blurScale: "value",
		filteringQuality: "value",
		contactHardeningLightSizeUVRatio: "value",
		usePoissonSampling: "value",
		useExponentialShadowMap: "value",
		useBlurExponentialShadowMap: "value",
		useCloseExponentialShadowMap: "value",
		useBlurCloseExponentialShadowMap: "value",
		usePercentageCloserFiltering: "value",
		useContactHardeningShadow: "value",
	};

	id = Tools.RandomId();
	/** Moves shadows away from their casters, to avoid stripes on lit faces. */
	bias = 0.00005;
	normalBias = 0;
	/** 0: black shadows. 1: no shadows. */
	darkness = 0;
	/** Transparent meshes cast shadows, too. With a soft filter, their shadows are lighter. */
	transparencyShadow = false;
	enableSoftTransparentShadow = false;
	blurScale = 2;
	filteringQuality: number = ShadowGenerator.QUALITY_HIGH;
	/** The size of the light relative to the map, from which contact hardening computes the softness of shadows. */
	contactHardeningLightSizeUVRatio = 0.1;

	_filter: ShadowFilter = "none";
	/** Uses 32-bit floats, if the GPU supports them. */
	_useFullFloatFirst: boolean;

	[links]: GeneratorLinks;

	/** Adds itself to the light: for all cameras, or only for one. */
	constructor(mapSize: number, light: Light, useFullFloatFirst = false, camera: Camera | null = null) {
		this._useFullFloatFirst = useFullFloatFirst;
		this[links] = { light, camera, map: new RenderTargetTexture(`${light.name}_shadowMap`, mapSize, light.getScene(), false) };
		light.getShadowGenerator(camera)?.dispose();
		light[shadowGenerators].set(camera, this);
	}

	getClassName(): string {
		return "ShadowGenerator";
	}

	getLight(): Light {
		return this[links].light;
	}

	/** Null after disposal. */
	getShadowMap(): RenderTargetTexture | null {
		return this[links].map;
	}

	setDarkness(value: number): this {
		this.darkness = Tools.Clamp(value);
		return this;
	}

	// ── The seven filters. Only one is used at a time: the last one that was enabled ──

	/** The current filter, for the renderer. */
	get filter(): ShadowFilter {
		return this._filter;
	}

	private _switchFilter(filter: ShadowFilter, isOn: boolean): void {
		if (isOn) {
			// The filters for a single map don't work with the six maps of a point light.
			const isPointLight = this.getLight().getClassName() === "PointLight";
			this._filter = isPointLight && (filter === "percentageCloser" || filter === "contactHardening") ? "poisson" : filter;
		} else if (this._filter === filter) {
			this._filter = "none";
		}
	}

	get usePoissonSampling(): boolean {
		return this._filter === "poisson";
	}

	set usePoissonSampling(value: boolean) {
		this._switchFilter("poisson", value);
	}

	get useExponentialShadowMap(): boolean {
		return this._filter === "exponential";
	}

	set useExponentialShadowMap(value: boolean) {
		this._switchFilter("exponential", value);
	}

	get useBlurExponentialShadowMap(): boolean {
		return this._filter === "blurExponential";
	}

	set useBlurExponentialShadowMap(value: boolean) {
		this._switchFilter("blurExponential", value);
	}

	get useCloseExponentialShadowMap(): boolean {
		return this._filter === "closeExponential";
	}

	set useCloseExponentialShadowMap(value: boolean) {
		this._switchFilter("closeExponential", value);
	}

	get useBlurCloseExponentialShadowMap(): boolean {
		return this._filter === "blurCloseExponential";
	}

	set useBlurCloseExponentialShadowMap(value: boolean) {
		this._switchFilter("blurCloseExponential", value);
	}

	get usePercentageCloserFiltering(): boolean {
		return this._filter === "percentageCloser";
	}

	set usePercentageCloserFiltering(value: boolean) {
		this._switchFilter("percentageCloser", value);
	}

	get useContactHardeningShadow(): boolean {
		return this._filter === "contactHardening";
	}

	set useContactHardeningShadow(value: boolean) {
		this._switchFilter("contactHardening", value);
	}

	// ── Casters ──

	addShadowCaster(mesh: AbstractMesh, includeDescendants = true): this {
		const list = this.getShadowMap()?.renderList;
		for (const caster of includeDescendants ? [mesh, ...mesh.getChildMeshes()] : [mesh]) {
			if (list && !list.includes(caster)) {
				list.push(caster);
			}
		}
		return this;
	}

	removeShadowCaster(mesh: AbstractMesh, includeDescendants = true): this {
		const list = this.getShadowMap()?.renderList ?? [];
		for (const caster of includeDescendants ? [mesh, ...mesh.getChildMeshes()] : [mesh]) {
			// The list may contain a mesh more than once.
			while (takeOut(list, caster)) {}
		}
		return this;
	}

	// ── Its light ──

	/** Removes the generator from its light without disposing it. `attach` adds it again. */
	detach(): void {
		const { light, camera } = this[links];
		if (light.getShadowGenerator(camera) === this) {
			light[shadowGenerators].delete(camera);
		}
	}

	/** Replaces the light's current generator, which is detached. */
	attach(): void {
		const { light, camera, map } = this[links];
		if (map) {
			light[shadowGenerators].set(camera, this);
		}
	}

	// ── Files and the end ──

	serialize(): PlainRecord {
		const { light, camera, map } = this[links];
		const record = SerializeFields(this, { className: this.getClassName(), lightId: light.id });
		if (camera) {
			record.cameraId = camera.id;
		}
		record.mapSize = map?.getRenderSize() ?? 0;
		record.useFullFloatFirst = this._useFullFloatFirst;
		record.refreshRate = map?.refreshRate ?? RenderTargetTexture.REFRESHRATE_RENDER_ONEVERYFRAME;
		record.renderList = map?.renderList?.map((mesh) => mesh.id) ?? null;
		return record;
	}

	_readRecord(record: PlainRecord): void {
		ParseFields(this, record, this.getLight().getScene());
		const map = this.getShadowMap()!; // a new generator has one
		map.refreshRate = record.refreshRate ?? map.refreshRate;
		map.renderList = record.renderList === null ? null : this._findMeshes(record.renderList ?? []);
	}

	/** A map, because a light of a large scene may have thousands of casters. Objects of the file that is being read take precedence. */
	private _findMeshes(ids: string[]): AbstractMesh[] {
		const scene = this.getLight().getScene();
		const byId = new Map<string, AbstractMesh>();
		for (const mesh of scene._searched.flatMap(({ meshes }) => meshes)) {
			if (!byId.has(mesh.id)) {
				byId.set(mesh.id, mesh);
			}
		}
		return ids.map((id) => byId.get(id)).filter((mesh) => mesh !== undefined);
	}

	/** Finds the light by the record's `lightId`; null when the scene doesn't have it. */
	static Parse(record: PlainRecord, scene: Scene): ShadowGenerator | null {
		return parseShadowGenerator(ShadowGenerator, record, scene);
	}

	/** Another generator can then be added to the light. */
	dispose(): void {
		const own = this[links];
		this.detach();
		own.map?.dispose();
		own.map = null;
	}
}

export function parseShadowGenerator<T extends ShadowGenerator>(
	type: new (mapSize: number, light: Light, useFullFloatFirst?: boolean, camera?: Camera | null) => T,
	record: PlainRecord,
	scene: Scene,
): T | null {
	const light = scene.getLightById(record.lightId);
	if (!light) {
		return null;
	}
	const generator = new type(record.mapSize ?? 1024, light, record.useFullFloatFirst, scene.getCameraById(record.cameraId));
	generator._readRecord(record);
	return generator;
}
