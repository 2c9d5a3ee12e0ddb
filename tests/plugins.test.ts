/*
 * Runs the whole editor against fixture projects copied to disk and checks how plug-ins load,
 * update, close and reach the engine. The tests prepare the project file, plug-in folders and,
 * where installations matter, a shell script named npm before the application starts, and then
 * drive the interface as a user would. Results come back through what a plug-in shows in a dialog
 * or logs to the console, and through files: the saved project and the log the npm script writes.
 * Each test creates its own application, so they share no project or log.
 */
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { TestApplication } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { Viewport } from "./support/viewport.ts";

// The plug-in gathers its findings in one object and shows them as JSON in an alert, so a single
// text comparison covers them. A failed check stays readable: `others` names the packages that
// came back without exports, and `packed` holds the error text instead of true when packing
// rejects.
test("a project's plug-in runs with the editor's own engine, UI framework and tools", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("empty");
	const plugin = join(application.folder, "plugin");
	mkdirSync(plugin);
	writeFileSync(
		join(plugin, "index.js"),
		`const { Editor, registerUndoRedo, showAlert, Button, UniqueNumber } = require("korvale-editor");
		const { createElement, Component } = require("react");
		const { Vector3 } = require("korvale");
		exports.title = "Greeter";
		exports.main = async (editor) => {
			const facts = {
				editor: editor instanceof Editor && editor instanceof Component,
				engine: editor.layout.preview.scene.activeCamera.position instanceof Vector3,
				tools: typeof registerUndoRedo + typeof UniqueNumber.Get(),
				paths: require("korvale/Maths/math.vector") === require("korvale") && require("korvale-editor/any") === require("korvale-editor"),
				others: ["korvale-editor-tools", "korvale-gui", "korvale-loaders", "@recast-navigation/core", "@recast-navigation/generators"]
					.filter((name) => Object.keys(require(name)).length === 0),
				text: require("react-dom/server").renderToStaticMarkup(createElement("b", null, "bold")),
				script: (await import(__dirname + "/script.mjs")).default,
				packed: await require("korvale-editor-cli").pack(${JSON.stringify(`${dirname(projectFile)}/`)}).then(() => true, String),
			};
			showAlert("Hello", createElement("div", null, JSON.stringify(facts), createElement(Button, null, "Mine")), true);
		};`,
	);
	// The script only passes on what its neighbour exports, so "loaded" arrives only if a relative
	// import inside an imported module resolves too.
	writeFileSync(join(plugin, "script.mjs"), 'export { default } from "./inner.mjs";');
	writeFileSync(join(plugin, "inner.mjs"), 'export default "loaded";');
	writeFileSync(projectFile, JSON.stringify({ plugins: [{ nameOrPath: plugin }], packageManager: "npm" }));
	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile, { trust: true });
	await editor.sees("Hello");
	// The text must match to the letter, so the order of keys here follows the order in the
	// plug-in's object. "functionnumber" is two typeof results joined: a function, and the number
	// that UniqueNumber.Get() returned.
	expect(await editor.page.getByRole("alertdialog").textContent()).toContain(
		'{"editor":true,"engine":true,"tools":"functionnumber","paths":true,"others":[],"text":"<b>bold</b>","script":"loaded","packed":true}',
	);
});

/** Tells whose effects the runtime package has, whenever others come. */
const effectsTeller = `
const runtime = require("korvale-editor-tools");
const getters = Object.keys(runtime).filter((name) => /^get.*(Pipeline|PostProcess)$/.test(name));
exports.main = ({ layout: { console, preview } }) => {
	const tellOwner = (effect) =>
		!effect ? "nobody" : effect.getScene() === preview.scene ? "the scene" : effect.getScene() === preview.play.scene ? "the game" : "the past";
	let told = "";
	setInterval(() => {
		const owners = [...new Set(getters.map((name) => tellOwner(runtime[name]())))].join(" and ");
		if (owners !== told) console.log(getters.length + " effects of " + (told = owners));
	}, 50);
};`;

