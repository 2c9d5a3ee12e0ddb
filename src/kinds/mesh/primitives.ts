/*
 * Makes the commands that add new meshes to the scene of the preview. A primitive starts as a
 * record of values, which serves as the builder's options and then stays on the mesh as its
 * metadata. Every mesh made here, with a shape or empty, ends in `configureAddedMesh`, which makes
 * it part of the scene in the same way.
 */
import { Mesh, MeshBuilder, type Node, type PlainRecord, type Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { addCaster } from "../../tools/light/casters.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { keepSize } from "../../tools/node/parent-space.ts";
import type { AddCommand } from "../kind.ts";
import { createShapeRecord, type ShapeType } from "./shapes.ts";

type Build = (name: string, options: PlainRecord, scene: Scene) => Mesh;

/** `change`: of the values that new ones have. */
export function addPrimitive(type: ShapeType, name: string, change: PlainRecord = {}) {
	return (editor: EditorWindow, parent?: Node): Mesh => {
		// A fresh record for each call, so two boxes made by the same command don't share their
		// metadata.
		const metadata = createShapeRecord(type, change);
		// Each shape type has to match a builder by name: "TorusKnot" calls `CreateTorusKnot`. The
		// cast hides a missing one from the type check.
		const mesh = (MeshBuilder[`Create${type}`] as Build)(name, metadata, editor.layout.preview.scene!);
		mesh.metadata = metadata;
		return configureAddedMesh(mesh, parent);
	};
}

export const addBoxMesh = addPrimitive("Box", "New Box");
export const addGroundMesh = addPrimitive("Ground", "New Ground");
/**
 * The changes win over the usual values of a box: a width of 100 becomes 10000. With the back side
 * as its orientation, it is seen from within.
 */
const addSkyBox = addPrimitive("Box", "New SkyBox", { width: 10000, depth: 10000, height: 10000, sideOrientation: Mesh.BACKSIDE });

function addSkyboxMesh(editor: EditorWindow, parent?: Node): Mesh {
	const skybox = addSkyBox(editor, parent);
	skybox.infiniteDistance = true;
	return skybox;
}

function addEmptyMesh(editor: EditorWindow, parent?: Node): Mesh {
	return configureAddedMesh(new Mesh("New Empty Mesh", editor.layout.preview.scene!), parent);
}

/** What every mesh gets that joins the scene by a command: ids of its own, its parent, its entry in the lists of shadow casters. */
function configureAddedMesh(mesh: Mesh, parent?: Node): Mesh {
	mesh.receiveShadows = true;
	giveNewIds(mesh);
	// The parent is set before `keepSize`, which is given nothing but the mesh.
	mesh.parent = parent ?? null;
	keepSize(mesh);
	// An empty mesh has no geometry, so it ends up without an entry as a caster.
	if (mesh.geometry) {
		giveNewIds(mesh.geometry);
		addCaster(mesh);
	}
	return mesh;
}

export const addMeshCommands: AddCommand<Mesh>[] = [
	{ id: "add-box-mesh", text: "Box Mesh", make: addBoxMesh },
	{ id: "add-plane-mesh", text: "Plane Mesh", make: addPrimitive("Plane", "New Plane") },
	{ id: "add-ground-mesh", text: "Ground Mesh", make: addGroundMesh },
	{ id: "add-sphere-mesh", text: "Sphere Mesh", make: addPrimitive("Sphere", "New Sphere") },
	{ id: "add-capsule-mesh", text: "Capsule Mesh", make: addPrimitive("Capsule", "New Capsule") },
	{ id: "add-cylinder-mesh", text: "Cylinder Mesh", make: addPrimitive("Cylinder", "New Cylinder") },
	{ id: "add-torus-mesh", text: "Torus Mesh", make: addPrimitive("Torus", "New Torus") },
	{ id: "add-torus-knot-mesh", text: "Torus Knot Mesh", make: addPrimitive("TorusKnot", "New Torus Knot") },
	{ id: "add-skybox-mesh", text: "Skybox Mesh", make: addSkyboxMesh },
	{ id: "add-empty-mesh", text: "Empty Mesh", make: addEmptyMesh },
];
