import { type AbstractMesh, type Mesh, Quaternion, type Scene, type StandardMaterial, Vector3 } from "korvale";
import { type NavigationObstacle, type NavigationPlugin, toObstacleShape } from "korvale-addons";
import { isInstancedMesh, isMesh } from "../../../tools/guards/nodes.ts";
import type { NavMeshObstacleMeshEntry } from "./configuration.ts";
import { createOverlayMaterial, obstacleColor, showOverlay } from "./display.ts";
import { findMesh, getSource } from "./meshes.ts";

/** What stands in the way, and what shows it. */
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
	return entries.flatMap((config) => {
		const mesh = config.enabled ? findMesh(scene, config.id) : null;
		const clone = mesh && (isMesh(mesh) || isInstancedMesh(mesh)) ? cloneInPlace(mesh) : null;
		return clone ? [{ clone, config }] : [];
	});
}

function cloneInPlace(mesh: AbstractMesh): Mesh | null {
	const [scaling, rotation, position] = [new Vector3(), new Quaternion(), new Vector3()];
	mesh.computeWorldMatrix(true).decompose(scaling, rotation, position);
	const clone = getSource(mesh).clone("obstacleClone", null, true, false);
	if (clone) {
		clone.metadata = null;
		clone.position = position;
		clone.rotationQuaternion = rotation;
		clone.scaling = scaling;
		clone.computeWorldMatrix(true);
	}
	return clone;
}

/** Where and how large an obstacle is. Games read it from the file. */
function storeShape({ clone, config }: ObstacleMeshClone): void {
	const extent = clone.getBoundingInfo().boundingBox.extendSizeWorld;
	config.position = clone.position.asArray();
	if (config.type === "cylinder") {
		Object.assign(config, { radius: extent.x, height: extent.y });
	} else {
		Object.assign(config, { extent: extent.asArray(), angle: 0 });
	}
}

/**
 * Places all enabled obstacles. While another scene is open their meshes are missing: then they stand where they stood last, and
 * nothing shows them. `onRefused` hears of those for which there is no room.
 */
export function placeObstacles(
	scene: Scene,
	plugin: NavigationPlugin,
	entries: readonly NavMeshObstacleMeshEntry[],
	isOwnScene: boolean,
	onRefused: (name: string) => void,
): DebugObstacle[] {
	const clones = isOwnScene ? getObstacleMeshes(scene, entries) : [];
	const material = clones.length > 0 ? createOverlayMaterial(scene, "navmesh-obstacle-debug-material", obstacleColor, 0.5) : null;
	const placed: DebugObstacle[] = [];
	for (const config of entries.filter(({ enabled }) => enabled)) {
		const found = clones.find((clone) => clone.config === config);
		if (found) {
			storeShape(found);
		} else if (isOwnScene) {
			// Its mesh has left the scene. Games must not walk round it either.
			delete config.position;
		}
		const shape = toObstacleShape(config);
		const obstacle = shape && plugin.addObstacle(shape, false);
		if (obstacle) {
			placed.push({ mesh: found ? showOverlay(found.clone, material as StandardMaterial) : null, obstacle });
		} else {
			found?.clone.dispose();
			if (shape) {
				onRefused(findMesh(scene, config.id)?.name ?? config.id);
			}
		}
	}
	plugin.update();
	return placed;
}
