// How a view is rendered. A scene holds several kinds of objects that can be drawn (`renderables.ts`), and its image is made
// in steps (`renderSteps.ts`). To add one more of either, write a folder with a class like those listed there, and add its
// line.

import type { Camera as DrawnCamera, Scene as DrawnScene, Object3D, RenderTarget, WebGPURenderer } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Scene } from "../../scene/index.ts";
import type { GpuCapabilities } from "../gpuCapabilities.ts";
import type { SceneLights } from "../lights/sceneLights.ts";
import type { MeshCopies } from "../scene/meshCopies.ts";
import type { SeenValues } from "../seenValues.ts";
import type { ShaderBudget } from "../shaderBudget.ts";
import type { SceneLook } from "../surface/surfaceReader.ts";
import type { EnvironmentMaps } from "../textures/environmentMaps.ts";
import type { TextureCopies } from "../textures/textureCopies.ts";
import type { MovedTransform } from "../threeInternals/movedTransform.ts";
import type { ViewSnapshot } from "./viewSnapshot.ts";

/** What all scenes that one engine draws have in common. */
export interface SharedResources {
	readonly renderer: WebGPURenderer;
	readonly capabilities: GpuCapabilities;
	readonly textures: TextureCopies;
	readonly environmentMaps: EnvironmentMaps;
	readonly budget: ShaderBudget;
	readonly movedTransform: MovedTransform;
}

/** What belongs to one scene, whichever camera looks at it. */
export interface SceneContext {
	readonly shared: SharedResources;
	readonly scene: Scene;
	readonly look: SceneLook;
	readonly lights: SceneLights;
	readonly meshes: MeshCopies;
	/** Stays the same while nothing changes but meshes, materials and transforms. */
	readonly state: number;
}

/** One camera's view of a scene, while it is being drawn. */
export interface RenderView {
	readonly context: SceneContext;
	readonly scene: Scene;
	readonly camera: Camera;
	readonly drawnCamera: DrawnCamera;
	/** Of the whole target, in pixels; the camera's viewport may be a part of it. */
	readonly width: number;
	readonly height: number;
	/** The scene's objects, as three.js draws them. */
	readonly drawn: DrawnScene;
}

/** A part of the renderer that contributes to a view. */
interface Part {
	/**
	 * Tells whether there is nothing to do, and lets all values be seen that decide about that: while they stay the same, this
	 * part isn't asked again. The scene's and the camera's own values and the list of materials are seen already. Without this
	 * function it is asked for each frame.
	 */
	isIdle?(view: RenderView, seen: SeenValues): boolean;
	dispose(): void;
}

/** A kind of object that can be drawn. */
export interface Renderable extends Part {
	/** Holds all of this kind that there is in the scene. */
	readonly drawn: Object3D;
	/**
	 * Compares what the scene has with what was drawn last, and takes over what differs. A frame is only drawn when
	 * something differs: see `changes.ts` for what must be noted.
	 */
	update(view: RenderView): void;
	/** Binds this scene's tables: the shaders are the same for all scenes. */
	bind?(): void;
}

/** One pass, or several, of rendering a view. */
export interface RenderStep extends Part {
	/** It only works on what the others have drawn: because of it, they needn't be asked again. */
	readonly comesAfter?: true;
	/** Comes before the scene's objects are brought up to date, for what they must know. */
	prepare?(view: RenderView): void;
	/**
	 * Comes once all objects are up to date, and adds each number that decides how this step draws. While these and all
	 * others stay the same, nothing is drawn. A step that goes on moving tells so with `snapshot.markChanged()`.
	 */
	describe(view: RenderView, snapshot: ViewSnapshot): void;
	/** Asked when a frame will be drawn. */
	isNeeded(view: RenderView): boolean;
	/** More frames of the same view make this one better. */
	isAccumulating?(view: RenderView): boolean;
	/** For steps that show how objects have moved since the previous frame: while it is held, since the one before that. */
	holdVelocity?(isKept: boolean): void;
	/** Draws into the renderer's present target, and leaves the renderer as it was. */
	draw(view: RenderView): void;
	/**
	 * Comes after each frame. Textures that this step has drawn for the shaders must not stay bound where all engines read:
	 * three.js clears them as soon as another engine builds a shader there.
	 */
	hide?(): void;
	/** Only for steps that can redraw a part of the frame alone: how many pixels beyond an object they draw because of it. */
	reach?(view: RenderView): number;
	/**
	 * For steps that process what has been drawn so far: the target of the steps before this one. Asked before they draw. It
	 * has the size of the part of the frame that the camera fills, depth, and whatever colours this step wants. Several views
	 * may alternate, so what is kept from frame to frame is kept for each of them.
	 */
	source?(view: RenderView): RenderTarget;
}
