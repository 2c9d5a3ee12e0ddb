import { chooseFirstVersion, parseJsonFile } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import type { AssetRecords } from "../kinds/files/scene-file-kind.ts";
import { listAssets } from "./list-files.ts";
import { type MovedPath, replaceMovedPaths } from "./moves/rewrite/replace-paths.ts";

function parse(name: string, content: Uint8Array | Error, moves: MovedPath[]): PlainRecord | Error {
	if (content instanceof Error) {
		return content;
	}
	const path = `assets/${name}`;
	try {
		const record = parseJsonFile(path, replaceMovedPaths(chooseFirstVersion(new TextDecoder().decode(content)), moves));
		return typeof record === "object" && record !== null ? record : new Error(`${path} contains no JSON object`);
	} catch (error) {
		return error as Error; // the parser throws no others
	}
}

/** The records in all assets with this extension, by their paths below the assets folder. They name moved files by their new paths. */
export async function readAssets(projectPath: string, extension: string, moves: MovedPath[]): Promise<AssetRecords> {
	const folder = paths.join(projectPath, "assets");
	const names = [...(await listAssets(folder)).keys()].filter((name) => name.toLowerCase().endsWith(extension));
	const contents = await files.readMany(names.map((name) => paths.join(folder, name)));
	return new Map(names.map((name, index) => [name, parse(name, contents[index]!, moves)]));
}
