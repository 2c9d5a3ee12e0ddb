/*
 * Drives the inspector of a running editor: scripts, colliders, gravity and physics. The window
 * opened in beforeAll is shared, and the helpers look it up at each call, so a test can replace it
 * by reopening. Scripts are written as real files into the project, dropped on the inspector and
 * observed through its fields. Results are read from the scene's JSON files, which hold what was
 * last saved, so a save has to come before such a read. Each test selects an object of its own,
 * since scripts of earlier tests stay attached.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { PlainRecord } from "korvale";
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;

beforeAll(async () => {
	editor = await openFixture("every-kind", { trust: true });
	await editor.sees("Sphere");
});

const pathOf = (name: string) => join(editor.projectFolder, name);

/**
 * Returns the full path, which a drop takes, so a file can be written and dropped in one
 * expression.
 */
function write(name: string, content: string): string {
	mkdirSync(dirname(pathOf(name)), { recursive: true });
	writeFileSync(pathOf(name), content);
	return pathOf(name);
}

const attach = (...paths: string[]) => editor.drop("Drag'n'drop a script here", "assets", ...paths);

const field = (name: string) => editor.page.getByTestId("inspector").getByLabel(name, { exact: true });

const readScripts = (mesh: string) =>
	editor.readJson<PlainRecord>(`assets/main.scene/meshes/${mesh}.json`).meshes[0].metadata.scripts as PlainRecord[];

const decorated = (body: string) => `import * as show from "korvale-editor-tools";\nexport default class { ${body} }`;

interface PropertyCase {
	decorator: string;
	/** What the script says. */
	start: string;
	/** Without it, the edit can't be undone. */
	isRecorded?: false;
	edit(): Promise<void>;
	/**
	 * What the scene file holds after the edit. It may be a matcher such as expect.closeTo, which
	 * toEqual accepts inside an expected value.
	 */
	edited: unknown;
}

/**
 * Returns a function because the table below is built while the module loads, before beforeAll has
 * set the editor.
 */
const fill = (name: string, text: string) => () => editor.type(field(name), text);

/** Each type of property, from its decorator to the file. */
const properties: Record<string, PropertyCase> = {
	open: { decorator: `Boolean("Open")`, start: "true", edit: () => editor.click("Open"), edited: false },
	speed: {
		decorator: `Number("Speed", { min: 1, max: 10 })`,
		start: "3",
		// The limit is 10, so 99 must not get through. Both entries together must make a single
		// undo step, because the test presses Control+Z once for each recorded property.
		async edit() {
			await editor.type(field("Speed"), "99"); // more than the script takes
			await editor.type(field("Speed"), "10");
		},
		edited: 10,
	},
	greeting: { decorator: `String("Greeting")`, start: `"hello"`, edit: fill("Greeting", "bye"), edited: "bye" },
	size: { decorator: `Vector2("Size", { min: 2 })`, start: "undefined", edit: fill("Size y", "8"), edited: [2, 8] },
	angles: {
		decorator: `Vector3("Angles", { asDegrees: true })`,
		start: "new Vector3(0, Math.PI, 0)",
		edit: fill("Angles y", "90"),
		edited: [0, expect.closeTo(Math.PI / 2), 0],
	},
	paint: { decorator: `Color3("Paint")`, start: "undefined", edit: fill("Paint g", "0.25"), edited: [1, 0.25, 1] },
	glass: {
		decorator: `Color4("Glass", { noColorPicker: true })`,
		start: "[0, 0, 1, 1]",
		edit: fill("Glass a", "0.5"),
		edited: [0, 0, 1, 0.5],
	},
	key: {
		decorator: `KeyMap("Key")`,
		start: "32",
		isRecorded: false,
		async edit() {
			await editor.click("Key: Space");
			await editor.keys("k");
		},
		edited: 75,
	},
	hinge: {
		decorator: `Entity("node", "Hinge")`,
		start: "null",
		async edit() {
			const row = (name: string) => editor.page.getByTestId("graph").getByRole("treeitem", { name, exact: true });
			// Notices lie over the end of the panel.
			await field("Hinge").evaluate((element) => element.scrollIntoView({ block: "center" }));
			await editor.drag(row("Ground"), field("Hinge"));
			// Delete would remove the ground otherwise.
			await expect.poll(() => row("Sphere").getAttribute("aria-selected")).toBe("true");
			expect(await row("Ground").getAttribute("aria-selected")).toBe("false");
		},
		edited: "ground",
	},
	sign: {
		decorator: `Texture("Sign")`,
		start: "null",
		edit: () => editor.drop(field("Sign"), "assets", pathOf("assets/wood.png")),
		edited: expect.objectContaining({ name: "assets/wood.png", level: 1 }),
	},
	prices: {
		decorator: `Asset("json", "Prices")`,
		start: "null",
		edit: () => editor.drop(field("Prices"), "assets", pathOf("package.json")),
		edited: "package.json",
	},
};

