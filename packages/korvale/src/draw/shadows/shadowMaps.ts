import { AlwaysDepth, Matrix4, Mesh, NodeMaterial, PlaneGeometry, type RenderTarget, type WebGPURenderer } from "three/webgpu";
import type { ShadowGenerator } from "../../lights/index.ts";
import { shadowGenerators } from "../../lights/light.ts";
import { drawToTarget } from "../drawToTarget.ts";
import type { RenderStep, RenderView, SceneContext } from "../frame/renderView.ts";
import type { ViewSnapshot } from "../frame/viewSnapshot.ts";
import type { SceneLights } from "../lights/sceneLights.ts";
import type { MeshCopies } from "../scene/meshCopies.ts";
import { overrideRows } from "../scene/overrideMaterial.ts";
import { OverrideMeshes } from "../scene/overrideMeshes.ts";
import { ViewFrustum } from "../scene/viewFrustum.ts";
import type { SeenValues } from "../seenValues.ts";
import type { ShaderVariant } from "../surface/shaderVariant.ts";
import { asNode, tsl } from "../tsl.ts";
import { ValueTable } from "../valueTable.ts";
import { includeMesh, isTransparent, makeCaster } from "./casters.ts";
import { asCascaded, countMaps, fitShadowCameras } from "./fitShadowCameras.ts";
import { LightShadow, transparencyOf } from "./lightShadow.ts";
import { makeShadowAtlas, packTiles } from "./shadowAtlas.ts";
import { filterFlagOf, readFilter } from "./shadowFilters.ts";
import { setShadowAtlas } from "./shadowShader.ts";
import { maxMaps, ShadowTable } from "./shadowTable.ts";

/** The atlas can take hundreds of megabytes, so it is freed after this many frames without shadows. */
const maxIdleFrames = 300;

/** The largest atlas: half a gigabyte is enough, and software rendering would take seconds for it. */
const maxAtlasSizes = { gpu: 8192, software: 2048 };

/** Software rendering gets the depth of larger triangles wrong, by up to 0.4 %. A plain ground would shadow itself near lamps. */
const maxExactSize = 50_000;
/** As coarse as it takes such a map to be, so that surfaces are moved far enough out of their own shadow. */
const coarsePixel = 0.01;

export class ShadowMaps implements RenderStep {
	private readonly renderer: WebGPURenderer;
	private readonly maxAtlasSize: number;
	private readonly isSoftware: boolean;
	private readonly flags: ShaderVariant;
	private readonly lights: SceneLights;
	private readonly meshes: MeshCopies;
	private readonly table = new ShadowTable();
	private readonly values = new ValueTable(overrideRows);
	private readonly overrides = new OverrideMeshes(makeCaster);
	private readonly eraser = makeEraser();
	private readonly frustum = new ViewFrustum();
	private shadows = new Map<ShadowGenerator, LightShadow>();
	private atlas: RenderTarget | null = null;
	private layout = "";
	/** Frames in a row without shadows. */
	private idleFrames = 0;

	constructor({ shared, look, lights, meshes }: SceneContext) {
		const { maxTextureSize, isSoftware } = shared.capabilities;
		this.renderer = shared.renderer;
		this.maxAtlasSize = Math.min(maxTextureSize, isSoftware ? maxAtlasSizes.software : maxAtlasSizes.gpu);
		this.isSoftware = isSoftware;
		this.flags = look.shadowFlags;
		this.lights = lights;
		this.meshes = meshes;
		this.overrides.drawn.add(this.eraser);
		this.values.take();
	}

	/** Finds the lights with shadows in this frame, and their casters. */
	prepare({ scene, camera }: RenderView): void {
		const shadows = new Map<ShadowGenerator, LightShadow>();
		this.flags.clear();
		for (const light of scene.shadowsEnabled ? this.lights.expected : []) {
			const generator = light.shadowEnabled ? (light.getShadowGenerator(camera) ?? light.getShadowGenerator()) : null;
			if (generator?.getShadowMap() && light.getClassName() !== "HemisphericLight") {
				if (this.lights.active.includes(light)) {
					shadows.set(generator, this.shadows.get(generator) ?? new LightShadow(generator));
				}
				this.flags.set("shadows", true);
				const flag = filterFlagOf(generator);
				if (flag) {
					this.flags.set(flag, true);
				}
			}
		}
		this.shadows = shadows;
		this.layOutAtlas();
		this.meshes.showsFinest = false;
		for (const shadow of shadows.values()) {
			shadow.list(scene.meshes, shadows.values());
			// Nobody knows yet from how near this one will be seen.
			this.meshes.showsFinest ||= scene.renderTargetsEnabled && shadow.hasMaps && refreshRateOf(shadow) === 0 && !isUpToDate(shadow);
		}
		this.idleFrames = shadows.size > 0 ? 0 : this.idleFrames + 1;
		if (this.idleFrames > maxIdleFrames) {
			this.disposeAtlas();
		}
	}

