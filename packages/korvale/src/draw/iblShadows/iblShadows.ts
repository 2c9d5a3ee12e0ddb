/*
 * Casts shadows from an environment panorama by drawing the scene's casters once for each of its
 * brightest directions, into square tiles of one depth atlas. `prepare` comes first: it finds the
 * present camera's effect and vouches for the environment that later methods use unchecked.
 * `describe` then joins what the maps depend on into a key, and `draw` redraws the atlas only when
 * that key differs from the one last drawn. Beside the atlas, a table holds one row per direction
 * with which a shader can project a position onto its tile.
 */
import { DepthTexture, FloatType, Matrix4, RedFormat, RenderTarget, UnsignedByteType, Vector3 } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { CameraEffect, IblShadowsRenderPipeline } from "../../postProcesses/index.ts";
import type { InternalTexture } from "../../textures/internalTexture.ts";
import { drawToTarget } from "../drawToTarget.ts";
import type { RenderStep, RenderView, SceneContext } from "../frame/renderView.ts";
import type { ViewSnapshot } from "../frame/viewSnapshot.ts";
import { MeshList } from "../scene/meshList.ts";
import { overrideRows } from "../scene/overrideMaterial.ts";
import { OverrideMeshes } from "../scene/overrideMeshes.ts";
import type { SeenValues } from "../seenValues.ts";
import { canCast, includeMesh, makeCaster } from "../shadows/casters.ts";
import { Extent, ShadowCamera } from "../shadows/shadowCamera.ts";
import { ValueTable } from "../valueTable.ts";
import { findBrightDirections, measureBrightness } from "./brightDirections.ts";
import { directionRows, setIblShadows } from "./iblShadowShader.ts";

/**
 * With 96 directions the atlas has 10 tiles a side, so at the largest tile of 512 pixels it is
 * 5120 pixels wide.
 */
const maxDirections = 96;

const noShadows = { count: 0, side: 1, size: 1, opacity: 0 };

/**
 * `value || 0` turns NaN and undefined into 0 before clamping, which `Math.min` and `Math.max`
 * alone would pass on as NaN: a missing exponent limited to 3 to 9 gives 3.
 */
const limit = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value || 0));

const viewProjection = new Matrix4();
/**
 * Shared scratch that also carries a value: `spreadOf` leaves the direction of its index here, and
 * `describeMap` writes it to the table.
 */
const direction = new Vector3();

/**
 * Image-based shadows: shadows cast by the light of the environment map. The directions that contribute most of the light each
 * get a small shadow map; together they form one soft shadow.
 */
export class IblShadows implements RenderStep {
	private readonly casters = new MeshList();
	private readonly overrides = new OverrideMeshes(makeCaster);
	private readonly overrideValues = new ValueTable(overrideRows);
	private readonly table = new ValueTable(directionRows);
	private readonly extent = new Extent();
	private readonly view = new ShadowCamera();
	/**
	 * How many rows of `table` were taken so far. It only grows, so fewer directions later leave
	 * rows unused.
	 */
	private entries = 0;
	private atlas: RenderTarget | null = null;
	/** Of the present camera. */
	private effect: IblShadowsRenderPipeline | null = null;
	/** Some camera of the scene has the effect. */
	private isUsed = false;
	/**
	 * Kept per texture and version, because rotation and mirroring are applied afterwards, in
	 * `findBrightDirections`. Turning the environment therefore needs no new measurement.
	 */
	private brightness: { internalTexture: InternalTexture; version: number; values: Float64Array } | null = null;
	/** All that the maps were drawn for. */
	private drawnFor = "";
	/**
	 * The key made by `describe`. It contains commas and so is never empty once made, which lets
	 * an empty `drawnFor` force a redraw.
	 */
	private wanted = "";

	constructor(private readonly context: SceneContext) {
		this.overrideValues.take();
	}

	prepare({ scene, camera }: RenderView): void {
		const { look } = this.context;
		const canShow = scene.postProcessesEnabled && look.environment?.internalTexture?.data?.kind === "panorama";
		this.effect = canShow ? findEffect(camera) : null;
		// Once any camera shows these shadows, all surfaces read them. Otherwise, alternating views would need different shaders.
		this.isUsed = canShow && scene.cameras.some((other) => findEffect(other) !== null);
		if (this.isUsed) {
			look.shadowFlags.set("iblShadows", true);
		}
		// Without an effect the casters of the last view stay, so a camera that lacks it doesn't
		// raise the list's version between two views that have it.
		if (this.effect) {
			this.casters.set([...this.effect.shadowCasters].filter(canCast));
		}
	}