const listValues = (choose: (property: PropertyCase) => unknown) =>
	Object.fromEntries(Object.entries(properties).map(([name, property]) => [name, choose(property)]));

async function saveValues() {
	await editor.save();
	// The file has no values as long as nobody has edited any, hence the default. An entry holds
	// more than its value, such as a type, which is dropped here.
	const { values = {} } = readScripts("sphere")[0]!;
	return Object.fromEntries(Object.entries(values).map(([name, saved]) => [name, (saved as PlainRecord).value]));
}

test("each type of property is shown, edited, undone, redone and saved", async () => {
	const lines = Object.entries(properties).map(([name, { decorator, start }]) => `@show.visibleAs${decorator} ${name} = ${start};`);
	const path = write("src/all.ts", `import { Vector3 } from "korvale";\n${decorated(lines.join("\n"))}`);
	await editor.select("Sphere");
	await attach(path);
	await field("Speed").waitFor();
	// The script starts with Math.PI radians, which asDegrees shows as 180. The file keeps
	// radians: 90 typed below is saved as about 1.5708.
	expect(await field("Angles y").inputValue()).toBe("180");
	expect(await saveValues()).toEqual({}); // nobody has set any

	for (const { edit } of Object.values(properties)) {
		await edit();
	}
	await expect.poll(() => field("Prices").textContent()).toBe("package.json");
	// Parts that were not typed are saved along: Size starts undefined with a minimum of 2, so 8
	// for y gives [2, 8], and Paint comes out as [1, 0.25, 1].
	expect(await saveValues()).toEqual(listValues(({ edited }) => edited));

	const steps = Object.values(properties).filter(({ isRecorded = true }) => isRecorded);
	// Ten of the eleven properties are recorded, so ten presses take back every edit but that of
	// the key.
	await editor.keys(...steps.map(() => "Control+Z"));
	await expect.poll(() => field("Speed").inputValue()).toBe("3");
	// Undone values vanish from the file instead of being written as the script's defaults. The
	// key stays at 75, as its edit is not recorded.
	expect(await saveValues()).toEqual({ key: properties["key"]!.edited });
	await editor.keys(...steps.map(() => "Control+Y"));
	await expect.poll(() => field("Speed").inputValue()).toBe("10");
	expect(await saveValues()).toEqual(listValues(({ edited }) => edited));
});

