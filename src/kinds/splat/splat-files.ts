/*
 * Loads and saves splat meshes together with the parts that show them. On load, the data files are
 * read first, then one splat mesh is parsed from them and a part is made for each saved proxy. On
 * save, parts are grouped by their splat mesh, and the first of each group writes the record and
 * the data for all. Part records hold little more than what differs from a new part, so loading
 * starts from a new part too.
 */
import { GaussianSplattingMesh, GaussianSplattingPartProxyMesh, type PlainRecord, type Scene } from "korvale";
import { isGaussianSplattingPartProxyMesh } from "../../tools/guards/nodes.ts";
import { listOwn } from "../../tools/scene/contents.ts";
import { getDataName, readData } from "../files/data-files.ts";
import { createScratch } from "../files/file-for-each.ts";
import { isSame } from "../files/merge/merge.ts";
import { nameParent, toFileText } from "../files/records.ts";
import type { SceneFileKind, SceneLoading, SceneSaving } from "../files/scene-file-kind.ts";
import { findWrongValues, isRecord, leaveOut } from "../files/unread-values.ts";
import { addGaussianSplattingMeshPartProxyMesh } from "./add-part.ts";

// A splat mesh has one record, among those of the meshes, with all parts that show it. Its data lies in files beside it.

const dataExtension = ".korvalebinarysplatdata";
const harmonicsExtension = ".korvalebinarysplatshdata";
/** The data of a splat mesh never change. */
const version = "whole";

export const splatFiles: SceneFileKind<GaussianSplattingPartProxyMesh> = {
	folders: ["splats"],
	isPartOfOthers: true,
	load: (_entries, loading) => loadSplats(loading),
	find: listParts,
	startSaving(saving, scene) {
		const all = listParts(scene);
		return {
			async save(part) {
				// With parts a, b and c of one mesh, only the call for a writes, and its record
				// holds all three. The calls for b and c do nothing.
				const parts = all.filter((other) => other.baseGaussianSplattingMesh === part.baseGaussianSplattingMesh);
				if (parts[0] === part) {
					await saveParts(parts, saving);
				}
			},
		};
	},
};

/**
 * Parts without a splat mesh are left out, which is why `saveParts` can count on having one.
 */
function listParts(scene: Scene): GaussianSplattingPartProxyMesh[] {
	const meshes: unknown[] = listOwn(scene, "meshes");
	return meshes.filter(
		(mesh): mesh is GaussianSplattingPartProxyMesh =>
			isGaussianSplattingPartProxyMesh(mesh) && (mesh as GaussianSplattingPartProxyMesh).baseGaussianSplattingMesh !== null,
	);
}

async function loadSplats(loading: SceneLoading): Promise<void> {
	for (const [name, record] of loading.splats) {
		// Records without a list of proxies aren't handled here, but still count as a step.
		if (Array.isArray(record.proxies)) {
			try {
				// The order matters: `makeParts` takes the first entry as the splats and the rest
				// as harmonics, and the loop below pairs names with data by index.
				const names = [record.splatDataPath, ...(record.shDataPaths ?? [])].map((path) => getDataName("splats", path));
				const data = await readData(names, loading);
				for (const part of loading.make(() => makeParts(record, data, loading))) {
					loading.add(part);
				}
				// Names are claimed only after all parts were made. An error before this leaves
				// the record and its data files unclaimed.
				loading.claim(name);
				for (const [index, content] of data.entries()) {
					loading.rememberData(content, { name: names[index]!, version }, content);
					loading.claim(names[index]!);
				}
			} catch (error) {
				loading.fail("gaussian splatting mesh", name, error);
			}
		}
		loading.step();
	}
}

function makeParts(record: PlainRecord, [splats, ...harmonics]: Uint8Array[], loading: SceneLoading): GaussianSplattingPartProxyMesh[] {
	const { scene } = loading;
	const source = GaussianSplattingMesh.Parse({ ...record, splatsData: splats, shData: harmonics.length > 0 ? harmonics : null }, scene);
	// Only the parts belong in the scene. The source stays reachable through their
	// `baseGaussianSplattingMesh`.
	scene.removeMesh(source);
	if (source.splatCount === 0) {
		throw new Error("its splats are missing");
	}
	return (record.proxies as unknown[]).filter(isRecord).map((proxy) => {
		const part = addGaussianSplattingMeshPartProxyMesh(source, scene);
		// One part too many fails the whole mesh, not just that part.
		if (!part) {
			throw new Error("the scene has reached their maximum number. Its files stay");
		}
		configureGaussianSplattingMeshFromData(part, proxy);
		loading.awaitParent(part, proxy.metadata?.parentId);
		return part;
	});
}

/** Lets a part take over what was saved of it. */
export function configureGaussianSplattingMeshFromData(part: GaussianSplattingPartProxyMesh, record: PlainRecord): void {
	// Compares the record with what the part serializes now, and leaves out the values found
	// wrong, so that they never reach the part.
	part._readRecord(leaveOut(record, findWrongValues(record, part.serialize())));
	part.metadata ??= {};
}

/** The first part of a splat mesh stands for all of them. */
async function saveParts(parts: GaussianSplattingPartProxyMesh[], saving: SceneSaving): Promise<void> {
	const [part] = parts as [GaussianSplattingPartProxyMesh]; // there is one at least
	const failure = `Failed to write gaussian splatting mesh ${part.name}`;
	// The file is named after the first part. If that one is removed, the next part in the scene's
	// order gives the name.
	await saving.save("meshes", `${part.id}.json`, failure, (need) => {
		const { splatsData, shData, ...record } = part.baseGaussianSplattingMesh!.serialize(); // all listed have one
		// For a part with the id "ab", the names asked for begin with "ab": the splats add just
		// the extension, the first harmonics "-sh0" and theirs.
		const write = (content: Uint8Array, entry: string) => {
			const name = saving.getName("splats", part.id + entry);
			need(saving.saveData(content, { name, version }, failure, () => content));
			return `${saving.relativeScenePath}/${name}`;
		};
		return toFileText({
			...record,
			metadata: part.metadata ?? {},
			isEnabled: part.isEnabled(false),
			splatDataPath: write(splatsData, dataExtension),
			shDataPaths: (shData ?? []).map((content: Uint8Array, index: number) => write(content, `-sh${index}${harmonicsExtension}`)),
			proxies: parts.map(serializePart),
		});
	});
}

/** The values of a new part, most of which files leave out. */
let defaults: PlainRecord | undefined;

/**
 * Matches whole keys only: `rotation` is stored even if it equals the default, while a key such as
 * `rotationQuaternion` is compared like others.
 */
const isAlwaysStored = (key: string) => /^(name|id|uniqueId|metadata|isEnabled|position|rotation|scaling)$/.test(key);

function serializePart(part: GaussianSplattingPartProxyMesh): PlainRecord {
	// These stand once, in the record of the splat mesh.
	const { type: _type, splatsId: _splatsId, ...record } = part.serialize();
	nameParent(part, record);
	// Made once, on first use, in a scratch scene, so that the part made for comparison doesn't
	// turn up in the scene being saved.
	defaults ??= new GaussianSplattingPartProxyMesh("", createScratch().scene).serialize();
	return Object.fromEntries(Object.entries(record).filter(([key, value]) => isAlwaysStored(key) || !isSame(value, defaults![key])));
}
