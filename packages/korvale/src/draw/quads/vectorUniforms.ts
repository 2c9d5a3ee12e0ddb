import { Vector4 } from "three/webgpu";
import { noteChange } from "../changes.ts";
import { tsl, type Value } from "../tsl.ts";

/** Vectors that the shaders of one object read by name. Writing a new value requests a redraw. */
export class VectorUniforms<Name extends string> {
	private readonly rows = new Map<Name, { numbers: Vector4; node: Value }>();

	constructor(names: readonly Name[]) {
		for (const name of names) {
			const numbers = new Vector4();
			this.rows.set(name, { numbers, node: tsl.uniform(numbers, "vec4") });
		}
	}

	row(name: Name): Value {
		return this.rows.get(name)!.node;
	}

	write(name: Name, x: number, y = 0, z = 0, w = 0): void {
		const { numbers } = this.rows.get(name)!;
		if (numbers.x !== x || numbers.y !== y || numbers.z !== z || numbers.w !== w) {
			numbers.set(x, y, z, w);
			noteChange();
		}
	}
}
