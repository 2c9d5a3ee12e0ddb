import { BufferAttribute } from "three/webgpu";
import { GeometryCopy } from "./geometryCopy.ts";

/** Each triangle has vertices of its own, which know their corner: so a shader can tell how near an edge is. */
export class SeparateGeometryCopy extends GeometryCopy {
	private madeVersion = -1;

	override update(): void {
		super.update();
		if (this.madeVersion === this.seenVersion) {
			return;
		}
		this.madeVersion = this.seenVersion;
		const indices = this.geometry.getIndices();
		const count = indices?.length ?? this.geometry.getTotalVertices();
		if (indices) {
			for (const copy of this.attributes.values()) {
				const { array, itemSize } = copy.attribute;
				const separate = new Float32Array(count * itemSize);
				for (let corner = 0; corner < count; corner++) {
					for (let part = 0; part < itemSize; part++) {
						separate[corner * itemSize + part] = array[indices[corner]! * itemSize + part]!;
					}
				}
				copy.attribute.dispose();
				copy.attribute = new BufferAttribute(separate, itemSize);
				// The next change of the geometry replaces it as a whole.
				copy.version = -1;
			}
			this.index?.dispose();
			this.index = null;
		}
		const corners = Float32Array.from({ length: count * 3 }, (_, place) => (Math.floor(place / 3) % 3 === place % 3 ? 1 : 0));
		this.attributes.get("corner")?.attribute.dispose();
		this.attributes.set("corner", { version: -1, attribute: new BufferAttribute(corners, 3) });
		this.version++;
	}
}