test("scripts are attached, replaced, ordered and removed, and follow their files", async () => {
	const names = () =>
		editor.page
			.getByTestId("inspector")
			.locator("fieldset[aria-label$='.ts']")
			.evaluateAll((all) => all.map((one) => one.ariaLabel));
	const one = write("src/doors/one.ts", decorated(`@show.visibleAsNumber("Width") width = 1; @show.visibleAsNumber("Weight") weight = 5;`));
	const two = write("src/two.ts", decorated(`@show.visibleAsNumber("Width") width = 2;`));
	await editor.select("Ground");
	// The image and the script outside src are dropped along and must be passed over. The names
	// shown are relative to src.
	await attach(pathOf("assets/wood.png"), write("outside.ts", ""), one, two);
	await field("Weight").waitFor();
	expect(await names()).toEqual(["doors/one.ts", "two.ts"]);
	await attach(two);
	await editor.sees("Script 'two.ts' is already attached to the object.");

	// What another program writes shows at once, and what was typed stays.
	await editor.type(field("Weight"), "7");
	// Width is gone, Height is new, and Weight still starts with 5 in the source, yet the typed 7
	// takes precedence.
	write("src/doors/one.ts", decorated(`@show.visibleAsNumber("Weight") weight = 5; @show.visibleAsNumber("Height") height = 3;`));
	await expect.poll(() => field("Height").inputValue()).toBe("3");
	expect(await field("Weight").inputValue()).toBe("7");
	// This can't be compiled. The error goes to the console, while the field and its value stay.
	write("src/doors/one.ts", "export default class {");
	await editor.click("Console");
	await editor.sees(/one\.ts:1:\d+: ERROR/);
	expect(await field("Weight").inputValue()).toBe("7");

	// The taller row passes the lower one as soon as it covers that.
	const [first, second] = ["doors/one.ts", "two.ts"].map((name) => editor.page.getByRole("group", { name, exact: true }));
	await first!.evaluate((element) => element.scrollIntoView());
	const [tall, low] = [(await first!.boundingBox())!, (await second!.boundingBox())!];
	// The pointer moves down by the height of the lower row plus 8: it starts 4 below the top of
	// the upper row and ends at 12 plus that height. For a lower row of 60 pixels these are 68.
	await editor.drag({ x: tall.x + 4, y: tall.y + 4 }, { x: tall.x + 4, y: tall.y + 12 + low.height });
	await expect.poll(names).toEqual(["two.ts", "doors/one.ts"]);
	await editor.click("Remove doors/one.ts");
	await expect.poll(names).toEqual(["two.ts"]);
	// The undo has to bring back the place and the typed value as well, not just the script.
	await editor.keys("Control+Z");
	await expect.poll(names).toEqual(["two.ts", "doors/one.ts"]);
	expect(await field("Weight").inputValue()).toBe("7");

	rmSync(two);
	await editor.sees("two.ts (Not found)");
	const three = write("src/three.ts", decorated(`@show.visibleAsNumber("Width") width = 3;`));
	// A drop on the row of a script replaces it where it stands, even though its file is gone. The
	// drop on the heading further down appends instead.
	await editor.drop(field("two.ts"), "assets", three);
	await expect.poll(names).toEqual(["three.ts", "doors/one.ts"]);
	await expect.poll(() => field("Width").inputValue()).toBe("3");
	await editor.sees('"three.ts" replaces "two.ts".');
	await editor.drop(editor.page.getByTestId("inspector").getByRole("button", { name: "Scripts" }), "assets", write("src/four.ts", ""));
	await expect.poll(names).toEqual(["three.ts", "doors/one.ts", "four.ts"]);
});

