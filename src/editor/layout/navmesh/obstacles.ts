import { type AbstractMesh, Mesh, type PlainRecord, Quaternion, type Scene, Vector3 } from "korvale";
import { measureObstacle, type NavigationObstacle, type NavigationPlugin, type StoredObstacle, toObstacleShape } from "korvale-addons";
import { isInstancedMesh, isMesh } from "../../../tools/guards/nodes.ts";
import type { NavMeshObstacleMeshEntry } from "./configuration.ts";
import { showOverlay } from "./display.ts";
import { getSource, indexMeshes } from "./meshes.ts";
import { createOverlayMaterial, obstacleColor } from "./overlay-material.ts";

/** An obstacle, and the overlay that shows it. */
export interface DebugObstacle {
	/** Absent while another scene is open. */
	mesh: Mesh | null;
	obstacle: NavigationObstacle;
}

export interface ObstacleMeshClone {
	clone: Mesh;
	config: NavMeshObstacleMeshEntry;
}

/** Copies of the enabled meshes, in world space, to be shown over the scene. */
export function getObstacleMeshes(scene: Scene, entries: readonly NavMeshObstacleMeshEntry[]): ObstacleMeshClone[] {
	const meshes = indexMeshes(scene);
	return entries.flatMap((config) => {
		const mesh = config.enabled && meshes.get(config.id);
		const clone = mesh && (isMesh(mesh) || isInstancedMesh(mesh)) ? cloneInWorld(mesh) : null;
		return clone ? [{ clone, config }] : [];
	});
}

function cloneInWorld(mesh: AbstractMesh): Mesh {
	const [scaling, rotation, position] = [new Vector3(), new Quaternion(), new Vector3()];
	mesh.computeWorldMatrix(true).decompose(scaling, rotation, position);
	const { geometry, skeleton, morphTargetManager } = getSource(mesh);
	const clone = Object.assign(new Mesh("obstacleClone", mesh.getScene()), { position, rotationQuaternion: rotation, scaling });
	geometry?.applyToMesh(clone);
	clone.skeleton = skeleton;
	clone.morphTargetManager = morphTargetManager;
	clone.computeWorldMatrix(true);
	return clone;
}

/** Scene files store transforms with fewer digits. A difference of a millimetre isn't a move. */
const minMove = 0.1;

const isNear = (value: unknown, former: unknown): boolean =>
	Array.isArray(value)
		? Array.isArray(former) && value.every((part, index) => isNear(part, former[index]))
		: Math.abs(Number(value) - Number(former)) < minMove;

/** Stores the transform of an obstacle in its entry. If it hasn't moved, the entry stays the same, so that there is nothing to save. */
function storeTransform(entry: StoredObstacle, transform: Partial<StoredObstacle>): void {
	const former: PlainRecord = { ...entry };
	if (!Object.entries(transform).every(([name, value]) => isNear(value, former[name]))) {
		Object.assign(entry, transform);
	}
}

/**
 * Adds all enabled obstacles. While another scene is open and their meshes are missing, their last known transforms are used, and
 * they aren't shown. `onRefused` gets the ids of obstacles for which there is no room.
 */
export function placeObstacles(
	scene: Scene,
	plugin: NavigationPlugin,
	entries: readonly NavMeshObstacleMeshEntry[],
	isOwnScene: boolean,
	onRefused: (id: string) => void,
): DebugObstacle[] {
	const clones = isOwnScene ? getObstacleMeshes(scene, entries) : [];
	const material = clones.length > 0 ? createOverlayMaterial(scene, "navmesh-obstacle-debug-material", obstacleColor, 0.5) : null;
	const added: DebugObstacle[] = [];
	const found = new Map(clones.map((clone) => [clone.config, clone.clone]));
	for (const config of entries.filter(({ enabled }) => enabled)) {
		const mesh = found.get(config);
		if (mesh) {
			storeTransform(config, measureObstacle(mesh, config.type));
		} else if (isOwnScene && config.position) {
			// Its mesh was removed from the scene, so games must not avoid it, either. The entry is kept for an undo.
			config.position = undefined;
		}
		const shape = toObstacleShape(config);
		const obstacle = shape && plugin.addObstacle(shape, false);
		if (obstacle) {
			added.push({ mesh: mesh && material ? showOverlay(mesh, material) : null, obstacle });
		} else {
			mesh?.dispose();
			if (shape) {
				onRefused(config.id);
			}
		}
	}
	if (!added.some(({ mesh }) => mesh)) {
		material?.dispose();
	}
	plugin.update();
	return added;
}
