import { Scene as DrawnScene, type Material, type Mesh } from "three/webgpu";
import type { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import { drawnType, type MeshGroup } from "./meshGroup.ts";

interface StandIn {
	mesh: Mesh;
	version: number;
	/** The marks of all members together. */
	marks: number;
}

/** Draws the groups of a scene a second time, with another material: for shadow maps and outlines. */
export class StandIns {
	readonly drawn = new DrawnScene();
	private readonly makeMaterial: (surface: SurfaceMaterial) => Material;
	private readonly standIns = new Map<MeshGroup, StandIn>();

	constructor(makeMaterial: (surface: SurfaceMaterial) => Material) {
		this.makeMaterial = makeMaterial;
		this.drawn.matrixWorldAutoUpdate = false;
	}

	/** Shows the groups that have members with this mark. */
	gather(groups: ReadonlyMap<string, MeshGroup>, mark: number, isWanted: (group: MeshGroup) => boolean): void {
		for (const [group, { mesh }] of this.standIns) {
			if (groups.get(group.parts.key) !== group) {
				forget(mesh);
				this.standIns.delete(group);
			}
		}
		for (const group of groups.values()) {
			const standIn = this.standIns.get(group) ?? this.add(group);
			if (standIn.version !== group.version) {
				standIn.version = group.version;
				standIn.marks = group.members.reduce((sum, member) => sum | member.marks, 0);
			}
			standIn.mesh.visible = (standIn.marks & mark) !== 0 && !group.parts.isLines && isWanted(group);
		}
	}

	private add(group: MeshGroup): StandIn {
		const { drawn, parts } = group;
		const mesh = new (drawnType(parts))(group.geometry, this.makeMaterial(parts.surface));
		mesh.userData = drawn.userData;
		mesh.matrixWorld = drawn.matrixWorld;
		mesh.matrixAutoUpdate = mesh.matrixWorldAutoUpdate = false;
		mesh.frustumCulled = false;
		const standIn = { mesh, version: -1, marks: 0 };
		this.standIns.set(group, standIn);
		this.drawn.add(mesh);
		return standIn;
	}

	dispose(): void {
		for (const { mesh } of this.standIns.values()) {
			forget(mesh);
		}
		this.standIns.clear();
	}
}

function forget(mesh: Mesh): void {
	mesh.removeFromParent();
	(mesh.material as Material).dispose(); // made for it alone
	// The library drops what it keeps for an object when it hears of its end.
	(mesh as unknown as { dispatchEvent(event: { type: string }): void }).dispatchEvent({ type: "dispose" });
}
