/*
 * Reads the manifests from disk and compares their versions with that of the root package.json.
 * Paths are relative, so the tests have to run from the root folder. Folders without a
 * package.json are passed over, and a new package or template is found without a change here.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";

const read = (path: string) => JSON.parse(readFileSync(path, "utf8"));
const listManifests = (folder: string) =>
	readdirSync(folder).flatMap((name) => (existsSync(`${folder}/${name}/package.json`) ? `${folder}/${name}/package.json` : []));
const { version } = read("package.json");

test("all places that name the version agree", () => {
	for (const path of [...listManifests("packages"), "templates/shared/project.kvleditor", "package-lock.json"]) {
		expect(read(path).version, path).toBe(version);
	}
	for (const path of listManifests("templates")) {
		const { dependencies, devDependencies } = read(path);
		const ours = Object.entries({ ...dependencies, ...devDependencies }).filter(([name]) => /^@?korvale/.test(name));
		// The set leaves one entry if all agree. A template that names none of our packages gives
		// an empty set and fails too.
		expect(new Set(ours.map(([, version]) => version)), path).toEqual(new Set([version]));
	}
});

test("our packages take each other in any version: one that doesn't fit would be looked for on the public registry", () => {
	for (const path of listManifests("packages")) {
		const { dependencies = {}, devDependencies, peerDependencies } = read(path);
		const ours = Object.entries({ ...dependencies, ...devDependencies, ...peerDependencies }).filter(([name]) => /^@?korvale/.test(name));
		expect(
			ours.filter(([, version]) => version !== "*"),
			path,
		).toEqual([]);
	}
});
