import {
	type AbstractMesh,
	type Camera,
	Light,
	type Mesh,
	type PlainRecord,
	RenderTargetTexture,
	type Scene,
	SceneSerializer,
	type TransformNode,
} from "korvale";
import { serializePhysicsAggregate } from "korvale-editor-tools";
import type { AdvancedDynamicTexture } from "korvale-gui";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isAbstractMesh, isCollisionMesh, isLight, isMesh } from "../../tools/guards/nodes.ts";
import { isAdvancedDynamicTexture, isHDRCubeTexture } from "../../tools/guards/texture.ts";
import { getCollisionMeshFor } from "../../tools/mesh/collision.ts";
import { leaveOutPassingLook } from "../../tools/mesh/passing-look.ts";
import { serializeCameraEffects } from "../../tools/rendering/index.ts";
import { serializeVolumetricLighting } from "../../tools/rendering/volumetric-lighting.ts";
import { addBaseSizes } from "../../tools/texture/base-size.ts";
import type { ExportedGeometries } from "./geometries.ts";
import { findLeftOut } from "./left-out.ts";

/**
 * The open scene as games load it: the engine's own format, without what the user keeps out and what belongs to the editor. It
 * reads the live objects, and changes none of them.
 */
export async function createSceneRecord(editor: EditorWindow, scene: Scene, geometries: ExportedGeometries): Promise<PlainRecord> {
	const isLeftOut = findLeftOut(scene);
	const record = await SceneSerializer.SerializeAsync(scene, {
		filter: (object) => !isLeftOut(object),
		withGeometries: false,
		complete(object, own) {
			completeNode(object, own);
			if (isMesh(object) || isCollisionMesh(object)) {
				completeMesh(object, own);
				geometries.extract(object, own);
			}
		},
	});
	const container = editor.layout.preview.clusteredLightContainer;
	for (const light of container?.lights.filter((light) => !isLeftOut(light)) ?? []) {
		const own = light.serialize();
		completeNode(light, own);
		record.lights.push(own);
	}
	// Games build them from what the metadata and the nodes say.
	for (const key of ["effectLayers", "postProcesses", "spriteManagers"]) {
		delete record[key];
	}
	if (scene.activeCamera && isLeftOut(scene.activeCamera)) {
		delete record.activeCameraId;
	}
	const { environmentTexture } = scene;
	if (isHDRCubeTexture(environmentTexture)) {
		Object.assign(record, {
			environmentTextureSize: 512,
			environmentTextureType: "KORVALE.HDRCubeTexture",
			environmentTextureRotationY: environmentTexture.rotationY,
		});
	}
	record.metadata = { ...record.metadata, ...describeScene(editor, scene, isLeftOut) };
	record.guis = scene.textures
		.filter((texture) => isAdvancedDynamicTexture(texture) && !isLeftOut(texture))
		.map((texture) => {
			const gui = texture as AdvancedDynamicTexture; // by its class name
			return { name: gui.name, uniqueId: gui.uniqueId, content: gui.serializeContent() };
		});
	addBaseSizes(record, scene.textures);
	return record;
}

function describeScene({ layout: { preview } }: EditorWindow, scene: Scene, isLeftOut: (object: object) => boolean): PlainRecord {
	const physics = scene.getPhysicsEngine();
	const container = preview.clusteredLightContainer;
	return {
		rendering: scene.cameras.filter((camera) => !isLeftOut(camera)).map(describeEffects),
		volumetricLightingRenderingPipelineConfiguration: serializeVolumetricLighting(scene),
		...(physics && { physicsGravity: physics.gravity.asArray() }),
		...(container &&
			container.lights.length > 0 && {
				clusteredLight: {
					horizontalTiles: container.horizontalTiles,
					verticalTiles: container.verticalTiles,
					depthSlices: container.depthSlices,
					maxRange: container.maxRange,
					lights: container.lights.map(({ id }) => id),
				},
			}),
	};
}

/** Soft shadows of the surroundings belong to the editor. */
function describeEffects(camera: Camera): PlainRecord {
	const { iblShadowsRenderPipeline: _, ...entry } = serializeCameraEffects(camera);
	return entry;
}

function addMetadata(record: PlainRecord, values: PlainRecord) {
	record.metadata = { ...record.metadata, ...values };
}

function completeNode(object: object, record: PlainRecord) {
	const { physicsAggregate } = object as Partial<TransformNode>;
	if (physicsAggregate) {
		addMetadata(record, { physicsAggregate: serializePhysicsAggregate(physicsAggregate) });
	} else if (record.metadata?.physicsAggregate) {
		// It could not be made, and games would fail with it.
		const { physicsAggregate: _, ...metadata } = record.metadata;
		record.metadata = metadata;
	}
	const generator = isLight(object) && object instanceof Light ? object.getShadowGenerator() : null;
	if (generator) {
		const refreshRate = generator.getShadowMap()?.refreshRate ?? RenderTargetTexture.REFRESHRATE_RENDER_ONEVERYFRAME;
		addMetadata(record, { refreshRate });
	}
}

function completeMesh(mesh: Mesh, record: PlainRecord) {
	leaveOutPassingLook(mesh, record);
	const instances: PlainRecord[] = record.instances ?? [];
	const byId = new Map<string, AbstractMesh>(mesh.instances.map((instance) => [instance.id, instance]));
	for (const instance of instances) {
		completeNode(byId.get(instance.id) ?? {}, instance);
	}
	for (const own of [record, ...instances]) {
		if (isCollisionMesh(mesh)) {
			own.checkCollisions = true;
		} else if (isAbstractMesh(mesh) && getCollisionMeshFor(mesh)) {
			// Its simple shape takes part in collisions in its place.
			own.isPickable = false;
			own.checkCollisions = false;
		}
	}
}
