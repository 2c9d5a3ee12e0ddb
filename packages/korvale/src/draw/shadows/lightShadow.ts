import type { Camera } from "../../cameras/index.ts";
import type { ShadowGenerator } from "../../lights/index.ts";
import type { AbstractMesh } from "../../meshes/index.ts";
import { isSameList } from "../../misc/isSameList.ts";
import { MeshList } from "../scene/meshList.ts";
import { canCast } from "./casters.ts";
import type { Tile } from "./shadowAtlas.ts";
import { Extent, type ShadowCamera } from "./shadowCamera.ts";

/** Lights of which the same meshes cast shadows share this: listing and measuring thousands for each would take longer than all else. */
class Casters {
	readonly list = new MeshList();
	readonly extent = new Extent();
	/** The version of the scene's meshes with which `extent` was measured. */
	measured = -1;

	/** In the order of their generator's list. */
	constructor(readonly meshes: readonly AbstractMesh[]) {
		this.list.set(meshes);
	}
}

/** The shadow maps of one light, as they were drawn last. */
export class LightShadow {
	readonly generator: ShadowGenerator;
	views: ShadowCamera[] = [];
	/** The cameras with which the maps were drawn. */
	drawnViews: ShadowCamera[] | null = null;
	tiles: Tile[] = [];
	firstMap = 0;
	casters = new Casters([]);
	/** The version of the scene's meshes up to which its cameras know whether they are outdated. */
	revision = -1;
	refreshVersion = -1;
	/** The transparency settings with which the maps were drawn. */
	transparency = -1;
	framesSinceDrawn = 0;
	isDrawn = false;
	isDue = false;
	/**
	 * Cascades follow the camera, so each camera has its own. Otherwise, two alternating views of a scene would redraw them in
	 * every frame.
	 */
	private readonly cascades = new WeakMap<Camera, ShadowCamera[]>();
	/** Distances from the camera at which cascades end. */
	readonly ends: number[] = [];

	constructor(generator: ShadowGenerator) {
		this.generator = generator;
	}

	/** There is something to draw, and room for it. */
	get hasMaps(): boolean {
		return !this.casters.extent.isEmpty && this.tiles.length > 0;
	}

	/** Updates the list of casters. */
	list(meshes: readonly AbstractMesh[], all: Iterable<LightShadow>): void {
		const map = this.generator.getShadowMap()!; // generators without one have no shadow here
		const { renderListPredicate } = map;
		const list = (map.renderList ?? meshes).filter((mesh) => canCast(mesh) && (renderListPredicate?.(mesh) ?? true));
		if (!isSameList(list, this.casters.meshes)) {
			const known = [...all].find(({ casters }) => isSameList(list, casters.meshes));
			this.casters = known?.casters ?? new Casters(list);
			this.isDrawn = false;
		}
	}

	follow(camera: Camera): void {
		this.views = this.cascades.get(camera) ?? [];
		this.cascades.set(camera, this.views);
	}
}

export const transparencyOf = ({ transparencyShadow, enableSoftTransparentShadow }: ShadowGenerator) =>
	(transparencyShadow ? 1 : 0) + (enableSoftTransparentShadow ? 2 : 0);
