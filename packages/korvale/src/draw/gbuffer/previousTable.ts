import { DataTexture, FloatType, RGBAFormat, type Texture } from "three/webgpu";
import { findNewPart, sendPart } from "../threeInternals/partialUploads.ts";

/** A data texture as it was when the last frame was drawn. */
export class PreviousTable {
	private copy: DataTexture | null = null;
	private source: DataTexture | null = null;
	private version = -1;

	/** `present`: the table as it is now, which also serves when there is no previous frame. */
	get(present: Texture): Texture {
		const { copy } = this;
		const isOfSameSize =
			copy?.image.width === (present as DataTexture).image.width && copy.image.height === (present as DataTexture).image.height;
		return isOfSameSize ? copy : present;
	}

	copyFrom(present: DataTexture): void {
		const { source, version } = this;
		if (source === present && version === present.version) {
			return;
		}
		this.source = present;
		this.version = present.version;
		const { data, width, height } = present.image as { data: Float32Array; width: number; height: number }; // all tables hold such numbers
		const isOfSameSize = this.copy?.image.width === width && this.copy.image.height === height;
		const part = isOfSameSize && source === present ? findNewPart(present, version) : null;
		if (!isOfSameSize) {
			this.dispose();
			this.copy = new DataTexture(new Float32Array(data.length), width, height, RGBAFormat, FloatType);
		}
		const copy = this.copy!; // made above
		const numbers = copy.image.data as unknown as Float32Array;
		if (part) {
			numbers.set(data.subarray(part.from, part.to), part.from);
			sendPart(copy, part.from, part.to);
		} else {
			numbers.set(data);
			copy.clearUpdateRanges();
			copy.needsUpdate = true;
		}
	}

	dispose(): void {
		this.copy?.dispose();
		this.copy = null;
	}
}
