import type { Camera as DrawnCamera, PerspectiveCamera } from "three/webgpu";
import type { ClusteredLightContainer, Light } from "../../lights/index.ts";
import type { Material } from "../../materials/index.ts";
import type { Scene } from "../../scene/index.ts";
import type { ViewSnapshot } from "../frame/viewSnapshot.ts";
import type { SeenValues } from "../seenValues.ts";
import type { SceneLook } from "../surface/surfaceReader.ts";
import { LightClusters } from "./lightClusters.ts";
import { LightMasks } from "./lightMasks.ts";
import { LightTable } from "./lightTable.ts";
import { enabledLights, findClustered, flagLights, isDrawn, listClustered, readClustered, readLights } from "./readLights.ts";

/** All lights of a scene. */
export class SceneLights {
	/** Those that are on at present, in the order of the table. */
	active: readonly Light[] = [];
	/** Those for which surfaces need shaders. In games, lights that are off may come on at any moment. */
	expected: readonly Light[] = [];
	/** Clustered lights, which are only evaluated where they reach; they follow the others in the table. */
	clustered: readonly Light[] = [];
	readonly table = new LightTable();
	readonly masks = new LightMasks();
	private readonly clusters = new LightClusters();
	/** Of the clustered ones; null without any. */
	private container: ClusteredLightContainer | null = null;
	/** The lights of the last frame in which no surface was waiting for its shader. */
	private known: readonly Light[] = [];
	private knownClustered: readonly Light[] = [];

	update(scene: Scene, look: SceneLook, drawnCamera: DrawnCamera): void {
		const lights = enabledLights(scene);
		this.active = lights;
		readLights(lights, this.table);
		this.container = findClustered(scene);
		const clustered = this.container ? readClustered(this.container, this.table) : [];
		this.clustered = clustered;
		this.updateClusters(drawnCamera);
		const expectedClustered = scene.keepsShadowsCurrent ? clustered : listClustered(scene);
		this.expected = scene.keepsShadowsCurrent ? lights : scene.lights.filter(isDrawn);
		const maxCount = [scene.defaultMaterial, ...scene.materials].reduce((max, material) => Math.min(max, maxLights(material)), Infinity);
		const areScarce = maxCount < lights.length;
		this.masks.update(lights, areScarce);
		flagLights([...this.expected, ...expectedClustered], look.lightFlags);
		look.lightFlags.set("lightMask", maxCount < this.expected.length || this.masks.hasRestrictions);
		look.lightFlags.set("clustered", expectedClustered.length > 0);
	}

	/** Tells whether nothing has to be done while these values stay the same. */
	isIdle(scene: Scene, seen: SeenValues): boolean {
		// New ones may still wait for their shaders.
		if (this.container !== null || this.known !== this.active) {
			return false;
		}
		seen.seeList(scene, "lights");
		for (const light of scene.lights) {
			seen.seeNode(light);
			if (light.getClassName() === "ClusteredLightContainer") {
				seen.seeList(light, "lights");
			}
			if (!seen.seeAll(light)) {
				return false;
			}
		}
		for (const material of [scene.defaultMaterial, ...scene.materials]) {
			seen.see(material, "maxSimultaneousLights");
		}
		return true;
	}

	/** Finds out which clustered lights reach each part of this camera's frustum. */
	updateClusters(drawnCamera: DrawnCamera): void {
		if (this.container) {
			// drawn cameras are always one of these two
			this.clusters.fill(this.container, this.clustered, this.active.length, drawnCamera as PerspectiveCamera);
		} else {
			// Surfaces may still ask for them.
			this.clusters.dispose();
		}
	}

	/** New lights are switched on together, once all surfaces have shaders that support them. */
	holdNew(isWaiting: boolean): void {
		if (!isWaiting) {
			this.known = this.active;
			this.knownClustered = this.clustered;
			return;
		}
		for (const [index, light] of this.active.entries()) {
			if (!this.known.includes(light)) {
				this.table.turnOff(index);
			}
		}
	}

	/** Some lights aren't on yet, because surfaces are waiting for shaders that support them. */
	get areHeld(): boolean {
		const known = new Set([...this.known, ...this.knownClustered]);
		return [...this.active, ...this.clustered].some((light) => !known.has(light));
	}

	describe(snapshot: ViewSnapshot): void {
		snapshot.addAll(this.table.block, this.table.length);
	}

	bind(): void {
		this.table.bind();
		this.clusters.bind();
	}

	dispose(): void {
		this.table.dispose();
		this.clusters.dispose();
	}
}

/** How many lights count for what this material draws. */
export function maxLights(material: Material): number {
	return (material as { maxSimultaneousLights?: number }).maxSimultaneousLights ?? Number.POSITIVE_INFINITY;
}
