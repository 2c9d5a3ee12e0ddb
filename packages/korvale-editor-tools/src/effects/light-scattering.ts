import { type AbstractMesh, type Camera, Mesh, type PlainRecord, type Scene, VolumetricLightScatteringPostProcess } from "korvale";
import { type EffectKind, sameNames } from "./effect-kind.ts";

const isEmitter = (mesh: AbstractMesh | null): boolean => mesh instanceof Mesh;

function findEmitter(scene: Scene, camera: Camera, record: PlainRecord | null): AbstractMesh | null {
	const named = record?.["meshId"] ? scene.getMeshById(record["meshId"]) : null;
	if (isEmitter(named)) {
		return named;
	}
	const first = scene.meshes.find(isEmitter) ?? null;
	if (record?.["meshId"]) {
		const instead = first ? `they come from "${first.name}" instead` : "there are none";
		console.error(`The mesh that the light rays of camera "${camera.name}" came from is gone: ${instead}.`);
	}
	return first;
}

export const lightScatteringKind: EffectKind<VolumetricLightScatteringPostProcess> = {
	key: "vlsPostProcess",
	className: "VolumetricLightScatteringPostProcess",
	make: (scene, camera, record) =>
		new VolumetricLightScatteringPostProcess("VolumetricLightScatteringPostProcess", camera, findEmitter(scene, camera, record)),
	fields: [
		{ key: "meshId", property: "mesh.id", isOnlyWritten: true },
		...sameNames("exposure", "decay", "weight", "density", "invert", "useCustomMeshPosition", "customMeshPosition"),
	],
};
