/** Parts of a frame whose duration can be measured. */
export type FrameStage = "animations" | "physics" | "particles" | "activeMeshes" | "render" | "renderTargets" | "frame";

/** Called with the milliseconds of each stage. */
export type StageListener = (stage: FrameStage, milliseconds: number) => void;
