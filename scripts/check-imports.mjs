// Checks which parts of the code may import which, and which may read the lists of a scene. Fails with the file, the import, and
// what is allowed there.
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, posix, relative, sep } from "node:path";
import { fileURLToPath } from "node:url";

const top = join(dirname(fileURLToPath(import.meta.url)), "..");

const enginePackages = JSON.parse(readFileSync(join(top, "src/tools/engine-packages.json"), "utf8"));
const siblings = Object.keys(enginePackages).filter((name) => name !== "korvale");
const packages = ["korvale", ...siblings, "korvale-editor-tools", "korvale-editor-cli", "desktop-shell"];
const helpers = [...packages, "src/tools", "src/ui"];
const pages = ["src/editor", "src/dashboard", "src/splash"];

/** Defines the kinds of assets on disk. Moves and the packer read it, and neither of them includes the editor. */
const listOfAssets = "src/assets/index.ts";

/** Layer → layers that it may import, in addition to itself. */
const allowed = {
	korvale: [],
	...Object.fromEntries(siblings.map((layer) => [layer, ["korvale"]])),
	"korvale-editor-tools": ["korvale", ...siblings],
	"korvale-editor-cli": ["korvale", ...siblings, "korvale-editor-tools"],
	"desktop-shell": [],
	"src/tools": [...packages, "src/ui"],
	"src/ui": [...packages, "src/tools"],
	// Scene folders are also read and written without a page.
	"src/kinds": helpers.filter((layer) => layer !== "desktop-shell"),
	[listOfAssets]: [...packages, "src/tools"],
	"src/project": [...helpers, "src/kinds", "src/loader", listOfAssets],
	"src/loader": [...helpers, "src/kinds", listOfAssets],
	"src/assets": [...helpers, "src/kinds", "src/project", "src/loader", listOfAssets],
	"src/marketplace": [...helpers, "src/kinds", "src/project", "src/loader", "src/assets", listOfAssets],
	...Object.fromEntries(
		pages.map((layer) => [layer, [...helpers, "src/kinds", "src/project", "src/loader", "src/assets", "src/marketplace", listOfAssets]]),
	),
	"src/mcp": [...helpers, "src/kinds", "src/project", "src/loader", "src/assets", "src/marketplace", listOfAssets, "src/editor"],
	"src/main-process": ["desktop-shell", "src/tools"],
};

/**
 * What kinds of assets may use of the editor window: value fields, edits and single operations. Whole asset editors are loaded by
 * `import()` when they are first opened.
 */
const sharedWithAssets = /^src\/editor\/((edits|fields)\/|(code-editor|open-scene|tell-failure)\.)/;

const panelFolder = "src/editor/layout/";
/** Modules of a panel that other panels may use. All other modules are internal to their panel. */
const sharedPanelModules = [`${panelFolder}graph/context-menu`];

function layerOf(file) {
	const parts = file.split("/");
	if (parts[0] === "packages") {
		return parts[1];
	}
	if (file === "src/index.ts") {
		return "src/main-process";
	}
	if (file === listOfAssets) {
		return listOfAssets;
	}
	return parts[0] === "src" && parts.length > 2 ? `src/${parts[1]}` : undefined;
}

function panelOf(file) {
	const rest = file.startsWith(panelFolder) ? file.slice(panelFolder.length) : "";
	return rest.includes("/") ? rest.slice(0, rest.indexOf("/")) : undefined;
}

/** The file or package of this repository to which an import refers; undefined for external packages. */
function targetOf(file, request) {
	if (request.startsWith(".")) {
		return posix.normalize(posix.join(posix.dirname(file), request));
	}
	const name = request.split("/")[0];
	return packages.includes(name) ? `packages/${name}/src/index.ts` : undefined;
}

