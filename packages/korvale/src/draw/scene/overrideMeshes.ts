import { Scene as DrawnScene, type Material } from "three/webgpu";
import type { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import { disposeMultiDrawMesh, type MultiDrawMesh } from "../threeInternals/multiDrawMesh.ts";
import type { MeshGroup } from "./meshGroup.ts";
import type { MeshGroups } from "./meshGroups.ts";
import type { MeshList } from "./meshList.ts";

interface OverrideMesh {
	drawn: MultiDrawMesh;
	/** The listed members, with their versions. */
	list: MeshList | null;
	listVersion: number;
	groupVersion: number;
	geometryVersion: number;
}

/**
 * Draws listed meshes of a scene a second time: with an override material for shadow maps and outlines, or with their own
 * materials in mirrors.
 */
export class OverrideMeshes {
	readonly drawn = new DrawnScene();
	private readonly makeMaterial: (surface: SurfaceMaterial) => Material;
	private readonly overrides = new Map<MeshGroup, OverrideMesh>();

	constructor(makeMaterial: (surface: SurfaceMaterial) => Material) {
		this.makeMaterial = makeMaterial;
		this.drawn.matrixWorldAutoUpdate = false;
	}

	/** Shows the meshes of a list, in groups that are wanted. */
	collect({ byKey: groups }: MeshGroups, list: MeshList, isWanted: (group: MeshGroup) => boolean): void {
		for (const [group, { drawn }] of this.overrides) {
			if (groups.get(group.parts.key) !== group) {
				forget(drawn, group);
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

	private add(group: MeshGroup): OverrideMesh {
		const drawn = group.makeDrawn(this.makeMaterial(group.parts.surface));
		const override = { drawn, list: null, listVersion: -1, groupVersion: -1, geometryVersion: -1 };
		this.overrides.set(group, override);
		this.drawn.add(drawn);
		return override;
	}

	dispose(): void {
		for (const [group, { drawn }] of this.overrides) {
			forget(drawn, group);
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
	const { drawn } = override;
	group.sort();
	group.begin(drawn.userData.list, false);
	for (const member of group.members) {
		if (list.has(member.copy.mesh)) {
			member.addTo(drawn.userData.list);
		}
	}
	drawn.userData.list.end();
}

function forget(drawn: MultiDrawMesh, group: MeshGroup): void {
	if (drawn.material !== group.parts.surface) {
		drawn.material.dispose();
	}
	disposeMultiDrawMesh(drawn);
}
