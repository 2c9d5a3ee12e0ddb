// All shapes. To add one, copy torus.ts: an options record and a function that gives vertex data; then name it here and
// in the table of builders.test.ts, which checks size, fronts and normals.

import type { Color4 } from "../../maths/color.ts";
import type { Vector3 } from "../../maths/vector3.ts";
import { lastScene } from "../../scene/lastScene.ts";
import type { Scene } from "../../scene/scene.ts";
import type { AbstractMesh } from "../abstractMesh.ts";
import { GroundMesh } from "../groundMesh.ts";
import { LinesMesh } from "../linesMesh.ts";
import { Mesh } from "../mesh.ts";
import type { VertexData } from "../vertexData.ts";
import { type BoxOptions, CreateBoxVertexData } from "./box.ts";
import { type CapsuleOptions, CreateCapsuleVertexData } from "./capsule.ts";
import { CreateCylinderVertexData, type CylinderOptions } from "./cylinder.ts";
import { createDecal, type DecalOptions } from "./decal.ts";
import { CreateGroundFromHeightMapVertexData, CreateGroundVertexData, type GroundOptions, type HeightMapOptions } from "./ground.ts";
import { CreateLinesVertexData } from "./lines.ts";
import { CreatePlaneVertexData, type PlaneOptions } from "./plane.ts";
import { CreateSphereVertexData, type SphereOptions } from "./sphere.ts";
import { countOf } from "./surface.ts";
import { CreateTorusVertexData, type TorusOptions } from "./torus.ts";
import { CreateTorusKnotVertexData, type TorusKnotOptions } from "./torusKnot.ts";

/**
 * A scene given by the caller wins over the one made last. With neither, it throws before a mesh
 * is constructed.
 */
function sceneFor(scene: Scene | undefined): Scene {
	const chosen = scene ?? lastScene.current;
	if (!chosen) {
		throw new Error("There is no scene yet to put a mesh into.");
	}
	return chosen;
}

/**
 * The common end of the plain shapes: the vertex data is already complete when it arrives, so only
 * the mesh and its scene are settled here.
 */
function build(name: string, data: VertexData, scene: Scene | undefined): Mesh {
	const mesh = new Mesh(name, sceneFor(scene));
	data.applyToMesh(mesh);
	return mesh;
}

/**
 * Like `build`, but also records the ground's measures on the mesh. The defaults must stay equal
 * to those of `CreateGroundVertexData`, or the mesh would report another size than its vertices
 * have.
 */
function buildGround(name: string, data: VertexData, options: GroundOptions, scene: Scene | undefined): GroundMesh {
	const mesh = new GroundMesh(name, sceneFor(scene));
	mesh.width = options.width ?? 1;
	mesh.height = options.height ?? 1;
	// Rounded by the same function and default as the vertex data, so 2.3 is recorded as the 2
	// cells that were really built.
	mesh.subdivisions = countOf(options.subdivisions, 1);
	data.applyToMesh(mesh);
	return mesh;
}

/** Each shape as a mesh. Without a scene it goes to the one made last. */
export const MeshBuilder = {
	// `options` may stay undefined here and in the entries below; the vertex data functions fill
	// in their own defaults.
	CreateBox: (name: string, options?: BoxOptions, scene?: Scene): Mesh => build(name, CreateBoxVertexData(options), scene),
	CreateSphere: (name: string, options?: SphereOptions, scene?: Scene): Mesh => build(name, CreateSphereVertexData(options), scene),
	CreatePlane: (name: string, options?: PlaneOptions, scene?: Scene): Mesh => build(name, CreatePlaneVertexData(options), scene),
	CreateCapsule: (name: string, options?: CapsuleOptions, scene?: Scene): Mesh => build(name, CreateCapsuleVertexData(options), scene),
	CreateCylinder: (name: string, options?: CylinderOptions, scene?: Scene): Mesh => build(name, CreateCylinderVertexData(options), scene),
	CreateTorus: (name: string, options?: TorusOptions, scene?: Scene): Mesh => build(name, CreateTorusVertexData(options), scene),
	CreateTorusKnot: (name: string, options?: TorusKnotOptions, scene?: Scene): Mesh =>
		build(name, CreateTorusKnotVertexData(options), scene),

	// The options are read twice, for the vertices and for the mesh's fields, so the empty default
	// is needed here already.
	CreateGround(name: string, options: GroundOptions = {}, scene?: Scene): GroundMesh {
		return buildGround(name, CreateGroundVertexData(options), options, scene);
	},

	// The options are required, since the pixel buffer and its size have no defaults.
	CreateGroundFromHeightMap(name: string, options: HeightMapOptions, scene?: Scene): GroundMesh {
		return buildGround(name, CreateGroundFromHeightMapVertexData(options), options, scene);
	},

	// A single line is a line system with one entry, so both share one path.
	CreateLines(name: string, options: { points: Vector3[]; colors?: Color4[] }, scene?: Scene): LinesMesh {
		const { points, colors } = options;
		// Missing colours stay undefined instead of becoming a list that holds undefined, which
		// would fail when the colours are flattened.
		return MeshBuilder.CreateLineSystem(name, { lines: [points], colors: colors && [colors] }, scene);
	},

	// `colors` is nested like `lines`, one colour for each point in the same order, because both
	// are flattened separately and matched by vertex number.
	CreateLineSystem(name: string, options: { lines: Vector3[][]; colors?: Color4[][] }, scene?: Scene): LinesMesh {
		const mesh = new LinesMesh(name, sceneFor(scene));
		CreateLinesVertexData(options.lines, options.colors).applyToMesh(mesh);
		return mesh;
	},

	/** A piece of surface laid over another mesh, cut out by a box. */
	CreateDecal: (name: string, source: AbstractMesh, options: DecalOptions): Mesh => createDecal(name, source, options),
};
