/*
 * Checks the success text of the generation against the project templates that have a "src"
 * folder. It takes the build command and the scene name out of the text and looks them up in the
 * template's package.json and sources.
 */
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readElementText } from "../../../ui/element-text.ts";
import { EditorGenerateCompleteComponent } from "./complete.tsx";

const templates = join(import.meta.dirname, "../../../../templates");

/** The code with which a template starts its game. */
const readSources = (folder: string) =>
	readdirSync(folder, { recursive: true, encoding: "utf8" })
		.map((name) => join(folder, name))
		.filter((path) => statSync(path).isFile())
		.map((path) => readFileSync(path, "utf8"))
		.join("\n");

test.each(readdirSync(templates).filter((name) => existsSync(join(templates, name, "src")) && name !== "shared"))(
	"what is said after a game was generated is so in projects from %s: how to build it, and with which scene it begins",
	(template) => {
		// The component can be called as a plain function because it uses no hooks.
		const text = readElementText(EditorGenerateCompleteComponent({ isCanceled: false, failures: [] }));
		// If the wording changes, exec returns null and the test fails here.
		const [, command] = /"npm run (.+?)"/.exec(text)!;
		const [, scene] = /in new projects "(.+?)"/.exec(text)!;
		const { scripts } = JSON.parse(readFileSync(join(templates, template, "package.json"), "utf8"));
		expect(scripts).toHaveProperty(command!);
		expect(readSources(join(templates, template, "src"))).toContain(`"${scene}"`);
	},
);
