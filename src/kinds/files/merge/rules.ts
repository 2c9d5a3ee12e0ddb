import { shapeValues } from "../../mesh/shapes.ts";

/** What is special about values of files when two versions are merged. Keys count at any depth. */
export interface MergeRules {
	/** Lists whose order means nothing. */
	unordered: ReadonlySet<string>;
	/** Values that are computed from others or aren't important. They never cause a conflict, and a file isn't written for them alone. */
	derived: ReadonlySet<string>;
	/** Paths in which only the file's name counts. */
	fileNames: ReadonlySet<string>;
	/** The side that has changed a leading value also gives the others, which mean nothing without it. */
	groups: readonly { leaders: readonly string[]; followers: RegExp }[];
	/** Values that depend on another one. If that differs, and both sides have changed the same of them, all of ours stays. */
	places: readonly { leader: string; values: readonly string[][] }[];
	/** Where no side has both `sources` and `results`, which are computed from these, the results are left out: nobody has computed them yet. */
	computed: readonly { sources: readonly string[]; results: readonly string[] }[];
}

/** Add it beside the name of a data file, in all three versions: a digest of what the file holds there. */
export const dataDigestKey = "dataDigest";

/** Where a data file has each of its arrays. */
export const layoutKeys =
	/^(dataDigest|_(furtherB|b)inaryInfo|geometry(Unique)?Id|delayLoadingFile|subMeshes|has[A-Z].*|boundingBox.*|.*(Offset|Count))$/;

const transforms = [["position"], ["rotation", "rotationQuaternion"], ["scaling"]];

export const mergeRules: MergeRules = {
	unordered: new Set(["renderList", "includedOnlyMeshesIds", "excludedMeshesIds", "lights", "rendering"]),
	derived: new Set([
		...["base64String", "editorCamera", "boundingBoxMinimum", "boundingBoxMaximum", "gizmoSnap", "lastOpenedScene", "version", "build"],
		// A copy of an asset, which has a file of its own.
		"nodeParticleSystemSet",
	]),
	fileNames: new Set(["delayLoadingFile"]),
	groups: [{ leaders: [dataDigestKey, "_binaryInfo"], followers: layoutKeys }],
	places: [
		// The file of a mesh has its metadata twice.
		{ leader: "metadata.parentId", values: [...transforms, ...transforms.map((keys) => keys.map((key) => `meshes.0.${key}`))] },
		{ leader: "rotationQuaternion", values: [["rotation", "rotationQuaternion"]] },
	],
	// Without a size, the loader builds a shape from its values.
	computed: [{ sources: shapeValues.map((name) => `metadata.${name}`), results: ["boundingBoxMinimum", "boundingBoxMaximum"] }],
};
