import { paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { runGit } from "./git.ts";

/**
 * Finds out which values are lost where both have changed the same. The file of each mesh has a copy of its material, so what one side has
 * made of that is mostly somewhere else, too.
 */
export class LostValues {
	/** Values of materials that an earlier file has lost: it is in the trash, and the others don't have to be. */
	private readonly _known = new Set<string>();

	constructor(
		private readonly _projectFolder: string,
		private readonly _unmerged: ReadonlyMap<string, unknown>,
	) {}

	/** `conflict`: the path of the value in the file. */
	async isLost(name: string, conflict: string[], before?: PlainRecord): Promise<boolean> {
		const [list = "", id, ...inside] = conflict;
		if (!/^(materials|multiMaterials)$/.test(list) || id === undefined) {
			return true;
		}
		const folder = paths.dirname(name);
		const value = [folder, ...conflict].join("\n");
		if (this._known.has(value)) {
			return false;
		}
		this._known.add(value);
		const wasWorn = before?.[list]?.some((material: PlainRecord) => material.id === id);
		return (inside.length > 0 && wasWorn) || !(await this._isWornElsewhere(folder, id));
	}

	/** In a file that git has merged itself. */
	private async _isWornElsewhere(folder: string, materialId: string): Promise<boolean> {
		const search = ["grep", "--files-with-matches", "-z", "--fixed-strings", `"id": ${JSON.stringify(materialId)}`, "--", folder];
		const found = await runGit(this._projectFolder, search).catch(() => ""); // it fails when there is none
		return found.split("\0").some((file) => file && !this._unmerged.has(file));
	}
}
