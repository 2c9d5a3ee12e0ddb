// `node scripts/pack-korvale-packages.mjs <out folder>`: packs the engine and its companion packages as archives that projects
// install. They aren't on any registry, and must never be requested there, because anybody could register one of their names and
// add code to every game. So the archives only refer to each other as optional peer dependencies, which no package manager
// installs by itself.
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { build, buildSync } from "esbuild";
import { create } from "tar";
import { getBuildNumber } from "./build-number.mjs";

const readJson = (path) => JSON.parse(readFileSync(path, "utf8"));
const writeJson = (path, value) => writeFileSync(path, `${JSON.stringify(value, null, "\t")}\n`);

/** The packages also exist under other names, for projects. There, every path refers to the main entry of the original. */
const secondNames = readJson(new URL("../src/tools/engine-packages.json", import.meta.url));

/**
 * Included in the archive: package managers on Node.js 20 refuse to install the first one although it works, and bundlers for web
 * pages fail on Node.js modules that the second one imports.
 */
const packedIn = ["parse-exr", "jolt-physics"];

/** Compiles all packages together, so that they find each other's types. */
function compile(names, folder) {
	const root = process.cwd();
	writeJson(join(folder, "tsconfig.json"), {
		extends: join(root, "tsconfig.json"),
		compilerOptions: {
			noEmit: false,
			declaration: true,
			rewriteRelativeImportExtensions: true,
			rootDir: join(root, "packages"),
			outDir: join(folder, "compiled"),
			typeRoots: [join(root, "node_modules/@types")],
		},
		include: names.map((name) => join(root, "packages", name, "src")),
		// Patterns are relative to this configuration, and the sources are elsewhere.
		exclude: ["*.test.ts", "*.page.ts"].map((pattern) => join(root, "packages/**", pattern)),
	});
	try {
		execFileSync(process.execPath, [join(root, "node_modules/typescript/bin/tsc"), "-p", folder], { stdio: "pipe" });
	} catch (error) {
		// Type errors are reported by `npm run typecheck`. The files are written anyway.
		if (!existsSync(join(folder, "compiled"))) {
			throw new Error(`The packages can't be compiled:\n${error.stdout}`, { cause: error });
		}
	}
}

function rewriteFiles(folder, ending, rewrite) {
	for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
		const path = join(entry.parentPath, entry.name);
		const text = entry.isFile() && entry.name.endsWith(ending) ? readFileSync(path, "utf8") : "";
		const rewritten = rewrite(text);
		if (rewritten !== text) {
			writeFileSync(path, rewritten);
		}
	}
}

/** The compiler replaces the extensions of imports, but not those in the URLs of workers. */
const renameWorkers = (text) => text.replaceAll(/(new URL\("\.[^"]+)\.ts"/g, '$1.js"');

/** Projects don't have the types of these packages. The few that our types use are declared as `any`, with what they name within. */
const loosenTypes = (text) =>
	text.replaceAll(/^import type (.+) from "(?:three|jolt-physics)\b[^"]*";$/gm, (_, names) =>
		names
			.match(/\w+(?=\s*(,|\}|$))/g)
			.map((name) => {
				const inner = new Set([...text.matchAll(new RegExp(`\\b${name}\\.(\\w+)`, "g"))].map(([, type]) => `type ${type} = any;`));
				return `type ${name} = any;\ndeclare const ${name}: any;\ndeclare namespace ${name} { ${[...inner].join(" ")} }`;
			})
			.join("\n"),
	);

/** "./src/x.ts" of the sources becomes "./dist/x.js" in the archive. */
function toCompiled(entry) {
	if (typeof entry !== "string") {
		return Object.fromEntries(Object.entries(entry).map(([key, value]) => [key, toCompiled(value)]));
	}
	const [, path] = /^\.\/src\/(.*)\.tsx?$/.exec(entry) ?? [];
	return path ? { types: `./dist/${path}.d.ts`, default: `./dist/${path}.js` } : entry;
}

