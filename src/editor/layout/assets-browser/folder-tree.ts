import { toSearched } from "../../../tools/to-searched.ts";
import type { Yielder } from "../../../tools/yielder.ts";

// The tree of a project's folders, built from their sorted paths: the subfolders of a folder directly follow it. Of fifty
// thousand folders a user may open twenty, so only these become nodes.

export class AssetsTreeNode {
	isSelected = false;
	isExpanded: boolean;
	private _childNodes: AssetsTreeNode[] | undefined;

	constructor(
		/** Its path in the project; "/" for the project itself. */
		readonly id: string,
		private readonly _folders: readonly string[],
		/** The range of its subfolders in the list. */
		private readonly _start: number,
		private readonly _end: number,
		private readonly _expanded: ReadonlySet<string>,
	) {
		this.isExpanded = id === "/" || _expanded.has(id);
	}

	get name(): string {
		return this.id === "/" ? "Project" : this.id.slice(this.id.lastIndexOf("/") + 1);
	}

	get hasCaret(): boolean {
		return this._start < this._end;
	}

	get childNodes(): readonly AssetsTreeNode[] {
		if (!this._childNodes) {
			this._childNodes = [];
			for (let index = this._start; index < this._end; ) {
				const end = findEnd(this._folders, index);
				this._childNodes.push(new AssetsTreeNode(this._folders[index]!, this._folders, index + 1, end, this._expanded));
				index = end;
			}
		}
		return this._childNodes;
	}
}

export const createFolderTree = (folders: readonly string[], expanded: ReadonlySet<string>): AssetsTreeNode =>
	new AssetsTreeNode("/", folders, 0, folders.length, expanded);

/** The index after the last subfolder of this folder. */
function findEnd(folders: readonly string[], index: number): number {
	const prefix = `${folders[index]}/`;
	let inside = index;
	let step = 1;
	for (; folders[index + step]?.startsWith(prefix); step *= 2) {
		inside = index + step;
	}
	let outside = Math.min(index + step, folders.length);
	while (outside - inside > 1) {
		const middle = (inside + outside) >> 1;
		if (folders[middle]!.startsWith(prefix)) {
			inside = middle;
		} else {
			outside = middle;
		}
	}
	return outside;
}

export function leaveOut(folders: readonly string[], hidden: string): readonly string[] {
	const index = folders.indexOf(hidden);
	return index < 0 ? folders : [...folders.slice(0, index), ...folders.slice(findEnd(folders, index))];
}

/** A match in these doesn't expand its ancestors: users don't look for their own files there. */
const isAside = (path: string) => /^(public|node_modules|editor-generated_)/.test(path);

/** Shown muted, since programs create them. */
export const isFaint = (path: string): boolean => /^(public|node_modules|assets\/editor-generated_)/.test(path);

interface Found {
	/** The folders whose names contain the text, with everything above and below them. */
	folders: string[];
	/** The folders that must be expanded to show them. */
	opened: Set<string>;
}

export async function searchFolders(folders: readonly string[], text: string, yielder: Yielder): Promise<Found> {
	const wanted = toSearched(text);
	const found: Found = { folders: [], opened: new Set() };
	/** The folders above the present one, from the outermost on. */
	const ancestors: { id: string; isFound: boolean; isListed: boolean }[] = [];
	for (const [index, id] of folders.entries()) {
		if (index % 100 === 0) {
			await yielder.yieldIfDue();
		}
		while (ancestors.length > 0 && !id.startsWith(`${ancestors.at(-1)!.id}/`)) {
			ancestors.pop();
		}
		const isHit = toSearched(id.slice(id.lastIndexOf("/") + 1)).includes(wanted);
		if (isHit && !isAside(id)) {
			for (const above of ancestors) {
				found.opened.add(above.id);
			}
		}
		ancestors.push({ id, isFound: isHit || (ancestors.at(-1)?.isFound ?? false), isListed: false });
		for (const folder of ancestors.at(-1)!.isFound ? ancestors : []) {
			if (!folder.isListed) {
				folder.isListed = true;
				found.folders.push(folder.id);
			}
		}
	}
	return found;
}
