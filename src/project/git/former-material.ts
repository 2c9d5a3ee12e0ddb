import type { PlainRecord } from "korvale";
import { runGit } from "./git.ts";

/** A material's record in the common ancestor of the last merge. Undefined if it can't be found. */
export async function readFormerMaterial(projectFolder: string, uniqueId: number): Promise<PlainRecord | undefined> {
	try {
		const tips = (await runGit(projectFolder, ["rev-parse", "--revs-only", "HEAD", "MERGE_HEAD"])).trim().split("\n");
		const merged = tips.length > 1 ? tips : (await runGit(projectFolder, ["log", "-1", "--merges", "--format=%P"])).trim().split(" ");
		const base = (await runGit(projectFolder, ["merge-base", ...merged])).trim();
		const search = ["grep", "-l", "-z", "--fixed-strings", `"uniqueId": ${uniqueId},`, base, "--", "*/meshes/*.json"];
		const [name = ""] = (await runGit(projectFolder, search)).split("\0");
		const text = await runGit(projectFolder, ["cat-file", "blob", name.replace(":", ":./")]);
		const { materials = [], multiMaterials = [] }: PlainRecord = JSON.parse(text);
		return [...materials, ...multiMaterials].find((record) => record.uniqueId === uniqueId);
	} catch {
		return undefined; // there was no merge, or the material was created later
	}
}