const packedPath = (name) => (packedIn.includes(name) ? `./dist/packed/${name}.js` : name);

function packIn(name, target) {
	const legalComments = "inline";
	const license = ["LICENSE.md", "LICENSE"].map((file) => `node_modules/${name}/${file}`).find((file) => existsSync(file));
	const banner = { js: `/*! ${name}:\n${readFileSync(license, "utf8").replaceAll("*/", "* /")}*/` };
	const outfile = join(target, packedPath(name));
	buildSync({
		entryPoints: [name],
		bundle: true,
		format: "esm",
		outfile,
		external: ["node:*"],
		legalComments,
		banner,
		logLevel: "error",
	});
	// Loaded at run time, and ignored by bundlers of games.
	writeFileSync(outfile, readFileSync(outfile, "utf8").replace(/import\("node:(\w+)"\)/g, 'import(["node", "$1"].join(":"))'));
}

/**
 * Packages that contain code of the editor, with its folder: index.ts is the main entry, command.ts the package's command, and
 * page.ts provides what the editor's windows offer.
 */
const operations = { "korvale-editor-cli": "src/project/pack/package" };

/** Writes "dist/main.js" and "dist/command.js". They don't need any installed package, except for processing images. */
export async function bundleOperations(name, target) {
	const folder = operations[name];
	await build({
		entryPoints: { main: `${folder}/index.ts`, command: `${folder}/command.ts` },
		splitting: true,
		bundle: true,
		platform: "node",
		format: "esm",
		target: "node20",
		outdir: join(target, "dist"),
		chunkNames: "[name]-[hash]",
		// Packages of the project that the command uses.
		external: ["three", "three/*", "sharp", "node-pty"],
		alias: { "desktop-shell/page": resolve(folder, "page.ts") },
		define: { "process.env.NODE_ENV": '"production"', KORVALE_BUILD_NUMBER: String(getBuildNumber()) },
		loader: { ".svg": "text", ".css": "empty" },
		jsx: "automatic",
		minify: true,
		keepNames: true,
		// Bundled CommonJS packages load Node's modules with `require`.
		banner: {
			js: '#!/usr/bin/env node\nimport { createRequire as korvaleRequire } from "node:module"; const require = korvaleRequire(import.meta.url);',
		},
		logLevel: "error",
	});
	const names = ["pack", "s3", "overrideWorkerMethods"];
	const types = names.map((name) => `export declare const ${name}: Operations["${name}"];\n`);
	writeFileSync(
		join(target, "dist/main.d.ts"),
		`export * from "./index.js";\nimport type { Operations } from "./operations.js";\n${types.join("")}`,
	);
}

function describe(source) {
	const isOurs = (name) => name.startsWith("korvale");
	const all = Object.entries(source.dependencies ?? {});
	const peers = all.filter(([name]) => isOurs(name));
	const main = operations[source.name] && { ".": "./src/main.ts" };
	const exports = toCompiled({ ...(source.exports ?? { ".": "./src/index.ts" }), ...main });
	return {
		name: source.name,
		version: source.version,
		description: source.description,
		license: source.license,
		type: "module",
		main: exports["."]?.default,
		types: exports["."]?.types,
		bin: main && { [source.name]: "./dist/command.js" },
		exports,
		imports: source.imports && Object.fromEntries(Object.entries(source.imports).map(([key, name]) => [key, packedPath(name)])),
		dependencies: Object.fromEntries(all.filter(([name]) => !isOurs(name) && !packedIn.includes(name))),
		peerDependencies: { ...Object.fromEntries(peers), ...source.peerDependencies },
		peerDependenciesMeta: Object.fromEntries(peers.map(([name]) => [name, { optional: true }])),
	};
}

function layOutSecondName(name, target, version, license, folder) {
	mkdirSync(folder, { recursive: true });
	const entry = { types: "./index.d.ts", default: "./index.js" };
	writeJson(join(folder, "package.json"), {
		name,
		version,
		description: `Another name for ${target}`,
		license,
		type: "module",
		main: "./index.js",
		types: "./index.d.ts",
		exports: { "./package.json": "./package.json", ".": entry, "./*": entry },
		peerDependencies: { [target]: version },
		peerDependenciesMeta: { [target]: { optional: true } },
	});
	for (const file of ["index.js", "index.d.ts"]) {
		writeFileSync(join(folder, file), `export * from "${target}";\n`);
	}
}

