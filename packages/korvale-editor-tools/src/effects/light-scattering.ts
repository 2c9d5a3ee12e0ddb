/*
 * Makes a light scattering effect whose rays come from a mesh in the scene, and reports when that
 * isn't the recorded mesh.
 */
import { type AbstractMesh, Mesh, type PlainRecord, type Scene, VolumetricLightScatteringPostProcess } from "korvale";
import { type EffectKind, sameNames } from "./effect-kind.ts";

const isEmitter = (mesh: AbstractMesh | null): boolean => mesh instanceof Mesh && !mesh.metadata?.isCollisionMesh;

/**
 * A recorded mesh that is gone or is a collision mesh gives way to the first suitable one, or to
 * null if there is none.
 */
function findEmitter(scene: Scene, record: PlainRecord | null): AbstractMesh | null {
	const named = record?.["meshId"] ? scene.getMeshById(record["meshId"]) : null;
	return isEmitter(named) ? named : (scene.meshes.find(isEmitter) ?? null);
}

export const lightScatteringKind: EffectKind<VolumetricLightScatteringPostProcess> = {
	key: "vlsPostProcess",
	className: "VolumetricLightScatteringPostProcess",
	make: (scene, camera, record) =>
		new VolumetricLightScatteringPostProcess("VolumetricLightScatteringPostProcess", camera, findEmitter(scene, record)),
	findLoss({ mesh }, { meshId }) {
		// A record without a mesh id has nothing to lose, even though make may have picked a mesh.
		if (!meshId || mesh?.id === meshId) {
			return null;
		}
		return `the mesh that its rays came from is gone: ${mesh ? `they come from "${mesh.name}" instead` : "there are none"}`;
	},
	fields: [
		{ key: "meshId", property: "mesh.id", isOnlyWritten: true },
		...sameNames("exposure", "decay", "weight", "density", "invert", "useCustomMeshPosition", "customMeshPosition"),
	],
};
