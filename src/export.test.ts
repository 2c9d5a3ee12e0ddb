/*
 * Bundles `export.ts` in memory with esbuild and compares the names that the bundle exports with a
 * fixed list. The names come from the build's metafile, so neither the editor's modules nor the
 * packages that they import are run. The comparison goes one way: a listed name that is not
 * exported fails the test, while an export that is not listed passes unnoticed.
 */
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { expect, test } from "vitest";

/** What plug-ins and scripts may ask "korvale-editor" for, as soon as the editor has it. */
const promised = `
	Editor createEditor EditorLayout EditorToolbar EditorConsole EditorTerminal EditorGraph EditorPreview configureImportedNodeIds
	configureImportedMaterial configureImportedTexture tryConvertSceneFile loadImportedSceneFile configureEmbeddedTexture
	cleanTexture loadImportedMaterial applyMaterialAssetToObject applyMaterialToObject applyTextureAssetToObject applyTextureToObject
	applySoundAsset EditorInspector EditorAssetsBrowser AssetsBrowserItem openEnvViewer openMaterialViewer openModelViewer
	thumbnailCache computeOrGetThumbnail createOrGetThumbnailWorker terminateWorker getAssetThumbnailBase64 saveAssetsThumbnailCache
	loadSavedThumbnailsCache assetsAllSupportedExtensions assetsModelExtensions assetsVideoExtensions assetsAudioExtensions
	assetsImageExtensions processingCompressedTextures initializeKtx2Decoder checkProjectCachedCompressedTextures
	extractNodeMaterialTextures isDarwin isWindows createDirectoryIfNotExist normalizedGlob watchFile findAvailableFilename
	tryReadDir UniqueNumber wait waitNextAnimationFrame waitUntil unique sortAlphabetically splitArrayIntoChunks getCurrentCallStack
	readBlobAsDataUrl cloneJSObject isValidUrl openSingleFileDialog openMultipleFilesDialog openSingleFolderDialog
	saveSingleFileDialog visualStudioCodeAvailable packageManagerAvailable nodeJSAvailable getFilePathArgument executeAsync
	checkNodeJSAvailable checkVisualStudioCodeAvailable checkPackageManagerAvailable isPackageManagerAvailable NodePtyInstance
	execNodePty onRedoObservable onUndoObservable stack setUndoRedoEnabled clearUndoRedo registerUndoRedo registerSimpleUndoRedo undo
	redo onSelectedAssetChanged onAssetsBrowsedPathChanged onParticleSystemModifiedObservable onParticleSystemAddedObservable
	onTextureModifiedObservable onTextureAddedObservable onSpriteModifiedObservable onSkeletonModifiedObservable
	onNodeModifiedObservable onNodesAddedObservable onProjectSavedObservable isStandardMaterial isPBRMaterial isNodeMaterial
	isMultiMaterial isVector2 isVector3 isQuaternion isColor3 isColor4 isAbstractMesh isMesh isInstancedMesh isBone isGroundMesh
	isCollisionMesh isCollisionInstancedMesh isTransformNode isSkeleton isAnyTransformNode isCamera isEditorCamera isFreeCamera
	isArcRotateCamera isPointLight isDirectionalLight isSpotLight isHemisphericLight isLight isClusteredLightContainer isNode
	isGaussianSplattingMesh isGaussianSplattingPartProxyMesh isAnyGaussianSplattingMesh isParticleSystem isGPUParticleSystem
	isNodeParticleSystemSetMesh isAnyParticleSystem isScene isSceneLinkNode isShadowGenerator isCascadedShadowGenerator isSoundNode
	isTexture isCubeTexture isHDRCubeTexture isAdvancedDynamicTexture isColorGradingTexture SpinnerUIComponent ColorPicker showDialog
	showConfirm showPrompt showAlert ToolbarRadioGroup ToolbarRadioGroupItem onProjectConfigurationChangedObservable
	projectConfiguration getProjectAssetsRootUrl getPowerOfTwoSizesUntil getPowerOfTwoUntil projectVectorOnScreen
	updatePointLightShadowMapRenderListPredicate updateLightShadowMapRefreshRate updateAllLights ensureNodeMetadata isNodeLocked
	setNodeLocked isNodeSerializable setNodeSerializable isNodeVisibleInGraph setNodeVisibleInGraph
	configureSimultaneousLightsForMaterial forceCompileAllSceneMaterials normalizeNodeMaterialUniqueIds getCollisionMeshFor tweensMap
	registerTarget registerTween checkTargetTweens registerTweenEnded Tween ssrRenderingPipelineCameraConfigurations
	getSSRRenderingPipeline disposeSSRRenderingPipeline createSSRRenderingPipeline serializeSSRRenderingPipeline
	parseSSRRenderingPipeline vlsPostProcessCameraConfigurations getVLSPostProcess disposeVLSPostProcess createVLSPostProcess
	serializeVLSPostProcess parseVLSPostProcess ssaoRenderingPipelineCameraConfigurations getSSAO2RenderingPipeline
	disposeSSAO2RenderingPipeline createSSAO2RenderingPipeline serializeSSAO2RenderingPipeline parseSSAO2RenderingPipeline
	motionBlurPostProcessCameraConfigurations getMotionBlurPostProcess disposeMotionBlurPostProcess createMotionBlurPostProcess
	serializeMotionBlurPostProcess parseMotionBlurPostProcess defaultPipelineCameraConfigurations getDefaultRenderingPipeline
	disposeDefaultRenderingPipeline createDefaultRenderingPipeline serializeDefaultRenderingPipeline parseDefaultRenderingPipeline
	getVolumetricLightingRenderingPipelineConfiguration setVolumetricLightingRenderingPipelineConfiguration
	getVolumetricLightingRenderingPipeline isVolumetricLightingSupported disposeVolumetricLightingRenderingPipeline
	createVolumetricLightingRenderingPipeline serializeVolumetricLightingRenderingPipeline parseVolumetricLightingRenderingPipeline
	markVolumetricLightsDirty
`;

