/*
 * Sorts engine objects into families by the class name they report. The sets can grow at run time,
 * and a guard from `ofFamily` looks its set up anew at each call, so names added after the guard
 * was made count as well.
 */
import { classNameOf } from "./class-name.ts";

/** Groups of node classes that are treated alike, by class name. Kinds of objects (src/kinds) add theirs. */
const families = {
	mesh: new Set([
		"Mesh",
		"LineMesh",
		"GroundMesh",
		"InstancedMesh",
		"NodeParticleSystemSetMesh",
		"GaussianSplattingMesh",
		"GaussianSplattingMeshBase",
		"GaussianSplattingPartProxyMesh",
	]),
	transformNode: new Set(["TransformNode", "SceneLinkNode", "SpriteMapNode", "SpriteManagerNode", "SoundNode"]),
	light: new Set(["Light", "PointLight", "SpotLight", "DirectionalLight", "HemisphericLight"]),
	camera: new Set(["Camera", "FreeCamera", "TargetCamera", "EditorCamera", "ArcRotateCamera", "UniversalCamera"]),
};

export type NodeFamily = keyof typeof families;

/**
 * Adding a name that is already there changes nothing.
 */
export function addToFamily(family: NodeFamily, classNames: readonly string[]): void {
	for (const name of classNames) {
		families[family].add(name);
	}
}

export const ofFamily =
	<T>(family: NodeFamily) =>
	(value: unknown): value is T =>
		families[family].has(classNameOf(value));
