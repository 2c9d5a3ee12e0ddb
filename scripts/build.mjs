// Builds the application into build/: the main process, and one page for each kind of window. Parts that haven't changed since
// the last build are kept.
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
	copyFileSync,
	cpSync,
	existsSync,
	mkdirSync,
	mkdtempSync,
	readdirSync,
	readFileSync,
	rmSync,
	statSync,
	writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import { getBuildNumber, projectSources } from "./build-number.mjs";
import { canWrite } from "./install.mjs";

const top = join(fileURLToPath(import.meta.url), "../..");

/** Name, size and time of all sources: fast enough to check before every start. */
function digestSources(folders) {
	const hash = createHash("sha256");
	const visit = (path) => {
		const stat = statSync(path, { throwIfNoEntry: false });
		if (stat?.isDirectory()) {
			for (const name of readdirSync(path).sort()) {
				if (name !== "node_modules") {
					visit(join(path, name));
				}
			}
		} else if (stat && !/\.(test|page)\.tsx?$/.test(path)) {
			hash.update(`${relative(top, path)}\0${stat.size}\0${stat.mtimeMs}\n`);
		}
	};
	for (const folder of [...folders, "package-lock.json", "vite.config.ts", "scripts/build.mjs"]) {
		visit(join(top, folder));
	}
	return hash.digest("hex");
}

/** These packages load files of their own at run time, so they aren't bundled. */
const outside = ["assimpjs", "node-pty", "sharp", "esbuild", "fsevents", "vite", "playwright-core"];

async function buildMainProcess(folder) {
	const { build } = await import("esbuild");
	const threads = readdirSync(join(top, "src"), { recursive: true }).filter((path) => path.endsWith(".thread.ts"));
	await build({
		absWorkingDir: top,
		entryPoints: {
			index: "src/index.ts",
			reaper: "packages/desktop-shell/src/main/reaper-program.ts",
			worker: "packages/desktop-shell/src/main/worker-program.ts",
			...Object.fromEntries(threads.map((path) => [`workers/${basename(path, ".thread.ts")}`, join(top, "src", path)])),
		},
		outdir: folder,
		bundle: true,
		splitting: true,
		platform: "node",
		format: "esm",
		target: "node20",
		// Threads load the engine, but don't draw.
		external: [...outside, "../draw/index.ts"],
		sourcemap: true,
		keepNames: true,
		// Bundled CommonJS packages load Node's modules with `require`.
		banner: { js: 'import { createRequire as korvaleRequire } from "node:module"; const require = korvaleRequire(import.meta.url);' },
		logLevel: "warning",
	});
}

/** Agents start it as a separate program and read its output, so it is a single file without any other part of the editor. */
export async function buildBridge(folder) {
	const { build } = await import("esbuild");
	await build({
		absWorkingDir: top,
		entryPoints: { index: "src/mcp/bridge/index.ts" },
		outdir: folder,
		bundle: true,
		platform: "node",
		format: "cjs",
		target: "node20",
		minifySyntax: true,
		logLevel: "warning",
	});
	writeFileSync(join(folder, "package.json"), '{ "type": "commonjs" }');
}

/** What agents load in addition to their tools. */
async function buildAssistant(folder) {
	cpSync(join(top, "assets/assistant"), join(folder, "plugin"), { recursive: true });
}

