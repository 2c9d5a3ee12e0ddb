/*
 * Turns the files of four scene subfolders into engine objects, by giving `createReader` one row
 * for each folder. The reader that it returns decodes a file, hands the record to `parse`, and
 * puts the object into the list that `getList` names. With `isNode`, it also restores the saved
 * number and lets the object wait for its parent.
 */
import { Camera, Light, type PlainRecord, Skeleton, TransformNode } from "korvale";
import { rememberMissingElements } from "../missing-references.ts";
import { getRootUrl } from "./options.ts";
import { createReader } from "./read-objects.ts";

export const loadTransformNodes = createReader({
	folder: "nodes",
	words: "transform node",
	parse: (record, scene, options) => TransformNode.Parse(record, scene, getRootUrl(options)),
	isNode: true,
	getList: ({ loadResult }) => loadResult.transformNodes,
});

/**
 * Without `isNode` and `getList`, a skeleton awaits no parent and goes into no list of the result.
 */
export const loadSkeletons = createReader({
	folder: "skeletons",
	words: "skeleton",
	parse: (record, scene) => Skeleton.Parse(record, scene),
});

const meshLists = ["includedOnlyMeshesIds", "excludedMeshesIds"] as const;

export const loadLights = createReader({
	folder: "lights",
	words: "light",
	parse(record, scene) {
		const light = Light.Parse(record, scene);
		// A record that yields no light runs through no list, so `light!` below is never null.
		for (const key of light ? meshLists : []) {
			const isFound = (id: string) => scene.getMeshById(id) !== null;
			rememberMissingElements<string>(light!, record[key], isFound, (saved: PlainRecord) => (saved[key] ??= []));
		}
		return light;
	},
	isNode: true,
	getList: ({ loadResult }) => loadResult.lights,
});

export const loadCameras = createReader({
	folder: "cameras",
	words: "camera",
	parse: (record, scene) => Camera.Parse(record, scene),
	isNode: true,
	getList: ({ loadResult }) => loadResult.cameras,
});
