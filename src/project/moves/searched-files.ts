import { type FileInfo, paths } from "desktop-shell/page";
import { namesOthers } from "../../assets/index.ts";
import { listFiles } from "../export/files.ts";
import type { PathReplacers } from "./rewrite/path-replacers.ts";
import type { MovedPath } from "./rewrite/replace-paths.ts";
import type { RewriteReply } from "./rewrite/rewrite-files.ts";

/** Which files were looked through for old paths of which moves: most need no second look. */
export class SearchedFiles {
	/** Numbers of the moves that were looked for last, in the order in which they came. */
	private _moves = new Map<string, number>();
	private _count = 0;
	/** How files lay on the disk then, and how many moves there were. */
	private readonly _files = new Map<string, { size: number; modified: number; count: number }>();
	/** How many there were when these moves were looked for: more can come while files are being read. */
	private readonly _counts = new WeakMap<MovedPath[], number>();

	/** The files with the moves for which each is to be looked through. */
	select(files: ReadonlyMap<string, FileInfo>, moves: MovedPath[]): { moves: MovedPath[]; paths: string[] }[] {
		const keys = moves.map(([oldPath, { newRelativePath }]) => `${oldPath}\n${newRelativePath}`);
		// One that was taken back meanwhile and happens again is a new one: files name the old path once more.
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

	/** Those in a folder of the project that name something by an old path. */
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

	/** It names nothing by an old path of these moves, which were looked for. */
	note(path: string, { size, modified }: FileInfo, moves: MovedPath[]): void {
		this._files.set(path, { size, modified, count: this._counts.get(moves) ?? 0 });
	}
}
