import { type FileInfo, files, paths } from "desktop-shell/page";
import type { Geometry, Mesh, PlainRecord } from "korvale";
import { layOutGeometry } from "../../kinds/mesh/geometry-files.ts";
import { digestBytes } from "../../tools/digest.ts";
import { forEachPooled } from "../../tools/pool.ts";
import { Yielder } from "../../tools/yielder.ts";
import { readFiles } from "../load/read-files.ts";
import { nameOfId } from "./files.ts";

interface WrittenFile {
	path: string;
	version: string;
	size: number;
}

/** What earlier exports of this window have written: most geometries are unchanged the next time. */
const written = new WeakMap<Geometry, WrittenFile>();

const writesAtOnce = 8;

interface GeometryFile {
	name: string;
	version: string;
	getBytes(): Uint8Array;
	users: { mesh: Mesh; record: PlainRecord; subMeshes: PlainRecord[] }[];
}

/** Takes the geometry out of an exported scene's records, into files of its own. One for each export. */
export class ExportedGeometries {
	/** Entries for the scene's file: geometries that the files can't hold. */
	readonly inline: PlainRecord[] = [];
	private readonly _files = new Map<Geometry, GeometryFile>();
	private readonly _names = new Set<string>();

	constructor(
		/** The exported scene's folder, and its name. */
		private readonly _folder: string,
		private readonly _sceneName: string,
		/** All geometries lie in one file. */
		private readonly _isMerged = false,
	) {}

	/** Names of all files that the scene needs. */
	get names(): ReadonlySet<string> {
		return this._names;
	}

	extract(mesh: Mesh, record: PlainRecord): void {
		const { geometry } = mesh;
		if (!geometry || !record.geometryId) {
			return;
		}
		const subMeshes = JSON.stringify(record.subMeshes ?? []);
		const layout = layOutGeometry(geometry, subMeshes);
		if (!layout.values) {
			if (!this.inline.some(({ id }) => id === geometry.id)) {
				this.inline.push(geometry.serializeVertexData());
			}
			return;
		}
		let file = this._files.get(geometry);
		if (!file) {
			file = { name: this._getName(geometry), version: layout.version, getBytes: layout.getBytes, users: [] };
			this._files.set(geometry, file);
		}
		file.users.push({ mesh, record, subMeshes: record.subMeshes });
		Object.assign(record, layout.values, { delayLoadingFile: `${this._sceneName}/${file.name}` });
		if (layout.subMeshes !== subMeshes) {
			// The file holds the sub-meshes of the mesh that was exported first. Where another mesh has others, they are stored
			// here.
			record.subMeshes = JSON.parse(subMeshes);
		}
	}

	/** Writes what has changed. A geometry whose file can't be written goes back into the records. */
	async write(present: ReadonlyMap<string, FileInfo>, onFailure: (meshName: string, error: unknown) => void): Promise<void> {
		if (this._isMerged && this._files.size > 0) {
			await this._writeMerged();
			return;
		}
		const yielder = new Yielder();
		await yielder.yieldNow();
		await this._recognize(present, yielder);
		await forEachPooled(this._files, writesAtOnce, async ([geometry, { name, version, getBytes, users }]) => {
			await yielder.yieldIfDue();
			const path = paths.join(this._folder, name);
			const last = written.get(geometry);
			if (last?.path === path && last.version === version && present.get(name)?.size === last.size) {
				return;
			}
			try {
				const bytes = getBytes();
				await files.write(path, bytes);
				written.set(geometry, { path, version, size: bytes.length });
			} catch (error) {
				this._names.delete(name);
				this.inline.push(geometry.serializeVertexData());
				for (const { mesh, record, subMeshes } of users) {
					const { delayLoadingFile: _, _binaryInfo, boundingBoxMinimum, boundingBoxMaximum, ...rest } = record;
					replaceRecord(record, { ...rest, subMeshes });
					onFailure(mesh.name, error);
				}
			}
		});
	}

	/** Files that hold already what this window would write into them for the first time. */
	private async _recognize(present: ReadonlyMap<string, FileInfo>, yielder: Yielder): Promise<void> {
		const strange = new Map<string, [Geometry, GeometryFile]>();
		for (const entry of this._files) {
			const [geometry, { name }] = entry;
			if (present.has(name) && !written.has(geometry)) {
				strange.set(name, entry);
			}
		}
		for await (const { name, content } of readFiles(this._folder, [...strange.keys()])) {
			const [geometry, { version, getBytes }] = strange.get(name)!;
			if (!(content instanceof Error) && digestBytes(content) === digestBytes(getBytes())) {
				written.set(geometry, { path: paths.join(this._folder, name), version, size: content.length });
			}
			await yielder.yieldIfDue();
		}
	}

	private async _writeMerged(): Promise<void> {
		const name = "geometries.korvalebinarymeshdata";
		const contents: Uint8Array[] = [];
		let start = 0;
		for (const { getBytes, users } of this._files.values()) {
			const bytes = getBytes();
			for (const { record } of users) {
				const parts = Object.entries<PlainRecord>(record._binaryInfo).map(([key, part]) => [key, { ...part, offset: part.offset + start }]);
				Object.assign(record, { _binaryInfo: Object.fromEntries(parts), delayLoadingFile: `${this._sceneName}/${name}` });
			}
			contents.push(bytes);
			start += bytes.length;
		}
		const all = new Uint8Array(start);
		let offset = 0;
		for (const bytes of contents) {
			all.set(bytes, offset);
			offset += bytes.length;
		}
		await files.write(paths.join(this._folder, name), all);
		this._names.clear();
		this._names.add(name);
	}

	private _getName({ id }: Geometry): string {
		const plain = nameOfId(id);
		let name = `${plain}.korvalebinarymeshdata`;
		for (let number = 2; this._names.has(name); number++) {
			name = `${plain}_${number}.korvalebinarymeshdata`;
		}
		this._names.add(name);
		return name;
	}
}

function replaceRecord(record: PlainRecord, content: PlainRecord) {
	for (const key of Object.keys(record)) {
		delete record[key];
	}
	Object.assign(record, content);
}
