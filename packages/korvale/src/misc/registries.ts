import type { Node } from "../scene/node.ts";
import type { Scene } from "../scene/scene.ts";

const nodeBuilders = new Map<string, (name: string, scene: Scene) => Node>();
const classes = new Map<string, unknown>();

/** From now on, parsers create nodes of this class by `build`. A later registration replaces an earlier one. */
export function RegisterNodeType(className: string, build: (name: string, scene: Scene) => Node): void {
	nodeBuilders.set(className, build);
}

export function BuildNodeOfType(className: string, name: string, scene: Scene): Node | null {
	return nodeBuilders.get(className)?.(name, scene) ?? null;
}

/** Registers a class for parsers by its full name, such as "KORVALE.StandardMaterial". */
export function RegisterClass(fullName: string, type: unknown): void {
	classes.set(fullName, type);
}

export function GetClass(fullName: string): unknown {
	return classes.get(fullName);
}
