import type { InstancedMesh, Mesh } from "korvale";
import { getCollisionMeshFor } from "../../kinds/mesh/collision.ts";
import { getOwnShadowLists } from "../../tools/light/casters.ts";
import { giveNewIds } from "../../tools/new-ids.ts";

/** Adds an instance where the mesh stands, which casts shadows and collides as the mesh does. */
export function createMeshInstance(mesh: Mesh): InstancedMesh {
	const instance = mesh.createInstance(`${mesh.name} (Mesh Instance)`);
	giveNewIds(instance);
	instance.parent = mesh.parent;
	instance.position.copyFrom(mesh.position);
	instance.rotation.copyFrom(mesh.rotation);
	instance.scaling.copyFrom(mesh.scaling);
	instance.rotationQuaternion = mesh.rotationQuaternion?.clone() ?? null;
	instance.isVisible = mesh.isVisible;
	instance.setEnabled(mesh.isEnabled(false));

	getCollisionMeshFor(instance.sourceMesh)?.addMissingInstances(instance.sourceMesh);

	for (const casters of getOwnShadowLists(mesh.getScene()).filter((casters) => casters.includes(mesh))) {
		casters.push(instance);
	}
	return instance;
}
