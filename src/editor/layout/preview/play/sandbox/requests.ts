import { currentWindow, files, paths } from "desktop-shell/page";
import { FileReading, WebRequest } from "korvale";
import { extractedTexturesFolder } from "korvale-editor-cli";
import { getExportFolder } from "../../../../../project/export/exported-scene.ts";
import { waitForRewriting } from "../../../../../project/moves/rewrite-references.ts";
import { temporaryDirectoryName } from "../../../../../tools/project.ts";
import { isValidUrl } from "../../../../../tools/tools.ts";
import { replace, type Sandbox } from "./replace.ts";

// Where the files are that a game asks for.

/** Players get an exported scene's thousands of files from their servers one by one; here those asked for together come together. */
async function readFile(sandbox: Sandbox, url: string): Promise<ArrayBuffer> {
	const path = findServed(sandbox, url) ?? url;
	if (paths.isAbsolute(path)) {
		const early = sandbox.early?.path === path ? sandbox.early.content : undefined;
		// Later it may have changed, and whoever has it may change it.
		sandbox.early = early ? undefined : sandbox.early;
		if (!early && path.endsWith(".korvale")) {
			// The first scene was exported just now.
			await waitForRewriting(sandbox.projectFolder);
		}
		return (await (early ?? files.read(path))).buffer as ArrayBuffer; // holds this file alone
	}
	const response = await fetch(url);
	if (!response.ok) {
		throw new Error(`the server answered ${response.status} ${response.statusText}`.trimEnd());
	}
	return response.arrayBuffer();
}

const isComplete = (url: string) => paths.isAbsolute(url) || isValidUrl(url);

/** Games name their files from the folder that their server shows, or from the one of the exported scenes. */
const normalize = (url: string) => url.replace(/^scene\//, "");

/** What the game's own server shows under a URL, which may begin with a slash: the pages of players are no files. */
function findServed({ projectFolder }: Sandbox, url: string): string | undefined {
	if (isValidUrl(url) || paths.isInside(projectFolder, url)) {
		return undefined;
	}
	const served = paths.join(projectFolder, "public", url);
	// "#" and "?" may belong to the name.
	return [served, served.replace(/[?#].*$/, "")].find((path) => files.existsSync(path));
}

/** What the editor derives from the project lies beside the project file. */
function leadToTemporaryFolder({ projectFolder }: Sandbox, url: string): string {
	const at = url.indexOf(temporaryDirectoryName);
	return at < 0 ? url : paths.join(projectFolder, url.slice(at));
}

/** The file that a game asks for with a relative URL. */
export function findRequested(sandbox: Sandbox, url: string): string {
	if (!url || isValidUrl(url)) {
		return url;
	}
	return findServed(sandbox, url) ?? (paths.isAbsolute(url) ? url : paths.join(sandbox.projectFolder, "public", normalize(url)));
}

export function leadRequests(sandbox: Sandbox) {
	const { read } = FileReading;
	FileReading.read = (url) => readFile(sandbox, url);
	sandbox.restore.push(() => {
		FileReading.read = read;
	});
	sandbox.restore.push(currentWindow.showSite(paths.join(sandbox.projectFolder, "public")));
	replace(
		sandbox,
		WebRequest.prototype,
		"open",
		(original) =>
			function (this: unknown, method, url) {
				return original.call(this, method, typeof url === "string" ? leadToTemporaryFolder(sandbox, findRequested(sandbox, url)) : url);
			},
	);
}

/** The exported scene shows the textures of the project itself, which the edited scene has loaded already. */
export function leadTextures(sandbox: Sandbox) {
	const { engine, projectFolder } = sandbox;
	const sceneFolder = getExportFolder(projectFolder);
	const leadToProject = (url: string) => url.replace(sceneFolder, () => projectFolder);
	for (const name of ["createCubeTexture", "createRawCubeTextureFromUrl"]) {
		replace(sandbox, engine, name, (original) => (url, ...rest) => {
			return original.call(engine, typeof url === "string" ? leadToProject(url) : url, ...rest);
		});
	}
	const warned = new Set<string>();
	const lead = (url: string) => {
		const served = findServed(sandbox, url) ?? (isComplete(url) ? url : paths.join(sceneFolder, normalize(url)));
		// Exported scenes come with whole paths, so this is a script's.
		if (url.startsWith("assets/") && !findServed(sandbox, url) && !warned.has(url)) {
			warned.add(url);
			sandbox.editor.layout.console.warn(`Only the editor finds "${url}". For players it is "scene/${url}": write that in the script.`);
		}
		if (served.startsWith("data:")) {
			return served;
		}
		if (served.includes(temporaryDirectoryName)) {
			return leadToTemporaryFolder(sandbox, served);
		}
		// Only the export has these.
		return served.includes(extractedTexturesFolder) ? served : leadToProject(served);
	};
	replace(sandbox, engine, "createTexture", (original) => (url, ...rest) => {
		return original.call(engine, typeof url === "string" && url ? lead(url) : url, ...rest);
	});
}
