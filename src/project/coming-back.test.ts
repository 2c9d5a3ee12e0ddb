/*
 * Checks that a scene which returns to a project after files around it were moved, deleted or
 * restored still finds them, and that saving it loses nothing. The tests work on a folder on disk:
 * they create a scene, disturb its files, open it again and compare the loaded objects or the
 * saved texts. Because loading follows recorded moves, the order of moving, restoring and opening
 * decides what a test proves. A table of ways to bring a scene back drives the last and widest
 * test.
 */
import { cp, mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Color3, type PBRMaterial, type Scene } from "korvale";
import { expect, test, vi } from "vitest";
import { gitIn } from "../../tests/support/git.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import {
	compare,
	createScene,
	type Folder,
	openScene,
	project,
	readFolder,
	scenePath,
	startWithOpenProject,
	trouble,
	writeFolder,
} from "../../tests/support/scene-folder.ts";
import type { NodeParticleSystemSetMesh } from "../kinds/particles/node-particle-system-set-mesh.ts";
import { AssetCopier } from "./asset-copier.ts";
import { findKeptLooks, noteKeptLooks } from "./kept-looks.ts";
import { loadScene } from "./load/scene.ts";
import { forgetMoves, forgetOldPaths, listRecordedMoves, recordMoves } from "./moves/asset-moves.ts";
import { saveScene } from "./save/scene.ts";

// Vitest lifts these calls above the imports, so the modules imported above already get the
// replacements.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

startWithOpenProject();

const inProject = (name: string) => join(project(), name);

/** To the end: no file that is there names the old path any more. */
async function movePicture(oldPath: string, newPath: string): Promise<void> {
	const moves = new Map([[oldPath, newPath]]);
	// A rename doesn't create folders. Without the recursive option this fails if the folder
	// exists, so a project can take only one call.
	await mkdir(inProject("assets/textures"));
	// The rename is handed over as a callback, so recordMoves decides when it runs. Once
	// forgetMoves has emptied the list, the old path can still be traced until forgetOldPaths
	// drops it; the first test relies on both.
	await recordMoves(project(), moves, async () => {
		await rename(inProject(oldPath), inProject(newPath));
		return [];
	});
	await forgetMoves(project(), moves);
	expect([...(await listRecordedMoves(project()))]).toEqual([]);
}

test("a scene that comes back from the trash finds its pictures where they lie by now, and names them so after a save", async () => {
	const { saved } = await createScene();
	const [oldPath, newPath] = ["assets/wood.png", "assets/textures/wood.png"];
	await writeFile(inProject(oldPath), "");
	await movePicture(oldPath, newPath);
	// These texts date from before the move, so they still name the old path.
	await writeFolder(saved);
	const { scene, save } = await openScene();
	expect((scene.getMeshById("box")!.material as PBRMaterial).albedoTexture!.name).toBe(newPath);
	// The list was empty at the end of movePicture, so the returning scene has put the move on it
	// again.
	expect([...(await listRecordedMoves(project()))]).toEqual([[oldPath, newPath]]);
	expect(await save()).toBe(true);
	// There is no closing quote in the search on purpose: inside the stringified texts it is
	// escaped, so a backslash would stand between the path and the quote, and nothing would ever
	// match.
	expect(JSON.stringify(await readFolder())).not.toContain(`"${oldPath}`);

	// Another picture takes the old name, and is what a scene means from then on.
	await forgetOldPaths(project(), (path) => path === oldPath);
	await writeFolder(saved);
	const again = await openScene();
	expect((again.scene.getMeshById("box")!.material as PBRMaterial).albedoTexture!.name).toBe(oldPath);
});

test.each(["while the scene is closed", "while the scene is open"])(
	"a scene keeps the look that a material got while its file was gone, and the file that comes back %s stays as it is",
	async (when) => {
		const { scene } = await createScene();
		const path = inProject("assets/paint.material");
		// Taken before the colour changes, so the file that comes back holds the old look and
		// differs from the red one that the scene keeps.
		const text = JSON.stringify(scene.getMeshById("box")!.material!.serialize());
		await writeFile(path, text);
		const open = async () => {
			const window = await openScene();
			return { ...window, material: window.scene.getMeshById("box")!.material as PBRMaterial };
		};
		const first = await open();
		expect(await first.save()).toBe(true);
		await rm(path);
		const second = await open();
		second.material.albedoColor = new Color3(1, 0, 0);
		expect(await second.save()).toBe(true);
		await writeFile(path, text);
		// The news that the file is back comes once. An open scene tells it when saving, so both
		// later openings are silent; otherwise the first opening tells it and the second is
		// silent.
		const isOpen = when === "while the scene is open";
		if (isOpen) {
			expect(await second.save()).toBe(true);
			expect(trouble(second.lines)).toEqual([expect.stringContaining("is back")]);
		}
		for (const news of [isOpen ? [] : [expect.stringContaining("is back")], []]) {
			const { material, save, lines } = await open();
			expect([material.albedoColor.asArray(), trouble(lines)]).toEqual([[1, 0, 0], news]);
			// The kept look must not take over the id that the material had while it came from the
			// file.
			expect(material.uniqueId).not.toBe(first.material.uniqueId);
			expect(await save()).toBe(true);
		}
		// The saves since the file came back must not have written the red look into it.
		expect(await readFile(path, "utf8")).toBe(text);
	},
);

