/*
 * Creates an instance with an identity of its own, copies the mesh's placement and visibility, and
 * then enters it wherever collisions and shadows are tracked.
 */
import { type InstancedMesh, type Mesh, Tools } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { UniqueNumber } from "../tools.ts";
import { getCollisionMeshFor } from "./collision.ts";

/** Adds an instance where the mesh stands, which casts shadows and collides as the mesh does. */
export function createMeshInstance(editor: EditorWindow, mesh: Mesh): InstancedMesh {
	const instance = mesh.createInstance(`${mesh.name} (Mesh Instance)`);
	instance.id = Tools.RandomId();
	instance.uniqueId = UniqueNumber.Get();
	// The copied position, rotation and scaling are relative to the parent, so they give the same
	// place only under the same one.
	instance.parent = mesh.parent;
	instance.position.copyFrom(mesh.position);
	instance.rotation.copyFrom(mesh.rotation);
	instance.scaling.copyFrom(mesh.scaling);
	// Cloned, so that turning one doesn't turn the other.
	instance.rotationQuaternion = mesh.rotationQuaternion?.clone() ?? null;
	instance.isVisible = mesh.isVisible;
	instance.setEnabled(mesh.isEnabled());

	getCollisionMeshFor(instance.sourceMesh)?.updateInstances(instance.sourceMesh);

	for (const light of editor.layout.preview.scene?.lights ?? []) {
		const renderList = light.getShadowGenerator()?.getShadowMap()?.renderList;
		// Lights whose list lacks the mesh are left as they are.
		if (renderList?.includes(mesh)) {
			renderList.push(instance);
		}
	}
	return instance;
}
