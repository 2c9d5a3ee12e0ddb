import type { BaseTexture, Node, Skeleton, Sprite } from "korvale";
import { Observable } from "korvale";

// How panels learn of changes made elsewhere, since the scene itself doesn't notify anybody. Subscribe with `listen` (listen.ts),
// which returns a function to stop.

/** After the project file was written and before the scene is exported. */
export const onProjectSavedObservable = new Observable<void>();
/** A tab or window has written its own file, such as a film. */
export const onAssetSavedObservable = new Observable<void>();
/** A save has written a new preview image of the scene, whose folder this is. */
export const onScenePreviewSavedObservable = new Observable<string>();

/** The edited scene is about to be disposed: stop whatever plays in it, and remove what was only added for that. */
export const onSceneClosingObservable = new Observable<void>();
/** Another scene has been loaded completely. */
export const onSceneOpenedObservable = new Observable<void>();

/** The viewport looks through another camera, which has effects of its own. */
export const onCameraSwitchedObservable = new Observable<void>();

/** The scene tree was drawn, maybe with another selection or other names. */
export const onSelectionChangedObservable = new Observable<void>();

/** Told of each finished drag of a gizmo, with the object that was dragged. */
export const onGizmoNodeChangedObservable = new Observable<Node | Sprite>();

export const onNodesAddedObservable = new Observable<void>();
export const onNodeModifiedObservable = new Observable<Node>();
export const onSkeletonModifiedObservable = new Observable<Skeleton>();
export const onSpriteModifiedObservable = new Observable<object>();

export const onTextureAddedObservable = new Observable<BaseTexture>();
export const onTextureModifiedObservable = new Observable<BaseTexture>();

export const onParticleSystemAddedObservable = new Observable<void>();
export const onParticleSystemModifiedObservable = new Observable<object>();

export const onAssetsBrowsedPathChanged = new Observable<string>();
/** The assets browser shows this file (absolute path). */
export const onSelectedAssetChanged = new Observable<string>();
