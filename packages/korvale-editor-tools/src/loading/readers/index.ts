// What an exported scene contains beyond the engine's own format. Each kind of record has a reader. To add one, write a file for
// it and add it here.

import { readClusteredLights } from "./clustered-lights.ts";
import { readColliders } from "./colliders.ts";
import { readEffects } from "./effects.ts";
import type { ExportedScene } from "./exported-scene.ts";
import { readGuis } from "./guis.ts";
import { readParticleSets } from "./particle-sets.ts";
import { readPhysics } from "./physics.ts";
import { readSounds } from "./sounds.ts";
import { readSpriteMaps } from "./sprite-maps.ts";
import { readSprites } from "./sprites.ts";
import { freezeStaticGroups } from "./static-groups.ts";

export type SceneRecordReader = (exported: ExportedScene) => void | Promise<void>;

/** Called in this order, after the engine's own objects are loaded. */
export const recordReaders: SceneRecordReader[] = [
	readClusteredLights,
	readColliders,
	readPhysics,
	readSounds,
	readSprites,
	readSpriteMaps,
	readParticleSets,
	readGuis,
	readEffects,
	freezeStaticGroups,
];