test("a scene that was renamed meanwhile keeps such a look, too", async () => {
	await createScene();
	// The look is noted under the old scene path and looked up below under the new one, so 7 is
	// found only if the note follows the recorded move.
	await noteKeptLooks(project(), scenePath(), [7], new Map());
	await recordMoves(project(), new Map([["assets/main.scene", "assets/hall.scene"]]), async () => {
		await rename(scenePath(), inProject("assets/hall.scene"));
		return [];
	});
	const numbers = await findKeptLooks(createSceneEditor().editor, project(), inProject("assets/hall.scene"), () => new Map([[7, {}]]));
	expect([...numbers.keys()]).toEqual([7]);
});

const mainScene = "assets/main.scene";

/** Each leaves a scene somewhere, whose picture was moved after it was last saved. Returns the project and the scene. */
const ways: Record<string, (movePicture: () => Promise<void>) => Promise<[projectPath: string, scene: string]>> = {
	async "from the trash"(movePicture) {
		await rename(inProject(mainScene), inProject("trash/main.scene"));
		await movePicture();
		await rename(inProject("trash/main.scene"), inProject(mainScene));
		return [project(), mainScene];
	},
	async "from git"(movePicture) {
		const git = (...args: string[]) => gitIn(project(), ...args);
		git("init", "-q");
		git("add", "assets");
		git("commit", "-qm", "All");
		// Only the working copy goes. The index still holds the added files, and the checkout
		// below restores the scene from there, with the old picture path.
		await rm(inProject(mainScene), { recursive: true });
		await movePicture();
		git("checkout", "--", mainScene);
		return [project(), mainScene];
	},
	async "as a copy by hand"(movePicture) {
		// The copy waits outside the assets while the picture moves, and the original scene stays
		// where it is.
		await cp(inProject(mainScene), inProject("backup"), { recursive: true });
		await movePicture();
		await rename(inProject("backup"), inProject("assets/b.scene"));
		return [project(), "assets/b.scene"];
	},
	async "in another project"() {
		const other = inProject("trash/other");
		await mkdir(join(other, "assets"), { recursive: true });
		// Nothing is moved here. The assets land one folder deeper, so assets/wood.png becomes
		// assets/textures/wood.png, the same new path as in the other ways.
		await new AssetCopier(other).copy(inProject("assets"), join(other, "assets/textures"));
		return [other, "assets/textures/main.scene"];
	},
};

/** A material, an effect and a menu, which the scene then has from them. */
async function addFiles(scene: Scene): Promise<void> {
	const { nodeParticleSystemSet } = scene.getMeshByName("Campfire") as NodeParticleSystemSetMesh;
	const menu = { uniqueId: 5, guiType: "fullscreen", content: { root: { className: "Container", name: "root" } } };
	const contents = { "paint.material": scene.getMeshById("box")!.material, "flames.npss": nodeParticleSystemSet, "title.gui": menu };
	for (const [name, content] of Object.entries(contents)) {
		// The material and the effect are engine objects that must be serialized; the menu is
		// plain data already.
		await writeFile(inProject(`assets/${name}`), JSON.stringify(content && "serialize" in content ? content.serialize() : content));
	}
	await mkdir(join(scenePath(), "gui"), { recursive: true });
	// The path is relative to the assets folder, and the file name repeats the menu's uniqueId, 5.
	await writeFile(join(scenePath(), "gui/5.json"), JSON.stringify({ name: "Title", relativePath: "title.gui" }));
}

test.each(Object.entries(ways))("every kind of object and file comes back whole %s", async (_, bring) => {
	await addFiles((await createScene()).scene);
	expect(await (await openScene()).save()).toBe(true);
	const saved = await readFolder();
	// Without this, a menu lost in the first save would be missing on both sides of the comparison
	// and go unnoticed.
	expect(Object.keys(saved)).toContain("gui/5.json");
	const [oldPath, newPath] = ["assets/wood.png", "assets/textures/wood.png"];
	await writeFile(inProject(oldPath), "");
	const [projectPath, scene] = await bring(() => movePicture(oldPath, newPath));
	const { editor, lines } = createSceneEditor();
	await loadScene(editor, projectPath, join(projectPath, scene));
	expect(trouble(lines)).toEqual([]);
	expect(await saveScene(editor, projectPath, join(projectPath, scene))).toBe(true);
	// Evens out the differences that the ways bring about. Both assets/b.scene and
	// assets/textures/main.scene become SCENE, and the menu, one folder deeper in the other
	// project, gets its short path back.
	const normalize = (folder: Folder) => {
		const texts = Object.entries(folder).map(([name, text]) => [
			name,
			text
				.replaceAll(/assets\/[\w/]+\.scene/g, "SCENE")
				.replaceAll(oldPath, newPath)
				.replaceAll('"textures/title.gui"', '"title.gui"'),
		]);
		return Object.fromEntries(texts) as Folder;
	};
	const present = await readFolder(join(projectPath, scene));
	expect(compare(normalize(saved), normalize(present))).toEqual([]);
	expect(JSON.stringify(present)).not.toContain(oldPath);
	// Where the original still exists, saving the copy must not have changed it. Normalizing lets
	// it name either picture path.
	if (scene !== mainScene) {
		expect(normalize(await readFolder())).toEqual(normalize(saved));
	}
});