/**
 * The archives are reproducible: the same sources result in the same bytes. Their names contain the build's number, by which an
 * editor leaves those of newer ones in a project, and a digest, because package managers never install an archive with the same name
 * again, and refuse one whose content differs from their lock file.
 */
async function pack(folder, out, name) {
	const mtime = new Date("2000-01-01T00:00:00Z");
	// Systems list folders in different orders.
	const files = readdirSync(folder, { recursive: true })
		.map((path) => path.replaceAll("\\", "/"))
		.sort();
	const packed = join(out, `${name}.tgz`);
	await create({ cwd: folder, file: packed, prefix: "package", gzip: { level: 9 }, portable: true, noDirRecurse: true, mtime }, files);
	const sha256 = createHash("sha256").update(readFileSync(packed)).digest("hex");
	const file = `${name}-${sha256.slice(0, 8)}.tgz`;
	renameSync(packed, join(out, file));
	return { file, sha256 };
}

export async function packKorvalePackages(outFolder) {
	const out = resolve(outFolder);
	mkdirSync(out, { recursive: true });
	const names = readdirSync("packages").filter((name) => name.startsWith("korvale") && existsSync(join("packages", name, "package.json")));
	const folder = mkdtempSync(join(tmpdir(), "korvale-pack-"));
	try {
		compile(names, folder);
		rewriteFiles(join(folder, "compiled"), ".js", renameWorkers);
		rewriteFiles(join(folder, "compiled"), ".d.ts", loosenTypes);
		const laidOut = new Map();
		for (const name of names) {
			const source = readJson(join("packages", name, "package.json"));
			const target = join(folder, "packages", name);
			mkdirSync(target, { recursive: true });
			writeJson(join(target, "package.json"), describe(source));
			cpSync(join(folder, "compiled", name, "src"), join(target, "dist"), { recursive: true });
			for (const dependency of packedIn.filter((dependency) => source.dependencies?.[dependency])) {
				packIn(dependency, target);
			}
			if (operations[name]) {
				await bundleOperations(name, target);
			}
			if (existsSync("LICENSE")) {
				cpSync("LICENSE", join(target, "LICENSE"));
			}
			laidOut.set(source.name, target);
			const second = secondNames[source.name];
			if (second) {
				const thin = join(folder, "packages", second.replace("/", "-"));
				layOutSecondName(second, source.name, source.version, source.license, thin);
				laidOut.set(second, thin);
			}
		}
		const build = getBuildNumber();
		const digests = {};
		for (const [name, packed] of [...laidOut].sort(([a], [b]) => a.localeCompare(b))) {
			const { version, peerDependencies } = readJson(join(packed, "package.json"));
			const companions = Object.fromEntries(Object.entries(peerDependencies ?? {}).filter(([peer]) => !laidOut.has(peer)));
			// "@korvale/loaders" and "korvale-loaders" are two packages.
			const archive = await pack(packed, out, `${name.replace("@korvale/", "alias-korvale-")}-${version}-${build}`);
			digests[name] = { version, ...archive, ...(Object.keys(companions).length > 0 && { companions }) };
		}
		writeJson(join(out, "digests.json"), digests);
		return digests;
	} finally {
		rmSync(folder, { recursive: true, force: true });
	}
}

if (process.argv[1]?.endsWith("pack-korvale-packages.mjs")) {
	const [out] = process.argv.slice(2);
	if (!out) {
		console.error("Say where to: node scripts/pack-korvale-packages.mjs <out folder>");
		process.exit(1);
	}
	for (const [name, { file }] of Object.entries(await packKorvalePackages(out))) {
		console.log(`${name} → ${join(out, file)}`);
	}
}
