import type { Node } from "../scene/node.ts";
import type { Scene } from "../scene/scene.ts";

const nodeBuilders = new Map<string, (name: string, scene: Scene) => Node>();
const classes = new Map<string, unknown>();

/** Parsers make nodes of this class name with `build`. A later registration replaces an earlier one. */
export function RegisterNodeType(className: string, build: (name: string, scene: Scene) => Node): void {
	nodeBuilders.set(className, build);
}

export function BuildNodeOfType(className: string, name: string, scene: Scene): Node | null {
	return nodeBuilders.get(className)?.(name, scene) ?? null;
}

/** Makes a class known to parsers by its full name, such as "KORVALE.StandardMaterial". */
export function RegisterClass(fullName: string, type: unknown): void {
	classes.set(fullName, type);
}

export function GetClass(fullName: string): unknown {
	return classes.get(fullName);
}
