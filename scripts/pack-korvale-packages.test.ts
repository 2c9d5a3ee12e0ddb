/*
 * Runs the packer as a separate process, then unpacks its archives into the node_modules of a
 * temporary project and uses them as a game would. The digests.json that the packer writes steers
 * this: its entries tell which archives to check and unpack, and its keys which packages to
 * type-check. The steps after the loop run against the unpacked folders, so they depend on its
 * having finished. Relative paths such as node_modules/three need the repository's root as the
 * working folder.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { extract, list } from "tar";
import { expect, test } from "vitest";

test("a project can use the packed engine under all its names, and they are one; the packer runs from its archive", {
	timeout: 60000,
}, async () => {
	const folder = mkdtempSync(join(tmpdir(), "pack-test-"));
	const installed = JSON.parse(readFileSync("node_modules/three/package.json", "utf8"));
	try {
		execFileSync(process.execPath, ["scripts/pack-korvale-packages.mjs", join(folder, "archives")]);
		const digests = JSON.parse(readFileSync(join(folder, "archives/digests.json"), "utf8"));
		for (const [name, { file, sha256 }] of Object.entries<{ file: string; sha256: string }>(digests)) {
			const archive = join(folder, "archives", file);
			expect(createHash("sha256").update(readFileSync(archive)).digest("hex")).toBe(sha256);
			const entries: string[] = [];
			// Folders end with a slash in the archive, but were sorted without it. With it,
			// "dist/" would belong after "dist-x", although "dist" comes before it.
			await list({ file: archive, onReadEntry: ({ path }) => entries.push(path.replace(/\/$/, "")) });
			expect(entries, "in the same order on all systems").toEqual([...entries].sort());
			const target = join(folder, "node_modules", name);
			mkdirSync(target, { recursive: true });
			// Drops the leading "package" folder, so that package.json lies directly in the
			// target.
			await extract({ file: archive, cwd: target, strip: 1 });
			const { dependencies = {} } = JSON.parse(readFileSync(join(target, "package.json"), "utf8"));
			// Nothing of ours may ever be looked for on a registry.
			expect(Object.keys(dependencies).filter((dependency) => dependency.includes("korvale"))).toEqual([]);
			// Games draw with the very version that we draw with: see draw/threeInternals/internals.ts.
			expect(dependencies["three"]).toBe(name === "korvale" ? installed.version : undefined);
		}
		const loaders = join(folder, "node_modules/korvale-loaders/dist");
		// The compiler leaves ".ts" in worker URLs. If the packer didn't rename it, the path found
		// here would lead to no file.
		const worker = /new URL\("([^"]+)", import.meta.url\)/.exec(readFileSync(join(loaders, "readInWorker.js"), "utf8"))![1]!;
		expect(existsSync(join(loaders, worker))).toBe(true);
		for (const dependency of ["three", "meshoptimizer", "@recast-navigation"]) {
			symlinkSync(resolve("node_modules", dependency), join(folder, "node_modules", dependency));
		}
		writeFileSync(
			join(folder, "game.mjs"),
			`import { Scene } from "@korvale/core/scene"; import * as engine from "korvale"; import { gltfLoader } from "@korvale/loaders";
			console.log(Scene === engine.Scene, engine.SceneLoader.GetPluginForExtension(".glb") === gltfLoader);`,
		);
		// Both comparisons are by identity: a second copy of the engine, bundled under another
		// name, would print false.
		expect(execFileSync(process.execPath, [join(folder, "game.mjs")], { encoding: "utf8" })).toBe("true true\n");

		// A namespace per package, such as types0, keeps equal names of two packages from
		// clashing.
		const types = Object.keys(digests).map((name, index) => `export type * as types${index} from "${name}";`);
		// Scripts ask the navigation library's own classes for their paths.
		const script = `import type { GameNavigation } from "korvale-editor-tools";
			export const findHeights = ({ navMeshQuery }: GameNavigation, place: { x: number; y: number; z: number }) =>
				navMeshQuery!.computePath(place, place).path.map(({ y }) => y);`;
		writeFileSync(join(folder, "check.ts"), [...types, script].join("\n"));
		const options = "--noEmit --strict --skipLibCheck false --target es2022 --module esnext --moduleResolution bundler --types";
		const check = [resolve("node_modules/typescript/bin/tsc"), ...options.split(" "), "", "check.ts"];
		// The compiler exits with an error code because of the library's fault, at which
		// execFileSync would throw.
		const { stdout } = spawnSync(process.execPath, check, { cwd: folder, encoding: "utf8" });
		// That library's types have a fault of their own, which projects pass over.
		expect(stdout.split("\n").filter((line) => line && !line.includes("@recast-navigation/wasm"))).toEqual([]);

		const project = join(folder, "project");
		cpSync("templates/shared", project, { recursive: true });
		writeFileSync(
			join(folder, "pack.mjs"),
			`import { pack, CancellationToken } from "korvale-editor-cli";
			await pack(${JSON.stringify(`${project}/`)}, { optimize: false, cancellationToken: new CancellationToken() });`,
		);
		// Plain Node runs the packer here, so its bundle has to work without the repository's
		// TypeScript sources.
		execFileSync(process.execPath, [join(folder, "pack.mjs")]);
		expect(readdirSync(join(project, "public/scene"))).toContain("example.korvale");
		expect(readFileSync(join(project, "src/scripts.ts"), "utf8")).toContain('from "./scripts/turn"');
	} finally {
		rmSync(folder, { recursive: true, force: true });
	}
});