/**
 * The folder of this test, with a slash at its end. The build starts from here, so `export.ts` is
 * found from whatever folder the tests are run.
 */
const source = fileURLToPath(new URL(".", import.meta.url));

test("outside code gets every promised name", async () => {
	// `bundle` is needed for the names behind `export * from "./..."`: without it esbuild leaves
	// those lines as they are and lists none of what they bring. Packages stay external and are
	// not looked into, so a name passed on by `export *` from a package would not be seen. Styles,
	// pages and images count as empty, since the names don't depend on them. `outdir` merely names
	// the outputs, as nothing is written. A build error rejects the promise and fails the test.
	const { metafile } = await build({
		absWorkingDir: source,
		entryPoints: ["export.ts"],
		outdir: "unwritten",
		write: false,
		metafile: true,
		bundle: true,
		format: "esm",
		packages: "external",
		loader: { ".css": "empty", ".html": "empty", ".png": "empty", ".svg": "empty" },
		logLevel: "error",
	});
	// The exports of all outputs taken together. Types are gone by now, so a promised name must be
	// a value. If two `export *` lines bring the same name from different modules, the rules of ES
	// modules drop it without an error, and it counts as missing here. An explicit export of that
	// name takes precedence over both.
	const offered = new Set(Object.values(metafile.outputs).flatMap(({ exports }) => exports));
	// `trim` has to come first: the list begins and ends with a line break, and splitting it as it
	// stands would give empty strings, which nobody exports. "\n\tEditor createEditor\n" becomes
	// "Editor" and "createEditor".
	const missing = promised
		.trim()
		.split(/\s+/)
		.filter((name) => !offered.has(name));
	// Compared as a list instead of by its length, so that a failure shows the missing names
	// themselves.
	expect(missing, "add a line for each of them to src/export.ts").toEqual([]);
});
