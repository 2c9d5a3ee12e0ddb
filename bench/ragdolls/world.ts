import "korvale-loaders";

export * from "korvale";
export { applyRagdollJointLimits } from "korvale-editor-tools";
export { getPhysicsLibrary } from "../../packages/korvale/src/physics/simulation/library.ts";
export { computeMixamoRagdollTemplate } from "../../src/editor/layout/ragdoll/template/template.ts";
export { makeCharacter } from "../../tests/support/make-character.ts";
