import { Scene as DrawnScene, type Material } from "three/webgpu";
import { disposeListedMesh, type ListedMesh } from "../library/listedMesh.ts";
import type { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import type { MeshGroup } from "./meshGroup.ts";
import type { MeshList } from "./meshList.ts";

interface StandIn {
	drawn: ListedMesh;
	/** What is listed at present: members of this list, as of these versions. */
	list: MeshList | null;
	listVersion: number;
	groupVersion: number;
	geometryVersion: number;
}

/**
 * Draws listed meshes of a scene a second time: with another material for shadow maps and outlines, with their own in
 * mirrors.
 */
export class StandIns {
	readonly drawn = new DrawnScene();
	private readonly makeMaterial: (surface: SurfaceMaterial) => Material;
	private readonly standIns = new Map<MeshGroup, StandIn>();

	constructor(makeMaterial: (surface: SurfaceMaterial) => Material) {
		this.makeMaterial = makeMaterial;
		this.drawn.matrixWorldAutoUpdate = false;
	}

	/** Shows the meshes of a list, in groups that are wanted. */
	gather(groups: ReadonlyMap<string, MeshGroup>, list: MeshList, isWanted: (group: MeshGroup) => boolean): void {
		for (const [group, { drawn }] of this.standIns) {
			if (groups.get(group.parts.key) !== group) {
				forget(drawn, group);
				this.standIns.delete(group);
			}
		}
		for (const group of groups.values()) {
			const isShown = group.members.length > 0 && !group.parts.isLines && isWanted(group);
			const standIn = this.standIns.get(group) ?? (isShown ? this.add(group) : null);
			if (isShown) {
				fill(standIn!, group, list);
			}
			if (standIn) {
				standIn.drawn.visible = isShown && standIn.drawn.userData.list.length > 0;
			}
		}
	}

	private add(group: MeshGroup): StandIn {
		const drawn = group.makeDrawn(this.makeMaterial(group.parts.surface));
		// No list equals null, so the first `fill` can't be skipped.
		const standIn = { drawn, list: null, listVersion: -1, groupVersion: -1, geometryVersion: -1 };
		this.standIns.set(group, standIn);
		this.drawn.add(drawn);
		return standIn;
	}

	dispose(): void {
		for (const [group, { drawn }] of this.standIns) {
			forget(drawn, group);
		}
		this.standIns.clear();
	}
}

function fill(standIn: StandIn, group: MeshGroup, list: MeshList): void {
	// There is a first member, since `gather` fills only groups that have some.
	const geometryVersion = group.members[0]!.geometry.version;
	const isSame =
		standIn.list === list &&
		standIn.listVersion === list.version &&
		standIn.groupVersion === group.version &&
		standIn.geometryVersion === geometryVersion;
	if (isSame) {
		return;
	}
	Object.assign(standIn, { list, listVersion: list.version, groupVersion: group.version, geometryVersion });
	const { drawn } = standIn;
	group.sort();
	group.begin(drawn.userData.list, false);
	for (const member of group.members) {
		if (list.has(member.copy.mesh)) {
			member.addTo(drawn.userData.list);
		}
	}
	drawn.userData.list.end();
}

function forget(drawn: ListedMesh, group: MeshGroup): void {
	if (drawn.material !== group.parts.surface) {
		drawn.material.dispose();
	}
	disposeListedMesh(drawn);
}
