import { FrontSide, type Side, type Texture } from "three/webgpu";
import { Constants } from "../../misc/constants.ts";
import type { Painting } from "./painting.ts";
import { paintingKey } from "./paintingPlan.ts";
import { slots } from "./slots.ts";
import { SurfaceShape } from "./surfaceShape.ts";

/** Everything about a surface that isn't a number in the table. Surfaces of equal form are drawn together. */
export class SurfaceForm {
	readonly shape = new SurfaceShape();
	/** In the order of `slots`. */
	readonly pictures: (Texture | null)[] = slots.map(() => null);
	surroundings: Texture | null = null;
	/** A shader that the material brings along. */
	painting: Painting | null = null;
	side: Side = FrontSide;
	isWireframe = false;
	writesDepth = true;
	alphaMode: number = Constants.ALPHA_COMBINE;
	depthSlope = 0;
	depthShift = 0;

	clear(): void {
		this.shape.clear();
		this.pictures.fill(null);
		this.surroundings = null;
		this.painting = null;
	}

	equals(other: SurfaceForm): boolean {
		return (
			this.shape.equals(other.shape) &&
			this.surroundings === other.surroundings &&
			this.painting === other.painting &&
			this.side === other.side &&
			this.isWireframe === other.isWireframe &&
			this.writesDepth === other.writesDepth &&
			this.alphaMode === other.alphaMode &&
			this.depthSlope === other.depthSlope &&
			this.depthShift === other.depthShift &&
			this.hasSamePictures(other)
		);
	}

	private hasSamePictures({ pictures }: SurfaceForm): boolean {
		for (let index = 0; index < pictures.length; index++) {
			if (this.pictures[index] !== pictures[index]) {
				return false;
			}
		}
		return true;
	}

	copyFrom(other: SurfaceForm): void {
		this.shape.copyFrom(other.shape);
		for (const [index, picture] of other.pictures.entries()) {
			this.pictures[index] = picture;
		}
		const { surroundings, painting, side, isWireframe, writesDepth, alphaMode, depthSlope, depthShift } = other;
		Object.assign(this, { surroundings, painting, side, isWireframe, writesDepth, alphaMode, depthSlope, depthShift });
	}

	/** Equal for forms that share a compiled shader. */
	get shader(): string {
		return this.painting ? `${this.shape.key} ${paintingKey(this.painting)}` : this.shape.key;
	}

	/**
	 * Tells whether this one can still be drawn while `next` is prepared: pictures that `next` doesn't have may be gone, and
	 * another painting has its values elsewhere.
	 */
	canStayBefore(next: SurfaceForm): boolean {
		return (
			this.painting === next.painting &&
			(this.surroundings === null || this.surroundings === next.surroundings) &&
			this.pictures.every((picture, index) => picture === null || picture === next.pictures[index])
		);
	}

	get key(): string {
		return [
			this.shape.key,
			this.pictures.map((picture) => picture?.id ?? ""),
			this.surroundings?.id,
			this.painting && paintingKey(this.painting),
			this.side,
			this.isWireframe,
			this.writesDepth,
			this.alphaMode,
			this.depthSlope,
			this.depthShift,
		].join("|");
	}
}
