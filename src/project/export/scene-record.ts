import {
	type AbstractMesh,
	type Camera,
	type ListName,
	Material,
	type Mesh,
	Node,
	type PlainRecord,
	type Scene,
	ShadowGenerator,
	ShareAnimationKeys,
} from "korvale";
import { serializeClusterSettings, serializePhysicsAggregate } from "korvale-editor-tools";
import type { AdvancedDynamicTexture } from "korvale-gui";
import { getKind } from "../../kinds/index.ts";
import { listStoredCasters } from "../../kinds/shadow-generator.ts";
import { isSceneLinkNode } from "../../tools/guards/scene.ts";
import { isHDRCubeTexture } from "../../tools/guards/texture.ts";
import { findLightCluster } from "../../tools/light/cluster.ts";
import { serializeCameraEffects } from "../../tools/rendering/index.ts";
import { serializeVolumetricLighting } from "../../tools/rendering/volumetric-lighting.ts";
import { byAge, countLinks, getOwner, isLinked, listShown } from "../../tools/scene/contents.ts";
import { getGameCamera } from "../../tools/scene/game-camera.ts";
import { listMenus } from "../../tools/scene/menus.ts";
import { writeBaseSizes } from "../../tools/texture/base-size.ts";
import { getFileNumber } from "../reload/material-copies.ts";
import type { ExportedGeometries } from "./geometries.ts";
import { findLeftOut } from "./left-out.ts";
import { measureTextures } from "./measure-textures.ts";
import { serializeScene, withInstances } from "./serialize-scene.ts";

/**
 * The open scene as games load it: the engine's own format, without what the user keeps out and what belongs to the editor. It
 * reads the live objects, and changes none of them.
 */
export async function createSceneRecord(scene: Scene, projectFolder: string, geometries: ExportedGeometries): Promise<PlainRecord> {
	const { isLeftOut, isUnseen } = findLeftOut(scene);
	const links = new Map<object, number>();
	const record = await serializeScene(scene, {
		filter: (object) => !isLeftOut(object),
		withGeometries: false,
		complete(object, entry) {
			links.set(entry, countLinks(object));
			if (object instanceof Node) {
				completeNode(object, entry);
			} else if (object instanceof ShadowGenerator) {
				entry.renderList = listStoredCasters(object)?.map(({ id }) => id) ?? null;
			}
			nameLink(object, entry);
			if (isUnseen(object)) {
				hide(entry);
			}
			if (entry.geometryId) {
				geometries.extract(object as Mesh, entry); // nothing else names one
			}
		},
	});
	// Games build them from what the metadata and the nodes say.
	for (const key of ["effectLayers", "postProcesses", "spriteManagers"]) {
		delete record[key];
	}
	const camera = [scene.activeCamera, getGameCamera(scene)].find((camera) => camera && !isLeftOut(camera));
	record.activeCameraId = camera?.id;
	const { environmentTexture } = scene;
	if (isHDRCubeTexture(environmentTexture)) {
		Object.assign(record, {
			environmentTextureSize: 512,
			environmentTextureType: "KORVALE.HDRCubeTexture",
			environmentTextureRotationY: environmentTexture.rotationY,
		});
	}
	record.metadata = { ...record.metadata, ...describeScene(scene, isLeftOut) };
	record.guis = listMenus(scene, (menu) => !isLeftOut(menu)).map((menu) => {
		const gui = menu as AdvancedDynamicTexture; // by its class name
		return { name: gui.name, uniqueId: gui.uniqueId, content: gui.serializeContent() };
	});
	const { animationGroups: _, ...withTextures } = record; // a million keys have none
	writeBaseSizes(withTextures, await measureTextures(scene, projectFolder));
	sortNamed(record, links);
	ShareAnimationKeys(record);
	return record;
}

/** Games see by its parent with which link a node came. This tells them the rest. */
function nameLink(object: object, record: PlainRecord) {
	const link = getOwner(object);
	const fileNumber = object instanceof Material ? getFileNumber(object) : undefined;
	if (link && fileNumber !== undefined) {
		record.metadata = { ...record.metadata, sceneLink: link.id, fileNumber };
	}
	for (const [{ parent }, entry] of object instanceof Node && !link ? withInstances(object, record) : []) {
		if (parent && (isSceneLinkNode(parent) || isLinked(parent))) {
			entry.metadata = { ...entry.metadata, isGuest: true };
		}
	}
}

const namedLists = [
	"materials",
	"multiMaterials",
	"transformNodes",
	"cameras",
	"skeletons",
	"meshes",
	"lights",
	"particleSystems",
	"animationGroups",
] as const satisfies ListName[];

/**
 * Scripts find objects by their names, and get the first. Parts of a model are often called like the whole. As in the editor, the
 * scene's own objects come before linked ones, these before what they link themselves, and then the oldest, in whatever order the
 * files were read.
 */
function sortNamed(record: PlainRecord, links: ReadonlyMap<object, number>) {
	const instances = record.meshes.map((mesh: PlainRecord) => mesh.instances ?? []);
	for (const list of [...namedLists.map((name) => record[name]), ...instances] as { uniqueId: number }[][]) {
		list.sort((a, b) => (links.get(a) ?? 0) - (links.get(b) ?? 0) || byAge(a, b));
	}
}

function describeScene(scene: Scene, isLeftOut: (object: object) => boolean): PlainRecord {
	const physics = scene.getPhysicsEngine();
	const container = findLightCluster(scene);
	return {
		rendering: listShown(scene, "cameras")
			.filter((camera) => !isLeftOut(camera))
			.map(describeEffects),
		volumetricLightingRenderingPipelineConfiguration: serializeVolumetricLighting(scene),
		...(physics && { physicsGravity: physics.gravity.asArray() }),
		...(container?.lights.length && {
			clusteredLight: { ...serializeClusterSettings(container), lights: container.lights.map(({ id }) => id) },
		}),
	};
}

/** Keeps only what the instances of a hidden mesh need. */
function hide(record: PlainRecord) {
	const { scripts: _, physicsAggregate: _body, ...metadata } = record.metadata ?? {};
	Object.assign(record, { isVisible: false, isPickable: false, checkCollisions: false, metadata });
	delete record.parentId;
}

/** Without image-based shadows: only the editor draws them. */
function describeEffects(camera: Camera): PlainRecord {
	const { iblShadowsRenderPipeline: _, ...entry } = serializeCameraEffects(camera);
	return entry;
}

/** With the bodies of the node and its instances, and what its kind says. */
function completeNode(node: Node, record: PlainRecord) {
	for (const [part, entry] of withInstances(node, record)) {
		completeMetadata(part, entry);
	}
	getKind(node)?.completeForGame?.(node, record);
}

/** A stored body that could not be created is left out: the game would fail on it, too. */
function completeMetadata(node: Node, record: PlainRecord) {
	const { physicsAggregate } = node as Partial<AbstractMesh>;
	const { physicsAggregate: _, ...metadata } = record.metadata ?? {};
	if (physicsAggregate) {
		metadata.physicsAggregate = serializePhysicsAggregate(physicsAggregate);
	}
	// Nodes have an empty one as soon as the editor has looked for a flag.
	if (Object.keys(metadata).length > 0) {
		record.metadata = metadata;
	} else {
		delete record.metadata;
	}
}
