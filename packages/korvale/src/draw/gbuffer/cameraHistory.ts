import { type DataTexture, type Camera as DrawnCamera, Matrix4, type Texture } from "three/webgpu";
import { poses } from "../surface/deformation.ts";
import { previousTransformRows, transformRows } from "../valueTable.ts";
import { PreviousTable } from "./previousTable.ts";
import { setPreviousView } from "./velocity.ts";

/**
 * The transforms and poses of everything in the last frame of one camera. Several cameras may alternate or pause: velocities are
 * relative to the camera's own last frame.
 */
export class CameraHistory {
	/** From three.js world space to the camera's clip space. */
	readonly previousView = new Matrix4();
	readonly presentView = new Matrix4();
	private hasPreviousFrame = false;
	/** A frame was started since the last complete one. */
	private isBegun = false;
	/** By the tables that the present frame reads. */
	private tables = new Map<Texture, PreviousTable>();
	private used = new Map<Texture, PreviousTable>();

	/** Several passes of one moment may follow one another before `end`. */
	begin({ projectionMatrixInverse, matrixWorldInverse }: DrawnCamera): void {
		// The projection itself may be jittered by parts of a pixel, for antialiasing; its inverse isn't.
		this.presentView.copy(projectionMatrixInverse).invert().multiply(matrixWorldInverse);
		if (!this.hasPreviousFrame) {
			this.previousView.copy(this.presentView);
		}
		this.isBegun = true;
		setPreviousView(this.previousView);
	}

	/** Binds the previous state of the tables that the shaders read at present. */
	bind(): void {
		previousTransformRows.bind(this.previous(transformRows.bound));
		poses.previous.bones.value = this.previous(poses.present.bones.value as Texture);
		poses.previous.influences.value = this.previous(poses.present.influences.value as Texture);
	}

	private previous(table: Texture): DataTexture {
		let previous = this.used.get(table);
		if (!previous) {
			previous = this.tables.get(table) ?? new PreviousTable();
			this.used.set(table, previous);
		}
		return previous.get(table) as DataTexture; // tables are of no other kind
	}

	/** To be called when the frame is drawn. */
	end(): void {
		if (!this.isBegun) {
			return;
		}
		this.isBegun = false;
		this.hasPreviousFrame = true;
		this.previousView.copy(this.presentView);
		for (const [table, previous] of this.tables) {
			if (!this.used.has(table)) {
				previous.dispose();
			}
		}
		for (const [table, previous] of this.used) {
			previous.copyFrom(table as DataTexture);
		}
		[this.tables, this.used] = [this.used, this.tables];
		this.used.clear();
	}

	/** The next frame has nothing to do with the last one. */
	forget(): void {
		this.hasPreviousFrame = false;
		for (const previous of this.tables.values()) {
			previous.dispose();
		}
		this.tables.clear();
	}
}
