import type { Camera } from "../cameras/index.ts";
import type { Material } from "../materials/index.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";

/**
 * What the engine asks of its renderer. The model never calls it about changes: at `render` the renderer
 * compares what it uses with what it uploaded last.
 */
export interface Renderer {
	/** Sizes the drawing buffer, in pixels. */
	setSize(width: number, height: number): void;
	/** Draws one scene as one camera sees it, over what this frame already shows unless the scene clears. */
	render(scene: Scene, camera: Camera): void;
	/** How often the GPU context was lost. */
	readonly contextLosses?: number;
	/** The camera's effects still improve this scene's image when it is drawn again (temporal accumulation). */
	isAccumulating?(scene: Scene): boolean;
	/** While velocity is held, all views of this scene show one moment, and what has moved since the previous frame of another one. */
	holdVelocity?(scene: Scene, isKept: boolean): void;
	/** Prepares a material for a mesh ahead of its first frame; rejects when it can't be drawn. */
	compile?(material: Material, mesh: AbstractMesh, options: { clipPlane?: boolean; useInstances?: boolean }): Promise<void>;
	/** Resolves when the next frame of this scene shows all of it. What can't be drawn blocks nothing. */
	prepare?(scene: Scene): Promise<void>;
	/** The last frame of this scene lacks new lights: surfaces change to the shaders for them a few with each frame. */
	isHoldingLights?(scene: Scene): boolean;
	/** Unpacks a ".ktx2" file to what this GPU can read, so that the first frame shows it; rejects when it is damaged. */
	unpack?(bytes: ArrayBuffer): Promise<void>;
	/**
	 * All that is rendered until `endView` is seen together on this canvas: the engine's own, or one that gets a copy.
	 * While everything would look as before, nothing is drawn.
	 */
	beginView(canvas: HTMLCanvasElement | OffscreenCanvas): void;
	endView(): void;
	/** Nothing has happened for a while, so that this frame of the view isn't looked at: its scenes need no preparation. */
	readonly isDozing?: boolean;
	/** Somebody wants to read the pixels: what was left out because nothing has changed is drawn now. */
	finishView(): void;
	/** Largest texture side, and compressed-texture suffixes in order of preference. */
	readonly capabilities: { maxTextureSize: number; textureFormats: string[] };
	readonly drawCalls: number;
	/** Counts the frames that views have shown. */
	readonly frameCount: number;
	/** The last of them lacks nothing whose shaders or textures are still to come. */
	readonly isWhole?: boolean;
	/** Something has changed that the canvases don't show yet. */
	readonly isBehind?: boolean;
	/** Measures the GPU's time; costs a little, so only while somebody looks. */
	measureGpuTime?: boolean;
	/** Nanoseconds that the last measured frame took; absent where the GPU doesn't tell. */
	readonly gpuFrameTime?: number | null;
	/** Frees everything that was made for a scene. */
	forgetScene(scene: Scene): void;
	/** Frees all that is cached; the next render builds it again. */
	wipeCaches(): void;
	dispose(): void;
}
