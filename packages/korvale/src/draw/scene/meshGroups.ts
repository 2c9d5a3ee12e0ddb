import { type Camera as DrawnCamera, Group } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Vector3 } from "../../maths/vector3.ts";
import type { Scene } from "../../scene/index.ts";
import type { RenderView } from "../frame/renderView.ts";
import type { ShaderBudget } from "../shaderBudget.ts";
import type { MultiDrawMesh } from "../threeInternals/multiDrawMesh.ts";
import { CameraMeshes } from "./cameraMeshes.ts";
import type { MeshCopy, MeshPart } from "./meshCopy.ts";
import { groupKeyOf, MeshGroup } from "./meshGroup.ts";
import type { CullingCamera } from "./viewFrustum.ts";

/**
 * Unused groups are kept for this many frames. If two cameras see a mesh with different levels of detail, it changes its groups
 * in every frame, and new groups would need their shaders linked again.
 */
export const maxIdleFrames = 120;

/** The groups into which the meshes of a scene are sorted, and what each camera draws of them. */
export class MeshGroups {
	readonly drawn = new Group();
	readonly byKey = new Map<string, MeshGroup>();
	/** Groups that become visible as soon as their shaders are ready. */
	readonly coming: MeshGroup[] = [];
	/** The centres of other transparent objects in world space: meshes in front of and behind them are drawn separately. */
	readonly between = new Set<Vector3>();
	/**
	 * The last arrangement is still valid: since then, no mesh was added, removed or moved within a list, and nothing is waiting
	 * for its shader or for its removal. Only `arrange` can set it.
	 */
	isSettled = false;
	private frame = 0;
	private readonly cameras = new Map<Camera, CameraMeshes>();
	private present: CameraMeshes | null = null;

	constructor(
		private readonly scene: Scene,
		private readonly budget: ShaderBudget,
	) {
		this.drawn.matrixWorldAutoUpdate = false;
	}

	/** Something may emit light. */
	get mayGlow(): boolean {
		for (const { parts } of this.byKey.values()) {
			if (parts.surface.variant.has("glowing")) {
				return true;
			}
		}
		return false;
	}

	/** To be called before the meshes of a frame are updated. `isViewKnown`: the camera sees the same as in the last one. */
	begin(isViewKnown: boolean): void {
		this.frame++;
		this.isSettled &&= isViewKnown;
	}

	/** `isUrgent`: must be drawn at once. */
	join(part: MeshPart, isUrgent: boolean): void {
		this.isSettled = false;
		const key = groupKeyOf(part);
		let group = this.byKey.get(key);
		if (!group) {
			group = new MeshGroup(key, part);
			group.isUrgent = isUrgent;
			this.byKey.set(key, group);
		}
		group.add(part);
		if (group.isTransparent) {
			for (const camera of this.cameras.values()) {
				camera.addTransparent(part);
			}
		}
	}

	leave(parts: readonly MeshPart[]): void {
		this.isSettled = false;
		for (const part of parts) {
			const group = part.group!; // it has joined one
			group.remove(part);
			group.lastUsed = this.frame;
		}
	}

	/** To be called when a mesh has another transform. */
	move(copy: MeshCopy): void {
		this.isSettled &&= this.present!.keepsOrder(copy); // settled for a camera
	}

	/**
	 * Lists what this camera draws. `isStill`: nothing else changes by itself, such as bones. Tells whether vertices have
	 * moved.
	 */
	arrange({ camera, drawnCamera }: RenderView, isStill: boolean): boolean {
		let isSettled = isStill;
		let hasDeformed = false;
		this.coming.length = 0;
		for (const group of this.byKey.values()) {
			const { members, parts } = group;
			const isWanted = members.length > 0 && (parts.layerMask & camera.layerMask) !== 0;
			group.isShown = isWanted && this.budget.admit(group);
			if (isWanted && !group.isShown) {
				this.coming.push(group);
			}
			isSettled &&= members.length > 0 && group.isShown === isWanted && parts.deformation === null;
			if (members.length > 0) {
				hasDeformed = group.deform() || hasDeformed;
			} else if (this.frame - group.lastUsed > maxIdleFrames) {
				// Until now, it was kept in case a new member joined.
				this.byKey.delete(parts.key);
				group.dispose();
			}
		}
		this.showCamera(camera, drawnCamera);
		this.isSettled = isSettled && this.cameras.size === 1;
		this.forgetCameras();
		return hasDeformed;
	}

	private showCamera(camera: Camera, drawnCamera: DrawnCamera): void {
		let present = this.cameras.get(camera);
		if (!present) {
			present = new CameraMeshes(this.byKey.values(), this.between);
			this.cameras.set(camera, present);
			this.drawn.add(present.drawn);
		}
		this.present = present;
		present.lastUsed = this.frame;
		present.update(this.byKey.values(), drawnCamera);
		for (const meshes of this.cameras.values()) {
			meshes.drawn.visible = meshes === present;
		}
	}

	private forgetCameras(): void {
		for (const [camera, meshes] of this.cameras) {
			// The scene's own cameras notice new shaders when they are used again.
			if (this.frame - meshes.lastUsed > maxIdleFrames && !this.scene.cameras.includes(camera)) {
				meshes.dispose();
				this.cameras.delete(camera);
			}
		}
	}

	/** Makes everything visible to three.js while `run` is running, even outside the frustum. */
	withUnseen<T>(run: () => T): T {
		return this.present ? this.present.withUnseen(run) : run();
	}

	/** Restricts what is visible to three.js to this frustum while `run` is running. */
	withPart(frustum: CullingCamera, run: () => void): void {
		this.present!.withPart(frustum, run); // a frame was drawn before
	}

	/** Makes objects visible to three.js that aren't shown yet, as they will be drawn, while `run` is running. */
	withComing<T>(groups: readonly MeshGroup[], run: (objects: MultiDrawMesh[]) => T): T {
		const objects = groups.filter(({ isDisposed }) => !isDisposed).map((group) => this.present!.next(group)); // a frame was drawn before
		const result = run(objects);
		for (const drawn of objects) {
			drawn.visible = false;
		}
		return result;
	}

	dispose(): void {
		for (const group of this.byKey.values()) {
			group.dispose();
		}
		for (const camera of this.cameras.values()) {
			camera.dispose();
		}
		this.byKey.clear();
	}
}