	describe(_view: RenderView, snapshot: ViewSnapshot): void {
		const { effect, context } = this;
		if (!effect) {
			return;
		}
		const environment = context.look.environment!; // asked in `prepare`
		const { rotationY = 0, invertZ = false } = environment as { rotationY?: number; invertZ?: boolean };
		const { resolutionExp, sampleDirections, shadowRemanence } = effect;
		const internalTexture = environment.internalTexture!;
		// Whatever changes the content of the maps belongs in this key; a value left out would
		// leave stale shadows. Opacity is missing on purpose: it only scales the result, so it
		// goes to the snapshot below without costing a redraw.
		this.wanted = [
			...[context.meshes.revision, this.casters.version, resolutionExp, sampleDirections, shadowRemanence],
			...[environment.uniqueId, internalTexture.version, rotationY, invertZ],
		].join();
		if (this.wanted !== this.drawnFor) {
			snapshot.markChanged();
		}
		snapshot.add(effect.shadowOpacity);
	}

	/**
	 * Looks only at class names, not at casters or receivers, so an effect that is still empty
	 * already keeps the step awake. A remaining atlas does so too, which gives `isNeeded` the
	 * chance to free it.
	 */
	isIdle({ scene, camera }: RenderView, seen: SeenValues): boolean {
		seen.seeList(scene, "cameras");
		// The camera may belong to another scene.
		const cameras = [camera, ...scene.cameras];
		for (const one of cameras) {
			seen.seeList(one, "postProcesses");
		}
		return this.atlas === null && !cameras.some(({ postProcesses }) => postProcesses.some(isIblShadows));
	}

	/**
	 * Has a side effect: the atlas goes as soon as no camera of the scene has the effect.
	 */
	isNeeded(): boolean {
		if (!this.isUsed) {
			this.free();
		}
		return this.isUsed;
	}

	draw(): void {
		const { effect } = this;
		// Another camera of the scene has the effect, but this one doesn't. The atlas stays bound
		// for the sake of equal shaders, while a count and opacity of 0 turn the shadows off.
		if (!effect) {
			this.table.bind();
			setIblShadows(this.atlas?.depthTexture ?? null, noShadows);
			return;
		}
		const size = 2 ** Math.round(limit(effect.resolutionExp, 3, 9));
		// Higher remanence means more directions: 2 samples at 0.75 give 2 * 6 / 0.25 = 48, on 7
		// by 7 tiles. At a remanence of 1 the divisor stays at 0.01, and the 1200 are limited to
		// 96.
		const directions = Math.round(limit((effect.sampleDirections * 6) / Math.max(0.01, 1 - effect.shadowRemanence), 1, maxDirections));
		const side = Math.ceil(Math.sqrt(directions));
		// `free` also clears `drawnFor`, so a new atlas is filled below. Two layouts may share a
		// width, such as 2 tiles of 128 and 4 of 64; the key then brings the redraw.
		if (this.atlas?.width !== size * side) {
			this.free();
			this.atlas = makeAtlas(size * side);
		}
		if (this.wanted !== this.drawnFor) {
			this.drawnFor = this.wanted;
			this.drawMaps(directions, side, size);
		}
		this.table.bind();
		// With nothing to cast, `drawMaps` returns early and the atlas keeps its old content, so
		// opacity must hide it.
		const opacity = this.extent.isEmpty ? 0 : limit(effect.shadowOpacity, 0, 1);
		setIblShadows(this.atlas.depthTexture!, { count: directions, side, size, opacity });
	}

	hide(): void {
		setIblShadows(null, noShadows);
	}

	private drawMaps(count: number, side: number, size: number): void {
		const { meshes, shared } = this.context;
		const { renderer } = shared;
		this.extent.clear();
		for (const mesh of this.casters) {
			if ((meshes.known.get(mesh)?.parts.length ?? 0) > 0) {
				includeMesh(this.extent, mesh);
			}
		}
		if (this.extent.isEmpty) {
			return;
		}
		this.overrides.collect(meshes.groups, this.casters, () => true);
		this.overrideValues.write(0, "dithering", 1, 0, 0, 0);
		this.overrideValues.bind();
		const atlas = this.atlas!; // made in `draw`
		const directions = this.findDirections(count);
		const drawAll = () => {
			// Clearing has to reach the whole atlas, and the scissor is still on from the previous
			// drawing. Afterwards it confines each map to its tile.
			atlas.scissorTest = false;
			atlas.viewport.set(0, 0, atlas.width, atlas.height);
			renderer.clear();
			atlas.scissorTest = true;
			for (let index = 0; index < count; index++) {
				direction.fromArray(directions, index * 3);
				this.view.fitExtent(this.extent, direction.clone().negate(), size, 0);
				// Tiles fill row by row: with 7 a side and 64 pixels each, index 9 starts at x
				// 128, y 64.
				atlas.viewport.set((index % side) * size, Math.floor(index / side) * size, size, size);
				atlas.scissor.copy(atlas.viewport);
				renderer.render(this.overrides.drawn, this.view.camera);
				// Must follow its own rendering at once, as the single shadow camera is fitted
				// anew for the next direction.
				this.describeMap(index, spreadOf(directions, index));
			}
		};
		drawToTarget(renderer, atlas, drawAll, { keeps: true });
	}

