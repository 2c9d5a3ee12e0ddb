import type { PlainRecord } from "korvale";
import { mayAskGit, runGit } from "./git.ts";

const findMaterial = (text: string, uniqueId: number): PlainRecord | undefined => {
	const { materials = [], multiMaterials = [] }: PlainRecord = JSON.parse(text);
	return [...materials, ...multiMaterials].find((record) => record.uniqueId === uniqueId);
};

/** A material's record in the common ancestor of the last merge. Undefined if it can't be found. */
export async function readFormerMaterial(projectFolder: string, uniqueId: number): Promise<PlainRecord | undefined> {
	if (!(await mayAskGit(projectFolder))) {
		return undefined;
	}
	try {
		const tips = (await runGit(projectFolder, ["rev-parse", "--revs-only", "HEAD", "MERGE_HEAD"])).trim().split("\n");
		const merged = tips.length > 1 ? tips : (await runGit(projectFolder, ["log", "-1", "--merges", "--format=%P"])).trim().split(" ");
		const base = (await runGit(projectFolder, ["merge-base", ...merged])).trim();
		const search = ["grep", "-l", "-z", "--fixed-strings", `"uniqueId": ${uniqueId},`, base, "--", "*/meshes/*.json"];
		for (const name of (await runGit(projectFolder, search)).split("\0").filter(Boolean).slice(0, 10)) {
			const found = findMaterial(await runGit(projectFolder, ["cat-file", "blob", name.replace(":", ":./")]), uniqueId);
			if (found) {
				return found;
			}
		}
	} catch {
		// There was no merge, or the material was created later.
	}
	return undefined;
}
