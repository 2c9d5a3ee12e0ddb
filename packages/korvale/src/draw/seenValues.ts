import { MaterialPart } from "../materials/materialPart.ts";
import { Color3 } from "../maths/color.ts";
import { Vector3 } from "../maths/vector3.ts";
import { links, type Node } from "../scene/node.ts";

type Owner = Record<string, unknown>;
type Links = Node[typeof links];

/** Properties that don't affect the image. */
const unseen = new Set(["metadata", "reservedDataStore", "animations", "animationRanges"]);

/**
 * Dirty checking: remembers values as they were read. Checking that all of them are still the same is far cheaper than reading
 * them again and evaluating them.
 */
export class SeenValues {
	// Each type of value has its own lists and its own loop, which makes reading many times faster.
	/** Single values: their owner and name, and what they were. */
	private readonly owners: Owner[] = [];
	private readonly names: string[] = [];
	private readonly values: unknown[] = [];
	private readonly lists: (readonly unknown[])[] = [];
	/** Of each list its length, and what stands in it. */
	private readonly members: unknown[] = [];
	private readonly nodes: Links[] = [];
	/** Of each node the version of its transform, its parent, and whether it is switched on. */
	private readonly nodeStates: unknown[] = [];
	/** Objects of which all values count, and these values one after the other. */
	private readonly wholes: Owner[] = [];
	private readonly contents: unknown[] = [];
	/** Read by name, numbers cost nothing. Read in a loop, each fractional number would allocate an object. */
	private readonly colors: Color3[] = [];
	private readonly channels: number[] = [];
	private readonly vectors: Vector3[] = [];
	private readonly coordinates: number[] = [];

	/** If nothing was seen, nothing counts as the same. */
	forget(): void {
		for (const list of Object.values(this) as unknown[][]) {
			list.length = 0;
		}
	}

	see(owner: object, ...names: string[]): void {
		for (const name of names) {
			this.owners.push(owner as Owner);
			this.names.push(name);
			this.values.push((owner as Owner)[name]);
		}
	}

	/** A list under this name, with what stands in it. */
	seeList(owner: object, name: string): void {
		const list = (owner as Record<string, unknown[]>)[name]!; // the caller names lists only
		if (!this.wholes.includes(owner as Owner)) {
			this.see(owner, name);
		}
		this.lists.push(list);
		this.members.push(list.length, ...list);
	}

	seeColor(color: Color3): void {
		this.colors.push(color);
		this.channels.push(color.r, color.g, color.b);
	}

	/** All that an object has, however much that is. */
	seeWhole(owner: object): void {
		this.wholes.push(owner as Owner);
		for (const name in owner) {
			this.contents.push((owner as Owner)[name]);
		}
	}

	/**
	 * All properties of an object, including those of its colours, vectors and nested objects. False if it has something that can
	 * change internally, such as a texture: then nothing ever counts as the same.
	 */
	seeAll(owner: object): boolean {
		this.seeWhole(owner);
		for (const name in owner) {
			const value = (owner as Owner)[name];
			if (typeof value !== "object" || value === null || unseen.has(name)) {
				continue;
			}
			if (value instanceof Color3) {
				this.seeColor(value);
			} else if (value instanceof Vector3) {
				this.vectors.push(value);
				this.coordinates.push(value.x, value.y, value.z);
			} else if (Array.isArray(value) && value.length === 0) {
				this.lists.push(value);
				this.members.push(0);
			} else if (!(value instanceof MaterialPart && this.seeAll(value))) {
				this.forget();
				return false;
			}
		}
		return true;
	}

	/** The world transform of a node, and whether it is enabled at all. */
	seeNode(node: Node): void {
		for (let one: Node | null = node; one; one = one.parent) {
			const { world, parent, isEnabled } = one[links];
			this.nodes.push(one[links]);
			this.nodeStates.push(world.version, parent, isEnabled);
		}
	}

	areSame(): boolean {
		return this.areSingleOnesSame() && this.areNumbersSame() && this.areListsSame() && this.areNodesSame() && this.areWholesSame();
	}

	private areListsSame(): boolean {
		const { lists, members } = this;
		let next = 0;
		for (let index = 0; index < lists.length; index++) {
			const list = lists[index]!;
			if (list.length !== members[next++]) {
				return false;
			}
			for (let member = 0; member < list.length; member++) {
				if (list[member] !== members[next++]) {
					return false;
				}
			}
		}
		return true;
	}

	private areNodesSame(): boolean {
		const { nodes, nodeStates } = this;
		let next = 0;
		for (let index = 0; index < nodes.length; index++) {
			const { world, parent, isEnabled } = nodes[index]!;
			if (world.version !== nodeStates[next++] || parent !== nodeStates[next++] || isEnabled !== nodeStates[next++]) {
				return false;
			}
		}
		return true;
	}

	private areSingleOnesSame(): boolean {
		const { owners, names, values } = this;
		for (let index = 0; index < owners.length; index++) {
			if (owners[index]![names[index]!] !== values[index]) {
				return false;
			}
		}
		return owners.length + this.wholes.length > 0;
	}

	private areNumbersSame(): boolean {
		const { colors, channels, vectors, coordinates } = this;
		for (let index = 0, next = 0; index < colors.length; index++) {
			const { r, g, b } = colors[index]!;
			if (r !== channels[next++] || g !== channels[next++] || b !== channels[next++]) {
				return false;
			}
		}
		for (let index = 0, next = 0; index < vectors.length; index++) {
			const { x, y, z } = vectors[index]!;
			if (x !== coordinates[next++] || y !== coordinates[next++] || z !== coordinates[next++]) {
				return false;
			}
		}
		return true;
	}

	private areWholesSame(): boolean {
		const { wholes, contents } = this;
		let next = 0;
		for (let index = 0; index < wholes.length; index++) {
			const whole = wholes[index]!;
			for (const name in whole) {
				if (whole[name] !== contents[next++]) {
					return false;
				}
			}
		}
		return next === contents.length;
	}
}
