import type { BufferAttribute } from "three/webgpu";
import { OwnGeometryCopy } from "./geometryCopy.ts";

/** Each triangle has vertices of its own, with barycentric coordinates: so a shader can tell how near an edge is. */
export class SeparateGeometryCopy extends OwnGeometryCopy {
	private madeVersion = -1;

	override update(): void {
		if (this.madeVersion === this.geometry.version) {
			return;
		}
		this.madeVersion = this.geometry.version;
		// All attributes are read anew: what stands there was made of them.
		for (const part of this.versions.values()) {
			part.version = -1;
		}
		super.update();
		const { drawn } = this;
		const indices = this.geometry.getIndices();
		const count = indices?.length ?? this.geometry.getTotalVertices();
		if (indices) {
			for (const name of this.versions.keys()) {
				const { array, itemSize } = drawn.getAttribute(name) as BufferAttribute; // made by the class above
				const separate = new Float32Array(count * itemSize);
				for (let vertex = 0; vertex < count; vertex++) {
					for (let part = 0; part < itemSize; part++) {
						separate[vertex * itemSize + part] = array[indices[vertex]! * itemSize + part]!;
					}
				}
				this.setPart(name, { data: separate, size: itemSize, version: -1 });
			}
			drawn.index?.dispose();
			drawn.setIndex(null);
		}
		const barycentric = Float32Array.from({ length: count * 3 }, (_, at) => (Math.floor(at / 3) % 3 === at % 3 ? 1 : 0));
		this.setPart("barycentric", { data: barycentric, size: 3, version: -1 });
		this.version++;
	}
}