	private layOutAtlas(): void {
		if (this.shadows.size === 0 && this.layout === "") {
			return;
		}
		const wanted = [...this.shadows.values()].flatMap((shadow) => {
			const { generator } = shadow;
			const size = generator.getShadowMap()!.getRenderSize();
			return Array.from({ length: countMaps(generator) }, () => ({ shadow, size, unit: asCascaded(generator) ? {} : shadow }));
		});
		wanted.length = Math.min(wanted.length, maxMaps);
		const layout = wanted.map(({ shadow, size }) => `${shadow.generator.id}:${size}`).join();
		// A light can get another generator with the same id.
		if (layout === this.layout && wanted.every(({ shadow }) => shadow.tiles.length > 0)) {
			return;
		}
		this.layout = layout;
		const { side, tiles } = packTiles(wanted, this.maxAtlasSize);
		if (wanted.length > 0 && this.atlas?.width !== side) {
			this.disposeAtlas();
			this.atlas = makeShadowAtlas(side);
		}
		for (const shadow of this.shadows.values()) {
			shadow.tiles = [];
			shadow.isDrawn = false;
		}
		for (const [map, { shadow }] of wanted.entries()) {
			if (shadow.tiles.length === 0) {
				shadow.firstMap = map;
			}
			shadow.tiles.push(tiles[map]!);
		}
	}

	/** Finds the shadow maps that must be drawn again. If a shadow flickers or is outdated, begin with `isDue`. */
	describe({ scene, camera, drawnCamera }: RenderView, snapshot: ViewSnapshot): void {
		for (const shadow of this.shadows.values()) {
			this.measure(shadow);
			shadow.isDue = false;
			if (!shadow.hasMaps) {
				continue;
			}
			if (asCascaded(shadow.generator)) {
				shadow.follow(camera);
			}
			fitShadowCameras(shadow, drawnCamera);
			if (this.isDue(shadow) && scene.renderTargetsEnabled) {
				shadow.isDue = true;
				snapshot.markChanged();
			} else {
				// If a frame is drawn anyway, it needs the cascades of its own camera.
				shadow.isDue = shadow.drawnViews !== shadow.views && scene.renderTargetsEnabled;
			}
			snapshot.addAll(readFilter(shadow.generator));
		}
	}

	isIdle({ scene }: RenderView, seen: SeenValues): boolean {
		for (const light of scene.lights) {
			seen.see(light[shadowGenerators], "size");
		}
		return this.shadows.size === 0 && this.atlas === null && scene.lights.every((light) => light[shadowGenerators].size === 0);
	}

	isNeeded(): boolean {
		return this.shadows.size > 0;
	}

	/** Draws these maps, and tells the light table which maps belong to which light. */
	draw(): void {
		const { active, table } = this.lights;
		for (const shadow of this.shadows.values()) {
			if (shadow.isDue) {
				this.drawMaps(shadow);
			}
			if (shadow.isDrawn && !shadow.casters.extent.isEmpty) {
				this.describeFilter(shadow);
				const isCascaded = asCascaded(shadow.generator) !== null;
				table.setMaps(
					active.indexOf(shadow.generator.getLight()),
					shadow.firstMap,
					isCascaded ? -shadow.tiles.length : shadow.tiles.length,
				);
			}
		}
		table.bind();
		this.table.upload();
		if (this.atlas) {
			this.table.bind();
			setShadowAtlas(this.atlas.depthTexture!);
		}
	}

	hide(): void {
		setShadowAtlas(null);
	}

	private measure({ casters }: LightShadow): void {
		const { known, revision } = this.meshes;
		if (casters.measured === revision) {
			return;
		}
		casters.measured = revision;
		casters.extent.clear();
		for (const mesh of casters.meshes) {
			if ((known.get(mesh)?.parts.length ?? 0) > 0) {
				includeMesh(casters.extent, mesh);
			}
		}
	}

	private isDue(shadow: LightShadow): boolean {
		this.findOutdated(shadow);
		shadow.framesSinceDrawn++;
		if (!isUpToDate(shadow)) {
			return true;
		}
		// A map isn't drawn again if it would look the same.
		const rate = refreshRateOf(shadow);
		const isScheduled = rate > 0 && shadow.framesSinceDrawn >= rate;
		const haveViewsMoved = shadow.views.some(({ hasMoved }) => hasMoved);
		// Cascades are drawn around the camera, and there are no shadows where it was not.
		return (
			(haveViewsMoved && (isScheduled || asCascaded(shadow.generator) !== null)) ||
			(isScheduled && shadow.views.some(({ isOutdated }) => isOutdated))
		);
	}

	/** A car doesn't change the shadows of lamps that it is far from. */
	private findOutdated(shadow: LightShadow): void {
		const { revision } = this.meshes;
		const moved = revision === shadow.revision ? [] : this.meshes.movedSince(shadow.revision);
		shadow.revision = revision;
		for (const view of shadow.views) {
			view.notice();
			if (moved?.length !== 0) {
				this.frustum.update(view.camera);
				view.isOutdated ||= moved?.some((sphere) => this.frustum.sees(sphere)) ?? true;
			}
		}
	}