const importPattern =
	/(?:^|\n)\s*(?:import|export)\s+(type\s+)?(?:[^"';]*?\sfrom\s+)?"([^"]+)"|\bimport\(\s*(?:\/\*.*?\*\/\s*)?"([^"]+)"\s*\)/g;

export function findForbiddenImports(file, text) {
	const layer = layerOf(file);
	if (!layer || /\.(test|bench|page)\.tsx?$/.test(file)) {
		return [];
	}
	const faults = [];
	for (const [, typeOnly, plain, dynamic] of text.matchAll(importPattern)) {
		const request = plain ?? dynamic;
		const target = targetOf(file, request);
		const targetLayer = target && layerOf(target);
		if (!targetLayer || (typeOnly && layer.startsWith("src/") && /\/editor\/(main|editor-window)$/.test(target.replace(/\.tsx?$/, "")))) {
			continue;
		}
		if (layer === "src/assets" && (sharedWithAssets.test(target) || (dynamic && targetLayer === "src/editor"))) {
			continue;
		}
		// The agents' tools include most of the editor, so they are only loaded when an agent needs them.
		if (layer === "src/editor" && targetLayer === "src/mcp" && (typeOnly || dynamic)) {
			continue;
		}
		if (targetLayer !== layer && !allowed[layer]?.includes(targetLayer)) {
			faults.push(
				`${file}: "${request}" is not allowed here. ${layer} may import: ${allowed[layer]?.join(", ") || "nothing of this repository"}.`,
			);
			continue;
		}
		const panel = panelOf(target);
		if (panelOf(file) && panel && panel !== panelOf(file) && !sharedPanelModules.some((shared) => target.startsWith(shared))) {
			faults.push(
				`${file}: "${request}" lies inside another panel. Panels may import: editor.layout, the shared modules ${sharedPanelModules.join(", ")}, and the layers ${allowed[layer].join(", ")}.`,
			);
		}
	}
	return faults;
}

/** The lists of the engine (packages/korvale/src/scene/objectLists.ts) and its look-ups. */
const rawLists =
	"(?:meshes|transformNodes|lights|cameras|rootNodes|materials|multiMaterials|textures|geometries|skeletons|morphTargetManagers|particleSystems|animationGroups|spriteManagers|soundTracks|layers|effectLayers|postProcesses|get[A-Z]\\w*By(?:Id|Name|UniqueId))";

const rawListPatterns = [
	// `scene.meshes`, `preview.scene?.getNodeByName`, `mesh.getScene().lights`
	new RegExp(`scene(?:\\(\\))?!?\\s*\\??\\.\\s*${rawLists}\\b`, "gi"),
	// `{ meshes } = scene`, `({ meshes }: Scene)`
	new RegExp(`\\{[^{}]*\\b${rawLists}\\b[^{}]*\\}\\s*(?::\\s*Scene\\b|=\\s*[\\w.?!]*scene(?:\\(\\))?!?\\s*[;,\\n])`, "gi"),
	// Tools for agents get the scene first: `list_materials: ({ materials }) =>`
	new RegExp(`\\b[a-z]+_[a-z_]+(?:: )?(?:async )?\\(\\{[^{}]*\\b${rawLists}\\b[^{}]*\\}`, "g"),
];

const ownerModule = "src/tools/scene/contents.ts";
/** These windows and workers have a scene of their own for one asset, without links. The last two contain texts for agents. */
const mayReadLists = [
	ownerModule,
	"src/loader/thumbnails/",
	"src/assets/viewers/",
	"src/editor/windows/",
	"src/mcp/descriptions/",
	"src/mcp/editor-reference.ts",
];

/** A scene's lists include the objects of linked scenes, which code that reads them directly would treat as the user's own. */
export function findRawLists(file, text) {
	if (!file.startsWith("src/") || /\.(test|bench|page)\.tsx?$/.test(file) || mayReadLists.some((path) => file.startsWith(path))) {
		return [];
	}
	return rawListPatterns.flatMap((pattern) =>
		[...text.matchAll(pattern)].map(
			([found]) =>
				`${file}: "${found.replace(/\s+/g, " ").trim()}" also gives what linked scenes show. Ask ${ownerModule}: listOwn and findOwn for what is edited and saved, listShown and findShown for what is drawn.`,
		),
	);
}

function* sourceFiles(folder) {
	for (const entry of readdirSync(folder, { withFileTypes: true })) {
		if (entry.name === "node_modules" || entry.name === "fixtures") {
			continue;
		}
		const path = join(folder, entry.name);
		if (entry.isDirectory()) {
			yield* sourceFiles(path);
		} else if (/\.tsx?$/.test(entry.name)) {
			yield path;
		}
	}
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
	const faults = [];
	for (const folder of ["packages", "src"]) {
		for (const path of sourceFiles(join(top, folder))) {
			const file = relative(top, path).split(sep).join("/");
			const text = readFileSync(path, "utf8");
			faults.push(...findForbiddenImports(file, text), ...findRawLists(file, text));
		}
	}
	for (const fault of faults) {
		console.error(fault);
	}
	process.exitCode = faults.length > 0 ? 1 : 0;
}
