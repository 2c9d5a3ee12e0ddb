import { Mesh } from "../meshes/mesh.ts";
import { readMeshValues, serializeMeshValues } from "../meshes/meshRecord.ts";
import { fromBase64 } from "../misc/base64.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import { TellProblem } from "../misc/problems.ts";
import { RegisterClass } from "../misc/registries.ts";
import { LoadFile, ResolveUrl } from "../misc/webRequest.ts";
import type { Scene } from "../scene/scene.ts";
import { readTransformRecord, TransformNode } from "../scene/transformNode.ts";
import { GaussianSplattingMesh, GaussianSplattingMeshBase } from "./gaussianSplattingMesh.ts";

const source = Symbol("source");

/** Shows a splat mesh with a transform of its own. */
export class GaussianSplattingPartProxyMesh extends GaussianSplattingMeshBase {
	[source]: GaussianSplattingMesh | null = null;

	override getClassName(): string {
		return "GaussianSplattingPartProxyMesh";
	}

	/** What it shows. Several parts may share one. */
	get baseGaussianSplattingMesh(): GaussianSplattingMesh | null {
		return this[source];
	}

	set baseGaussianSplattingMesh(mesh: GaussianSplattingMesh | null) {
		this[source] = mesh;
		mesh?._getHull()?.applyToMesh(this);
	}

	override get _shownSplats(): Uint8Array | null {
		return this[source]?.splatsData ?? null;
	}

	override get _shownHarmonics(): Uint8Array | null {
		return this[source]?._shownHarmonics ?? null;
	}

	/**
	 * Without the splats: the serializer adds them to one of the meshes that share them, as texts (`splatsData`, `shData`) or
	 * files (`splatDataPath`, `shDataPaths`).
	 */
	override serialize(): PlainRecord {
		const { name, id, uniqueId, metadata } = this;
		const record = { type: "", name, id, uniqueId, metadata: CopyRecord(metadata), isEnabled: true };
		// Only the transform node's own record, since that of a mesh contains its geometry.
		TransformNode.prototype.serialize.call(this, record);
		return { ...serializeMeshValues(this, record), splatsId: this[source]?.id ?? null };
	}

	/** All but the splats. */
	override _readRecord(record: PlainRecord): void {
		readTransformRecord(this, record);
		readMeshValues(this, record);
	}

	static override Parse(record: PlainRecord, scene: Scene, rootUrl = ""): GaussianSplattingPartProxyMesh {
		const part = new GaussianSplattingPartProxyMesh(record.name ?? "", scene);
		part._readRecord(record);
		const known = splatMeshesOf(scene);
		let splatMesh = known.get(record.splatsId)?.deref();
		if (!splatMesh) {
			splatMesh = new GaussianSplattingMesh(part.name, scene);
			scene.removeMesh(splatMesh);
			splatMesh.id = record.splatsId ?? splatMesh.id;
			known.set(splatMesh.id, new WeakRef(splatMesh));
		}
		part.baseGaussianSplattingMesh = splatMesh;
		if (record.splatsData && !splatMesh.splatsData) {
			part._receive([record.splatsData, ...(record.shData ?? [])].map(fromBase64));
		} else if (record.splatDataPath && !splatMesh.splatsData) {
			const names: string[] = [record.splatDataPath, ...(record.shDataPaths ?? [])];
			part._await(names.map((name) => ResolveUrl(name, rootUrl)));
		}
		return part;
	}

	/** Parts that show the same splats share one load. Until it ends, the scene isn't ready. */
	private _await(urls: string[]): void {
		const splatMesh = this[source]!; // each parsed part has one
		let files = coming.get(splatMesh);
		if (!files) {
			files = Promise.all(urls.map((url) => LoadFile(url)));
			coming.set(splatMesh, files);
			files.catch((error) => TellProblem("error", `The splats of "${this.name}" could not be loaded.`, error));
		}
		this.delayLoadState = Mesh.DELAYLOADSTATE_LOADING;
		files
			.then((files) => !this.isDisposed() && !splatMesh.splatsData && this._receive(files.map((bytes) => new Uint8Array(bytes))))
			.catch(() => {}) // told once for all
			.finally(() => {
				coming.delete(splatMesh);
				this.delayLoadState = Mesh.DELAYLOADSTATE_NONE;
			});
	}

	/** The splats have come, and their harmonics behind them, for all that show them. */
	private _receive([splats, ...harmonics]: Uint8Array[]): void {
		const splatMesh = this[source]!; // each parsed part has one
		splatMesh.updateData(splats!, harmonics.length > 0 ? harmonics : null); // the first is there
		for (const mesh of new Set([this, ...this.getScene().meshes])) {
			if (mesh instanceof GaussianSplattingPartProxyMesh && mesh[source] === splatMesh) {
				mesh.baseGaussianSplattingMesh = splatMesh;
			}
		}
	}
}

RegisterClass("KORVALE.GaussianSplattingPartProxyMesh", GaussianSplattingPartProxyMesh);

/** The files of splats that are being loaded. */
const coming = new WeakMap<GaussianSplattingMesh, Promise<ArrayBuffer[]>>();

const splatMeshes = new WeakMap<Scene, Map<string, WeakRef<GaussianSplattingMesh>>>();

function splatMeshesOf(scene: Scene): Map<string, WeakRef<GaussianSplattingMesh>> {
	const known = splatMeshes.get(scene) ?? new Map();
	splatMeshes.set(scene, known);
	return known;
}

/** Makes the parts of a scene, which are all drawn in one order: so splat meshes that overlap are blended rightly. */
export class GaussianSplattingCompoundMesh {
	/** The transforms of all parts stand in one data texture. */
	static readonly MaxPartCount = 1024;

	readonly name: string;
	private readonly _scene: () => Scene;

	constructor(name: string, scene: Scene) {
		this.name = name;
		this._scene = () => scene;
	}

	/** Those that are in the scene at present. */
	get parts(): GaussianSplattingPartProxyMesh[] {
		return this._scene().meshes.filter((mesh) => mesh instanceof GaussianSplattingPartProxyMesh);
	}

	get partCount(): number {
		return this.parts.length;
	}

	/** Null when there are as many as can be drawn. */
	addPart(mesh: GaussianSplattingMesh): GaussianSplattingPartProxyMesh | null {
		if (this.partCount >= GaussianSplattingCompoundMesh.MaxPartCount) {
			return null;
		}
		const part = new GaussianSplattingPartProxyMesh(mesh.name, this._scene());
		part.baseGaussianSplattingMesh = mesh;
		return part;
	}

	removePart(index: number): void {
		this.parts[index]?.dispose();
	}
}
