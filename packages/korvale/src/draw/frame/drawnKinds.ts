import type { DrawnKind, Stage } from "./picture.ts";

/** Everything that can be drawn. */
export const drawnKinds: ((stage: Stage) => DrawnKind)[] = [(stage) => stage.meshes];
