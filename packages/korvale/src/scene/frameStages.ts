/** Parts of a scene's frame that can be timed. */
export type FrameStage = "animations" | "physics" | "particles" | "activeMeshes" | "render" | "renderTargets" | "frame";

/** Told the milliseconds that each stage took. */
export type StageListener = (stage: FrameStage, milliseconds: number) => void;
