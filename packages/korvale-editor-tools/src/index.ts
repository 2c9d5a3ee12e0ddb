// The runtime package, which is part of every game and also used by the editor.

export { getAnimationTypeForObject } from "./animation/animation-type.ts";
export { findAnimationGroup, getLinkOfAnimationGroup, setLinkOfAnimationGroup } from "./animation/find-group.ts";
export { type AtlasFrame, getAtlasImage, normalizeAtlasJson } from "./atlas.ts";
export * from "./cinematic/index.ts";
export * from "./clustered-lights.ts";
export * from "./effects/index.ts";
export { createGui, resolveGuiImage } from "./guis.ts";
export { onFirstPicture } from "./loading/first-frame.ts";
export { type LoadSceneOptions, loadScene } from "./loading/load-scene.ts";
export { openScene, showScene } from "./loading/show-scene.ts";
export type { GameNavigation } from "./navigation.ts";
export { runInOwnTurn } from "./own-turn.ts";
export { buildParticleSet } from "./particles.ts";
export { parsePhysicsAggregate, type SerializedPhysicsAggregate, serializePhysicsAggregate } from "./physics/aggregate-record.ts";
export { applyRagdollJointLimits, createRagdoll, parseRagdollConfiguration, type RagdollConfiguration } from "./ragdolls.ts";
export * from "./running-effects.ts";
export * from "./scaled-images.ts";
export {
	_applyScriptsForObject,
	_preloadScriptsAssets,
	_removeRegisteredScriptInstance,
	describeScriptAtWork,
	getScriptedObjects,
	type RunningScript,
	type ScriptAttachment,
	type ScriptInstance,
	type ScriptsMap,
	scriptsDictionary,
} from "./scripts/run-scripts.ts";
export { scriptAssetsCache } from "./scripts/script-assets.ts";
export { chooseScriptValue, findNearestGroup, type ScriptAttachmentValue } from "./scripts/script-values.ts";
export * from "./scripts/visible-in-inspector.ts";
export { getPlacedSound, placeSound } from "./sounds.ts";
export {
	drawTiles,
	findTiles,
	fitSpriteMapOptions,
	loadSpriteMap,
	maxStageSize,
	nameTiles,
	readSpriteMapOptions,
	type SpriteMapTileConfiguration,
} from "./sprite-maps.ts";
export { loadSpriteAtlas, readSpriteManager, replaceAtlas, serializeSpriteManager } from "./sprites.ts";
export {
	normalizeVolumetricLightingConfiguration,
	VolumetricDebugMode,
	VolumetricFogMode,
	type VolumetricLightingConfiguration,
} from "./volumetric-lighting/configuration.ts";
export { ensureVolumetricLightConfiguration, type VolumetricLightConfiguration } from "./volumetric-lighting/light-configuration.ts";
export { findVolumetricOcclusion, type VolumetricOcclusion } from "./volumetric-lighting/occlusion.ts";
export { VolumetricLightingRenderingPipeline, type VolumetricLightingStats } from "./volumetric-lighting/pipeline.ts";
