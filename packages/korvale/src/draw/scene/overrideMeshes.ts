import { type Camera as DrawnCamera, Scene as DrawnScene, type Material, type WebGPURenderer } from "three/webgpu";
import type { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import { disposeMultiDrawMesh, type MultiDrawMesh } from "../threeInternals/multiDrawMesh.ts";
import { DrawList } from "./drawList.ts";
import type { MeshGroup } from "./meshGroup.ts";
import type { MeshGroups } from "./meshGroups.ts";
import type { MeshList } from "./meshList.ts";
import { ViewFrustum } from "./viewFrustum.ts";

interface OverrideMesh {
	drawn: MultiDrawMesh;
	/** The listed members, with their versions. */
	list: MeshList | null;
	listVersion: number;
	groupVersion: number;
	geometryVersion: number;
	/** Of large groups, what each of several cameras sees. */
	seen: DrawList[];
}

/**
 * Draws listed meshes of a scene a second time: with an override material for shadow maps and outlines, or with their own
 * materials in mirrors.
 */
export class OverrideMeshes {
	readonly drawn = new DrawnScene();
	private readonly makeMaterial: (surface: SurfaceMaterial) => Material;
	private readonly overrides = new Map<MeshGroup, OverrideMesh>();
	private readonly view = new ViewFrustum();

	constructor(makeMaterial: (surface: SurfaceMaterial) => Material) {
		this.makeMaterial = makeMaterial;
		this.drawn.matrixWorldAutoUpdate = false;
	}

	/** Shows the meshes of a list, in groups that are wanted. */
	collect({ byKey: groups }: MeshGroups, list: MeshList, isWanted: (group: MeshGroup) => boolean): void {
		for (const [group, override] of this.overrides) {
			if (groups.get(group.parts.key) !== group) {
				forget(override, group);
				this.overrides.delete(group);
			}
		}
		for (const group of groups.values()) {
			const isShown = group.members.length > 0 && !group.parts.isLines && isWanted(group);
			const override = this.overrides.get(group) ?? (isShown ? this.add(group) : null);
			if (isShown) {
				fill(override!, group, list);
			}
			if (override) {
				override.drawn.visible = isShown && override.drawn.userData.list.length > 0;
			}
		}
	}

	/** Draws what this camera sees of them, as one of several. `index`: each has lists of its own, so that they stay on the GPU. */
	drawSeen(renderer: WebGPURenderer, camera: DrawnCamera, index: number): void {
		this.view.update(camera);
		const whole: [MultiDrawMesh, DrawList][] = [];
		for (const [group, override] of this.overrides) {
			const { drawn } = override;
			if (drawn.visible && group.parts.surface.staysInside) {
				whole.push([drawn, drawn.userData.list]);
				drawn.visible = this.cull(group, override, index);
			}
		}
		renderer.render(this.drawn, camera);
		for (const [drawn, list] of whole) {
			drawn.visible = true;
			drawn.userData.list = list;
		}
	}

	/** Tells whether anything is left. */
	private cull(group: MeshGroup, { drawn, list, seen }: OverrideMesh, index: number): boolean {
		if (!group.isHeavy) {
			return !group.isSmall || group.members.some(({ copy }) => this.view.sees(copy));
		}
		seen[index] ??= new DrawList();
		drawn.userData.list = seen[index];
		group.listMembers(seen[index], (copy) => this.view.sees(copy) && list!.has(copy.mesh), false);
		return seen[index].length > 0;
	}

	private add(group: MeshGroup): OverrideMesh {
		const drawn = group.makeDrawn(this.makeMaterial(group.parts.surface));
		const override = { drawn, list: null, listVersion: -1, groupVersion: -1, geometryVersion: -1, seen: [] };
		this.overrides.set(group, override);
		this.drawn.add(drawn);
		return override;
	}

	dispose(): void {
		for (const [group, override] of this.overrides) {
			forget(override, group);
		}
		this.overrides.clear();
	}
}

function fill(override: OverrideMesh, group: MeshGroup, list: MeshList): void {
	const geometryVersion = group.members[0]!.geometry.version;
	const isSame =
		override.list === list &&
		override.listVersion === list.version &&
		override.groupVersion === group.version &&
		override.geometryVersion === geometryVersion;
	if (isSame) {
		return;
	}
	Object.assign(override, { list, listVersion: list.version, groupVersion: group.version, geometryVersion });
	group.sort();
	group.listMembers(override.drawn.userData.list, ({ mesh }) => list.has(mesh), false);
}

function forget({ drawn, seen }: OverrideMesh, group: MeshGroup): void {
	for (const list of seen) {
		list?.dispose();
	}
	if (drawn.material !== group.parts.surface) {
		drawn.material.dispose();
	}
	disposeMultiDrawMesh(drawn);
}
