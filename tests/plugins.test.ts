import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { TestApplication } from "./support/application.ts";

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
		exports.main = (editor) => {
			const facts = {
				editor: editor instanceof Editor && editor instanceof Component,
				engine: editor.layout.preview.scene.activeCamera.position instanceof Vector3,
				tools: typeof registerUndoRedo + typeof UniqueNumber.Get(),
				paths: require("korvale/Maths/math.vector") === require("korvale") && require("korvale-editor/any") === require("korvale-editor"),
				others: ["korvale-editor-tools", "korvale-gui", "korvale-loaders", "@recast-navigation/core", "@recast-navigation/generators"]
					.filter((name) => Object.keys(require(name)).length === 0),
			};
			showAlert("Hello", createElement("div", null, JSON.stringify(facts), createElement(Button, null, "Mine")), true);
		};`,
	);
	writeFileSync(projectFile, JSON.stringify({ plugins: [{ nameOrPath: plugin }], packageManager: "npm" }));
	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile, { trust: true });
	await editor.sees("Hello");
	expect(await editor.page.getByRole("alertdialog").textContent()).toContain(
		'{"editor":true,"engine":true,"tools":"functionnumber","paths":true,"others":[]}',
	);
});