	private findDirections(count: number): Float32Array {
		const environment = this.context.look.environment!; // asked in `prepare`
		const internalTexture = environment.internalTexture!;
		const { rotationY = 0, invertZ = false } = environment as { rotationY?: number; invertZ?: boolean };
		const known = this.brightness;
		if (known?.internalTexture !== internalTexture || known.version !== internalTexture.version) {
			const values = measureBrightness(internalTexture.data as Parameters<typeof measureBrightness>[0]); // asked in `prepare`
			this.brightness = { internalTexture, version: internalTexture.version, values };
		}
		return findBrightDirections(this.brightness!.values, count, rotationY, invertZ);
	}

	/** Writes how a position is projected onto a map. */
	private describeMap(index: number, spread: number): void {
		while (this.entries <= index) {
			this.table.take();
			this.entries++;
		}
		const { camera } = this.view;
		this.table.write(index, "direction", direction.x, direction.y, direction.z, spread);
		const e = viewProjection.multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse).elements;
		// Takes clip space from -1..1 to 0..1, with y turned over so that 1 becomes 0. There is no
		// division by w, so this holds only for a parallel projection.
		this.table.write(index, "mapX", e[0] / 2, e[4] / 2, e[8] / 2, (e[12] + 1) / 2);
		this.table.write(index, "mapY", -e[1] / 2, -e[5] / 2, -e[9] / 2, (1 - e[13]) / 2);
		const v = camera.matrixWorldInverse.elements;
		const { far } = camera;
		// The third row of the view matrix, negated because a camera looks along -z: a point 5
		// ahead with `far` at 20 gets 0.25.
		this.table.write(index, "depth", -v[2] / far, -v[6] / far, -v[10] / far, -v[14] / far);
	}

	private free(): void {
		this.atlas?.depthTexture?.dispose();
		this.atlas?.dispose();
		this.atlas = null;
		this.drawnFor = "";
	}

	dispose(): void {
		this.free();
		this.overrides.dispose();
		this.overrideValues.dispose();
		this.table.dispose();
	}
}

const isIblShadows = (effect: CameraEffect) => effect.getClassName() === "IblShadowsRenderPipeline";

/**
 * Only the first effect of this class counts; if it lacks receivers or casters, a second one isn't
 * tried.
 */
function findEffect(camera: Camera): IblShadowsRenderPipeline | null {
	const effect = camera.postProcesses.find(isIblShadows);
	const pipeline = (effect ?? null) as IblShadowsRenderPipeline | null; // told by its class name
	return pipeline?.hasReceivers && pipeline.shadowCasters.size > 0 ? pipeline : null;
}

/** More than half the distance to the directions around this one: together they leave no gap, and their edges merge. */
function spreadOf(directions: Float32Array, index: number): number {
	direction.fromArray(directions, index * 3);
	const distances: number[] = [];
	for (let other = 0; other < directions.length; other += 3) {
		distances.push(
			Math.hypot(directions[other]! - direction.x, directions[other + 1]! - direction.y, directions[other + 2]! - direction.z),
		);
	}
	// The list includes the direction itself at distance 0, so entry 4 is the fourth neighbour: at
	// 0.3 it gives 0.21. Fewer than five directions give 0.
	return (distances.sort((a, b) => a - b)[4] ?? 0) * 0.7;
}

/**
 * Only the depth texture is handed to the shaders; the colour part is kept at one byte a pixel.
 */
function makeAtlas(side: number): RenderTarget {
	const atlas = new RenderTarget(side, side, { format: RedFormat, type: UnsignedByteType, generateMipmaps: false });
	atlas.depthTexture = new DepthTexture(side, side, FloatType);
	return atlas;
}
