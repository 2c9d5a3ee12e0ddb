/*
 * Ties the class of morph target managers to their files.
 */
import type { ObjectKind } from "./kind.ts";
import { morphTargetFiles } from "./mesh/morph-target-files.ts";

export const morphTargetManager: ObjectKind = {
	classNames: ["MorphTargetManager"],
	file: morphTargetFiles,
};
