import { type FileFacts, files, paths } from "desktop-shell/page";
import { isNavMeshData, isTileCacheData } from "korvale-addons";
import { FolderTransaction } from "../../../project/folder-transaction.ts";
import { mendInterruptedTransaction } from "../../../project/mend-transaction.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { type NavMeshConfiguration, readNavMeshConfiguration } from "./configuration.ts";

/** What a generation leaves: the navigation mesh, and what lets obstacles change it. */
export interface NavMeshData {
	navMesh: Uint8Array;
	tileCache: Uint8Array;
}

const names = { configuration: "config.json", navMesh: "navmesh.bin", tileCache: "tilecache.bin" };

/** A ".navmesh" folder, as this window last read or wrote it. All of its files change together or none does. */
export class NavMeshFolder {
	private known = new Map<string, FileFacts>();

	constructor(public path: string) {}

	/** Reads what is sound. `faults` name the rest, in whole sentences. */
	async read(): Promise<{ configuration: NavMeshConfiguration; data: NavMeshData | null; faults: string[] }> {
		const faults: string[] = [];
		await mendInterruptedTransaction(this.path, () => {});
		this.known = await this.listFiles();
		const stored = await files.readJson(this.getPath("configuration")).catch((error) => {
			faults.push(reasonOf(error));
		});
		const { configuration, faults: unsound } = readNavMeshConfiguration(stored ?? {});
		if (stored !== undefined && unsound.length > 0) {
			faults.push(`${names.configuration} of "${paths.basename(this.path)}" holds what can't be used: ${unsound.join(", ")}.`);
		}
		return { configuration, data: await this.readData(faults), faults };
	}

	private async readData(faults: string[]): Promise<NavMeshData | null> {
		const read = async (name: "navMesh" | "tileCache", isSound: (data: Uint8Array) => boolean) => {
			if (!this.known.has(names[name])) {
				return undefined;
			}
			const data = await files.read(this.getPath(name)).catch(() => new Uint8Array());
			if (isSound(data)) {
				return data;
			}
			faults.push(`${names[name]} of "${paths.basename(this.path)}" is damaged. Rebuild the NavMesh to replace it.`);
			return undefined;
		};
		const [navMesh, tileCache] = [await read("navMesh", isNavMeshData), await read("tileCache", isTileCacheData)];
		return navMesh && tileCache ? { navMesh, tileCache } : null;
	}

	/**
	 * Without `data` the binaries stay as they are, and with null they go to the trash. Answers whether the folder held another
	 * version than this window knew, which is in the trash now.
	 */
	async write(configuration: NavMeshConfiguration, data: NavMeshData | null | undefined): Promise<boolean> {
		const present = await this.listFiles();
		const transaction = new FolderTransaction(this.path);
		try {
			const contents = new Map<string, string | Uint8Array>([[names.configuration, JSON.stringify(configuration, null, "\t")]]);
			if (data) {
				contents.set(names.navMesh, data.navMesh);
				contents.set(names.tileCache, data.tileCache);
			}
			for (const [name, content] of contents) {
				await transaction.stage(name, content);
			}
			const removed = data === null ? [names.navMesh, names.tileCache].filter((name) => present.has(name)) : [];
			const others = [...contents.keys()].filter((name) => this.isForeign(name, present));
			const { failures } = await transaction.commit(present, removed, new Set([...removed, ...others]));
			const [failure] = failures.values();
			if (failure) {
				throw failure;
			}
			return others.length > 0;
		} finally {
			await transaction.close();
			this.known = await this.listFiles().catch(() => this.known);
		}
	}

	private isForeign(name: string, present: ReadonlyMap<string, FileFacts>): boolean {
		const [now, then] = [present.get(name), this.known.get(name)];
		return now !== undefined && (now.modified !== then?.modified || now.size !== then.size);
	}

	private getPath = (name: keyof typeof names) => paths.join(this.path, names[name]);

	private listFiles = () => files.listTree(this.path);
}
