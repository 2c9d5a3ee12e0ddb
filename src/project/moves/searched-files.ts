import type { FileInfo } from "desktop-shell/page";
import type { MovedPath } from "./rewrite/replace-paths.ts";

/** Which files were looked through for old paths of which moves: most need no second look. */
export class SearchedFiles {
	/** Numbers of the moves that were looked for last, in the order in which they came. */
	private _moves = new Map<string, number>();
	private _count = 0;
	/** How files lay on the disk then, and how many moves there were. */
	private readonly _files = new Map<string, { size: number; modified: number; count: number }>();

	/** The files with the moves for which each is to be looked through. */
	select(files: ReadonlyMap<string, FileInfo>, moves: MovedPath[]): { moves: MovedPath[]; paths: string[] }[] {
		const keys = moves.map(([oldPath, { newRelativePath }]) => `${oldPath}\n${newRelativePath}`);
		// One that was taken back meanwhile and happens again is a new one: files name the old path once more.
		const numbers = keys.map((key) => this._moves.get(key) ?? this._count++);
		this._moves = new Map(keys.map((key, index) => [key, numbers[index]!]));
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

	/** It names nothing by an old path. */
	note(path: string, { size, modified }: FileInfo): void {
		this._files.set(path, { size, modified, count: this._count });
	}
}