test("a plug-in finds all effects of a running game, also after a save, then those of the scene, and none of a closed one", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	const plugin = join(application.folder, "plugin");
	mkdirSync(plugin);
	// This plug-in looks every 50 ms but logs only when the set of owners differs from the last
	// one told. Each console line is therefore a change, and effects split between owners would be
	// joined with "and".
	writeFileSync(join(plugin, "index.js"), effectsTeller);
	// The fixture's own settings are kept and only the plug-in list is replaced.
	writeFileSync(projectFile, JSON.stringify({ ...JSON.parse(readFileSync(projectFile, "utf8")), plugins: [{ nameOrPath: plugin }] }));
	writeFileSync(join(dirname(projectFile), "assets/Still.cinematic"), JSON.stringify({ name: "Still", tracks: [] }));
	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile, { trust: true });
	const { page } = editor;
	await editor.sees("7 effects of nobody");

	await editor.click(page.getByRole("combobox", { name: "Camera" }), page.getByRole("option", { name: "Orbit", exact: true }));
	await editor.select("Scene");
	const effects = ["Rendering Pipeline", "SSAO2", "Motion Blur", "Reflections", "Volumetric Light Scattering"];
	// The five names and the two added here make seven, the number of getters the plug-in counts
	// in its messages.
	for (const effect of [...effects, "Temporal Anti-aliasing (TAA)", "Volumetric Lighting"]) {
		// Several sections have a switch called "Enabled", so the section is found first by the
		// button that bears the effect's name.
		const section = page.getByTestId("inspector").locator("section", { has: page.getByRole("button", { name: effect, exact: true }) });
		await editor.click(section.getByRole("switch", { name: "Enabled", exact: true }));
	}
	// A cinematic may move them.
	const browser = new AssetsBrowser(editor);
	await editor.click("Assets Browser");
	await browser.browse("assets");
	await browser.cell("Still.cinematic").dblclick();
	await editor.click("Console");
	await editor.sees("7 effects of the scene");

	const play = page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
	await expect.poll(() => play.isEnabled()).toBe(true);
	await play.click();
	await editor.sees("7 effects of the game");
	// Saving while the game runs must not change the owners: a change seen by the plug-in would
	// add a line and break the exact list below.
	await editor.save();
	await editor.click("Stop");
	const lines = page.getByTestId("console").getByText(/^7 effects of/);
	const owners = ["nobody", "the scene", "the game", "the scene"];
	// Compares the full history, not just the latest state. "the scene" comes twice, once before
	// the game and once after it stops.
	await expect.poll(() => lines.allTextContents()).toEqual(owners.map((owner) => `7 effects of ${owner}`));
	await (await Viewport.of(editor)).reset();
	// The last line is read because "nobody" is also the first one. Effects left over from an
	// earlier scene would be told as "the past" instead.
	await expect.poll(() => lines.last().textContent()).toBe("7 effects of nobody");
});

