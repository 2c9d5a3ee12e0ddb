import { type FileInfo, paths } from "desktop-shell/page";
import { namesOthers } from "../../assets/index.ts";
import { listFiles } from "../export/files.ts";
import type { PathReplacers } from "./rewrite/path-replacers.ts";
import type { MovedPath } from "./rewrite/replace-paths.ts";
import type { RewriteReply } from "./rewrite/rewrite-files.ts";

/** Remembers which files were searched for which old paths, since most haven't changed at the next search. */
export class SearchedFiles {
	/** The moves of the last search, numbered in the order in which they were made. */
	private _moves = new Map<string, number>();
	private _count = 0;
	/** For each searched file, its state at that time and the number of moves until then. */
	private readonly _files = new Map<string, { size: number; modified: number; count: number }>();
	/** The number of moves until each search, since further ones can be made during a search. */
	private readonly _counts = new WeakMap<MovedPath[], number>();

	/** Groups the files by the moves for which they must still be searched. */
	select(files: ReadonlyMap<string, FileInfo>, moves: MovedPath[]): { moves: MovedPath[]; paths: string[] }[] {
		const keys = moves.map(([oldPath, { newRelativePath }]) => `${oldPath}\n${newRelativePath}`);
		// A move that was reverted and made again gets a new number, because files refer to the old path again.
		const numbers = keys.map((key) => this._moves.get(key) ?? this._count++);
		this._moves = new Map(keys.map((key, index) => [key, numbers[index]!]));
		this._counts.set(moves, this._count);
		const groups = new Map<number, string[]>();
		for (const [path, { size, modified }] of files) {
			const known = this._files.get(path);
			const count = known?.size === size && known.modified === modified ? known.count : 0;
			const group = groups.get(count) ?? [];
			groups.set(count, group);
			group.push(path);
		}
		return [...groups]
			.map(([count, paths]) => ({ moves: count === 0 ? moves : moves.filter((_, index) => numbers[index]! >= count), paths }))
			.filter(({ moves }) => moves.length > 0);
	}

	/** Finds files in a folder that refer to old paths. */
	async search(projectFolder: string, folder: string, moves: MovedPath[], replacers: PathReplacers): Promise<RewriteReply> {
		const listed = [...(await listFiles(folder))].map(([name, info]) => [paths.join(folder, name), info] as const);
		const files = new Map(listed.filter(([path]) => namesOthers(paths.relative(projectFolder, path))));
		const found: RewriteReply = { rewritten: [], failures: [] };
		for (const request of this.select(files, moves)) {
			const { rewritten, failures } = await replacers.run({ ...request, projectFolder, isTrial: true });
			found.rewritten.push(...rewritten);
			found.failures.push(...failures);
			const left = new Set([...rewritten, ...failures].map(({ path }) => path));
			for (const path of request.paths.filter((path) => !left.has(path))) {
				this.note(path, files.get(path)!, moves); // it was selected from these
			}
		}
		return found;
	}

	/** Remembers that the file has no references to the old paths of these moves. */
	note(path: string, { size, modified }: FileInfo, moves: MovedPath[]): void {
		this._files.set(path, { size, modified, count: this._counts.get(moves) ?? 0 });
	}
}