/** The page for all windows, with the start script of a kind of window and everything that it loads at once. */
function writePages(folder) {
	copyFileSync(join(top, "assets/icon.png"), join(folder, "icon.png"));
	const template = readFileSync(join(top, "src/page.html"), "utf8");
	const manifest = JSON.parse(readFileSync(join(folder, "manifest.json"), "utf8"));
	for (const chunk of Object.values(manifest).filter((chunk) => chunk.isEntry)) {
		const scripts = new Set();
		const styles = new Set();
		const visit = ({ file, css = [], imports = [] }) => {
			if (!scripts.has(file)) {
				scripts.add(file);
				for (const key of imports) {
					visit(manifest[key]);
				}
				for (const style of css) {
					styles.add(style);
				}
			}
		};
		visit(chunk);
		const [start] = scripts;
		const lines = [
			// Inline styles, so that the first frame doesn't have to wait for them. Scripts that are loaded later find the links,
			// and don't load them again.
			...[...styles].flatMap((file) => [
				`<link rel="stylesheet" href="./${file}" disabled />`,
				`<style>${readFileSync(join(folder, file), "utf8").replaceAll("url(./", `url(./${dirname(file)}/`)}</style>`,
			]),
			...[...scripts].map((file) => `<link rel="modulepreload" href="./${file}" />`),
			`<script>startAfterFirstPaint("./${start}");</script>`,
		];
		writeFileSync(join(folder, `${chunk.name}.html`), template.replace("<!-- start-up -->", lines.join("\n\t\t")));
	}
}

async function buildPages(folder) {
	const { build } = await import("vite");
	const define = { KORVALE_BUILD_NUMBER: String(getBuildNumber()) };
	await build({ configFile: join(top, "vite.config.ts"), define, build: { outDir: folder } });
	await buildScriptReader(folder);
	writePages(folder);
}

/** Runs where nothing can be loaded, so it is a single file, without the parts that the engine only loads for drawing or physics. */
async function buildScriptReader(folder) {
	const { build } = await import("esbuild");
	const leaveOutLater = {
		name: "leave-out-later",
		setup: (build) =>
			build.onResolve({ filter: /^/ }, ({ kind, path }) => (kind === "dynamic-import" ? { path, external: true } : undefined)),
	};
	await build({
		absWorkingDir: top,
		entryPoints: { "script-reader": "src/mcp/script-reader/worker.ts" },
		outdir: folder,
		bundle: true,
		platform: "browser",
		format: "iife",
		target: "chrome130",
		minify: true,
		keepNames: true,
		define: { "import.meta.url": '"about:blank"' },
		plugins: [leaveOutLater],
		logLevel: "warning",
	});
}

async function buildKorvalePackages(folder) {
	const { packKorvalePackages } = await import("./pack-korvale-packages.mjs");
	await packKorvalePackages(folder);
}

/** Folders that are part of a template in addition to "shared" and its own. */
const templateBases = { electron: ["vanillajs"] };

/** The scene of new projects, and the game that is exported from it. */
async function packShared(folder) {
	const { bundleOperations } = await import("./pack-korvale-packages.mjs");
	const packer = join(folder, "packer");
	const shared = join(folder, "shared");
	await bundleOperations("korvale-editor-cli", packer);
	writeFileSync(join(packer, "package.json"), '{ "type": "module" }');
	cpSync(join(top, "templates/shared"), shared, { recursive: true });
	const project = join(shared, "project.kvleditor");
	writeFileSync(
		project,
		readFileSync(project, "utf8").replace(/"version": .*,\n/, (line) => `${line}    "build": ${getBuildNumber()},\n`),
	);
	execFileSync(process.execPath, [join(packer, "dist/command.js"), "pack", shared], { stdio: ["ignore", "ignore", "inherit"] });
	return shared;
}

/** One archive for each template: the shared files, and those of its framework. */
async function buildTemplates(folder) {
	const { create } = await import("tar");
	const templates = join(top, "templates");
	const working = mkdtempSync(join(tmpdir(), "korvale-templates-"));
	mkdirSync(folder, { recursive: true });
	try {
		const shared = await packShared(working);
		for (const name of readdirSync(templates).filter((name) => existsSync(join(templates, name, "package.json")))) {
			const laidOut = join(working, name);
			for (const part of [shared, ...[...(templateBases[name] ?? []), name].map((part) => join(templates, part))]) {
				cpSync(part, laidOut, { recursive: true, filter: (path) => !["node_modules", "dist"].includes(basename(path)) });
			}
			const file = join(folder, `${name}.tgz`);
			await create({ cwd: laidOut, file, prefix: "package", gzip: true, portable: true }, readdirSync(laidOut));
		}
	} finally {
		rmSync(working, { recursive: true, force: true });
	}
}

const parts = [
	{
		name: "main",
		build: buildMainProcess,
		sources: ["src/index.ts", "src/main-process", "src/tools", "src/loader", "src/project", "packages"],
	},
	{ name: "mcp", build: buildBridge, sources: ["src/mcp/bridge", "src/mcp/descriptions", "src/mcp/material-types.ts"] },
	{ name: "assistant", build: buildAssistant, sources: ["assets/assistant"] },
	{ name: "pages", build: buildPages, sources: ["src", "packages", "assets"] },
	// The engine and its companion packages, as projects install them.
	{ name: "korvale-packages", build: buildKorvalePackages, sources: projectSources },
	{ name: "templates", build: buildTemplates, sources: ["templates", ...projectSources] },
];

const usualFolder = join(top, "build");

const getStamp = (folder, name) => join(folder, `${name}.digest`);

const isBuilt = (folder, name, digest) => {
	const stamp = getStamp(folder, name);
	return existsSync(stamp) && readFileSync(stamp, "utf8") === digest;
};

/** Fast, because it doesn't load the build tools. */
export function isApplicationBuilt(folder = usualFolder) {
	if (parts.every(({ name, sources }) => isBuilt(folder, name, digestSources(sources)))) {
		return true;
	}
	// Copying has changed the times of the sources, and the users of a common copy couldn't build it anyway.
	const isCommonCopy = !canWrite(folder) && parts.every(({ name }) => existsSync(getStamp(folder, name)));
	if (isCommonCopy) {
		console.log("You can't change this copy of the application, so it starts as it was built.");
	}
	return isCommonCopy;
}

/** Builds what has changed, and returns the folder of the application. */
export async function buildApplication(folder = usualFolder) {
	mkdirSync(folder, { recursive: true });
	await Promise.all(
		parts.map(async ({ name, build, sources }) => {
			const digest = digestSources(sources);
			if (isBuilt(folder, name, digest)) {
				return;
			}
			const stamp = getStamp(folder, name);
			rmSync(stamp, { force: true });
			if (isBuilt(usualFolder, name, digest)) {
				cpSync(join(usualFolder, name), join(folder, name), { recursive: true });
			} else {
				await build(join(folder, name));
			}
			writeFileSync(stamp, digest);
		}),
	);
	return folder;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
	await buildApplication(process.argv[2]);
}
