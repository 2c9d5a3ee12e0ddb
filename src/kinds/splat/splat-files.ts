import { GaussianSplattingMesh, type GaussianSplattingPartProxyMesh, type PlainRecord, Quaternion, type Scene } from "korvale";
import { isGaussianSplattingPartProxyMesh } from "../../tools/guards/nodes.ts";
import { listOwn } from "../../tools/scene/contents.ts";
import { nameParent, toFileText } from "../files/records.ts";
import type { ObjectSaver, SceneFileKind, SceneLoading, SceneSaving } from "../files/scene-file-kind.ts";
import { isRecord } from "../files/unread-values.ts";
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
	startSaving: (saving, scene) => new SplatSaver(saving, scene),
};

function listParts(scene: Scene): GaussianSplattingPartProxyMesh[] {
	const meshes: unknown[] = listOwn(scene, "meshes");
	return meshes.filter(
		(mesh): mesh is GaussianSplattingPartProxyMesh =>
			isGaussianSplattingPartProxyMesh(mesh) && (mesh as GaussianSplattingPartProxyMesh).baseGaussianSplattingMesh !== null,
	);
}

async function loadSplats(loading: SceneLoading): Promise<void> {
	for (const [name, record] of loading.splats) {
		if (Array.isArray(record.proxies)) {
			try {
				const names = [record.splatDataPath, ...(record.shDataPaths ?? [])].map(getDataName);
				const data = await readAll(names, loading);
				loading.make(() => makeParts(record, data, [name, ...names], loading));
			} catch (error) {
				loading.fail("gaussian splatting mesh", name, error);
			}
		}
		loading.step();
	}
}

/** Looked up in the folder being read, which may have been moved or copied. */
const getDataName = (path: string) => `splats/${path.slice(path.lastIndexOf("/") + 1)}`;

async function readAll(names: readonly string[], loading: SceneLoading): Promise<Uint8Array[]> {
	const contents: Uint8Array[] = [];
	for await (const { content } of loading.read(names)) {
		if (content instanceof Error) {
			throw content;
		}
		contents.push(content);
	}
	return contents;
}

function makeParts(record: PlainRecord, [splats, ...harmonics]: Uint8Array[], names: readonly string[], loading: SceneLoading): void {
	const { scene } = loading;
	const source = GaussianSplattingMesh.Parse({ ...record, splatsData: splats, shData: harmonics.length > 0 ? harmonics : null }, scene);
	scene.removeMesh(source);
	if (source.splatCount === 0) {
		throw new Error("its splats are missing");
	}
	const proxies = (record.proxies as unknown[]).filter(isRecord);
	const parts = proxies.map((proxy) => {
		const part = addGaussianSplattingMeshPartProxyMesh(source, scene);
		if (!part) {
			throw new Error("the scene has reached their maximum number. Its files stay");
		}
		configureGaussianSplattingMeshFromData(part, proxy);
		loading.awaitParent(part, proxy.metadata?.parentId);
		return part;
	});
	for (const name of names) {
		loading.claim(name);
	}
	loading.rememberData(source, { name: names[1]!, version }, splats!); // both were read
	for (const part of parts) {
		loading.add(part);
	}
}

/** Lets a part take over what was saved of it. */
export function configureGaussianSplattingMeshFromData(part: GaussianSplattingPartProxyMesh, record: PlainRecord): void {
	const { name, id, uniqueId, metadata, isEnabled, position, rotation, rotationQuaternion, scaling } = record;
	part.name = name ?? part.name;
	part.id = id ?? part.id;
	part.uniqueId = uniqueId ?? part.uniqueId;
	part.metadata = metadata ?? {};
	part.setEnabled(isEnabled !== false);
	part.isVisible = record.isVisible ?? true;
	part.visibility = record.visibility ?? 1;
	for (const [key, value] of Object.entries({ position, rotation, scaling }) as ["position" | "rotation" | "scaling", unknown][]) {
		if (Array.isArray(value) && value.length === 3 && value.every(Number.isFinite)) {
			part[key].set(value[0], value[1], value[2]);
		}
	}
	if (rotationQuaternion) {
		part.rotationQuaternion = Quaternion.FromArray(rotationQuaternion);
	}
}

class SplatSaver implements ObjectSaver<GaussianSplattingPartProxyMesh> {
	private readonly _parts = new Map<GaussianSplattingMesh, GaussianSplattingPartProxyMesh[]>();

	constructor(
		private readonly _writer: SceneSaving,
		scene: Scene,
	) {
		for (const part of listParts(scene)) {
			const source = part.baseGaussianSplattingMesh!; // all listed have one
			this._parts.set(source, [...(this._parts.get(source) ?? []), part]);
		}
	}

	/** The first part of a splat mesh stands for all of them. */
	async save(part: GaussianSplattingPartProxyMesh): Promise<void> {
		const source = part.baseGaussianSplattingMesh!;
		const parts = this._parts.get(source) ?? [];
		if (parts[0] !== part) {
			return;
		}
		const failure = `Failed to write gaussian splatting mesh ${part.name}`;
		const { splatsData, shData, ...record } = source.serialize();
		const dataName = this._writer.getName("splats", part.id + dataExtension);
		const harmonics: [name: string, content: Uint8Array][] = (shData ?? []).map((content: Uint8Array, index: number) => [
			this._writer.getName("splats", `${part.id}-sh${index}${harmonicsExtension}`),
			content,
		]);
		const writes = [[dataName, splatsData] as const, ...harmonics].flatMap(([name, content]) =>
			this._write(source, name, content, failure),
		);
		await this._writer.save("meshes", `${part.id}.json`, failure, (need) => {
			writes.forEach(need);
			return toFileText({
				...record,
				metadata: part.metadata ?? {},
				isEnabled: part.isEnabled(false),
				splatDataPath: `${this._writer.relativeScenePath}/${dataName}`,
				shDataPaths: harmonics.map(([name]) => `${this._writer.relativeScenePath}/${name}`),
				proxies: parts.map(serializePart),
			});
		});
	}

	private _write(source: GaussianSplattingMesh, name: string, content: Uint8Array, failure: string): Promise<void>[] {
		this._writer.savedFiles.add(name);
		const { data } = this._writer.files;
		if (this._writer.isStored(name) && data.get(source)) {
			return [];
		}
		return [
			this._writer.saveData(
				name,
				failure,
				() => content,
				() => data.set(source, { name, version }),
			),
		];
	}
}

function serializePart(part: GaussianSplattingPartProxyMesh): PlainRecord {
	// These stand once, in the record of the splat mesh.
	const { type: _type, splatsId: _splatsId, isVisible, visibility, ...record } = part.serialize();
	nameParent(part, record);
	return { ...record, ...(!isVisible && { isVisible }), ...(visibility !== 1 && { visibility }) };
}
