// What an exported scene says beyond the engine's own format. Each kind of record has a reader; to add one, write its
// file and its line here.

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

/** In their order, once the engine's own objects are there. */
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
