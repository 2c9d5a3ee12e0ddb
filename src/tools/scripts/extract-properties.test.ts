/*
 * Compiles short scripts to CommonJS and checks what `extractProperties` reads from their default
 * class: the decorated properties, their configuration and the values that a new instance holds.
 * `extract` puts the same imports before each body and hands the code over with real engine
 * modules, while `defaults` boils the answer down to property → value. What depends on the object
 * that the script would hang on can't be known: numbers then come out as NaN and texts as "".
 */
import { transform } from "esbuild";
import * as korvale from "korvale";
import * as tools from "korvale-editor-tools";
import { expect, test } from "vitest";
import { extractProperties } from "./extract-properties.ts";

const modules: Record<string, unknown> = { korvale, "korvale-editor-tools": tools };

async function extract(body: string) {
	const source = `
		import { Vector2, Color4 } from "korvale";
		import { visibleAsNumber as number, visibleAsVector2 as vector, visibleAsColor4 as color, visibleAsString as text } from "korvale-editor-tools";
		${body}
	`;
	const { code } = await transform(source, { loader: "ts", format: "cjs", target: "node20" });
	return extractProperties(code, "/project/.kvleditor/scripts/a.ts.cjs", (name) => modules[name]);
}

/**
 * Lets null through, which means that there is nothing to show, as distinct from properties
 * without a known value.
 */
const defaults = (properties: { propertyKey: string; defaultValue?: unknown }[] | null) =>
	properties && Object.fromEntries(properties.map(({ propertyKey, defaultValue }) => [propertyKey, defaultValue]));

test("properties come with what a new script holds, as far as that is data", async () => {
	// `node` has to bear whatever a constructor does with an object: calls, arithmetic, `new`, a
	// template string. If one of these threw, `speed` would be NaN instead of 3, as in the case of
	// the throwing constructor below.
	const found = await extract(`
		export default class {
			@number("Speed", { min: 1 }) speed = 3;
			@vector("Place") place = new Vector2(3, 4);
			@vector("Size") size = [5, 6];
			@color() tint = new Color4(1, 0.5, 0, 1);
			@text() empty;
			@text() live = this.node;
			@text() loop = (() => { const a = {}; a.a = a; return a; })();
			constructor(public node) {
				node.position.x = node.getScene().getEngine().width * 2;
				node.isVisible = new node.Thing(\`\${node}\`) === 3;
				this.live = node.position;
			}
		}`);
	expect(found?.[0]).toEqual({ propertyKey: "speed", label: "Speed", configuration: { type: "number", min: 1 }, defaultValue: 3 });
	// Vectors and colours come as arrays. `live` holds a part of the unknown object and `loop`
	// contains itself, so neither is plain data and both become "".
	expect(defaults(found)).toEqual({ speed: 3, place: [3, 4], size: [5, 6], tint: [1, 0.5, 0, 1], empty: "", live: "", loop: "" });
});

// A throwing constructor loses even the 1 that `speed` had been given before. Otherwise only what
// is unknown is lost: `place` keeps its 0 beside NaN. The loops over the page's elements must come
// to an end, which they wouldn't if each element always had another child or sibling.
test.each([
	["no default export", "export const a = 1;", null],
	["no decorated property", "export default class { speed = 1 }", null],
	[
		"a constructor that throws",
		"export default class { @number() speed = 1; constructor() { throw new Error('no') } }",
		{ speed: Number.NaN },
	],
	[
		"a constructor that hangs a lamp below its object",
		`import { PointLight, Vector3 } from "korvale";
		export default class {
			@number() speed = 6;
			@number() height = 1;
			constructor(mesh) {
				new PointLight("lamp", Vector3.Zero(), mesh.getScene()).parent = mesh;
				this.height = mesh.position.y;
			}
		}`,
		{ speed: 6, height: Number.NaN },
	],
	[
		"values that depend on the object",
		`export default class {
			@number() height;
			@vector() place;
			@text() greeting;
			constructor(mesh) {
				this.height = mesh.position.y * 2;
				this.place = new Vector2(mesh.position.x, 0);
				this.greeting = \`Hello \${mesh.name}\`;
			}
		}`,
		{ height: Number.NaN, place: [Number.NaN, 0], greeting: "" },
	],
	[
		"code for a page",
		`const hud = document.querySelector("p");
		const scores = JSON.parse(localStorage.getItem("scores") ?? "[]");
		for (const button of document.querySelectorAll("button")) button.disabled = true;
		const { name } = JSON.parse(window.sessionStorage.getItem("player") || "{}");
		export default class { best = Math.max(...scores); @number() speed = 6; constructor() { hud.append("Ready", name); } }`,
		{ speed: 6 },
	],
	...[
		"while (hud.firstChild) hud.firstChild.remove()",
		"while (hud.hasChildNodes()) hud.removeChild(hud.lastChild)",
		"while (hud.children.length > 0) hud.children[0].remove()",
		"for (let at = hud; at; at = at.nextElementSibling) at.hidden = true",
	].map((loop): [string, string, object] => [
		`code that ${loop}`,
		`const hud = document.body; export default class { @number() speed = 6; constructor() { ${loop}; hud.append("Ready"); } }`,
		{ speed: 6 },
	]),
])("%s", async (_, body, expected) => {
	expect(defaults(await extract(body))).toEqual(expected);
});

test("a number may have no limit", async () => {
	const found = await extract('export default class { @number("Reach", { min: 0, max: Infinity }) reach = Infinity; }');
	// Passing the values through JSON would turn Infinity into null, both as the limit and as the
	// default.
	expect(found).toMatchObject([{ configuration: { min: 0, max: Number.POSITIVE_INFINITY }, defaultValue: Number.POSITIVE_INFINITY }]);
});