	private drawMaps(shadow: LightShadow): void {
		const { renderer } = this;
		const atlas = this.atlas!; // there is one as long as there are tiles
		const { generator } = shadow;
		const map = generator.getShadowMap()!; // asked in `prepare`
		const { transparencyShadow } = generator;
		this.overrides.collect(this.meshes.groups, shadow.casters.list, ({ parts }) => transparencyShadow || !isTransparent(parts.surface));
		this.values.write(0, "dithering", generator.enableSoftTransparentShadow ? 1 : 0, 0, 0, 0);
		this.values.bind();
		const isWhole = shadow.drawnViews !== shadow.views || !isUpToDate(shadow);
		const drawTiles = () => {
			for (const [index, tile] of shadow.tiles.entries()) {
				const view = shadow.views[index]!;
				if (!isWhole && !view.hasMoved && !view.isOutdated) {
					continue;
				}
				view.hasMoved = view.isOutdated = false;
				atlas.viewport.set(tile.x, tile.y, tile.size, tile.size);
				atlas.scissor.copy(atlas.viewport);
				this.overrides.drawSeen(renderer, view.camera, shadow.firstMap + index);
			}
		};
		drawToTarget(renderer, atlas, drawTiles, { keeps: true });
		shadow.isDrawn = true;
		shadow.refreshVersion = map.refreshVersion;
		shadow.transparency = transparencyOf(generator);
		shadow.framesSinceDrawn = 0;
		shadow.drawnViews = shadow.views;
		this.describeMaps(shadow);
	}

	/** Writes how a position is projected onto each map. */
	private describeMaps({ views, tiles, firstMap, generator, ends, casters: { extent } }: LightShadow): void {
		const isInexact = this.isSoftware && extent.low.distanceTo(extent.high) > maxExactSize;
		for (const [index, tile] of tiles.entries()) {
			const { camera, perspective, pixelSize } = views[index]!;
			const isPerspective = camera === perspective;
			const map = firstMap + index;
			const e = viewProjection.multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse).elements as number[]; // a 4 × 4 matrix
			const w = [e[3]!, e[7]!, e[11]!, e[15]!] as const;
			const mapX = [0, 4, 8, 12].map((at, part) => (e[at]! + w[part]!) / 2) as [number, number, number, number];
			const mapY = [1, 5, 9, 13].map((at, part) => (w[part]! - e[at]!) / 2) as [number, number, number, number];
			this.table.write(map, "mapX", ...mapX);
			this.table.write(map, "mapY", ...mapY);
			this.table.write(map, "mapW", ...w);
			const v = camera.matrixWorldInverse.elements as number[]; // a 4 × 4 matrix
			this.table.write(map, "depth", -v[2]!, -v[6]!, -v[10]!, -v[14]!);
			this.table.write(map, "tile", tile.x, tile.y, tile.size, isInexact && isPerspective ? Math.max(pixelSize, coarsePixel) : pixelSize);
			this.table.write(map, "range", camera.near, camera.far, isPerspective ? 1 : 0, 0);
			this.table.write(map, "cascade", ends[index] ?? 0, asCascaded(generator)?.cascadeBlendPercentage ?? 0, 0, 0);
		}
	}

	/** Values that take effect at once, whether the map is drawn again or not. */
	private describeFilter({ tiles, firstMap, generator }: LightShadow): void {
		const [kind, darkness, bias, normalBias, blur, penumbraDarkness] = readFilter(generator);
		for (let map = firstMap; map < firstMap + tiles.length; map++) {
			this.table.write(map, "filter", kind, darkness, bias, normalBias);
			this.table.write(map, "softness", blur, penumbraDarkness, 0, 0);
		}
	}

	private disposeAtlas(): void {
		this.atlas?.depthTexture?.dispose();
		this.atlas?.dispose();
		this.atlas = null;
	}

	dispose(): void {
		this.overrides.dispose();
		this.shadows.clear();
		this.disposeAtlas();
		this.layout = "";
		this.table.dispose();
		this.values.dispose();
		this.eraser.geometry.dispose();
		this.eraser.material.dispose();
	}
}

const viewProjection = new Matrix4();

/** In frames. 0: the map is drawn once, until it is asked for anew. */
const refreshRateOf = ({ generator }: LightShadow): number =>
	generator.getShadowMap()!.refreshRate || (generator.getLight().getScene().keepsShadowsCurrent ? 1 : 0); // asked in `prepare`

/** It was drawn since somebody has asked for it, and as its generator says. */
const isUpToDate = ({ isDrawn, refreshVersion, transparency, generator }: LightShadow): boolean =>
	isDrawn && refreshVersion === generator.getShadowMap()!.refreshVersion && transparency === transparencyOf(generator);

/** Covers a tile with the farthest depth: clearing would clear the whole atlas on some GPUs. */
function makeEraser(): Mesh<PlaneGeometry, NodeMaterial> {
	const material = new NodeMaterial();
	material.vertexNode = asNode(tsl.vec4(tsl.positionGeometry.xy, 1, 1));
	material.fragmentNode = asNode(tsl.vec4(0, 0, 0, 1));
	material.depthFunc = AlwaysDepth;
	const eraser = new Mesh(new PlaneGeometry(2, 2), material);
	eraser.frustumCulled = false;
	eraser.renderOrder = -1;
	return eraser;
}
