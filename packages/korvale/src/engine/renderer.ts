import type { Camera } from "../cameras/index.ts";
import type { Material } from "../materials/index.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";

/**
 * What the engine needs from its renderer. Scene objects never notify it of changes: in `render`, it compares everything with
 * what it has uploaded before.
 */
export interface Renderer {
	/** Resizes the drawing buffer, in pixels. */
	setSize(width: number, height: number): void;
	/** Draws a scene as seen by a camera. What the frame already shows stays, unless the scene clears it. */
	render(scene: Scene, camera: Camera): void;
	/** How often the GPU context was lost. */
	readonly contextLosses?: number;
	/** It was lost and isn't back yet. Until then, nothing can be drawn. */
	readonly isLost?: boolean;
	/** The camera's effects still improve the image if the scene is drawn again (temporal accumulation). */
	isAccumulating?(scene: Scene): boolean;
	/**
	 * While this is set, all views of this scene show the same moment, and motion vectors are relative to the last frame that
	 * showed another one.
	 */
	holdVelocity?(scene: Scene, isKept: boolean): void;
	/** Prepares a material for a mesh before its first frame. Rejects when it can't be drawn. */
	compile?(material: Material, mesh: AbstractMesh, options: { clipPlane?: boolean; useInstances?: boolean }): Promise<void>;
	/** Resolves when the next frame of this scene will be complete. Objects that can't be drawn are ignored. */
	prepare?(scene: Scene): Promise<void>;
	/** The last frame of this scene lacked new lights: only a few surfaces per frame change to the shaders for them. */
	isHoldingLights?(scene: Scene): boolean;
	/** Decodes a ".ktx2" file to a format of this GPU, so that the first frame shows it. Rejects when it is damaged. */
	unpack?(bytes: ArrayBuffer): Promise<void>;
	/**
	 * Everything that is rendered until `endView` appears together on this canvas: the engine's own, or one that gets a copy. If
	 * nothing has changed, nothing is drawn.
	 */
	beginView(canvas: HTMLCanvasElement | OffscreenCanvas): void;
	endView(): void;
	/** This frame of the view isn't checked for changes, so its scenes need no preparation. */
	readonly isDozing?: boolean;
	/** The pixels are about to be read, so everything is drawn that was skipped because it hadn't changed. */
	finishView(): void;
	/** Largest texture side, and compressed-texture suffixes in order of preference. */
	readonly capabilities: { maxTextureSize: number; textureFormats: string[] };
	readonly drawCalls: number;
	/** The number of frames that were shown. */
	readonly frameCount: number;
	/** The last frame is complete: no shaders or textures are missing. */
	readonly isWhole?: boolean;
	/** There are changes that the canvases don't show yet. */
	readonly isBehind?: boolean;
	/** The GPU hasn't finished the last frame. Until then, nothing can be drawn. */
	readonly isBusy?: boolean;
	/** Measures the GPU time. This has a small cost, so only enable it while the result is shown. */
	measureGpuTime?: boolean;
	/** Nanoseconds of the last measured frame; undefined if the GPU doesn't support this. */
	readonly gpuFrameTime?: number | null;
	/** Frees all GPU resources of a scene. */
	forgetScene(scene: Scene): void;
	/** Frees all cached resources. The next frame creates them again. */
	wipeCaches(): void;
	dispose(): void;
}
