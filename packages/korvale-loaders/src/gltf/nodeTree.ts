import { entry } from "./checks.ts";
import type { GltfJson } from "./gltfTypes.ts";

/** The nodes of the file's scene: which hangs under which, and how each is called. */
export class NodeTree {
	readonly roots: readonly number[];
	/** Parents by node; -1 at the top. Only nodes of the scene are in it. */
	readonly parents = new Map<number, number>();
	private readonly _ids = new Map<number, string>();

	constructor(private readonly _json: GltfJson) {
		const scene = _json.scenes?.[_json.scene ?? 0];
		const children = new Set((_json.nodes ?? []).flatMap((node) => node.children ?? []));
		this.roots = scene ? (scene.nodes ?? []) : (_json.nodes ?? []).map((_, index) => index).filter((index) => !children.has(index));
		const taken = new Set<string>(["__root__"]);
		// A stack of its own: a chain of ten thousand nodes is valid.
		const open = this.roots.map((index) => [index, -1] as [number, number]).reverse();
		for (let next = open.pop(); next; next = open.pop()) {
			const [index, parent] = next;
			const node = entry(_json.nodes, index, "node");
			if (this.parents.has(index)) {
				throw new Error(`node ${index} hangs in two places`);
			}
			this.parents.set(index, parent);
			this._ids.set(index, FreeId(this.nameOf(index), taken));
			open.push(...(node.children ?? []).map((child) => [child, index] as [number, number]).reverse());
		}
	}

	nameOf(index: number): string {
		return this._json.nodes?.[index]?.name || `node${index}`;
	}

	/** The same at every load of the file. */
	idOf(index: number): string {
		return this._ids.get(index) ?? `node${index}`;
	}

	/** From the parent up, ending with -1 for the root of all. */
	ancestorsOf(index: number): number[] {
		const ancestors: number[] = [];
		for (let parent = this.parents.get(index); parent !== undefined; parent = this.parents.get(parent)) {
			ancestors.push(parent);
		}
		return ancestors;
	}

	/** The nearest node above all of these; -1 when only the root is. */
	commonAncestorOf(indices: readonly number[]): number {
		const [first = [], ...others] = indices.map((index) => this.ancestorsOf(index));
		const sets = others.map((ancestors) => new Set(ancestors));
		return first.find((ancestor) => sets.every((set) => set.has(ancestor))) ?? -1;
	}

	/** Those named, with all above and below them. */
	select(names: Set<string>): Set<number> {
		const selected = new Set<number>();
		for (const index of this.parents.keys()) {
			const ancestors = this.ancestorsOf(index);
			if (names.has(this.nameOf(index))) {
				selected.add(index);
				for (const ancestor of ancestors) selected.add(ancestor);
			} else if (ancestors.some((ancestor) => ancestor >= 0 && names.has(this.nameOf(ancestor)))) {
				selected.add(index);
			}
		}
		return selected;
	}
}

/** The name itself, unless it is taken. */
export function FreeId(name: string, taken: Set<string>): string {
	let id = name;
	for (let count = 2; taken.has(id); count++) {
		id = `${name}.${count}`;
	}
	taken.add(id);
	return id;
}
