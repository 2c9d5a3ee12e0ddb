import type { InstancedMesh, Mesh, Node } from "korvale";
import { addCollisionShapes, copyNode } from "../../kinds/copy-node.ts";
import { getOwnShadowLists } from "../../tools/light/casters.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { isModel } from "../../tools/node/models.ts";
import type { EditorWindow } from "../editor-window.ts";

/** Adds instances where the source stands: a mesh, or a whole model, whose root alone would show nothing. */
export function createInstances(editor: EditorWindow, source: Node, count: number): Node[] {
	if (isModel(source)) {
		return copyNode(editor, source, count);
	}
	const instances = Array.from({ length: count }, () => createMeshInstance(source as Mesh)); // nothing else can be repeated
	addCollisionShapes(instances);
	return instances;
}

/** Casts shadows, collides and falls as the mesh does. */
function createMeshInstance(mesh: Mesh): InstancedMesh {
	const instance = mesh.createInstance(`${mesh.name} (Mesh Instance)`);
	giveNewIds(instance);
	instance.parent = mesh.parent;
	instance.position.copyFrom(mesh.position);
	instance.rotation.copyFrom(mesh.rotation);
	instance.scaling.copyFrom(mesh.scaling);
	instance.rotationQuaternion = mesh.rotationQuaternion?.clone() ?? null;
	instance.billboardMode = mesh.billboardMode;
	instance.isVisible = mesh.isVisible;
	instance.setEnabled(mesh.isEnabled(false));
	mesh.physicsAggregate?.clone(instance);

	for (const casters of getOwnShadowLists(mesh.getScene()).filter((casters) => casters.includes(mesh))) {
		casters.push(instance);
	}
	return instance;
}
