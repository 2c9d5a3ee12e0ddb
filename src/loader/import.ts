import { images, paths } from "desktop-shell/page";
import {
	type AbstractMesh,
	type AssetContainer,
	type BaseTexture,
	BuildInContainer,
	type GaussianSplattingMesh,
	type Scene,
	TransformNode,
} from "korvale";
import type { EditorWindow } from "../editor/editor-window.ts";
import { readBody } from "../kinds/mesh/body-records.ts";
import { addGaussianSplattingMeshPartProxyMesh } from "../kinds/splat/add-part.ts";
import { reportMissingImage } from "../tools/failed-assets.ts";
import { isPBRMaterial, isStandardMaterial } from "../tools/guards/material.ts";
import { isAnyGaussianSplattingMesh, isGaussianSplattingMesh } from "../tools/guards/nodes.ts";
import { isTexture } from "../tools/guards/texture.ts";
import { getOwnShadowLists, getShadowLists, listCasters } from "../tools/light/casters.ts";
import { listen } from "../tools/listen.ts";
import { configureSimultaneousLightsForMaterial } from "../tools/material/lights.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { configureImportedNodeIds, configureImportedTexture } from "../tools/node/imported.ts";
import { readTakenAlong } from "../tools/node/taken-along.ts";
import { onNodesAddedObservable } from "../tools/observables.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { reasonOf } from "../tools/reason.ts";
import { toast } from "../ui/toaster.tsx";
import { configureEmbeddedTexture } from "./embedded-textures.ts";
import { convertGltfToLeftHanded } from "./left-handed/convert.ts";
import { convertedExtensions } from "./model-converter/convert.ts";
import { giveOwnIdentity } from "./new-identity.ts";
import { readModel } from "./read-model.ts";

/*
 * Brings a model or scene file of the project into a scene. Readers of further formats are plug-ins of the engine's loader,
 * registered in formats.ts; what all of them need afterwards stands here.
 */

/** Centimetres, the editor's unit, in a metre. */
const unitsPerMeter = 100;

/** What a camera measures in the world, whatever its parent's scale is. */
const cameraLengths = ["minZ", "maxZ", "orthoLeft", "orthoRight", "orthoBottom", "orthoTop"] as const;

/** Resolves with null when the scene is disposed first: its loads never settle. */
function untilSceneEnds<T>(scene: Scene, work: Promise<T>): Promise<T | null> {
	return new Promise((resolve, reject) => {
		const stop = listen(scene.onDisposeObservable, () => resolve(null));
		work.then(resolve, reject).finally(stop);
	});
}

/** Gets the names of all files that a model has come without. */
export type OnMissing = (names: string[]) => void;

/** Everything that the file contains; null when that is nothing. Failures are shown to the user. */
export async function loadImportedSceneFile(
	scene: Scene,
	absolutePath: string,
	editor: EditorWindow,
	onMissing?: OnMissing,
): Promise<AssetContainer | null> {
	if (!projectConfiguration.path) {
		return null;
	}
	try {
		const loaded = await untilSceneEnds(scene, load(scene, absolutePath, editor, onMissing));
		// Ignores other scenes.
		if (loaded && scene === editor.layout.preview.scene) {
			onNodesAddedObservable.notify();
		}
		return loaded;
	} catch (error) {
		const reason = reasonOf(error).replace(`Can't load "${paths.basename(absolutePath)}": `, "");
		editor.layout.console.error(reason.includes(absolutePath) ? reason : `Can't import "${absolutePath}": ${reason}`);
		const shortReason = reason.replaceAll(`${paths.dirname(absolutePath)}/`, "");
		toast.error("Failed to load the scene file.", { description: `${paths.basename(absolutePath)}: ${shortReason}` });
		return null;
	}
}

/** Their materials name pictures without saying what these hold. */
const vagueFormats: readonly string[] = [".obj", ...convertedExtensions];

/** A mask may be in the colours of its picture, and a relief may be heights, which no material takes for normals. */
async function checkPictures({ materials }: AssetContainer): Promise<void> {
	const getSource = (texture: BaseTexture | null) => (isTexture(texture) ? ((texture._buffer as Uint8Array | null) ?? texture.url) : null);
	for (const material of materials) {
		if (!isPBRMaterial(material) && !isStandardMaterial(material)) {
			continue;
		}
		const [mask, relief] = [getSource(material.opacityTexture), getSource(material.bumpTexture)];
		// A missing one is reported elsewhere.
		if (mask && (await images.metadata(mask).catch(() => null))?.hasAlpha === false) {
			material.opacityTexture!.getAlphaFromRGB = true;
		}
		const pixels = relief ? (await images.raw(relief, { width: 16, height: 16, channels: 4 }).catch(() => null))?.data : null;
		if (pixels?.every((value, at) => at % 4 === 3 || Math.abs(value - pixels[at - (at % 4)]!) < 3)) {
			material.bumpTexture = null;
		}
	}
}

