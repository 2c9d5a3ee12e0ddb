import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, test } from "vitest";
import { TestApplication } from "./support/application.ts";
import { hostileProjects, link, makeHome, scene } from "./support/hostile-projects.ts";

// Projects that a stranger has prepared. They are opened, not trusted, edited and saved like any other.

test.each(hostileProjects)("a project with %s changes nothing of the user's", async (_name, prepare, told, outcome) => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	const { home, read } = makeHome(application.folder);
	prepare(join(projectFile, ".."), home);
	const before = read();

	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile);
	await editor.sees(told);
	// Some of it is told before there is anything to save.
	await editor.sees(/editor is ready|Failed to load scene/);
	await editor.tells(outcome, () => editor.keys("Control+S"));
	await editor.screenshot("hostile");
	expect(read()).toEqual(before);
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
	await editor.tells(/Project saved/, () => editor.keys("Control+S"));
	await editor.screenshot("hostile-addresses");
	expect(heard).toEqual([]);
	expect(existsSync(mark) || existsSync(join(projectFile, "../.kvleditor/scripts"))).toBe(false);
	stranger.close();
});