test("plug-ins are added, brought up to date and removed while the project is open", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("empty");
	const project = dirname(projectFile);
	// In place of the package manager: each installation brings the next version.
	const calls = join(application.folder, "calls");
	const npm = join(application.dialogs.programs, "npm");
	// The shell fills in $version when it writes this code through the unquoted here-document, so
	// each installed copy logs its own number.
	const code = `exports.title = "Counter"; exports.main = (editor) => editor.layout.console.log("Counting $version"); exports.close = (editor) => editor.layout.console.log("Stopped $version");`;
	// The empty loop leaves the last argument in `name`, and anything but "counter" ends there
	// after being logged. The version is the number of logged lines that mention counter: the
	// first installation gives 1.0.0, the update 2.0.0.
	writeFileSync(
		npm,
		`#!/bin/sh
echo "$@" >> "${calls}"
for name; do :; done
[ "$name" = counter ] || exit 0
version=$(grep -c counter "${calls}")
mkdir -p node_modules/counter
echo "{ \\"name\\": \\"counter\\", \\"version\\": \\"$version.0.0\\" }" > node_modules/counter/package.json
cat > node_modules/counter/index.js <<end
${code}
end
`,
	);
	// A written file is not executable by default, and the script could not be started as a
	// program without this.
	chmodSync(npm, 0o755);
	writeFileSync(projectFile, JSON.stringify({ plugins: [], packageManager: "npm" }));
	const local = join(application.folder, "local plugin");
	mkdirSync(local);
	writeFileSync(join(local, "package.json"), JSON.stringify({ version: "3.1.4" }));
	writeFileSync(join(local, "index.js"), `exports.main = (editor) => editor.layout.console.log("Here from the disk");`);

	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile, { trust: true });
	const { page } = editor;
	const play = page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
	await expect.poll(() => play.isEnabled()).toBe(true);
	// Games don't need this package, so it comes last.
	await expect.poll(() => readFileSync(calls, "utf8")).toContain("korvale-editor-cli");
	const add = async (name: string) => {
		await editor.click("Add Plugin", "From npm");
		await page.getByPlaceholder("Value...").fill(name);
		await editor.click("Continue");
	};
	// Taken only after the last start-up installation was logged, since a late line would make the
	// comparison below fail.
	const before = readFileSync(calls, "utf8");
	await editor.click("Edit", "Project...", "Plugins");
	// An option, a path out of the folder and a shell command: each must be refused before the
	// package manager is run, which the unchanged log proves.
	for (const name of ["-g", "../x", "a; touch b"]) {
		await add(name);
		await editor.sees(`"${name}" is not the name of a package.`);
	}
	expect(readFileSync(calls, "utf8")).toBe(before);

	await add("counter");
	await editor.sees("Counting 1");
	await editor.sees("counter v1.0.0");
	await page.getByRole("article", { name: "counter" }).getByRole("button", { name: "Update" }).click();
	// The update writes to the same path, so this text appears only if the new code is really
	// loaded in place of the old.
	await editor.sees("Counting 2");
	await editor.sees("counter v2.0.0");

	// The answer is prepared before the click that opens the file dialog, and awaited after it.
	const asked = application.dialogs.answerNext(local);
	await editor.click("Add Plugin", "From local disk");
	await asked;
	await editor.sees("Here from the disk");
	await editor.sees(`${local} v3.1.4`);
	await editor.screenshot("plugins");

	await page.getByRole("article", { name: "counter" }).getByRole("button", { name: "Remove" }).click();
	await editor.click("Continue");
	// Logged by the plug-in's `close`, and by the updated version rather than the first.
	await editor.sees("Stopped 2");
	await editor.click("Save");
	await editor.sees("Project preferences saved");
	const readPlugins = () => JSON.parse(readFileSync(join(project, "project.kvleditor"), "utf8")).plugins;
	expect(readPlugins()).toEqual([{ nameOrPath: local }]);

	// Who leaves without a save is asked.
	await editor.click("Edit", "Project...", "Plugins");
	await page.getByRole("article", { name: local }).getByRole("button", { name: "Remove" }).click();
	await editor.click("Continue", "Cancel", "Close");
	await editor.sees('Without saving, the changes to "Project settings" are lost.');
	await editor.click(page.getByRole("alertdialog").getByRole("button", { name: "Save", exact: true }));
	// The file is read once the editor's page is gone, so the save has to be complete by then.
	await expect.poll(() => application.pages("editor").length).toBe(0);
	expect(readPlugins()).toEqual([]);
});

test("after a project was trusted for a plug-in, its packages are installed first, and it can be played", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	// In place of the package manager.
	const calls = join(application.folder, "calls");
	const npm = join(application.dialogs.programs, "npm");
	// Logs the first argument and how many lines of package.json mention korvale-packages, for
	// example "i 2". The sleep comes before the log, so an installation that nobody waits for
	// would be missing when the log is read.
	writeFileSync(npm, `#!/bin/sh\nsleep 1\necho "$1" "$(grep -c korvale-packages package.json)" >> "${calls}"\n`);
	chmodSync(npm, 0o755);
	writeFileSync(projectFile, JSON.stringify({ ...JSON.parse(readFileSync(projectFile, "utf8")), packageManager: "npm" }));
	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile);
	const play = editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
	await play.waitFor();
	// The project was opened without trust, and until that is given it can't be played.
	expect(await play.isDisabled()).toBe(true);

	await editor.click("Edit", "Project...", "Plugins", "Add Plugin", "From npm");
	await editor.page.getByPlaceholder("Value...").fill("counter");
	await editor.click("Continue", "Trust project");
	// The script installs nothing, so no plug-in can be found under that name. The log is then
	// read once, without polling: the "i" call must stand first and an "install" call after it,
	// both with a count above zero.
	await editor.sees("Invalid plugin.");
	// No registry is asked for the engine.
	expect(readFileSync(calls, "utf8")).toMatch(/^i [1-9](.*\n)*install [1-9]/);
	await editor.keys("Escape");
	// The failed plug-in doesn't matter here: trust and the installed packages are enough to play.
	await expect.poll(() => play.isEnabled()).toBe(true);
});
