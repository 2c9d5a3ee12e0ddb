import { ParticleCopies } from "../quads/particleCopies.ts";
import { SpriteCopies } from "../quads/spriteCopies.ts";
import { SplatCopies } from "../splats/splatCopies.ts";
import type { Renderable, SceneContext } from "./renderView.ts";

/** Everything that can be drawn. */
export const renderables: ((context: SceneContext) => Renderable)[] = [
	(context) => context.meshes,
	(context) => new SpriteCopies(context),
	(context) => new ParticleCopies(context),
	(context) => new SplatCopies(context),
];
