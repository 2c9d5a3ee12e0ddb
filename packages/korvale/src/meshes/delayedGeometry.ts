// Geometry in a separate file beside the mesh's record.

import { GetReason } from "../misc/otherPages.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { TellProblem } from "../misc/problems.ts";
import { Tools } from "../misc/tools.ts";
import { LoadFile, ResolveUrl } from "../misc/webRequest.ts";
import type { Scene } from "../scene/index.ts";
import { binaryInfoKeys, ReadBinaryGeometry } from "./binaryGeometry.ts";
import { Geometry } from "./geometry.ts";
import { readVertexData } from "./geometryRecord.ts";
import { Mesh } from "./mesh.ts";
import { findParsed, setSubMeshes } from "./meshRecord.ts";
import { VertexData } from "./vertexData.ts";

interface GeometryFile {
	url: string;
	bytes: Promise<ArrayBuffer>;
}

interface DelayedLoad {
	/** What the mesh's record contains about its geometry. */
	record: PlainRecord;
	loading: Promise<void>;
	isAwaited: boolean;
}

const fileOf = new WeakMap<Geometry, GeometryFile>();

/** Geometries to which a record has referred before. Only these can be shared; in most scenes, each mesh has its own. */
const namedIn = new WeakMap<Scene, Set<string>>();
const loadOf = new WeakMap<Mesh, DelayedLoad>();

const keptKeys = [
	"geometryId",
	"geometryUniqueId",
	"delayLoadingFile",
	"delayLoadingVersion",
	"boundingBoxMinimum",
	"boundingBoxMaximum",
	...binaryInfoKeys,
	"subMeshes",
	"hasUVs",
	"hasUVs2",
	"hasMatricesIndices",
	"hasMatricesWeights",
];

interface Download {
	bytes: Promise<ArrayBuffer>;
	/** Without one that waits for it, it ends. */
	scenes: Set<Scene>;
	ending: AbortController;
}

/** Pending requests, because all geometries of a scene may be in one file. */
const coming = new Map<string, Download>();

/** Scenes whose end has a listener. */
const followed = new WeakSet<Scene>();

function endUnneeded(scene: Scene): void {
	for (const [url, { scenes, ending }] of coming) {
		if (scenes.delete(scene) && scenes.size === 0) {
			coming.delete(url);
			ending.abort();
		}
	}
}

function loadOnce(url: string, scene: Scene): Promise<ArrayBuffer> {
	let download = coming.get(url);
	if (!download) {
		const ending = new AbortController();
		download = { bytes: LoadFile(url, undefined, undefined, ending.signal), scenes: new Set(), ending };
		coming.set(url, download);
		const forget = () => coming.get(url)?.ending === ending && coming.delete(url);
		download.bytes.then(forget, forget);
	}
	download.scenes.add(scene);
	if (!followed.has(scene)) {
		followed.add(scene);
		scene.onDisposeObservable.addOnce(() => endUnneeded(scene));
	}
	return download.bytes;
}

/** Starts to load the file immediately. Meshes with the same geometry and file share both. */
export function loadDelayedGeometry(mesh: Mesh, record: PlainRecord, rootUrl: string): void {
	const url = ResolveUrl(record.delayLoadingFile, rootUrl) + getQuery(record, rootUrl);
	const scene = mesh.getScene();
	const shared = findShared(scene, record.geometryId, url);
	const geometry = shared ?? new Geometry(record.geometryId ?? Tools.RandomId(), scene);
	const file = fileOf.get(geometry) ?? { url, bytes: loadOnce(url, scene) };
	fileOf.set(geometry, file);
	geometry.uniqueId = record.geometryUniqueId ?? geometry.uniqueId;
	geometry.applyToMesh(mesh);
	if (record.boundingBoxMinimum && record.boundingBoxMaximum) {
		mesh._setLocalExtent([...record.boundingBoxMinimum, ...record.boundingBoxMaximum]);
	}
	mesh.delayLoadingFile = record.delayLoadingFile;
	mesh.delayLoadState = Mesh.DELAYLOADSTATE_LOADING;
	const kept = Object.fromEntries(keptKeys.filter((key) => record[key] !== undefined).map((key) => [key, record[key]]));
	const load: DelayedLoad = { record: kept, loading: fillMesh(mesh, geometry, file, record), isAwaited: false };
	loadOf.set(mesh, load);
	load.loading.catch((error: Error) => {
		if (!load.isAwaited) {
			TellProblem("error", error.message);
		}
	});
}

/** Browsers take a file with the same URL from their cache, though the game was updated since. Paths on the disk have no query. */
const getQuery = ({ delayLoadingVersion }: PlainRecord, rootUrl: string): string =>
	delayLoadingVersion && /^https?:/.test(rootUrl) ? `?${delayLoadingVersion}` : "";

function findShared(scene: Scene, id: string | undefined, url: string): Geometry | null {
	const named = namedIn.get(scene) ?? new Set();
	namedIn.set(scene, named);
	const name = `${id} ${url}`;
	if (!named.has(name)) {
		named.add(name);
		return null;
	}
	return findParsed<Geometry>(scene, ["geometries"], (other) => other.id === id && fileOf.get(other)?.url === url);
}

async function fillMesh(mesh: Mesh, geometry: Geometry, file: GeometryFile, record: PlainRecord): Promise<void> {
	const info = Object.assign({}, ...binaryInfoKeys.map((key) => record[key]));
	try {
		const bytes = await file.bytes;
		if (mesh.isDisposed() || geometry.isDisposed()) {
			return;
		}
		const arrays = ReadBinaryGeometry(bytes, info);
		if (geometry.getTotalVertices() === 0) {
			geometry.setAllVerticesData(readVertexData(arrays) ?? new VertexData());
		}
		const subMeshes = record.subMeshes ?? arrays.subMeshes;
		if (subMeshes?.length > 0) {
			setSubMeshes(mesh, subMeshes);
		}
		loadOf.delete(mesh);
		mesh.delayLoadState = Mesh.DELAYLOADSTATE_LOADED;
	} catch (error) {
		fileOf.delete(geometry);
		mesh.delayLoadState = Mesh.DELAYLOADSTATE_NONE;
		if (mesh.isDisposed()) {
			return;
		}
		throw new Error(`The geometry of "${mesh.name}" is missing: ${GetReason(error)}`, { cause: error });
	}
}

/** Rejects with an error that names the file when the mesh's geometry can't be loaded. */
export async function whenGeometryLoaded(mesh: object): Promise<void> {
	const load = mesh instanceof Mesh ? loadOf.get(mesh) : undefined;
	if (load) {
		load.isAwaited = true;
		await load.loading;
	}
}

/**
 * The part of the mesh's record that describes its geometry, until that is loaded. If the file can't be read, saving the scene
 * must keep the reference to it.
 */
export function keptGeometryRecord(mesh: Mesh): PlainRecord | null {
	const load = loadOf.get(mesh);
	return load && mesh.getTotalVertices() === 0 ? load.record : null;
}
