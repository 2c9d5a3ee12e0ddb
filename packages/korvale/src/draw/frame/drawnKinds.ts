import { ParticleCopies } from "../quads/particleCopies.ts";
import { SpriteCopies } from "../quads/spriteCopies.ts";
import { SplatCopies } from "../splats/splatCopies.ts";
import type { DrawnKind, Stage } from "./picture.ts";

/** Everything that can be drawn. */
export const drawnKinds: ((stage: Stage) => DrawnKind)[] = [
	(stage) => stage.meshes,
	(stage) => new SpriteCopies(stage),
	(stage) => new ParticleCopies(stage),
	(stage) => new SplatCopies(stage),
];
