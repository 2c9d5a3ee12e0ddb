import { type FileInfo, files, paths } from "desktop-shell/page";
import { binaryInfoKeys, type Geometry, type Mesh, type PlainRecord } from "korvale";
import { type GeometryLayout, layOutGeometry } from "../../kinds/mesh/geometry-files.ts";
import { digestBytes, digestRecord } from "../../tools/digest.ts";
import { forEachPooled } from "../../tools/pool.ts";
import { Yielder } from "../../tools/yielder.ts";
import { listFiles } from "../list-files.ts";
import { readFiles } from "../load/read-files.ts";
import { toState } from "./file-states.ts";

interface WrittenFile {
	path: string;
	version: string;
	/** Size and date: a build may have replaced it by what was saved, which is as long. */
	state: string;
}

/** What earlier exports of this window have written: most geometries are unchanged the next time. */
const written = new WeakMap<Geometry, WrittenFile>();

const writesAtOnce = 8;

/** By its layout, which is made anew once the geometry has changed. */
const digests = new WeakMap<GeometryLayout, number>();

function digest(layout: GeometryLayout): number {
	const known = digests.get(layout) ?? digestBytes(layout.getBytes());
	digests.set(layout, known);
	return known;
}

/** How files are named after objects. Ids come from files, too, and must not lead elsewhere. */
export const nameOfId = (id: string): string => id.replace(/[^\w.() -]/g, "_").replace(/^\./, "_");

interface GeometryFile {
	name: string;
	layout: GeometryLayout;
	users: { mesh: Mesh; record: PlainRecord }[];
}

/** Takes the geometry out of an exported scene's records, into files of its own. One for each export. */
export class ExportedGeometries {
	/** Entries for the scene's file: geometries that the files can't hold. */
	readonly inline: PlainRecord[] = [];
	/** Of all files that the scene needs. */
	readonly names = new Set<string>();
	private readonly _files = new Map<Geometry, GeometryFile>();

	constructor(
		/** Of the exported scene. */
		private readonly _folder: string,
		/** All geometries lie in one file. */
		private readonly _isMerged = false,
	) {}

	extract(mesh: Mesh, record: PlainRecord): void {
		const geometry = mesh.geometry!; // its record names one
		const known = this._files.get(geometry);
		const layout = known?.layout ?? layOutGeometry(geometry, JSON.stringify(record.subMeshes ?? []));
		if (known) {
			known.users.push({ mesh, record });
		} else if (layout.values) {
			this._files.set(geometry, { name: this._getName(geometry), layout, users: [{ mesh, record }] });
		} else if (!this.inline.some(({ id }) => id === geometry.id)) {
			this.inline.push(geometry.serializeVertexData());
		}
	}

	/** Writes what has changed. A geometry whose file can't be written stays in the scene's file. */
	async write(present: ReadonlyMap<string, FileInfo>, onFailure: (meshName: string, error: unknown) => void): Promise<void> {
		const yielder = new Yielder();
		await this._joinEqual(yielder);
		if (this._isMerged && this._files.size > 0) {
			await this._writeMerged();
			return;
		}
		await yielder.yieldNow();
		await this._recognize(present, yielder);
		const renewed: WrittenFile[] = [];
		await forEachPooled(this._files, writesAtOnce, async ([geometry, file]) => {
			await yielder.yieldIfDue();
			const { name, layout, users } = file;
			const { version } = layout;
			const path = paths.join(this._folder, name);
			const last = written.get(geometry);
			try {
				const info = present.get(name);
				if (last?.path !== path || last.version !== version || !info || toState(info) !== last.state) {
					await files.write(path, layout.getBytes());
					const writtenFile = { path, version, state: "" };
					written.set(geometry, writtenFile);
					renewed.push(writtenFile);
				}
				this._refer(file, name, digest(layout));
			} catch (error) {
				this.names.delete(name);
				this.inline.push(geometry.serializeVertexData());
				for (const { mesh } of users) {
					onFailure(mesh.name, error);
				}
			}
		});
		const now = renewed.length > 0 ? await listFiles(this._folder) : present;
		for (const file of renewed) {
			const info = now.get(paths.basename(file.path));
			file.state = info ? toState(info) : "";
		}
	}

	/** A house that is linked forty times, or a model that was imported again, has the same vertices each time: they need one file. */
	private async _joinEqual(yielder: Yielder): Promise<void> {
		const alike = new Map<string, GeometryFile[]>();
		// By name: the open scene has its meshes in another order than its files.
		for (const [geometry, file] of [...this._files].sort(([, a], [, b]) => (a.name < b.name ? -1 : 1))) {
			const size = JSON.stringify(file.layout.values);
			const others = alike.get(size) ?? [];
			alike.set(size, others);
			const twin = others.find(({ layout }) => digest(layout) === digest(file.layout));
			if (twin) {
				twin.users.push(...file.users);
				this._files.delete(geometry);
				this.names.delete(file.name);
			} else {
				others.push(file);
			}
			await yielder.yieldIfDue();
		}
	}

	/** Files that hold already what this window would write into them for the first time. */
	private async _recognize(present: ReadonlyMap<string, FileInfo>, yielder: Yielder): Promise<void> {
		const unknown = [...this._files].filter(([geometry, { name }]) => present.has(name) && !written.has(geometry));
		const names = unknown.map(([, { name }]) => name);
		for await (const { name, content } of readFiles(this._folder, names)) {
			const [geometry, { layout }] = unknown.shift()!; // in the same order
			if (!(content instanceof Error) && digestBytes(content) === digest(layout)) {
				written.set(geometry, { path: paths.join(this._folder, name), version: layout.version, state: toState(present.get(name)!) });
			}
			await yielder.yieldIfDue();
		}
	}

	private async _writeMerged(): Promise<void> {
		const name = "geometries.korvalebinarymeshdata";
		const contents: Uint8Array<ArrayBuffer>[] = [];
		const version = digestRecord([...this._files.values()].map(({ layout }) => digest(layout)));
		let start = 0;
		for (const file of this._files.values()) {
			const bytes = file.layout.getBytes();
			this._refer(file, name, version, start);
			contents.push(bytes);
			start += bytes.length;
		}
		await files.write(paths.join(this._folder, name), new Blob(contents));
		this.names.clear();
		this.names.add(name);
	}

	/** Lets the records say where in a file their geometry is. `version` differs when the file's content does. */
	private _refer({ layout: { values, subMeshes }, users }: GeometryFile, name: string, version: number, start = 0): void {
		const delayLoadingFile = `${paths.basename(this._folder)}/${name}`;
		const reference: PlainRecord = { ...values, delayLoadingFile, delayLoadingVersion: version.toString(36) };
		for (const key of binaryInfoKeys.filter((key) => reference[key])) {
			const parts = Object.entries<PlainRecord>(reference[key]).map(([name, part]) => [name, { ...part, offset: part.offset + start }]);
			reference[key] = Object.fromEntries(parts);
		}
		for (const { record } of users) {
			// The file holds the sub-meshes of the mesh that was exported first. Where another mesh has others, they stay here.
			const isSame = JSON.stringify(record.subMeshes ?? []) === subMeshes;
			Object.assign(record, reference, !isSame && { subMeshes: record.subMeshes });
		}
	}

	private _getName({ id }: Geometry): string {
		const plain = nameOfId(id);
		let name = `${plain}.korvalebinarymeshdata`;
		for (let number = 2; this.names.has(name); number++) {
			name = `${plain}_${number}.korvalebinarymeshdata`;
		}
		this.names.add(name);
		return name;
	}
}
