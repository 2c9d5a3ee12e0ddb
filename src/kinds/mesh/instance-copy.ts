/*
 * Makes one more instance of a mesh, or of the mesh behind an instance, with new ids and the
 * placement, flags, parent, metadata and physics of what was copied.
 */
import type { InstancedMesh, Mesh } from "korvale";
import { isInstancedMesh } from "../../tools/guards/nodes.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { copyMetadata } from "../../tools/node/metadata.ts";

const instanceSuffix = " (Instanced Mesh)";

/** Copies of meshes are instances: they cost next to nothing and follow their source. */
export function createInstanceCopy(source: Mesh | InstancedMesh): InstancedMesh {
	const mesh = isInstancedMesh(source) ? source.sourceMesh : source;
	// Both "Box" and "Box (Instanced Mesh)" give "Box (Instanced Mesh)", so the suffix isn't
	// doubled.
	const name = isInstancedMesh(source) ? source.name : `${source.name.replace(instanceSuffix, "")}${instanceSuffix}`;
	const instance = mesh.createInstance(name);
	giveNewIds(instance);
	instance.isPickable = source.isPickable;
	instance.isVisible = source.isVisible;
	instance.setEnabled(source.isEnabled(false));
	instance.position.copyFrom(source.position);
	instance.rotation.copyFrom(source.rotation);
	instance.scaling.copyFrom(source.scaling);
	// Cloned, so that turning the copy in place leaves the source alone; null if the source has no
	// quaternion.
	instance.rotationQuaternion = source.rotationQuaternion?.clone() ?? null;
	instance.billboardMode = source.billboardMode;
	instance.parent = source.parent;
	copyMetadata(source, instance);
	source.physicsAggregate?.clone(instance);
	return instance;
}