/** The objects are added to the scene only when they are complete: a save in between would write half of them. */
async function load(scene: Scene, path: string, editor: EditorWindow, onMissing?: OnMissing): Promise<AssetContainer> {
	const extension = paths.extname(path).toLowerCase();
	const missing: string[] = [];
	const loaded = await readModel(scene, path, { isInCentimetres: true, onMissing: (name) => void missing.push(name) });
	const textures = loaded.textures.filter(isTexture);
	if (scene.isDisposed) {
		throw new Error("The scene was disposed.");
	}

	if (missing.length > 0) {
		const names = [...new Set(missing)].sort();
		const kind = names.some((name) => /\.mtl$/i.test(name)) ? "files" : "images";
		editor.layout.console.warn(`"${paths.basename(path)}" refers to ${kind} that don't exist: ${names.join(", ")}`);
		onMissing?.(names);
	}
	// Some image formats can't be shown. Several textures may use the same image.
	for (const texture of new Map(textures.map((texture) => [texture.internalTexture, texture])).values()) {
		if (!missing.includes((texture.url ?? "").replace(`${paths.dirname(path)}/`, ""))) {
			reportMissingImage(texture, { name: paths.basename(path) });
		}
	}
	if (vagueFormats.includes(extension)) {
		await checkPictures(loaded);
	}
	const root = loaded.meshes.find(({ name }) => name === "__root__");
	if (root) {
		root.scaling.scaleInPlace(unitsPerMeter);
		root.name = paths.basename(path);
		for (const camera of loaded.cameras) {
			for (const length of cameraLengths.filter((length) => camera[length] !== null)) {
				camera[length]! *= unitsPerMeter;
			}
		}
	}
	if (extension === ".glb" || extension === ".gltf") {
		convertGltfToLeftHanded(loaded);
	}
	// All .fbx files call it so, and nobody would find the chair among forty of them.
	const unnamedRoot = loaded.transformNodes.find(({ name, parent }) => name === "RootNode" && !parent);
	if (unnamedRoot) {
		unnamedRoot.name = paths.basename(path);
	}
	const place = extension === ".obj" ? loaded.meshes[0]?.position : undefined;
	if (place && (loaded.meshes.length > 1 || place.length() > 0)) {
		groupParts(loaded, paths.basename(path));
	}
	if (place && place.length() > 0) {
		const way = place.negate().asArray().map(Math.round).join(", ");
		toast.info(`"${paths.basename(path)}" lies far away, where its survey has it.`, {
			description: `At the position ${way}, its first corner stands at the origin.`,
		});
	}
	const splatMeshes = loaded.meshes.filter(isSplatMesh);
	loaded.meshes = loaded.meshes.filter((mesh) => !isSplatMesh(mesh));
	giveOwnIdentity(loaded);
	for (const material of loaded.materials) {
		configureSimultaneousLightsForMaterial(material);
	}
	joinShadows(scene, loaded);
	loaded.addAllToScene();
	for (const splatMesh of splatMeshes) {
		loaded.meshes.push(showSplats(scene, splatMesh, extension));
	}
	for (const mesh of loaded.meshes) {
		if (mesh.skeleton || mesh.morphTargetManager) {
			// Rigs are often at another scale than their geometry: shadows would be cut off.
			mesh.refreshBoundingInfo({ applySkeleton: true, applyMorph: true });
		}
		readBody(mesh, ({ message }) => console.error(`"${mesh.name}" of "${path}": ${message}.`));
	}
	for (const node of [...loaded.lights, ...loaded.cameras]) {
		readTakenAlong(node, (error) => editor.layout.console.warn(`"${paths.basename(path)}": ${reasonOf(error)}`));
	}
	for (const texture of loaded.textures) {
		configureImportedTexture(texture);
	}
	for (const texture of textures) {
		configureEmbeddedTexture(texture, path).catch((error) => {
			console.error(`An image of "${path}" stays in the scene's files.`, error);
		});
	}
	return loaded;
}

/** The format knows no hierarchy, but a chair is moved as a whole. */
function groupParts(model: AssetContainer, name: string): void {
	const { transformNodes } = BuildInContainer(model.scene, () => new TransformNode(name, model.scene));
	for (const mesh of model.meshes) {
		mesh.parent = transformNodes[0]!;
	}
	model.transformNodes.push(...transformNodes);
}

const isSplatMesh = (mesh: AbstractMesh): mesh is GaussianSplattingMesh => isGaussianSplattingMesh(mesh);

/** The splat mesh itself isn't added to the scene: its parts show it. */
function showSplats(scene: Scene, splatMesh: GaussianSplattingMesh, extension: string): AbstractMesh {
	const part = addGaussianSplattingMeshPartProxyMesh(giveNewIds(splatMesh), scene);
	if (!part) {
		throw new Error("the scene has reached the maximum number of splat meshes");
	}
	configureImportedNodeIds(part);
	part.scaling.scaleInPlace(unitsPerMeter);
	// These formats have another up axis.
	part.rotation.x = [".sog", ".spz"].includes(extension) ? Math.PI : 0;
	return part;
}

/** The meshes receive shadows, and cast them wherever other meshes do. So do the scene's own in lights that arrive. */
function joinShadows(scene: Scene, { lights, meshes }: AssetContainer): void {
	const casters = meshes.filter((mesh: object) => !isAnyGaussianSplattingMesh(mesh));
	for (const mesh of casters) {
		mesh.receiveShadows = true;
	}
	const arrived = getShadowLists(lights);
	for (const list of [...getOwnShadowLists(scene), ...arrived]) {
		list.push(...casters.filter((mesh) => !list.includes(mesh)));
	}
	for (const list of arrived) {
		list.push(...listCasters(scene));
	}
}