test("scripts that misbehave cost only themselves", async () => {
	await editor.select("Twin");
	const property = `@show.visibleAsNumber("Sound") sound = 1;`;
	// The first four fail in different ways: while loading, by ending their process, in the
	// constructor, and with a value that no text field can show. The last two must still show
	// their numbers.
	await attach(
		write("src/bad/loop.ts", `for (;;) {}\n${decorated("")}`),
		write("src/bad/exit.ts", `process.exit(3);\n${decorated("")}`),
		write("src/bad/throws.ts", decorated(`@show.visibleAsNumber("Thrown") thrown = 4; constructor() { throw new Error("no"); }`)),
		write("src/bad/live.ts", decorated(`@show.visibleAsString("Live") live = () => 1;`)),
		// Both are compiled into one file.
		write("src/a/b.ts", decorated(property)),
		write("src/a_b.ts", decorated(`@show.visibleAsNumber("Silence") silence = 2;`)),
	);
	const values = async () => Promise.all(["Thrown", "Live", "Sound", "Silence"].map((name) => field(name).inputValue({ timeout: 20_000 })));
	// Thrown and Live get a field that stays empty: the constructor leaves no instance to read the
	// 4 from, and a function is no text.
	expect(await values()).toEqual(["", "", "1", "2"]);
	await editor.sees(/bad\/exit\.ts" can't be shown: .*code 3/);
});

const section = (title: string) =>
	editor.page.locator("section").filter({ has: editor.page.getByRole("button", { name: title, exact: true }) });

async function choose(list: string, option: string) {
	await editor.click(field(list));
	await editor.page.getByRole("option", { name: option, exact: true }).click();
}

const readMesh = (id: string) => editor.readJson<PlainRecord>(`assets/main.scene/meshes/${id}.json`).meshes[0] as PlainRecord;

test("the shapes at which a mesh is met are made, looked at, replaced and removed", async () => {
	// Looks through the files of all meshes, so a collider left behind by an earlier choice would
	// show up as a second entry.
	const colliders = () =>
		readdirSync(pathOf("assets/main.scene/meshes"))
			.map((name) => editor.readJson<PlainRecord>(`assets/main.scene/meshes/${name}`))
			.filter((file) => file.isCollisionMesh && file.meshes[0].name === "Morphed Collider")
			.map((file) => file.collisionMeshType);
	await editor.select("Morphed");
	await editor.click("Check Collisions");
	// Each click is paired with the shapes that remain after it: another shape replaces the former
	// one, and a second click on the same button removes it.
	for (const [click, left] of [
		["Capsule", ["capsule"]],
		["Cube", ["cube"]],
		["Lod", ["lod"]],
		["Lod", []],
		["Sphere", ["sphere"]],
	] as const) {
		await section("Collisions").getByRole("button", { name: click }).click();
		await expect.poll(() => section("Collisions").getByRole("button", { pressed: true }).count()).toBe(left.length);
		await editor.page.mouse.move(600, 300);
		await editor.save();
		expect(colliders()).toEqual(left);
		// Whatever the editor does to show a collider must not reach the file of the mesh itself.
		expect(readMesh("morphed").visibility).toBe(1);
	}
	// Switching the check off takes the sphere collider away without a click on its own button.
	await editor.click("Check Collisions");
	await editor.save();
	expect(colliders()).toEqual([]);
});

test("the scene has scripts and gravity of its own", async () => {
	await editor.select("Scene");
	await attach(write("src/night.ts", decorated(`@show.visibleAsNumber("Stars") stars = 100;`)));
	await editor.type(field("Stars"), "200");
	// Groups of rows stand for the scene, too.
	const isMarked = (name: string) => editor.page.getByTestId("graph").getByText(name, { exact: true }).getAttribute("class");
	expect([await isMarked("Scene"), await isMarked("Skeletons")]).toEqual([
		expect.stringContaining("font-bold"),
		expect.not.stringContaining("font-bold"),
	]);
	await editor.type(field("Gravity y"), "-162");
	await editor.save();
	expect(editor.readJson("assets/main.scene/config.json")).toMatchObject({
		physics: { gravity: [0, -162, 0] },
		metadata: { scripts: [{ key: "night.ts", enabled: true, values: { stars: { type: "number", value: 200 } } }] },
	});
	// The save is no step of its own, so a single undo reaches the gravity and shows its former
	// value.
	await editor.keys("Control+Z");
	await expect.poll(() => field("Gravity y").inputValue()).toBe("-981");
});

test("the body of a mesh is edited, undone, redone, saved and opened again", async () => {
	// Saves first, so the file reflects the inspector. The result is undefined for a mesh without
	// a body, by which the test sees that undoing removes the body entirely.
	const physics = async () => {
		await editor.save();
		return readMesh("skinned").metadata?.physicsAggregate;
	};
	const edited = {
		shape: { type: 1, density: 1000 },
		body: { motionType: 1 },
		massProperties: { mass: 5 },
		material: { friction: 0.5, restitution: 0.75 },
	};
	await editor.select("Skinned");
	await section("Physics").getByRole("switch", { name: "Enabled" }).click();
	await editor.type(field("Friction"), "0.25");
	expect(await physics()).toMatchObject({
		shape: { type: 4 },
		body: { motionType: 2 },
		massProperties: { mass: 1 },
		material: { friction: 0.25 },
	});
	await choose("Shape Type", "Sphere");
	// A new shape sets the friction to 0.5, and both changes are one step: a single undo restores
	// the 0.25, too.
	await expect.poll(() => field("Friction").inputValue()).toBe("0.5");
	await editor.keys("Control+Z");
	await expect.poll(() => field("Friction").inputValue()).toBe("0.25");
	await editor.keys("Control+Y");
	await choose("Motion Type", "Static");
	// A static body has no field for its mass, so the mass can be typed only after the change to
	// Animated.
	await expect.poll(() => field("Mass").count()).toBe(0);
	await choose("Motion Type", "Animated");
	await editor.type(field("Mass"), "5");
	await editor.type(field("Restitution"), "0.75");
	expect(await physics()).toEqual(edited);

	// The entries serve only to count the steps; "motion" stands twice because the change to
	// Static was one as well.
	const steps = ["body", "friction", "shape", "motion", "motion", "mass", "restitution"];
	await editor.keys(...steps.map(() => "Control+Z"));
	await expect.poll(() => field("Friction").count()).toBe(0);
	expect(await physics()).toBeUndefined();
	await editor.keys(...steps.map(() => "Control+Y"));
	await expect.poll(() => field("Restitution").inputValue()).toBe("0.75");
	expect(await physics()).toEqual(edited);

	// The shared variable must be replaced, or the helpers would go on talking to the old window.
	editor = await editor.reopen();
	await editor.select("Skinned");
	await expect.poll(() => field("Mass").inputValue()).toBe("5");
	expect(await physics()).toEqual(edited);
});
