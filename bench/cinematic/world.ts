export * from "korvale";
export { generateCinematicAnimationGroup } from "korvale-editor-tools";
