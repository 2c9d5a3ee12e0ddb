/*
 * Bundles the script templates, runs them without a browser and checks that they turn a mesh alike
 * whether its rotation is held as angles or as a quaternion. The bundle is loaded by hand, and the
 * test then plays the part of the game by calling the script for three frames.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import * as korvale from "korvale";
import * as tools from "korvale-editor-tools";
import { expect, test } from "vitest";
import { bundleScripts } from "../tools/scripts/bundle-scripts.ts";

const { Mesh, NullEngine, Quaternion, Scene } = korvale;

type Script = Record<"onStart" | "onUpdate", (mesh?: korvale.Mesh) => void>;

const pathOf = (path: string) => fileURLToPath(new URL(`../../${path}`, import.meta.url));

/** What a game gets of a script that stands in a project as it is. */
async function load(path: string) {
	const projectFolder = mkdtempSync(join(tmpdir(), "templates-"));
	const outfile = join(projectFolder, "out.cjs");
	await bundleScripts({ projectFolder, entryPoints: [pathOf(path)], outfile });
	const module = { exports: {} as Script & { default?: new (mesh: korvale.Mesh) => Script } };
	// Each path of the engine's package stands for the whole.
	const require = (name: string) => (name === "korvale-editor-tools" ? tools : korvale);
	// The bundle fills the module object that it is given here. Its text has been read by the time
	// the folder is removed.
	new Function("module", "exports", "require", readFileSync(outfile, "utf8"))(module, module.exports, require);
	rmSync(projectFolder, { recursive: true });
	return module.exports;
}

test.each(["assets/class-based-script.ts", "assets/function-based-script.ts", "templates/shared/src/scripts/turn.ts"])(
	"%s turns boxes and models alike",
	async (path) => {
		const exported = await load(path);
		// A fixed ratio makes the turn independent of how long the test takes.
		const scene = Object.assign(new Scene(new NullEngine()), { getAnimationRatio: () => 1 });
		const [box, model] = ["box", "model"].map((name) => new Mesh(name, scene)) as [korvale.Mesh, korvale.Mesh];
		box.rotation.set(0.5, 1, 0);
		model.rotationQuaternion = Quaternion.FromEulerAngles(0.5, 1, 0);
		for (const mesh of [box, model]) {
			// A class gets its mesh once, in the constructor. Plain functions get it with each
			// call.
			const script = exported.default ? new exported.default(mesh) : exported;
			script.onStart?.(mesh);
			for (let frame = 0; frame < 3; frame++) {
				script.onUpdate(mesh);
			}
		}
		// Without this, a script that turns nothing would pass, as both meshes would stay at 1.
		expect(box.rotation.y).toBeGreaterThan(1);
		const { x, y, z } = model.rotationQuaternion.toEulerAngles();
		// The way through the quaternion rounds, so the angles are only close.
		expect([x, y, z]).toEqual(box.rotation.asArray().map((angle) => expect.closeTo(angle)));
	},
);
