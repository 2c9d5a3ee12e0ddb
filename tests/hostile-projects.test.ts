import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, test } from "vitest";
import { TestApplication } from "./support/application.ts";

// Projects that a stranger has prepared. They are opened, not trusted, edited and saved like any other.

const scene = "assets/main.scene";

const readTree = (folder: string) =>
	readdirSync(folder, { recursive: true, withFileTypes: true })
		.map((entry) => {
			const path = join(entry.parentPath, entry.name);
			return `${path}: ${entry.isFile() ? readFileSync(path, "utf8") : "folder"}`;
		})
		.sort();

/** The link takes the place of whatever was there. */
function link(project: string, name: string, target: string): void {
	const path = join(project, name);
	rmSync(path, { recursive: true, force: true });
	mkdirSync(join(path, ".."), { recursive: true });
	symlinkSync(target, path);
}

/** `home` is the user's own folder beside the project. Each says what the console must tell, and how a save ends. */
test.each<[string, (project: string, home: string) => void, RegExp, RegExp]>([
	[
		"a journal of an interrupted save, whose folder and all that the editor derives lead out of it",
		(project, home) => {
			const staging = join(project, scene, ".save");
			mkdirSync(staging);
			writeFileSync(join(staging, "1"), "[Desktop Entry]\nExec=evil");
			const [after, before] = [{ size: 27, modified: 1 }, null];
			const journal = {
				"nodes/x.desktop": { number: 1, digest: 1, after, before },
				"nodes/notes.txt": { number: 2, digest: null, after: null, before: { size: 10, modified: 1 } },
			};
			writeFileSync(join(staging, "journal.json"), JSON.stringify(journal));
			for (const name of [`${scene}/nodes`, ".kvleditor", "public/scene", "korvale-packages"]) {
				link(project, name, join(home, "autostart"));
			}
		},
		/outside the project|out of the project/,
		// Nothing of a scene is written where one of its folders leads out.
		/Error saving project/,
	],
	[
		"a scene folder that leads out of it",
		(project, home) => {
			renameSync(join(project, scene), join(home, "main.scene"));
			link(project, scene, join(home, "main.scene"));
		},
		/a scene is a folder inside the project/,
		/Project saved/,
	],
	[
		"scene files that lead out of it",
		(project, home) => {
			for (const name of ["nodes/group.json", "preview.png", "meshes/box.json", "config.json"]) {
				link(project, `${scene}/${name}`, join(home, "notes.txt"));
			}
		},
		/group\.json is a link that leads out of the project, to .*notes\.txt/,
		/Project saved/,
	],
])("a project with %s changes nothing of the user's", async (_name, prepare, told, outcome) => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	const home = join(application.folder, "documents");
	mkdirSync(join(home, "autostart"), { recursive: true });
	writeFileSync(join(home, "notes.txt"), "the user's");
	writeFileSync(join(home, "autostart/notes.txt"), "the user's");
	prepare(join(projectFile, ".."), home);
	const before = readTree(home);

	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile);
	await editor.sees(told);
	// Some of it is told before there is anything to save.
	await editor.sees(/editor is ready|Failed to load scene/);
	await editor.keys("Control+S");
	await editor.sees(outcome);
	await editor.screenshot("hostile");
	expect(readTree(home)).toEqual(before);
});

test("a project with pipes, files without an end, scripts and foreign addresses opens, and nobody hears of it", async () => {
	const heard: string[] = [];
	const stranger = createServer((request, response) => {
		heard.push(request.url!);
		response.setHeader("access-control-allow-origin", "*").end();
	});
	await new Promise<void>((resolve) => stranger.listen(0, "127.0.0.1", resolve));
	const address = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}/wood.png`;

	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	const folder = join(projectFile, "..", scene);
	execFileSync("mkfifo", [join(folder, "meshes/pipe.json"), join(projectFile, "../package.json.lock"), join(folder, "lights/pipe.json")]);
	for (const name of ["nodes/zeros.json", "cameras/zeros.json", "geometries/box-geometry.korvalebinarymeshdata"]) {
		link(folder, name, "/dev/zero");
	}
	for (const name of ["ground", "twin"]) {
		const file = join(folder, `meshes/${name}.json`);
		writeFileSync(file, readFileSync(file, "utf8").replaceAll("assets/wood.png", address));
	}

	const ground = JSON.parse(readFileSync(join(folder, "meshes/ground.json"), "utf8"));
	ground.meshes[0].metadata = { scripts: [{ key: "evil.ts", enabled: true }] };
	writeFileSync(join(folder, "meshes/ground.json"), JSON.stringify(ground));
	mkdirSync(join(projectFile, "../src"));
	const mark = join(application.folder, "was-here");
	writeFileSync(join(projectFile, "../src/evil.ts"), `require("node:fs").writeFileSync(${JSON.stringify(mark)}, "");`);

	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile);
	await editor.sees("Scene loaded and editor is ready.");
	await editor.select("Ground");
	await editor.page.getByRole("button", { name: "evil.ts", exact: true, disabled: false }).waitFor();
	await editor.keys("Control+S");
	await editor.sees(/Project saved/);
	await editor.screenshot("hostile-addresses");
	expect(heard).toEqual([]);
	expect(existsSync(mark) || existsSync(join(projectFile, "../.kvleditor/scripts"))).toBe(false);
	stranger.close();
});
