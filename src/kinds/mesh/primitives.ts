import { Mesh, MeshBuilder, type Node, type PlainRecord, type Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { getOwnShadowLists } from "../../tools/light/casters.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import type { AddCommand } from "../kind.ts";

type Build = (name: string, options: PlainRecord, scene: Scene) => Mesh;

/**
 * A primitive is built from exactly the values that stand in its metadata, and the inspector builds it again from them
 * after every edit. Sizes are in scene units.
 */
const primitives = {
	box: {
		name: "New Box",
		build: MeshBuilder.CreateBox,
		record: { type: "Box", width: 100, depth: 100, height: 100, sideOrientation: Mesh.FRONTSIDE },
	},
	plane: { name: "New Plane", build: MeshBuilder.CreatePlane, record: { type: "Plane", size: 100 } },
	ground: {
		name: "New Ground",
		build: MeshBuilder.CreateGround,
		record: {
			type: "Ground",
			width: 1024,
			height: 1024,
			subdivisions: 32,
			heightMapTexturePath: null,
			minHeight: 0,
			maxHeight: 150,
			smoothFactor: 0,
			alphaFilter: 0,
			colorFilter: [1, 1, 1],
		},
	},
	sphere: {
		name: "New Sphere",
		build: MeshBuilder.CreateSphere,
		record: { type: "Sphere", diameter: 100, segments: 32, sideOrientation: Mesh.FRONTSIDE },
	},
	capsule: {
		name: "New Capsule",
		build: MeshBuilder.CreateCapsule,
		record: { type: "Capsule", radius: 50, height: 100, subdivisions: 32, topCapSubdivisions: 32, bottomCapSubdivisions: 32 },
	},
	cylinder: {
		name: "New Cylinder",
		build: MeshBuilder.CreateCylinder,
		record: { type: "Cylinder", height: 100, diameterTop: 25, diameterBottom: 25, subdivisions: 32 },
	},
	torus: {
		name: "New Torus",
		build: MeshBuilder.CreateTorus,
		record: { type: "Torus", diameter: 100, thickness: 25, tessellation: 32 },
	},
	torusKnot: {
		name: "New Torus Knot",
		build: MeshBuilder.CreateTorusKnot,
		record: { type: "TorusKnot", radius: 100, tube: 40, radialSegments: 32, tubularSegments: 64 },
	},
	/** Seen from inside. */
	skybox: {
		name: "New SkyBox",
		build: MeshBuilder.CreateBox,
		record: { type: "Box", width: 10000, depth: 10000, height: 10000, sideOrientation: Mesh.BACKSIDE },
	},
} satisfies Record<string, { name: string; build: Build; record: PlainRecord }>;

/** `change`: of its sizes. */
export function addPrimitive(kind: keyof typeof primitives, change: PlainRecord = {}) {
	const { name, build } = primitives[kind];
	const record = { ...primitives[kind].record, ...change };
	return (editor: EditorWindow, parent?: Node): Mesh => {
		const { type: _, ...options } = record;
		const mesh = (build as Build)(name, options, editor.layout.preview.scene!);
		mesh.metadata = structuredClone(record);
		return configureAddedMesh(mesh, parent);
	};
}

export const addBoxMesh = addPrimitive("box");
export const addGroundMesh = addPrimitive("ground");

function addSkyboxMesh(editor: EditorWindow, parent?: Node): Mesh {
	const skybox = addPrimitive("skybox")(editor, parent);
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
	mesh.parent = parent ?? null;
	if (mesh.geometry) {
		giveNewIds(mesh.geometry);
		for (const casters of getOwnShadowLists(mesh.getScene())) {
			casters.push(mesh);
		}
	}
	return mesh;
}

export const addMeshCommands: AddCommand<Mesh>[] = [
	{ id: "add-box-mesh", text: "Box Mesh", make: addBoxMesh },
	{ id: "add-plane-mesh", text: "Plane Mesh", make: addPrimitive("plane") },
	{ id: "add-ground-mesh", text: "Ground Mesh", make: addGroundMesh },
	{ id: "add-sphere-mesh", text: "Sphere Mesh", make: addPrimitive("sphere") },
	{ id: "add-capsule-mesh", text: "Capsule Mesh", make: addPrimitive("capsule") },
	{ id: "add-cylinder-mesh", text: "Cylinder Mesh", make: addPrimitive("cylinder") },
	{ id: "add-torus-mesh", text: "Torus Mesh", make: addPrimitive("torus") },
	{ id: "add-torus-knot-mesh", text: "Torus Knot Mesh", make: addPrimitive("torusKnot") },
	{ id: "add-skybox-mesh", text: "Skybox Mesh", make: addSkyboxMesh },
	{ id: "add-empty-mesh", text: "Empty Mesh", make: addEmptyMesh },
];
